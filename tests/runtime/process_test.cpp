// The whole way from an executable file to its entry point, with a small file of our own.
#include "runtime/process/process.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <string>
#include <vector>

#include "hle/kernel32/connect.h"
#include "hle/kernel32/files.h"
#include "runtime/dispatch.h"
#include "runtime/imports/hle.h"
#include "runtime/lifted.h"
#include "runtime/memory/heaps.h"
#include "runtime/pe_builder.h"
#include "runtime/threads/thread.h"
#include "runtime/x87/run.h"
#include "temp_folder.h"

namespace recomp {
namespace {

using lift::Ld;
using lift::St;
using lift::u32;
using lift::u8;

// These have to agree with where the builder puts the first section: 0x1000 behind the bases
// 0x400000 and 0x10000000.
constexpr u32 kEntry = 0x401000, kDescend = 0x401100, kDllEntry = 0x10001000;
// Each level pushes four bytes, so the descent takes 4,000,000 bytes of guest stack, which fit in
// the 8 MiB that the fixture reserves.
constexpr u32 kDepth = 1'000'000;

u32 g_import = 0;  // the import table entry that the entry point calls through
// Lifted functions are plain function pointers and cannot capture anything, so they leave what
// they saw in globals.
std::array<u32, 6> g_process_block;
u32 g_tls_variable = 0;

// Lets a test run code in the middle of the guest's run, when the guest calls Answer.
std::function<void()> g_while_running;

uint64_t hle_Answer(Ctx&) {
  if (g_while_running) g_while_running();
  return 42;
}
const hle::Registrar r_Answer("test.dll", "Answer", 0, hle_Answer);

// int __fastcall Descend(int n) { return n == 0 ? 0 : Descend(n - 1) + 1; }
void f_00401100(Ctx& c) {
  u8* const b = g_guest_base;
  // The callee takes the return address off the guest stack, here and at the end, so esp is
  // balanced after each call.
  if (c.ecx == 0) {
    c.eax = 0;
    c.esp += 4;
    return;
  }
  --c.ecx;
  c.esp -= 4;
  // Only fills the slot that a call instruction would fill; control comes back through the host's
  // own return. Each guest level therefore uses a host frame, too.
  St<u32>(b, c.esp, 0x401105);
  f_00401100(c);
  ++c.eax;
  c.esp += 4;
}

void f_00401000(Ctx& c) {
  u8* const b = g_guest_base;
  const u32 block = Ld<u32>(b, c.fs_base + 0x30);
  // In the order of the values expected later: image base, process heap, major and minor version,
  // build and platform.
  constexpr std::array<u32, 6> kFields = {0x08, 0x18, 0xA4, 0xA8, 0xAC, 0xB0};
  for (size_t i = 0; i < kFields.size(); ++i) {
    g_process_block[i] = Ld<u32>(b, block + kFields[i]);
  }
  // Two steps: the thread block points to an array, whose first slot points to this image's
  // variables. The slot is zero if the image has none.
  const u32 tls = Ld<u32>(b, Ld<u32>(b, c.fs_base + 0x2C));
  if (tls != 0) g_tls_variable = Ld<u32>(b, tls);

  c.esp -= 4;
  St<u32>(b, c.esp, 0x401010);
  Dispatch(c, Ld<u32>(b, g_import), 0x40100A);
  const u32 answer = c.eax;

  c.ecx = kDepth;
  c.esp -= 4;
  St<u32>(b, c.esp, 0x401020);
  f_00401100(c);
  // 1,000,000 from the descent and 42 from the import, so the result shows that both calls came
  // back with their values.
  c.eax += answer;
  c.esp += 4;
}

// The entry point of a DLL.
std::vector<u32> g_dll_reasons;
// Zero makes the DLL refuse to be loaded.
u32 g_dll_result = 1;
void f_10001000(Ctx& c) {
  // At entry the stack holds the return address, the module and then the reason. The function
  // removes its three arguments itself, 16 bytes with the return address.
  g_dll_reasons.push_back(Ld<u32>(g_guest_base, c.esp + 8));
  c.eax = g_dll_result;
  c.esp += 16;
}

constexpr LiftedFn kFunctions[] = {
    {kEntry, f_00401000}, {kDescend, f_00401100}, {kDllEntry, f_10001000}};

class ProcessStart : public testing::Test {
 protected:
  ProcessStart() {
    ::setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
    RegisterLiftedFunctions(kFunctions, std::size(kFunctions));

    // The bytes are never run, since the lifted functions stand in for them, but the addresses
    // must belong to the image.
    exe.entry = exe.AddSection(".text", std::string(0x1000, '\xCC'), test::PeBuilder::kCode);
    exe.stack_reserve = 8 << 20;
    // The handler is registered as test.dll, so the binding has to ignore case.
    exe.AddImports({{"TEST.dll", {"Answer"}}});
    // The address table, one entry and a zero, is the last thing in the import section.
    g_import =
        static_cast<u32>(exe.image_base) + exe.sections.back().rva + exe.sections.back().vsize - 8;
  }

