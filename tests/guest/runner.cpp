// Runs the guest's tests, each in two processes of its own: translated in the runtime, and on the
// processor that qemu-i386 plays. `guest_test --run NAME` is the first of them.
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "file_contents.h"
#include "hle/kernel32/connect.h"
#include "platform/host_process.h"
#include "run_command.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"
#include "temp_folder.h"

namespace recomp {
namespace {

int g_unfinished_hooks = 0;

}  // namespace

// Stands in the place of a function in frames_code.s, and has work to do when that returns.
namespace gen {

void f_004BE240_lifted(Ctx&);
void f_004BE240(Ctx& c) {
  ++g_unfinished_hooks;
  f_004BE240_lifted(c);
  --g_unfinished_hooks;
}

}  // namespace gen

namespace {

std::string g_test_name;

uint64_t hle_Say(Ctx& c) {
  std::puts(GStr(hle::Arg(c, 0)).c_str());
  return 0;
}
const hle::Registrar r_Say("harness.dll", "Say", 1, hle_Say);

// What a callee finds in the registers and the flags. TF and IF are the operating system's.
uint64_t hle_SayRegisters(Ctx& c) {
  std::printf("eax %08X ecx %08X edx %08X ebx %08X ebp %08X esi %08X edi %08X flags %08X\n", c.eax,
              c.ecx, c.edx, c.ebx, c.ebp, c.esi, c.edi, c.eflags & 0xCD5);
  return c.eax;
}
const hle::Registrar r_SayRegisters("harness.dll", "SayRegisters", 0, hle_SayRegisters);

uint64_t hle_TestName(Ctx&) {
  static const gaddr name = [] {
    const gaddr text = g_proc->vm.Reserve(0, kGuestPage, false);
    g_proc->vm.Commit(text, kGuestPage, Prot::RW);
    PutStr(text, g_test_name);
    return text;
  }();
  return name;
}
const hle::Registrar r_TestName("harness.dll", "TestName", 0, hle_TestName);

int RunGuest(const std::string& test) {
  g_test_name = test;
  const GameConfig config{.id = "qv", .guest_dir = "C:\\Tests", .exe_name = "guest_tests.exe"};
  const std::filesystem::path exe = GUEST_TESTS;
  // Never a real sound card. Whoever wants to listen names a file.
  platform::SetVariable("SDL_AUDIO_DRIVER",
                        std::getenv("SDL_AUDIO_DISK_OUTPUT_FILE") ? "disk" : "dummy");
  platform::KeepGlobalsAtExit();
  hle::ConnectKernel32();
  const int result = static_cast<int>(RunProcess(config, exe, exe.parent_path(), ""));
  if (g_unfinished_hooks != 0) std::puts("a hook did not get control back");
  return result;
}

// As guest_test.h has it.
struct Record {
  char name[64];
  char ends_with[180];
  uint32_t where;
  uint32_t run;
};

std::vector<Record> ReadRecords() {
  const std::string file = test::Contents(GUEST_TESTS);
  const auto word = [&](size_t at) {
    uint32_t value;
    std::memcpy(&value, &file.at(at), sizeof value);
    return value;
  };
  const size_t pe = word(0x3C);
  size_t section = pe + 24 + (word(pe + 20) & 0xFFFF);
  while (file.compare(section, 8, std::string(".tests\0\0", 8)) != 0) section += 40;
  std::vector<Record> records(word(section + 8) / sizeof(Record));
  std::memcpy(records.data(), &file.at(word(section + 20)), records.size() * sizeof(Record));
  std::erase_if(records, [](const Record& record) { return record.run == 0; });
  return records;
}

class GuestTest : public testing::Test {
 public:
  GuestTest(std::string self, const Record& record) : self_(std::move(self)), record_(record) {}

  void TestBody() override {
    const test::TempFolder data;
    const std::string run =
        "XDG_DATA_HOME='" + data.path().string() + "' '" + self_ + "' --run " + record_.name;
    if (*record_.ends_with) {
      const test::Outcome ours = test::RunCommand(run + " 2>&1");
      EXPECT_EQ(ours.exit_code, 3) << ours.output;
      EXPECT_NE(ours.output.find(record_.ends_with), std::string::npos) << ours.output;
      return;
    }
    // The log is not the guest's.
    const test::Outcome ours = test::RunCommand(run + " 2>/dev/null");
    EXPECT_EQ(ours.exit_code, 0) << ours.output << "see " << run;
    if (record_.where != 0) return;
    // The switch may change speed, never results.
    EXPECT_EQ(ours.output, test::RunCommand("QV_X87_RUNS=0 " + run + " 2>/dev/null").output);
    const test::Outcome theirs = test::RunCommand(
        std::string("qemu-i386 '" PROCESSOR "' '" GUEST_TESTS "' ") + record_.name);
    EXPECT_EQ(theirs.exit_code, 0) << theirs.output;
    EXPECT_EQ(ours.output, theirs.output) << "the processor says something else";
  }

 private:
  std::string self_;
  Record record_;
};

}  // namespace
}  // namespace recomp

int main(int argc, char** argv) {
  if (argc == 3 && std::string(argv[1]) == "--run") return recomp::RunGuest(argv[2]);
  testing::InitGoogleTest(&argc, argv);
  const std::string self = std::filesystem::absolute(argv[0]);
  for (const recomp::Record& record : recomp::ReadRecords()) {
    testing::RegisterTest("Guest", record.name, nullptr, nullptr, __FILE__, __LINE__,
                          [self, record] { return new recomp::GuestTest(self, record); });
  }
  return RUN_ALL_TESTS();
}
