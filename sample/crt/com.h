// Interfaces: an object begins with the address of its methods, of which we name those that we
// call.
#pragma once

#include "win32.h"

typedef struct GUID {
  DWORD Data1;
  WORD Data2, Data3;
  BYTE Data4[8];
} GUID;

// A member of a union of methods: its place in the table, its name, and what it takes beside the
// object.
#define SLOT(index, name, ...)                 \
  struct {                                     \
    void* before_##name[index];                \
    long(WINAPI * name)(void*, ##__VA_ARGS__); \
  }
#define INTERFACE(Name, ...)                        \
  typedef struct Name {                             \
    const union {                                   \
      SLOT(0, QueryInterface, const GUID*, void**); \
      SLOT(2, Release);                             \
      __VA_ARGS__                                   \
    } * methods;                                    \
  } Name
#define CALL(object, name, ...) (object)->methods->name(object, ##__VA_ARGS__)

IMPORT long WINAPI CoCreateInstance(const GUID* type, void* outer, DWORD context, const GUID* id,
                                    void** object);
