// The player's options, which lie in the registry.
#pragma once

#include "crt/win32.h"

// False for one that was never set; the value then stays as it is.
BYTE WINAPI LookUpOption(const char* name, int* value);
void StoreOption(const char* name, int value);
