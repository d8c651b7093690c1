/*
 * Keeps each option as a DWORD value under one registry key of the current user; both calls open
 * that key, creating it when it is absent, and close it again.
 */
#include "game/engine/settings.h"

static HANDLE OpenKey(void) {
  HANDLE key = NULL;
  RegCreateKeyExA(HKEY_CURRENT_USER, "Software\\Dunmarrow Forge\\Varnholt", 0, NULL, 0, 0, NULL,
                  &key, NULL);
  return key;
}

BYTE WINAPI LookUpOptionItself(const char* name, int* value) {
  const HANDLE key = OpenKey();
  DWORD size = sizeof *value;
  const BOOL found = RegQueryValueExA(key, name, NULL, NULL, value, &size) == 0;
  RegCloseKey(key);
  return found;
}

void StoreOption(const char* name, int value) {
  const HANDLE key = OpenKey();
  RegSetValueExA(key, name, 0, REG_DWORD, &value, sizeof value);
  RegCloseKey(key);
}