  // A test may have stored a lambda that refers to its local variables.
  ~ProcessStart() override { g_while_running = nullptr; }

  // Writes the file anew on each call, so that whatever a test has changed in exe or config
  // counts. The result is what the entry point leaves in eax.
  uint32_t Run() {
    const std::string path = folder / "game.exe";
    exe.Write(path);
    hle::ConnectKernel32();
    return RunProcess(config, path, folder.path(), "");
  }

  test::TempFolder folder;
  test::PeBuilder exe;
  GameConfig config{.id = "qv", .guest_dir = "C:\\Game", .exe_name = "game.exe"};
};

TEST_F(ProcessStart, RunsTheEntryPoint) {
  // A thread-local variable with the value 77, and its index, which starts out wrong.
  test::Bytes data;
  data.Append<uint32_t>(77);
  data.Append<uint32_t>(0xBAD);
  const uint32_t rva = exe.AddSection(".data", data.data(), test::PeBuilder::kWritable);
  // The template is the four bytes with 77; the word right behind it is the index.
  exe.AddTls(rva, rva + 4, rva + 4);
  ::setenv("QV_X87_RUNS", "0", 1);
  ::setenv("QV_X87_DOUBLE", "", 1);

  // Deeper than the stack that the host gives its main thread.
  EXPECT_EQ(Run(), kDepth + 42);
  EXPECT_EQ(g_process_block,
            (std::array{0x400000u, static_cast<u32>(g_proc->process_heap), 5u, 1u, 2600u, 2u}));
  EXPECT_EQ(g_tls_variable, 77u);
  // The loader must have replaced 0xBAD by the index it gave out.
  EXPECT_EQ(Rd32(exe.image_base + rva + 4), 0u);
  EXPECT_FALSE(x87::run::g_enabled);
  EXPECT_TRUE(x87::run::g_doubles);

  EXPECT_EQ(ImageAt(0x400000), &g_proc->img);
  // The end is exclusive: the first address behind the image belongs to no image.
  EXPECT_EQ(ImageAt(0x400000 + g_proc->img.image_size), nullptr);
  // The guest must not be able to reserve memory over its own executable.
  EXPECT_EQ(g_proc->vm.Reserve(0x400000, 0x1000, false), 0u);
}

// Games leave it to the system to close their files.
TEST_F(ProcessStart, FinishesTheFilesThatTheGameLeavesOpen) {
  const std::filesystem::path settings = folder / "qv/install/settings";
  std::filesystem::create_directories(settings.parent_path());
  std::ofstream(settings) << "old";
  // Held outside the lambda, so the file object outlives the run. Its destructor cannot be what
  // writes the data out before the check below.
  std::shared_ptr<FileObject> file;
  g_while_running = [&file] {
    file = OpenGuestFile("settings", kGenericWrite, Disposition::kCreateAlways).file;
    EXPECT_FALSE(file->Write("new", 3));
  };
  Run();
  std::string text;
  std::ifstream(settings) >> text;
  EXPECT_EQ(text, "new");
}

TEST_F(ProcessStart, LetsTheGuestLoadFurtherTranslatedImages) {
  constexpr uint32_t kBase = 0x10000000;
  test::PeBuilder dll;
  dll.characteristics |= test::PeBuilder::kDll;
  dll.image_base = kBase;
  dll.entry = dll.AddSection(".text", std::string(0x100, '\xCC'), test::PeBuilder::kCode);
  const uint32_t data = dll.AddSection(".data", std::string(16, '\7'), test::PeBuilder::kWritable);
  // Ordinals count from 5, so Start is 5, the nameless export is 6, and 7 does not exist.
  dll.AddExports("Extra.dll", {{"Start", dll.entry}, {"", data}}, 5);
  dll.Write(folder / "Extra.dll");
  config.lifted_dlls = {{"Extra.DLL", kBase}};
  // Maps the DLL but does not call its entry point. Until the guest loads it, the lookups below
  // must fail as if it were absent.
  Run();
  EXPECT_EQ(ImageAt(kBase + dll.entry), &g_proc->modules.front().img);

  // The process has run to its end, so the calls below need a new guest thread to run on.
  EnterThread(CreateGuestThread(0));
  const auto call = [](const char* name, std::initializer_list<uint64_t> args) {
    const gaddr function = hle::ThunkFor("kernel32.dll", name);
    return static_cast<uint32_t>(CallGuest(CurrentThread()->ctx, function, args));
  };
  // Other case and no extension: the lookup has to make up for both.
  const ScopedGuestText name("C:\\Game\\EXTRA");
  const ScopedGuestText start("Start");
  const ScopedGuestText unknown("start");
  EXPECT_EQ(call("GetModuleHandleA", {name.address()}), 0u);
  EXPECT_EQ(hle::GetLastError(), 126u);
  EXPECT_EQ(call("GetProcAddress", {kBase, start.address()}), 0u);
  EXPECT_TRUE(g_dll_reasons.empty());

  EXPECT_EQ(call("LoadLibraryA", {name.address()}), kBase);
  // The second load only raises the count, so two calls of FreeLibrary are needed, and the entry
  // point hears of just the first load and the last release.
  EXPECT_EQ(call("LoadLibraryExA", {name.address(), 0, 0}), kBase);
  EXPECT_EQ(call("GetModuleHandleA", {name.address()}), kBase);
  EXPECT_EQ(call("GetProcAddress", {kBase, start.address()}), kBase + dll.entry);
  EXPECT_EQ(call("GetProcAddress", {kBase, 6}), kBase + data);
  // Names of functions, unlike those of modules, are matched with their case.
  for (const gaddr missing : {gaddr{7}, unknown.address()}) {
    EXPECT_EQ(call("GetProcAddress", {kBase, missing}), 0u);
    EXPECT_EQ(hle::GetLastError(), 127u);
  }
  const ScopedGuestText path(std::string(20, ' '));
  // The path has 17 characters and the ending zero still fits in 20. It is spelled as in the
  // configuration, not as on disk.
  EXPECT_EQ(call("GetModuleFileNameA", {kBase, path.address(), 20}), 17u);
  EXPECT_EQ(GStr(path.address()), "C:\\Game\\Extra.DLL");

  // Changes the data so that the last check can tell a fresh mapping from the old one.
  Wr32(kBase + data, 0);
  call("FreeLibrary", {kBase});
  EXPECT_EQ(g_dll_reasons, std::vector{1u});
  call("FreeLibrary", {kBase});
  EXPECT_EQ(g_dll_reasons, (std::vector{1u, 0u}));
  EXPECT_EQ(call("GetModuleHandleA", {name.address()}), 0u);

  g_dll_result = 0;
  EXPECT_EQ(call("LoadLibraryA", {name.address()}), 0u);
  EXPECT_EQ(hle::GetLastError(), 1114u);
  EXPECT_EQ(call("GetModuleHandleA", {name.address()}), 0u);
  EXPECT_EQ(Rd32(kBase + data), 0x07070707u) << "mapped afresh, it has its first contents again";
}

TEST_F(ProcessStart, EndsWithAMessageWhenItCannotRun) {
  const auto dies = testing::ExitedWithCode(3);
  // Each of these runs in a child process, so a fatal end leaves the state of this one as it was.
  EXPECT_EXIT(RunProcess({.id = "qv"}, folder / "none.exe", folder.path(), ""), dies,
              "FATAL: .*none.exe");
  const uint32_t callbacks =
      exe.AddSection(".data", std::string(16, '\1'), test::PeBuilder::kWritable);
  exe.AddTls(callbacks, callbacks, callbacks, callbacks);
  EXPECT_EXIT(Run(), dies, "FATAL: game.exe has TLS callbacks: not supported\n");
  // The ninth directory is the one for TLS. Cleared, it lets the following cases get past the
  // check for callbacks.
  exe.directories[9] = {};

  config.lifted_dlls = {{"none.dll", 0x10000000}};
  EXPECT_EXIT(Run(), dies, "FATAL: lifted DLL none.dll: cannot open .*none.dll\n");

  test::PeBuilder dll;
  dll.image_base = 0x10000000;
  // Four bytes behind the registered function, so the address lies within the section but has no
  // lifted code.
  dll.entry = dll.AddSection(".text", std::string(0x100, '\xCC'), test::PeBuilder::kCode) + 4;
  dll.Write(folder / "none.dll");
  EXPECT_EXIT(Run(), dies,
              "FATAL: none.dll at 10000000: its entry point 10001004 is not lifted \\(translate "
              "that module at the same base address\\)\n");
  config.lifted_dlls.clear();

  RegisterLiftedFunctions(nullptr, 0);
  EXPECT_EXIT(Run(), dies, "FATAL: no lifted code registered");
}

}  // namespace
}  // namespace recomp
