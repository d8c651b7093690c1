// Exceptions in the frames of an older compiler, whose functions are in frames_code.s, with what
// its run-time library does for them.
#include "guest_test.h"

// The handler of structured exceptions is the same, but for the frame pointer that it goes on with.
#define _except_handler3 HandleStructured
#define ContinueInFrame EnterBlock
#include "crt/seh.c"

enum { kTyped = 0xE0000000 };

typedef struct Link {
  struct Link* next;
  void* handler;
} Link;

// What a function with try blocks keeps right below its frame pointer.
typedef struct Frame {
  void* stack;  // for the code behind a catch block
  Link link;
  int state;
} Frame;

typedef struct TryBlock {
  int first, last, last_in_catch;  // states
  u32 type;                        // 0 for every one
  void (*catch_block)(void);
} TryBlock;

// On the list while a catch block runs, for what that throws.
typedef struct Guard {
  Link link;
  const TryBlock* tries;
  Frame* frame;
  const TryBlock* caught;
  void* stack;
} Guard;

void PutFirst(Link* link);
__attribute__((noreturn)) void GoOnBehind(int address, Link* link);

static int HandleInCatch(EXCEPTION_RECORD* exception, Guard* guard);

// Offers an exception to those of the function's try blocks that lie between two states. Records in
// front of `link` are done with when one takes it.
static int Offer(EXCEPTION_RECORD* exception, const TryBlock* tries, Frame* frame, Link* link,
                 int first, int last) {
  const u32 type = exception->ExceptionCode - kTyped;
  for (const TryBlock* tried = tries; tried->catch_block; ++tried) {
    if (tried->first < first || tried->last > last) continue;
    if (frame->state < tried->first || frame->state > tried->last) continue;
    if (tried->type && tried->type != type) continue;
    RtlUnwind(link, NULL, exception, NULL);
    frame->state = tried->last + 1;
    Guard guard = {{NULL, HandleInCatch}, tries, frame, tried, frame->stack};
    PutFirst(&guard.link);
    const int next = CallInFrame(tried->catch_block, (Record*)frame);
    frame->stack = guard.stack;
    GoOnBehind(next, &frame->link);
  }
  return kContinueSearch;
}

static int HandleInCatch(EXCEPTION_RECORD* exception, Guard* guard) {
  if (exception->ExceptionFlags & kUnwinding) {
    guard->frame->stack = guard->stack;
    return kContinueSearch;
  }
  return Offer(exception, guard->tries, guard->frame, &guard->link, guard->caught->last + 1,
               guard->caught->last_in_catch);
}

int OfferToFrame(EXCEPTION_RECORD* exception, Link* link, const TryBlock* tries) {
  if (exception->ExceptionFlags & kUnwinding) return kContinueSearch;
  Frame* const frame = (Frame*)((void**)link - 1);
  return Offer(exception, tries, frame, link, 0, 0x7FFFFFFF);
}

void Throw(u32 type) {
  RaiseException(kTyped + type, 0, 0, NULL);
}

static u32 trail;
void Mark(u32 number) {
  trail = trail * 31 + number;
}

int Settles(int n);
int GoesOnInSettles(int n);
int Nests(int depth);
int Escapes(int n);
int Structured(int n);

TEST(catches_inside_catch_blocks) {
  EXPECT(Nests(Opaque(3)), 1003);
  SHOW(trail);
}

TEST(throws_out_of_catch_blocks) {
  EXPECT(Escapes(Opaque(16)), 77);
  SHOW(trail);
}

TEST(goes_on_in_a_function_that_catches_in_the_same_place) {
  EXPECT(Settles(Opaque(3)), 103);
  EXPECT(GoesOnInSettles(Opaque(4)), 104);
  SHOW(trail);
}

TEST(throws_out_of_the_blocks_of_structured_handlers) {
  EXPECT(Structured(Opaque(8)), 88);
  SHOW(trail);
}
