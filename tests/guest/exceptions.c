// Structured exceptions: jumps out of handlers, calls and faulting accesses into the frame that
// takes them.
#include "guest_test.h"

#define NOINLINE __attribute__((noinline))

enum { kOurs = 0xE0000001, kOther = 0xE0000002 };

static u32 trail;
static void Pass(int mark) {
  trail = trail * 16 + (u32)mark;
}

static NOINLINE void Throw(DWORD code) {
  Pass(1);
  RaiseException(code, 0, 0, NULL);
  Pass(2);
}

static NOINLINE int Catch(DWORD thrown, DWORD taken) {
  int result = Opaque(5);
  __try {
    Throw(thrown);
    result = 7;
  } __except (GetExceptionCode() == taken) {
    Pass(3);
    result += 10;
  }
  Pass(4);
  return result;
}

TEST(takes_an_exception_from_a_call) {
  EXPECT(Catch(kOurs, kOurs), 15);
  EXPECT(trail, 0x134);
}

// The inner frame does not want it: the outer one goes on, and the inner one's code never does.
TEST(passes_an_exception_to_the_outer_frame) {
  int result = 0;
  __try {
    result = Catch(kOther, kOurs);
  } __except (EXCEPTION_EXECUTE_HANDLER) {
    Pass(5);
  }
  EXPECT(result, 0);
  EXPECT(trail, 0x15);
}

static NOINLINE void Clean(DWORD code) {
  __try {
    __try {
      Throw(code);
    } __finally {
      Pass(6);
    }
  } __finally {
    Pass(7);
  }
  Pass(8);
}

TEST(runs_finally_blocks_on_the_way) {
  __try {
    Clean(kOurs);
  } __except (EXCEPTION_EXECUTE_HANDLER) {
    Pass(9);
  }
  EXPECT(trail, 0x1679);
  trail = 0;
  __try {
    Clean(kOurs);
  } __except (Pass(0xA), EXCEPTION_CONTINUE_EXECUTION) {
    Pass(9);
  }
  EXPECT(trail, 0x1A2678);
}

// Only the activation whose frame took it goes on.
static NOINLINE int Descend(int depth, int taker) {
  int result = depth;
  __try {
    if (depth != 0) {
      result += 100 * Descend(depth - 1, taker);
    } else {
      Throw(kOurs);
    }
  } __except (depth == taker) {
    Pass(depth);
    result = 50;
  }
  return result;
}

TEST(finds_the_right_one_of_many_activations) {
  EXPECT(Descend(Opaque(4), 2), 100 * (100 * 50 + 3) + 4);
  EXPECT(trail, 0x12);
}

static NOINLINE int Twice(void) {
  int result = Opaque(1);
  __try {
    __try {
      Throw(kOurs);
    } __except (EXCEPTION_EXECUTE_HANDLER) {
      Pass(3);
      Throw(kOther);  // from the handler's block into the same frame
    }
  } __except (EXCEPTION_EXECUTE_HANDLER) {
    result += 20;
  }
  return result;
}

TEST(takes_a_second_exception_in_the_same_frame) {
  EXPECT(Twice(), 21);
  EXPECT(trail, 0x131);
}

static __attribute__((noinline, noreturn)) void Abandon(void) {
  RaiseException(kOurs, 0, 0, NULL);
  __builtin_unreachable();
}

// Nothing follows the call in this function, and an exception is the only way out of it.
static __attribute__((noinline, noreturn)) void Give(int mark) {
  Pass(mark);
  Abandon();
}

TEST(leaves_a_call_that_never_returns) {
  __try {
    Give(Opaque(5));
  } __except (EXCEPTION_EXECUTE_HANDLER) {
    Pass(6);
  }
  EXPECT(trail, 0x56);
}

static int* volatile nowhere;

// The access is the first thing that the function does, and nothing else in it can fail.
static NOINLINE int Read(const int* from) {
  return *from + 1;
}
static NOINLINE void Write(int* to) {
  *to = 5;
}

static NOINLINE DWORD FaultIn(int write) {
  DWORD seen = 0;
  __try {
    if (write) {
      Write(nowhere + 2);
    } else {
      Pass(Read(nowhere));
    }
  } __except (seen = GetExceptionInformation()->ExceptionRecord->ExceptionInformation[0] * 256 +
                     GetExceptionInformation()->ExceptionRecord->ExceptionInformation[1],
              GetExceptionCode() == (DWORD)EXCEPTION_ACCESS_VIOLATION) {
    return seen + 1000;
  }
  return 0;
}

TEST(takes_faults_where_they_happen) {
  EXPECT(FaultIn(0), 1000);
  EXPECT(FaultIn(1), 1000 + 256 + 8);
  EXPECT(trail, 0);
}

// exceptions_code.s has this one: the function with the handler makes the access itself.
int FaultAtHome(const int* from);

TEST(takes_a_fault_in_the_very_function) {
  const int seven = 7;
  EXPECT(FaultAtHome(&seven), 7);
  EXPECT(FaultAtHome(nowhere), 77);
}

// The access comes before the callee's own frame stands, while ebp still names its caller's.
int FaultInPrologue(const int* from);

static NOINLINE int CallPrologue(void) {
  int result = Opaque(1);
  __try {
    FaultInPrologue(nowhere);
    Pass(2);
  } __except (EXCEPTION_EXECUTE_HANDLER) {
    Pass(3);
    result = 40;
  }
  Pass(4);
  return result;
}

TEST(a_callee_leaves_its_callers_exception_alone) {
  EXPECT(CallPrologue(), 40);
  EXPECT(trail, 0x34);
}

int CountDown(int rounds);

TEST(jumps_out_of_functions_with_handlers_leave_nothing_behind) {
  EXPECT(CountDown(4000000), 7);
}

static NOINLINE int FaultWhileHandling(void) {
  int result = 0;
  __try {
    Throw(kOurs);
  } __except (FaultIn(0) == 1000 ? EXCEPTION_EXECUTE_HANDLER : EXCEPTION_CONTINUE_SEARCH) {
    result = 60;
  }
  return result;
}

TEST(faults_inside_a_filter) {
  EXPECT(FaultWhileHandling(), 60);
}
