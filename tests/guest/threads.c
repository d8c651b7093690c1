// Several guest threads at once.
#include "guest_test.h"

enum { kThreads = 4, kTimes = 200000 };

static long counter;
static BOOL volatile go;

static DWORD WINAPI Count(void* parameter) {
  // Holds the threads until all have been created, so that they really run side by side. go is
  // volatile, so each pass reads it anew.
  while (!go) {  // a loop that reads nothing else
  }
  double sum = 0;
  for (int i = 0; i < kTimes; ++i) {
    // The lock prefix makes the increment indivisible; without it, two threads could read the same
    // value and lose a count.
    __asm__ volatile("lock; incl %0" : "+m"(counter) : : "cc");
    sum += 0.5;
  }
  *(double*)parameter = sum;
  return 0;
}

WINDOWS_TEST(threads_lose_no_update) {
  HANDLE threads[kThreads];
  double sums[kThreads];
  for (int i = 0; i < kThreads; ++i) {
    threads[i] = CreateThread(NULL, 0, Count, &sums[i], 0, NULL);
  }
  go = 1;
  for (int i = 0; i < kThreads; ++i) {
    // The sums lie on this function's stack, so it must not return before the threads are done.
    // Each is exactly 100000, as multiples of 0.5 add up without rounding.
    WaitForSingleObject(threads[i], INFINITE);
    EXPECT(sums[i], kTimes / 2);
  }
  EXPECT(counter, kThreads * kTimes);
}

enum { MEM_COMMIT = 0x1000, MEM_RESERVE = 0x2000, PAGE_READWRITE = 4 };

static __attribute__((noinline)) int Add(int* pages, int a, int b) {
  // Byte 20000 lies in the fifth page and pages[100], at byte 400, in the first, so the function
  // faults twice. The result is 60 + 0 + 12 - 5 = 67, which needs a and b intact after both
  // faults.
  pages[5000] = a * b;
  return pages[5000] + pages[100] + a - b;
}

static int CommitPage(EXCEPTION_POINTERS* exception) {
  // The second value of an access violation is the address that was touched. Committing one byte
  // there commits its whole page.
  void* const address = (void*)exception->ExceptionRecord->ExceptionInformation[1];
  return VirtualAlloc(address, 1, MEM_COMMIT, PAGE_READWRITE) ? EXCEPTION_CONTINUE_EXECUTION
                                                              : EXCEPTION_CONTINUE_SEARCH;
}

// The access runs again, with everything else as it was.
WINDOWS_TEST(goes_on_after_a_handler_has_made_memory) {
  // Only reserves the addresses, so the first touch of each page faults.
  int* const pages = VirtualAlloc(NULL, 1 << 16, MEM_RESERVE, PAGE_READWRITE);
  int sum = 0;
  __try {
    sum = Add(pages, Opaque(12), Opaque(5));
  } __except (CommitPage(GetExceptionInformation())) {
    sum = -1;
  }
  EXPECT(sum, 67);
}

static int touched;

static __attribute__((noinline)) void Leave(void) {
  ExitThread(5);
}

static DWORD WINAPI LeaveGuarded(void* unused) {
  (void)unused;
  __try {
    Leave();
  } __except (EXCEPTION_EXECUTE_HANDLER) {
    // The filter accepts any exception, so a 1 would mean that the thread's end was mistaken for
    // one, and a 2 that the thread went on.
    touched = 1;
  }
  touched = 2;
  return 0;
}

// The end of a thread travels like an exception, but it is none.
WINDOWS_TEST(a_thread_ends_through_exception_handlers) {
  const HANDLE thread = CreateThread(NULL, 0, LeaveGuarded, NULL, 0, NULL);
  EXPECT(WaitForSingleObject(thread, INFINITE), 0);
  EXPECT(touched, 0);
}
