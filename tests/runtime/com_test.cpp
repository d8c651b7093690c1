/*
 * Checks the bridge that lets guest code hold and call host objects. Publish hands an object to
 * the bridge and gives back a guest address whose first word points to a vtable; a call through a
 * vtable entry reaches the registered handler, which finds the object again by that address. The
 * tests follow objects from the first call to the last Release, also across threads and at the end
 * of the process, then look at class registration and strings.
 */
#include "runtime/imports/com.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "runtime/guest_process.h"

namespace recomp {
namespace {

struct Counter : com::Object {
  uint32_t value = 0;
};
struct Other : com::Object {};

// Runs a function when it is destroyed.
struct Farewell : com::Object {
  explicit Farewell(std::function<void()> f) : on_end(std::move(f)) {}
  ~Farewell() override { on_end(); }
  std::function<void()> on_end;
};

// com::As gives null for an address that holds no Counter, and the guest then gets an error code
// instead of a sum.
uint64_t hle_ICounter_Add(Ctx& c) {
  auto* const counter = com::As<Counter>(hle::Arg32(c, 0));
  const uint32_t summand = hle::Arg32(c, 1);
  return counter ? counter->value += summand : com::kE_INVALIDARG;
}
const hle::Registrar r_ICounter_Add("test.dll", "ICounter::Add", 2, hle_ICounter_Add);

class ComBridge : public testing::Test {
 protected:
  uint32_t Publish(std::shared_ptr<com::Object> object) {
    return com::Publish(std::move(object), vtable);
  }

