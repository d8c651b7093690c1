// The steps of RunProcess. Tests take them too, around an image of their own making.
#pragma once

namespace recomp {

// Reserves the guest's address space and opens the region of the import slots in it. The process
// object exists.
void OpenGuestSpace(bool x64);

// All that the guest finds beside its images, once those are mapped: the allocator, the process
// block, the dispatch tables, the process heap, the command line and the environment.
void FurnishGuest();

}  // namespace recomp
