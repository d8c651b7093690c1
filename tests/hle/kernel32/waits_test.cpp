// Named objects, thread handles and refusals. Who gets through when: wait_schedules_test.cpp.
#include <gtest/gtest.h>

#include <chrono>

#include "hle/kernel32/objects.h"
#include "runtime/guest_process.h"

namespace recomp {
namespace {

// The pseudo handle that stands for the calling thread, -2 in 32 bits.
constexpr uint32_t kCurrentThread = 0xFFFFFFFE;
// Also passed as a handle below, where the same bits are the pseudo handle of the current process.
constexpr uint32_t kFailed = 0xFFFFFFFF;
constexpr uint32_t kForever = 0xFFFFFFFF;

class Waits : public testing::Test {
 protected:
  template <class... Args>
  uint32_t Call(const char* name, const Args&... args) {
    // Presets the last error, so that a 0 expected afterwards proves that the call wrote it and no
    // code is left over from an earlier call.
    hle::SetLastError(kUntouched);
    return guest_.Kernel(name, args...);
  }

  static constexpr uint32_t kUntouched = 0xABCD;
  GuestProcess guest_;
};

TEST_F(Waits, FindNamedObjectsAgain) {
  const uint32_t event = Call("CreateEventA", 0, 1, 0, "Ready");
  EXPECT_EQ(hle::GetLastError(), 0u);
  Call("SetEvent", event);

  // The parameters of a second creation do not count.
  const uint32_t again = Call("CreateEventW", 0, 0, 0, u"Ready");
  EXPECT_EQ(hle::GetLastError(), 183u);
  EXPECT_NE(again, event);
  // Two waits succeed because the event stayed manual-reset and set. Had the second creation's
  // auto-reset counted, the first wait would have used the signal up and the next would give 258.
  EXPECT_EQ(Call("WaitForSingleObject", again, 0), 0u);
  EXPECT_EQ(Call("WaitForSingleObject", again, 0), 0u);

  // Names differ in case, and the object is what it is.
  EXPECT_NE(Call("CreateMutexA", 0, 0, "ready"), 0u);
  EXPECT_EQ(hle::GetLastError(), 0u);
  // The name belongs to an event, so 183 comes back, and the result does not work as a semaphore.
  const uint32_t no_semaphore = Call("CreateSemaphoreA", 0, 1, 1, "Ready");
  EXPECT_EQ(hle::GetLastError(), 183u);
  EXPECT_EQ(Call("ReleaseSemaphore", no_semaphore, 1, 0), 0u);

  // Opening creates nothing: a name held by another type and a name held by nobody both give 0 and
  // error 2.
  EXPECT_EQ(Call("OpenMutexA", 0, 0, "Ready"), 0u);
  EXPECT_EQ(hle::GetLastError(), 2u);
  EXPECT_EQ(Call("OpenMutexA", 0, 0, "nobody's"), 0u);
  EXPECT_EQ(hle::GetLastError(), 2u);
  const uint32_t mutex = Call("OpenMutexA", 0, 0, "ready");
  EXPECT_EQ(Call("WaitForSingleObject", mutex, 0), 0u);
  EXPECT_EQ(Call("ReleaseMutex", mutex), 1u);
}

TEST_F(Waits, ForgetANameWithItsLastHandle) {
  const uint32_t event = Call("CreateEventA", 0, 1, 1, "Turn");
  const uint32_t copy = guest_.Alloc(4);
  // The handle -1 is the current process on both sides. The copy alone keeps the name alive once
  // the first handle is closed.
  Call("DuplicateHandle", -1, event, -1, copy, 0, 0, 0);
  Call("CloseHandle", event);
  const uint32_t second = Call("CreateEventA", 0, 1, 0, "Turn");
  EXPECT_EQ(hle::GetLastError(), 183u);
  // Success shows that this is the first event, which began set; a new one would have begun unset.
  EXPECT_EQ(Call("WaitForSingleObject", second, 0), 0u);
  Call("CloseHandle", Rd32(copy));

  // What still holds the object, like a wait, does not hold the name.
  const auto held = GetHandle(second);
  Call("CloseHandle", second);
  const uint32_t anew = Call("CreateEventA", 0, 1, 0, "Turn");
  EXPECT_EQ(hle::GetLastError(), 0u);
  // The held event is still set, so the timeout proves that a new object has taken the name.
  EXPECT_EQ(Call("WaitForSingleObject", anew, 0), 258u);

  Call("CloseHandle", Call("CreateMutexA", 0, 0, "Lock"));
  EXPECT_EQ(Call("OpenMutexA", 0, 0, "Lock"), 0u);
  EXPECT_EQ(hle::GetLastError(), 2u);
}

TEST_F(Waits, TakeAMutexAtItsCreation) {
  const uint32_t mutex = Call("CreateMutexA", 0, 1, "owned");
  // Asking for ownership counts here although the mutex exists: the thread now holds it twice, so
  // two releases succeed and the third fails.
  Call("CreateMutexA", 0, 1, "owned");
  EXPECT_EQ(Call("ReleaseMutex", mutex), 1u);
  EXPECT_EQ(Call("ReleaseMutex", mutex), 1u);
  EXPECT_EQ(Call("ReleaseMutex", mutex), 0u);
}

TEST_F(Waits, RefuseWhatCannotBeWaitedFor) {
  const uint32_t event = Call("CreateEventA", 0, 0, 1, 0);
  const uint32_t stream = Call("GetStdHandle", -11);
  // Null, a number that was never handed out, a handle of something that cannot be waited for, and
  // a pseudo handle.
  for (const uint32_t handle : {0u, event + 4000, stream, kFailed}) {
    EXPECT_EQ(Call("WaitForSingleObject", handle, 0), kFailed);
    EXPECT_EQ(hle::GetLastError(), 6u);
    // The event is set and stands first, so a wait that took objects before it had checked the
    // whole list would use it up.
    const uint32_t list = guest_.Words({event, handle});
    EXPECT_EQ(Call("WaitForMultipleObjects", 2, list, 0, 0), kFailed);
    EXPECT_EQ(hle::GetLastError(), 6u);
  }
  EXPECT_EQ(Call("WaitForMultipleObjects", 2, guest_.Words({event, event}), 1, 0), kFailed);
  EXPECT_EQ(hle::GetLastError(), 87u);
  // Waiting for any of no objects could never end without a timeout, so it is refused.
  EXPECT_EQ(Call("WaitForMultipleObjects", 0, 0, 0, kForever), kFailed);
  EXPECT_EQ(hle::GetLastError(), 87u);
  // None of these took the event.
  EXPECT_EQ(Call("WaitForSingleObjectEx", event, 0, 1), 0u);

  // The game's first thread has no object.
  EXPECT_EQ(Call("WaitForSingleObject", kCurrentThread, 0), kFailed);
  EXPECT_EQ(hle::GetLastError(), 6u);
}

TEST_F(Waits, RefuseSemaphoresThatCannotBe) {
  // The maximum must be at least 1 and the initial count must lie between 0 and the maximum.
  const struct { int initial, maximum; } cases[] = {{0, 0}, {-1, 1}, {2, 1}, {0, -1}};
  for (const auto& [initial, maximum] : cases) {
    EXPECT_EQ(Call("CreateSemaphoreW", 0, initial, maximum, 0), 0u) << initial << " " << maximum;
    EXPECT_EQ(hle::GetLastError(), 87u);
  }
  const uint32_t semaphore = Call("CreateSemaphoreA", 0, 1, 2, 0);
  // A count of 1 plus 2 would pass the maximum of 2, so nothing is added.
  EXPECT_EQ(Call("ReleaseSemaphore", semaphore, 2, 0), 0u);
  EXPECT_EQ(hle::GetLastError(), 298u);
  EXPECT_EQ(Call("ReleaseSemaphore", Call("CreateEventA", 0, 0, 0, 0), 1, 0), 0u);
  EXPECT_EQ(hle::GetLastError(), 6u);
}

TEST_F(Waits, ForgetAPulseThatDidNotEndThem) {
  const uint32_t event = Call("CreateEventA", 0, 0, 0, 0);
  const uint32_t never = Call("CreateEventA", 0, 0, 0, 0);
  const uint32_t both = guest_.Words({event, never});
  const gaddr entry = guest_.Function(1, [&](Ctx&) {
    // Each pulse satisfies only half of this wait for both, so it runs out after 50 ms. The next
    // wait then shows that no pulse was kept for later.
    EXPECT_EQ(Call("WaitForMultipleObjects", 2, both, 1, 50), 258u);
    EXPECT_EQ(Call("WaitForSingleObject", event, 0), 258u);
    return 0;
  });
  // The guest function uses locals by reference, so the loop below must not end before the thread
  // does. It pulses after each 1 ms timeout.
  const uint32_t thread = Call("CreateThread", 0, 0, entry, 0, 0, 0);
  while (Call("WaitForSingleObject", thread, 1) == 258) Call("PulseEvent", event);
}

TEST_F(Waits, LastUntilTheirDeadline) {
  using std::chrono::steady_clock;
  const uint32_t event = Call("CreateEventA", 0, 0, 0, 0);
  const auto start = steady_clock::now();
  EXPECT_EQ(Call("WaitForSingleObject", event, 20), 258u);
  EXPECT_EQ(Call("WaitForMultipleObjects", 0, 0, 0, 20), 258u);
  // The two waits follow each other, so their 20 ms add up.
  EXPECT_GE(steady_clock::now() - start, std::chrono::milliseconds(40));
  // All of no objects are ready at once, whereas any of none, above, waits out its time.
  EXPECT_EQ(Call("WaitForMultipleObjects", 0, 0, 1, kForever), 0u);
}

}  // namespace
}  // namespace recomp
