// Address space of the host: reserve it, open and close pages in it, give it back.
#pragma once

#include <cstddef>

namespace recomp::platform {

size_t PageSize();

// Inaccessible address space, at `hint` when that is free and anywhere when `hint` is null.
// Null when the host refuses, or when the space at `hint` is taken.
void* ReserveMemory(size_t size, void* hint);
void ReleaseMemory(void* memory, size_t size);

// The pages become readable and writable. Pages that were open keep their contents; reserved and
// dropped ones read as zeros.
bool OpenMemory(void* memory, size_t size);

// The pages become inaccessible and keep their contents.
bool CloseMemory(void* memory, size_t size);

// The pages go back to the reserved state; their contents are lost.
bool DropMemory(void* memory, size_t size);

}  // namespace recomp::platform
