// What makes this title a stand-in: objects, virtual tables and variables lie where the game has
// them.
#pragma once

#include "crt/win32.h"

// A function that places.s gives an address is declared under its name, and defined with "Itself"
// behind it. Those that are no methods are WINAPI, but for SetMode. Both kinds remove their own
// arguments, and it leaves them to its caller.
#define METHOD __attribute__((thiscall))

// Fields from a byte offset on, as a member of a union.
#define AT(offset, ...)           \
  struct {                        \
    char before_##offset[offset]; \
    __VA_ARGS__;                  \
  }

#define VARIABLE_AT(address, Type) (*(Type*)(address))

enum { kMethods = 4 };

typedef struct Class {
  DWORD address;     // of its virtual table; 0 for anywhere
  const char* name;  // as a C++ compiler decorates it
  void* methods[kMethods];
  void* table;  // set at the first use
} Class;

// The class's virtual table, with its type data in front of it.
void* VirtualTable(Class* type);

// Zeroed memory. NEW makes an object that begins with the class's virtual table.
void* Allocate(DWORD size);
void Free(void* memory);
void* NewObject(Class* type, DWORD size);
#define NEW(Type, type) ((Type*)NewObject(type, sizeof(Type)))

// A ring of nodes through a head that holds nothing.
typedef struct Node {
  struct Node* next;
  struct Node* previous;
  void* item;
} Node;

Node* NewList(void);
void InsertBefore(Node* place, void* item);  // before the head: at the end
void Remove(Node* list, const void* item);
#define FOR_EACH(node, list) for (Node* node = (list)->next; node != (list); node = node->next)
