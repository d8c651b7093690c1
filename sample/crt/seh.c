// Structured exception handling for our guest programs: the handler that the compiler registers for
// each function with __try blocks.
#include "crt/win32.h"

enum { kUnwinding = 2, kExitUnwind = 4 };
enum { kContinueExecution = 0, kContinueSearch = 1 };
enum { kOutermost = -1 };

typedef struct Scope {
  int outer;
  int (*filter)(void);  // null for a __finally block
  void (*block)(void);
} Scope;

// On the stack of the function, with the two words in front of it.
typedef struct Record {
  struct Record* next;
  void* handler;
  const Scope* scopes;
  int level;
} Record;

// Calls a piece of the function that owns the record.
int CallInFrame(void (*code)(void), Record* record);
// Goes on in that function, and leaves everything above it on the stack.
__attribute__((noreturn)) void ContinueInFrame(void (*block)(void), Record* record);

static void RunFinallyBlocks(Record* record, int until) {
  while (record->level != until && record->level != kOutermost) {
    const Scope* const scope = &record->scopes[record->level];
    record->level = scope->outer;
    if (!scope->filter) CallInFrame(scope->block, record);
  }
}

int _except_handler3(EXCEPTION_RECORD* exception, Record* record, void* context, void* unused) {
  (void)unused;
  if (exception->ExceptionFlags & (kUnwinding | kExitUnwind)) {
    RunFinallyBlocks(record, kOutermost);
    return kContinueSearch;
  }
  EXCEPTION_POINTERS pointers = {exception, context};
  ((EXCEPTION_POINTERS**)record)[-1] = &pointers;
  for (int level = record->level; level != kOutermost; level = record->scopes[level].outer) {
    const Scope* const scope = &record->scopes[level];
    if (!scope->filter) continue;
    const int answer = CallInFrame((void (*)(void))scope->filter, record);
    if (answer < 0) return kContinueExecution;
    if (answer == 0) continue;
    RtlUnwind(record, NULL, exception, NULL);
    RunFinallyBlocks(record, level);
    record->level = scope->outer;
    ContinueInFrame(scope->block, record);
  }
  return kContinueSearch;
}
