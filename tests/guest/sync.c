// What keeps threads in step: events, critical sections and timers.
#include "guest_test.h"

#define NOINLINE __attribute__((noinline))

enum { kThreads = 4, kRounds = 2000 };

static HANDLE Start(DWORD(WINAPI* body)(void*), void* parameter) {
  return CreateThread(NULL, 0, body, parameter, 0, NULL);
}

static HANDLE gate;
static CRITICAL_SECTION section;
// guarded is a plain variable that only the critical section protects, while interlocked is
// changed outside it by atomic increments alone.
static u32 guarded, interlocked;
static DWORD slot;

static DWORD WINAPI Count(void* first) {
  // Each thread stores its own number, 1 to 4, in the same slot and adds it in each round. A slot
  // shared between threads would spoil the sum.
  TlsSetValue(slot, first);
  WaitForSingleObject(gate, INFINITE);
  for (int round = 0; round < kRounds; ++round) {
    EnterCriticalSection(&section);
    // Entered twice on purpose: the owner must not block itself, and others may enter only after
    // the second leave.
    EnterCriticalSection(&section);
    guarded += (u32)TlsGetValue(slot);
    LeaveCriticalSection(&section);
    LeaveCriticalSection(&section);
    InterlockedIncrement(&interlocked);
  }
  return 0;
}

WINDOWS_TEST(counts_with_many_threads) {
  HANDLE threads[kThreads];
  InitializeCriticalSection(&section);
  slot = TlsAlloc();
  // A manual-reset event, so a single SetEvent releases all the threads and they compete from the
  // start.
  gate = CreateEventA(NULL, 1, 0, NULL);
  for (u32 i = 0; i < kThreads; ++i) threads[i] = Start(Count, (void*)(i + 1));
  SetEvent(gate);
  EXPECT(WaitForMultipleObjects(kThreads, threads, 1, INFINITE), WAIT_OBJECT_0);
  // 2000 rounds of 10 make 20000.
  EXPECT(guarded, kRounds * (1 + 2 + 3 + 4));
  EXPECT(interlocked, kRounds * kThreads);
  // This thread stored nothing in the slot, so the values of the others must not show here.
  EXPECT(TlsGetValue(slot), NULL);
}

// Auto-reset events that hand the turn back and forth. Only the thread whose turn it is touches
// ball, which is neither volatile nor locked.
static HANDLE ours, theirs;
static u32 ball;

static DWORD WINAPI PlayBack(void* unused) {
  (void)unused;
  for (int round = 0; round < kRounds; ++round) {
    WaitForSingleObject(theirs, INFINITE);
    ball = ball * 3 + 1;
    SetEvent(ours);
  }
  return 0;
}

// What one thread writes before it sets an event is there for the thread that the event releases.
WINDOWS_TEST(passes_data_along_with_events) {
  ours = CreateEventA(NULL, 0, 0, NULL);
  theirs = CreateEventA(NULL, 0, 0, NULL);
  Start(PlayBack, NULL);
  u32 expected = 0;
  for (int round = 0; round < kRounds; ++round) {
    // Must come before SetEvent, which gives ball away until the wait returns. The first round
    // makes 0 into 0x55, or 85, and the other thread makes that 256; the second gives 341 and then
    // 1024.
    ball ^= 0x55;
    SetEvent(theirs);
    WaitForSingleObject(ours, INFINITE);
    expected = (expected ^ 0x55) * 3 + 1;
  }
  EXPECT(ball, expected);
}

// One bit for each place that must not be reached: 1 after a nested call, 2 in the __finally
// block, 4 behind it.
static volatile u32 trail;

// Six calls deep when started with 5. The write after the inner call leaves each of them something
// to do on return.
static NOINLINE void Leave(int depth) {
  if (depth > 0) {
    Leave(depth - 1);
  } else {
    ExitThread(3);
  }
  trail |= 1;
}

static DWORD WINAPI LeaveFromBelow(void* unused) {
  (void)unused;
  __try {
    Leave(Opaque(5));
  } __finally {
    trail |= 2;
  }
  trail |= 4;
  return 0;
}

// Nothing that the thread still had to do is done.
WINDOWS_TEST(ends_a_thread_in_the_middle_of_its_calls) {
  DWORD id = 0;
  const HANDLE thread = CreateThread(NULL, 0, LeaveFromBelow, NULL, CREATE_SUSPENDED, &id);
  EXPECT(WaitForSingleObject(thread, 0), WAIT_TIMEOUT);
  // The result is the suspend count from before the call, 1 for a thread created suspended.
  EXPECT(ResumeThread(thread), 1);
  EXPECT(WaitForSingleObject(thread, INFINITE), WAIT_OBJECT_0);
  EXPECT(trail, 0);
  EXPECT(id != 0 && id != GetCurrentThreadId(), 1);
}

static u32 ticks;

static void WINAPI Tick(unsigned timer, unsigned message, DWORD user, DWORD first, DWORD second) {
  (void)message, (void)first, (void)second;
  // Acts on the fifth tick. The timer is stopped before the event is set, as the test reads ticks
  // right after it wakes.
  if (++ticks < 5) return;
  timeKillEvent(timer);
  SetEvent((HANDLE)user);
}

WINDOWS_TEST(runs_timers_beside_the_game) {
  const HANDLE enough = CreateEventA(NULL, 0, 0, NULL);
  EXPECT(timeSetEvent(1, 0, Tick, (DWORD)enough, TIME_PERIODIC), 1);
  EXPECT(WaitForSingleObject(enough, INFINITE), WAIT_OBJECT_0);
  EXPECT(ticks, 5);
}

static DWORD WINAPI WaitForEver(void* event) {
  return WaitForSingleObject(event, INFINITE);
}

// Games leave their helpers asleep when they return from their entry point.
WINDOWS_TEST(ends_while_other_threads_wait) {
  Start(WaitForEver, CreateEventA(NULL, 0, 0, NULL));
  const HANDLE ticked = CreateEventA(NULL, 0, 0, NULL);
  // Makes the single tick of this timer count as the fifth, so that Tick sets the event.
  ticks = 4;
  timeSetEvent(1, 0, Tick, (DWORD)ticked, TIME_ONESHOT);
  EXPECT(WaitForSingleObject(ticked, INFINITE), WAIT_OBJECT_0);
}
