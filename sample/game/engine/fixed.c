/*
 * Supplies zeroed memory, objects that begin with a virtual table, and the ring lists that the
 * engine keeps its items in. NewObject takes the table from VirtualTable, which builds it at the
 * class's first use and remembers it there.
 */
#include "game/engine/fixed.h"

#include "game/engine/text.h"

enum { kZeroMemory = 8 };

typedef struct TypeDescriptor {
  DWORD unused[2];
  char name[56];
} TypeDescriptor;

typedef struct TypeData {
  DWORD locator[3];
  TypeDescriptor* descriptor;  // the locator's last word
  TypeDescriptor descriptor_itself;
  void* table[1 + kMethods];  // for a class without an address
} TypeData;

static TypeData* next_type = (TypeData*)0x00A00000;

void* VirtualTable(Class* type) {
  if (type->table) return type->table;
  TypeData* const data = next_type++;
  data->descriptor = &data->descriptor_itself;
  Print(data->descriptor->name, "%s", type->name);
  // Without an address the table starts at the second word, because the word in front of it must
  // hold the locator.
  void** const table = type->address ? (void**)type->address : &data->table[1];
  table[-1] = data->locator;
  for (int i = 0; i < kMethods; ++i) table[i] = type->methods[i];
  return type->table = table;
}

void* Allocate(DWORD size) {
  void* const memory = HeapAlloc(GetProcessHeap(), kZeroMemory, size);
  if (!memory) Fail("no memory for %d bytes", size);
  return memory;
}

void Free(void* memory) {
  if (memory) HeapFree(GetProcessHeap(), 0, memory);
}

void* NewObject(Class* type, DWORD size) {
  void** const object = Allocate(size);
  *object = VirtualTable(type);
  return object;
}

Node* NewList(void) {
  Node* const head = Allocate(sizeof *head);
  return head->next = head->previous = head;
}

void InsertBefore(Node* place, void* item) {
  Node* const node = Allocate(sizeof *node);
  *node = (Node){place, place->previous, item};
  // This link has to be set while place->previous still names the old neighbour. An empty list
  // needs no special case, as its head is its own neighbour.
  place->previous->next = node;
  place->previous = node;
}

void Remove(Node* list, const void* item) {
  FOR_EACH(node, list) {
    if (node->item != item) continue;
    node->previous->next = node->next;
    node->next->previous = node->previous;
    // Frees the node but not the item. The loop must end here, since it would read the freed node
    // to go on.
    Free(node);
    // Only the first match goes.
    return;
  }
}
