// Where a translation ends, the program does, and says where it stood. fatal_code.s has the code.
#include "guest_test.h"

void Breakpoint(void);
FATAL_TEST(meets_a_breakpoint, "breakpoint/trap instruction at 004") {
  Breakpoint();
}

void Untranslated(void);
FATAL_TEST(meets_an_untranslated_instruction, "001: enter") {
  Untranslated();
}

void JumpsFar(void);
FATAL_TEST(meets_a_far_jump, "000: jmp") {
  JumpsFar();
}

void Undecodable(void);
FATAL_TEST(meets_bytes_that_are_no_instruction, "002: undecodable") {
  Undecodable();
}

void DividesByZero(void);
FATAL_TEST(divides_by_zero, "integer divide error (#DE) at 004") {
  DividesByZero();
}

extern u32 cases[2];
int ThroughTable(int index);
// Each call but the last must come back: first through the table as it was built, then with its
// second entry changed to another case, and at last with one that leads to no code.
FATAL_TEST(finds_another_address_in_a_jump_table, "004 to 00001234 outside lifted code") {
  EXPECT(ThroughTable(0), 10);
  EXPECT(ThroughTable(1), 20);
  u32* const second = &cases[Opaque(1)];
  *second = cases[0];
  // The second entry now equals the first, so index 1 gives 10 where it gave 20.
  EXPECT(ThroughTable(1), 10);
  *second = 0x1234;
  ThroughTable(1);
}

void LeavesTheCode(int leave);
FATAL_TEST(branches_out_of_the_code, "006 to 004") {
  // This call has to return, or the next one would never be made.
  LeavesTheCode(0);
  LeavesTheCode(1);
}

void ExpectsNoReturn(void);
FATAL_TEST(comes_back_from_a_call_that_never_returns, "returned from a no-return call at 004") {
  ExpectsNoReturn();
}

FATAL_TEST(calls_an_address_that_is_no_code, "indirect branch to 00001234 from 004") {
  ((void (*)(void))Opaque(0x1234))();
}

FATAL_TEST(has_no_handler_for_an_exception, "unhandled guest exception 00000123 raised from 004") {
  RaiseException(0x123, 0, 0, NULL);
}

// Counting up from 0, depth stays clear of -1 until the stack is gone. The outer Opaque leaves
// work after the call, so that the compiler cannot turn the recursion into a loop.
static __attribute__((noinline)) int Descend(int depth) {
  return depth == Opaque(-1) ? 0 : Opaque(Descend(depth + 1));
}
static DWORD WINAPI DescendForever(void* depth) {
  return (DWORD)Descend((int)depth);
}
FATAL_TEST(overflows_its_stack, "guest stack exhausted delivering an access violation at 00") {
  // The overflow happens on the new thread's stack, while this one waits without a limit.
  WaitForSingleObject(CreateThread(NULL, 0, DescendForever, NULL, 0, NULL), INFINITE);
}
