/*
 * Builds a small guest process in memory, so that tests can run guest calls without an executable.
 * The constructor joins the test's lifted functions with a fixed set of entries for host
 * functions, registers the sorted table, and either creates the global process or, if there is
 * one, only renews its dispatch. Function then fills the entries one by one, and a guest call to
 * such an address ends up in RunFunction. The table, the host functions and the folders are shared
 * by all objects in the program.
 */
#include "runtime/guest_process.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <string>
#include <utility>

#include "hle/kernel32/connect.h"
#include "platform/host_process.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/process/process_start.h"
#include "temp_folder.h"

namespace recomp {
namespace {

constexpr gaddr kImageBase = 0x400000;

// Guest functions that run a host function. Their number is fixed, because the dispatch table is.
constexpr size_t kMaxFunctions = 256;
constexpr uint64_t kFunctionStep = 16;
// They follow directly after the room for lifted code, at 0x411000; the entry with index 2 lies at
// 0x411020.
constexpr gaddr kFunctions = GuestProcess::kCode + GuestProcess::kCodeSize;

struct HostFunction {
  int32_t nargs = 0;
  std::function<uint32_t(Ctx&)> body;
};
std::array<HostFunction, kMaxFunctions> g_functions;
size_t g_function_count = 0;

// The table needs plain function pointers, so each index gets an instance of its own. It looks up
// the body when called, which lets Function set it long after registration.
template <size_t index>
void RunFunction(Ctx& c) {
  const HostFunction& function = g_functions[index];
  c.eax = function.body(c);
  // Removes the return address and the arguments: 12 bytes for two of them. A negative count
  // leaves the arguments to the caller.
  c.esp += 4 + 4 * static_cast<uint32_t>(std::max(function.nargs, 0));
}

template <size_t... indices>
void AddFunctionEntries(std::vector<LiftedFn>& table, std::index_sequence<indices...>) {
  (table.push_back({kFunctions + indices * kFunctionStep, RunFunction<indices>}), ...);
}

struct Folders {
  Folders() { ::setenv("XDG_DATA_HOME", (root / "data").c_str(), 1); }
  void Clear() const {
    for (const auto& folder : {game, data}) {
      std::filesystem::remove_all(folder);
      std::filesystem::create_directories(folder);
    }
  }

  // Must stay the first member, since the two paths below are built from it.
  const test::TempFolder root;
  const std::filesystem::path game = root / "game";
  const std::filesystem::path data = root / "data/qv";
};

const Folders& TheFolders() {
  static const Folders folders;
  return folders;
}

// Its image reaches as far as the last function.
void MakeProcess(gaddr last_function) {
  g_proc = new Process;
  g_proc->game.id = "qv";
  g_proc->game.guest_dir = "C:\\Varnholt";
  g_proc->game.exe_name = "varnholt.exe";
  g_proc->game_dir = TheFolders().game;
  OpenGuestSpace(false);

  PeImage& image = g_proc->img;
  image.image_base = image.preferred_base = kImageBase;
  // The + 1 keeps in the image a function that starts exactly on a page boundary; rounding its
  // bare address would leave its page out.
  const uint64_t text_size = RoundUp(last_function + 1, kGuestPage) - GuestProcess::kCode;
  image.image_size = GuestProcess::kCode - kImageBase + text_size;
  image.sections = {
      {.name = ".text", .va = GuestProcess::kCode, .vsize = static_cast<uint32_t>(text_size)}};
  if (!g_proc->mem.Commit(kImageBase, image.image_size, Prot::RWX)) {
    FatalF("no memory for the image");
  }
}

}  // namespace

GuestProcess::GuestProcess(std::vector<LiftedFn> functions) {
  if (!g_proc) platform::KeepGlobalsAtExit();  // for guest threads that a test leaves behind

  // Registration receives a pointer into this table, so it has to outlive the constructor.
  static std::vector<LiftedFn> table;
  table = std::move(functions);
  AddFunctionEntries(table, std::make_index_sequence<kMaxFunctions>());
  // Sorting also puts the highest address last, where MakeProcess is given it as the end of the
  // image.
  std::ranges::sort(table, {}, &LiftedFn::va);
  // Entries are handed out from the start again, so addresses from an earlier object's Function
  // now belong to the new one.
  g_function_count = 0;
  RegisterLiftedFunctions(table.data(), static_cast<uint32_t>(table.size()));

  TheFolders().Clear();
  if (g_proc) {
    InitDispatch();
  } else {
    MakeProcess(table.back().va);
    hle::ConnectKernel32();
    FurnishGuest();
  }
  EnterThread(CreateGuestThread(0));
}

gaddr GuestProcess::Function(int32_t nargs, std::function<uint32_t(Ctx&)> body) {
  if (g_function_count == kMaxFunctions) FatalF("more than %zu guest functions", kMaxFunctions);
  g_functions[g_function_count] = {nargs, std::move(body)};
  return kFunctions + kFunctionStep * g_function_count++;
}

uint32_t GuestProcess::Alloc(uint64_t size) {
  return static_cast<uint32_t>(MustAllocProcess(size, true));
}

uint32_t GuestProcess::Text(std::string_view text) {
  const uint32_t address = Alloc(text.size() + 1);
  PutStr(address, text);
  return address;
}

uint32_t GuestProcess::WideText(std::u16string_view text) {
  // Only the text's own units are copied; the terminator is the zero that Alloc left. Three units
  // take 8 bytes, of which 6 are written.
  const uint32_t address = Alloc(2 * (text.size() + 1));
  std::memcpy(GPtr(address), text.data(), 2 * text.size());
  return address;
}

uint32_t GuestProcess::Words(std::initializer_list<uint32_t> words) {
  const uint32_t address = Alloc(4 * words.size());
  std::memcpy(GPtr(address), std::data(words), 4 * words.size());
  return address;
}

const std::filesystem::path& GuestProcess::game_dir() const {
  return TheFolders().game;
}

const std::filesystem::path& GuestProcess::data_dir() const {
  return TheFolders().data;
}

}  // namespace recomp
