// A callee finds every register and flag as the guest left it, and the caller takes all of them
// back.
#include "guest_test.h"

void CallsWithEveryRegister(void);

TEST(has_complete_registers_at_every_transfer) {
  CallsWithEveryRegister();
}