  GuestProcess guest;
  // Must stay behind guest: members are initialized in this order, and the vtable needs a guest
  // process to live in.
  const uint32_t vtable = com::Vtable("test.dll", "ICounter", {"QueryInterface", "Add"});
};

TEST_F(ComBridge, LeadsTheGuestsCallsToTheObject) {
  const auto counter = std::make_shared<Counter>();
  const uint32_t address = Publish(counter);
  EXPECT_EQ((Rd<std::array<uint32_t, 4>>(address)), (std::array{vtable, 0x4D4F4352u, address, 0u}));
  EXPECT_EQ(counter->guest, address);

  const auto call = [&](uint32_t object) {
    // The entry is read from the first object's vtable whatever object is passed, so that the
    // handler itself has to notice a wrong one.
    return guest.Call(Rd32(Rd32(address) + 4), object, 20);  // the second method
  };
  EXPECT_EQ(call(address), 20u);
  EXPECT_EQ(call(address), 40u);
  EXPECT_EQ(counter->value, 40u);
  EXPECT_EQ(call(Publish(std::make_shared<Other>())), com::kE_INVALIDARG);
  EXPECT_EQ(call(address + 4), com::kE_INVALIDARG);

  EXPECT_EXIT(guest.Call(Rd32(vtable), address), testing::ExitedWithCode(3),
              "FATAL: unimplemented import test.dll!ICounter::QueryInterface called \\(return "
              "address 7F0FFFF0\\)\n");
}

TEST_F(ComBridge, BuildsOneVtableForAnInterface) {
  // The interface's name alone is the key: another library and other methods still give the first
  // vtable.
  EXPECT_EQ(com::Vtable("other.dll", "ICounter", {"Something"}), vtable);
  EXPECT_NE(com::Vtable("test.dll", "ICounter2", {"QueryInterface", "Add"}), vtable);
}

TEST_F(ComBridge, ForgetsAnObjectWithItsLastReference) {
  bool destroyed = false;
  const uint32_t address = Publish(std::make_shared<Farewell>([&] { destroyed = true; }));
  EXPECT_EQ(com::AddRef(address), 2u);
  EXPECT_EQ(com::AddRef(address), 3u);
  EXPECT_EQ(com::Release(address), 2u);
  EXPECT_EQ(com::Release(address), 1u);
  // Stands for a handler that is still running: this pointer keeps the object alive past its last
  // Release.
  std::shared_ptr<com::Object> in_use = com::Lookup(address);
  EXPECT_EQ(com::Release(address), 0u);

  EXPECT_EQ(Rd64(address), 0u);
  EXPECT_EQ(com::Lookup(address), nullptr);
  const auto dies = testing::ExitedWithCode(3);
  char message[80];
  std::snprintf(message, sizeof message, "FATAL: Release on unknown COM object %08X\n", address);
  EXPECT_EXIT(com::Release(address), dies, message);
  EXPECT_EXIT(com::AddRef(0x1234), dies, "FATAL: AddRef on unknown COM object 00001234\n");

  EXPECT_FALSE(destroyed) << "a handler still works with it";
  in_use.reset();
  EXPECT_TRUE(destroyed);
}

// Destructors release further objects, and may wait for threads that use the bridge themselves.
TEST_F(ComBridge, DestroysObjectsBehindItsLock) {
  const uint32_t inner = Publish(std::make_shared<Other>());
  // The destructor waits for another thread's Release. Were it run under the bridge's lock, that
  // thread could not get in and the join would never return.
  const uint32_t outer = Publish(std::make_shared<Farewell>(
      [&] { std::thread([&] { EXPECT_EQ(com::Release(inner), 0u); }).join(); }));
  EXPECT_EQ(com::Release(outer), 0u);
  EXPECT_EQ(com::Lookup(inner), nullptr);
}

TEST_F(ComBridge, CountsReferencesOfSeveralThreads) {
  constexpr int kThreads = 4, kRounds = 5000;
  std::atomic<int> destroyed = 0;
  const uint32_t shared = Publish(std::make_shared<Farewell>([&] { ++destroyed; }));
  // One reference for each thread; Publish has already made the first, so three are added.
  for (int i = 1; i < kThreads; ++i) com::AddRef(shared);
  {
    // The jthreads join when this block ends, before the counts are checked.
    std::vector<std::jthread> threads;
    for (int t = 0; t < kThreads; ++t) {
      threads.emplace_back([&] {
        for (int i = 0; i < kRounds; ++i) {
          com::AddRef(shared);
          const uint32_t own = Publish(std::make_shared<Farewell>([&] { ++destroyed; }));
          EXPECT_EQ(com::Release(own), 0u);
          com::Release(shared);
        }
        com::Release(shared);
      });
    }
  }
  EXPECT_EQ(com::Lookup(shared), nullptr);
  // 4 * 5000 short-lived objects and the shared one: 20001.
  EXPECT_EQ(destroyed, kThreads * kRounds + 1);
}

TEST_F(ComBridge, FindsTheClassThatWasRegisteredFirst) {
  static constexpr guest::GUID kClass{0xC1A55, 2, 3, {4, 5, 6, 7, 8, 9, 10, 11}};
  const com::CreateFn first = [](uint32_t, uint32_t*) { return com::kS_OK; };
  const com::CreateFn second = [](uint32_t, uint32_t*) { return com::kE_NOINTERFACE; };
  com::RegisterCoClass(kClass, first);
  com::RegisterCoClass(kClass, second);
  guest::GUID unknown = kClass;
  // Only one bit of the last byte differs, so the whole GUID must be compared.
  unknown.Data4[7] ^= 1;
  EXPECT_EQ(com::FindCoClass(guest.Put(kClass)), first);
  EXPECT_EQ(com::FindCoClass(guest.Put(unknown)), nullptr);
  EXPECT_EQ(com::FindCoClass(0), nullptr);
  EXPECT_FALSE(com::GuidEq(0, {}));
}

// Objects that the game never released stay alone: threads may still use them, and what their
// destructors call is gone by then.
TEST_F(ComBridge, LeavesObjectsAloneAtTheEndOfTheProcess) {
  const auto end = [&] {
    // The object is still published at exit; its message would break the pattern, which demands an
    // empty stderr.
    Publish(std::make_shared<Farewell>([] { std::fputs("destroyed\n", stderr); }));
    std::exit(0);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "^$");
}

TEST_F(ComBridge, MakesStringsWithTheirLengthInFront) {
  // The length is given since the zero in the middle would otherwise end the text.
  const uint32_t text = com::AllocBstr(std::u16string_view(u"a\0b", 3));
  // Three characters of two bytes; the terminator, read as the top 16 bits below, is not counted.
  EXPECT_EQ(Rd32(text - 4), 6u);
  EXPECT_EQ(Rd64(text), 0x0000'0062'0000'0061u);
  const uint32_t empty = com::AllocBstr(u"");
  EXPECT_EQ(Rd32(empty - 4), 0u);
  EXPECT_EQ(Rd16(empty), 0u);
  com::FreeBstr(text);
  com::FreeBstr(empty);
  com::FreeBstr(0);
}

}  // namespace
}  // namespace recomp
