// Exceptions in the frames of an older compiler, whose functions are in frames_code.s, with what
// its run-time library does for them.
#include "guest_test.h"

// The handler of structured exceptions is the same, but for the frame pointer that it goes on with.
#define _except_handler3 HandleStructured
#define ContinueInFrame EnterBlock
#include "crt/seh.c"
#include "crt/user32.h"

enum { kTyped = 0xE0000000, kAgain = kTyped };  // kAgain throws what has been caught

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
void TakeFirst(void);
__attribute__((noreturn)) void GoOnBehind(int address, Link* link);

static int HandleInCatch(EXCEPTION_RECORD* exception, Guard* guard);

// As the system's own record does, which GoOnBehind takes off the list.
static int PassOn(void) {
  return kContinueSearch;
}

// The address behind the try block; 0 when the exception is thrown again.
static __attribute__((noinline)) int CallCatchBlock(const TryBlock* tries, Frame* frame,
                                                    const TryBlock* caught) {
  Guard guard = {{NULL, HandleInCatch}, tries, frame, caught, frame->stack};
  volatile int next = 0;
  __try {
    PutFirst(&guard.link);
    next = CallInFrame(caught->catch_block, (Record*)frame);
    TakeFirst();
  } __except (GetExceptionCode() == kAgain) {
    frame->state = caught->last + 1;
  }
  frame->stack = guard.stack;
  return next;
}

// Offers an exception to those of the function's try blocks that lie between two states. Records in
// front of `link` are done with when one takes it.
static int Offer(EXCEPTION_RECORD* exception, const TryBlock* tries, Frame* frame, Link* link,
                 int first, int last) {
  const u32 type = exception->ExceptionCode - kTyped;
  const int state = frame->state;
  for (const TryBlock* tried = tries; tried->catch_block; ++tried) {
    if (tried->first < first || tried->last > last) continue;
    if (state < tried->first || state > tried->last) continue;
    if (tried->type && tried->type != type) continue;
    RtlUnwind(link, NULL, exception, NULL);
    exception->ExceptionFlags &= ~kUnwinding;
    frame->state = tried->last + 1;
    Link system = {NULL, PassOn};
    PutFirst(&system);
    const int next = CallCatchBlock(tries, frame, tried);
    if (next) GoOnBehind(next, &frame->link);
    TakeFirst();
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

static void WINAPI ThrowAtTimer(HWND window, UINT message, u32 type, DWORD time) {
  (void)window, (void)message, (void)time;
  RaiseException(kTyped + type, 0, 0, NULL);
}

// Odd types come through the system, from a procedure that it calls back.
void Throw(u32 type) {
  const MSG timer = {.message = WM_TIMER, .wParam = type, .lParam = (LPARAM)ThrowAtTimer};
  if (type % 2) DispatchMessageA(&timer);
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
int Finishes(int n);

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

// The functions call these blocks themselves.
TEST(throws_out_of_finally_blocks_that_end_no_exception) {
  EXPECT(Finishes(Opaque(8)), 55);
  SHOW(trail);
}
