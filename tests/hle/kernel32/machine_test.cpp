// The machine and its clocks as the guest sees them, exact arithmetic, and the ways to end it all.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <random>
#include <thread>

#include "runtime/guest_process.h"
#include "runtime/process/log.h"

namespace recomp {
namespace {

class Machine : public testing::Test {
 protected:
  GuestProcess guest_;
  // The tests have the guest's functions write their answers here; 200 bytes are enough for the
  // largest structure used.
  const uint32_t buffer_ = guest_.Alloc(200);
};

TEST_F(Machine, IsTheSameEverywhere) {
  guest_.Kernel("GetSystemInfo", buffer_);
  const uint32_t processors = Rd32(buffer_ + 20);
  // A host with one processor shows two, and one with sixteen shows eight.
  EXPECT_EQ(processors, std::clamp(std::thread::hardware_concurrency(), 2u, 8u));
  // Reading the whole structure as words compares all its fields at once; apart from the
  // processors they do not depend on the host.
  EXPECT_EQ((Rd<std::array<uint32_t, 9>>(buffer_)),
            (std::array<uint32_t, 9>{0, 4096, 0x10000, 0x7FFEFFFF, (1u << processors) - 1,
                                     processors, 586, 0x10000, 0x08030006}));

  guest_.Kernel("GlobalMemoryStatus", buffer_);
  EXPECT_EQ((Rd<std::array<uint32_t, 8>>(buffer_)),
            (std::array<uint32_t, 8>{32, 30, 0x40000000, 0x30000000, 0x60000000, 0x50000000,
                                     0x7FFE0000, 0x70000000}));
  // The first word must hold the structure's length beforehand. It still holds the 32 of the call
  // before, so this is refused until 64 is written.
  EXPECT_EQ(guest_.Kernel("GlobalMemoryStatusEx", buffer_), 0u);
  EXPECT_EQ(guest_.Kernel("GetLastError"), 87u);
  Wr32(buffer_, 64);
  EXPECT_EQ(guest_.Kernel("GlobalMemoryStatusEx", buffer_), 1u);
  // The first entry joins two 32-bit fields: the length 0x40 below and the load of 0x1E, or 30
  // percent, above.
  EXPECT_EQ((Rd<std::array<uint64_t, 8>>(buffer_)),
            (std::array<uint64_t, 8>{0x1E00000040, 0x40000000, 0x30000000, 0x60000000, 0x50000000,
                                     0x7FFE0000, 0x70000000, 0}));

  uint32_t features = 0;
  // Gathers 32 answers into one word, so that the comparison also catches a feature reported too
  // many. The expected bits are MMX, SSE, the time stamp counter and SSE2.
  for (uint32_t i = 0; i < 32; ++i) features |= guest_.Kernel("IsProcessorFeaturePresent", i) << i;
  EXPECT_EQ(features, 1u << 3 | 1u << 6 | 1u << 8 | 1u << 10);
}

// A C runtime asks these before the game's first line, and believes whatever it finds.
TEST_F(Machine, AnswersWhatACRuntimeAsksAtItsStart) {
  // The filling shows which bytes a call has written and where it stopped.
  std::fill_n(GPtr(buffer_), 200, 0xEE);
  guest_.Kernel("GetStartupInfoA", buffer_);
  // The array's other sixteen words are zero, so everything but the length must have been cleared;
  // the byte behind the 68 keeps its filling.
  EXPECT_EQ((Rd<std::array<uint32_t, 17>>(buffer_)), (std::array<uint32_t, 17>{68}));
  EXPECT_EQ(Rd8(buffer_ + 68), 0xEE);

  std::fill_n(GPtr(buffer_), 200, 0xEE);
  EXPECT_EQ(guest_.Kernel("GetCPInfo", guest_.Kernel("GetACP"), buffer_), 1u);
  // The structure takes 20 bytes, five words with its padding, and the sixth must be untouched.
  EXPECT_EQ((Rd<std::array<uint32_t, 6>>(buffer_)),
            (std::array<uint32_t, 6>{1, '?', 0, 0, 0, 0xEEEEEEEE}));
  EXPECT_EQ(guest_.Kernel("IsValidCodePage", guest_.Kernel("GetOEMCP")), 1u);
  EXPECT_EQ(guest_.Kernel("IsValidCodePage", 65001), 0u);
  EXPECT_EQ(guest_.Kernel("IsValidLocale", guest_.Kernel("GetUserDefaultLCID"), 1), 1u);

  // When the text fits, the length comes without its terminator; when it does not, the size needed
  // comes with it. Hence 11 here, and 20 below for a buffer one byte short.
  EXPECT_EQ(guest_.Kernel("GetCurrentDirectoryA", 200, buffer_), 11u);
  EXPECT_EQ(GStr(buffer_), R"(C:\Varnholt)");
  EXPECT_EQ(guest_.Kernel("GetSystemDirectoryA", buffer_, 19), 20u);
  EXPECT_EQ(guest_.Kernel("GetDiskFreeSpaceExA", "C:", buffer_, buffer_ + 8, nullptr), 1u);
  EXPECT_EQ((Rd<std::array<uint64_t, 2>>(buffer_)), (std::array{8ul << 30, 64ul << 30}));

  Wr32(buffer_, 1);
  EXPECT_EQ(guest_.Kernel("InterlockedDecrement", buffer_), 0u) << "the new value";
  EXPECT_EQ(guest_.Kernel("InterlockedExchange", buffer_, 7), 0u) << "the old value";
  EXPECT_EQ(Rd32(buffer_), 7u);
}

TEST_F(Machine, HasClocksThatAgree) {
  using std::chrono::steady_clock;
  // The host's clock is read before the first and after the last guest clock, so its span is an
  // upper bound for what the guest may measure.
  const auto start = steady_clock::now();
  guest_.Kernel("QueryPerformanceCounter", buffer_);
  const uint32_t tick = guest_.Kernel("GetTickCount");
  guest_.Kernel("Sleep", 15);
  // Taken from another function than `tick` on purpose: the difference makes sense only if both
  // count from the same start.
  const uint32_t later = guest_.Call("winmm.dll", "timeGetTime");
  guest_.Kernel("QueryPerformanceCounter", buffer_ + 8);
  const auto most = steady_clock::now() - start;
  EXPECT_GE(later - tick, 15u);
  // Rounded up, because whole milliseconds can count one more than has passed: from 0.9 to 16.1 ms
  // is 15.2 ms, but the readings are 0 and 16.
  EXPECT_LE(later - tick, std::chrono::ceil<std::chrono::milliseconds>(most).count());
  EXPECT_EQ(guest_.Kernel("QueryPerformanceFrequency", buffer_ + 16), 1u);
  const double seconds = static_cast<double>(Rd64(buffer_ + 8) - Rd64(buffer_)) /
                         static_cast<double>(Rd64(buffer_ + 16));
  EXPECT_GE(seconds, 0.015);
  EXPECT_LE(seconds, std::chrono::duration<double>(most).count());

  EXPECT_EQ(guest_.Call("winmm.dll", "timeBeginPeriod", 1), 0u);
  EXPECT_EQ(guest_.Call("winmm.dll", "timeEndPeriod", 0), 97u);
}

TEST_F(Machine, KnowsTheTimeOfDay) {
  ::setenv("TZ", "XYZ-5:30", 1);
  ::tzset();
  // Reads the eight 16-bit fields a clock writes and returns them as seconds since 1970, taken as
  // they stand without any time zone.
  const auto seconds_of = [&](const char* clock) {
    guest_.Kernel(clock, buffer_);
    const auto field = [&](int i) { return Rd16(buffer_ + 2 * i); };
    std::tm time{};
    // The guest's structure has full years and months from 1, while std::tm counts from 1900 and
    // from 0.
    time.tm_year = field(0) - 1900;
    time.tm_mon = field(1) - 1;
    time.tm_mday = field(3);
    time.tm_hour = field(4);
    time.tm_min = field(5);
    time.tm_sec = field(6);
    const std::time_t seconds = ::timegm(&time);
    // timegm works out the weekday from the date, so this checks that the guest's weekday belongs
    // to its date.
    EXPECT_EQ(field(2), time.tm_wday);
    EXPECT_LT(field(7), 1000);
    return seconds;
  };
  const std::time_t before = std::time(nullptr);
  const std::time_t utc = seconds_of("GetSystemTime");
  const std::time_t local = seconds_of("GetLocalTime");
  guest_.Kernel("GetSystemTimeAsFileTime", buffer_);
  // File times count tenths of a microsecond from 1601; 11,644,473,600 seconds lie between then
  // and 1970.
  const auto file_time = static_cast<std::time_t>(Rd64(buffer_) / 10'000'000 - 11'644'473'600);
  // std::time reads a coarser clock, which lags by up to a tick.
  const std::time_t after = std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
  // The clocks were read in this order, so once the 19800 seconds of 5:30 hours are taken off the
  // local time, no value may be smaller than the one before it.
  EXPECT_LE(before, utc);
  EXPECT_LE(utc, local - 19800);
  EXPECT_LE(local - 19800, file_time);
  EXPECT_LE(file_time, after);

  std::memset(GPtr(buffer_), 0xCC, 180);
  EXPECT_EQ(guest_.Kernel("GetTimeZoneInformation", buffer_), 0u);
  // The sign is that of Windows, where UTC is local time plus the bias: 5:30 hours ahead of UTC
  // gives -330 minutes.
  EXPECT_EQ(static_cast<int32_t>(Rd32(buffer_)), -330);
  EXPECT_EQ(GWStr(buffer_ + 4), u"XYZ");
  EXPECT_EQ(GWStr(buffer_ + 88), u"XYZ");
  // The last field is the low half and is zero; the structure ends at 172 bytes, so the high half
  // keeps its filling.
  EXPECT_EQ(Rd64(buffer_ + 168), 0xCCCCCCCC00000000);
}

TEST_F(Machine, MultipliesAndDividesWithRounding) {
  constexpr int kLeast = std::numeric_limits<int>::min();
  // Each row is a, b, c and a * b / c. Halves go away from zero: 7 / 2 gives 4 and -7 / 2 gives
  // -4. Division by zero and results that do not fit give -1, and so does the least int although
  // it would fit.
  constexpr std::array<int, 4> kCases[] = {
      {7, 1, 2, 4},
      {-7, 1, 2, -4},
      {7, 1, -2, -4},
      {5, 5, 0, -1},
      {6, 1, 4, 2},
      {5, 1, 4, 1},
      {0x40000000, 4, 2, -1},
      {-0x7FFFFFFF, 2, 2, -0x7FFFFFFF},
      {kLeast, 1, 1, -1},
      {kLeast, kLeast, kLeast, -1},
      {kLeast, -1, 2, 0x40000000},
      {1'000'000, 1'000'000, 1'000'000, 1'000'000},
  };
  for (const auto& [a, b, c, result] : kCases) {
    EXPECT_EQ(static_cast<int>(guest_.Kernel("MulDiv", a, b, c)), result)
        << a << " " << b << " " << c;
  }
}

TEST_F(Machine, MultipliesAndDividesExactly) {
  // The fixed seed brings a failing case back in every run.
  std::mt19937 random(1);
  // Of every magnitude, so that results come close to what fits.
  const auto any = [&] { return static_cast<int32_t>(random()) >> random() % 32; };
  for (int i = 0; i < 100000; ++i) {
    const int32_t a = any(), b = any(), c = any();
    int32_t expected = -1;
    if (c != 0) {
      // 80 bits hold the quotient closely enough to tell a half from its neighbours.
      const long double quotient = static_cast<long double>(int64_t{a} * b) / c;
      const long double rounded = std::round(quotient);
      // Comparing the absolute value also leaves out the least int, in line with the table above.
      if (std::abs(rounded) <= INT32_MAX) expected = static_cast<int32_t>(rounded);
    }
    ASSERT_EQ(static_cast<int32_t>(guest_.Kernel("MulDiv", a, b, c)), expected)
        << a << " " << b << " " << c;
  }
}

// Also while another thread waits.
TEST_F(Machine, EndsWhenTheGuestSaysSo) {
  // Runs in the child process of EXPECT_EXIT. One guest thread waits for an event that nobody
  // sets, and the code 99 appears only if the call under test returns.
  const auto end = [&](const char* how, uint32_t process_or_code, uint32_t code) {
    const uint32_t never = guest_.Kernel("CreateEventA", 0, 0, 0, 0);
    const gaddr entry = guest_.Function(
        1, [&](Ctx&) { return guest_.Kernel("WaitForSingleObject", never, 0xFFFFFFFF); });
    guest_.Kernel("CreateThread", 0, 0, entry, 0, 0, 0);
    guest_.Kernel(how, process_or_code, code);
    std::_Exit(99);
  };
  EXPECT_EXIT(end("ExitProcess", 5, 0), testing::ExitedWithCode(5), "ExitProcess\\(5\\)\n$");
  EXPECT_EXIT(end("TerminateProcess", -1, 6), testing::ExitedWithCode(6),
              "TerminateProcess\\(self, 6\\)\n$");
  // The handle is not the guest's own process, so the call has to come back and the program goes
  // on to 99.
  EXPECT_EXIT(end("TerminateProcess", 0x100, 6), testing::ExitedWithCode(99), "");
}

// Windows would have stopped it by then.
TEST_F(Machine, EndsAsItIsToldToAlsoWhenAnotherThreadCrashesMeanwhile) {
  const auto end = [&] {
    // The handler runs in the middle of std::quick_exit and has another thread fail there. The
    // pause gives that thread time to do harm; still the code must be 5 and the message about
    // ExitProcess the last one printed.
    std::at_quick_exit([] {
      std::thread([] { FatalF("too late"); }).detach();
      std::this_thread::sleep_for(std::chrono::milliseconds(200));
    });
    guest_.Kernel("ExitProcess", 5);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(5), "ExitProcess\\(5\\)\n$");
}

}  // namespace
}  // namespace recomp
