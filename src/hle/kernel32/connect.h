// Makes kernel32 the operating system of the guest process. Call it before the process starts.
#pragma once

namespace recomp::hle {

void ConnectKernel32();

}  // namespace recomp::hle
