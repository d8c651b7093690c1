/*
 * Builds what a guest program finds at its start, then answers the kernel32 calls that read or
 * change it. InitKernel32State creates the process heap and writes its address where the guest
 * looks for it, then puts the command line and the environment into guest memory as 8-bit and
 * UTF-16 copies. The 8-bit environment block is the master copy: a lookup parses it, and a change
 * parses it, edits the list and publishes two new blocks through g_proc. Calls from the guest do
 * this under one mutex, which the two public environment functions leave to their callers.
 */
#include "hle/kernel32/start_state.h"

#include <mutex>
#include <optional>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/buffers.h"
#include "hle/kernel32/paths.h"
#include "hle/kernel32/text.h"
#include "hle/win32_errors.h"
#include "platform/host_process.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

// Where the process block names the process heap.
constexpr uint32_t kProcessHeapField32 = 0x18;
constexpr uint32_t kProcessHeapField64 = 0x30;

gaddr PutNewBlock(const void* bytes, size_t size) {
  const gaddr block = MustAllocProcess(size, false);
  std::memcpy(GPtr(block), bytes, size);
  return block;
}

// With a terminator behind the text.
gaddr PutNew(const std::string& text) {
  // c_str() has a NUL behind the text, so "ab" copies 3 bytes. For an environment block this is
  // the extra NUL that ends the list.
  return PutNewBlock(text.c_str(), text.size() + 1);
}
gaddr PutNew(const std::u16string& text) {
  // Counted in bytes of two-byte units, terminator included: "ab" takes 6.
  return PutNewBlock(text.c_str(), 2 * (text.size() + 1));
}

}  // namespace

void InitKernel32State() {
  platform::RaiseFileLimit();
  const gaddr heap = CreateProcessHeap();
  if (heap == 0) FatalF("cannot create the process heap");
  g_proc->process_heap = heap;
  const uint32_t heap_field = g_proc->x64 ? kProcessHeapField64 : kProcessHeapField32;
  // Guest code may read the heap's address straight from the process block, so it has to be there
  // as well as in g_proc.
  WritePointer(Layout().process_block + heap_field, heap);

  // The quotes keep a path with spaces in one piece when the guest splits the line. With the
  // arguments "-w" the result is "C:\Game\a.exe" -w; without arguments no space trails.
  std::string command_line = '"' + GuestExePath() + '"';
  if (!g_proc->game_args.empty()) command_line += ' ' + g_proc->game_args;
  g_proc->cmdline_a = PutNew(command_line);
  g_proc->cmdline_w = PutNew(win32::Widen(command_line));

  SetEnvironmentBlock({R"(PATH=C:\WINDOWS\system32;C:\WINDOWS)", R"(SystemRoot=C:\WINDOWS)",
                       R"(windir=C:\WINDOWS)", R"(TEMP=C:\TEMP)", R"(TMP=C:\TEMP)"});
}

// Takes no lock, since the callers in this file already hold g_environment_mu, which cannot be
// locked twice by one thread. The walk ends at the first empty text: "A=1", NUL, "B=2", NUL, NUL
// gives two variables, at offsets 0 and 4, and stops at offset 8.
std::vector<std::string> EnvironmentVars() {
  std::vector<std::string> variables;
  gaddr next = g_proc->environ_a;
  for (std::string variable = GStr(next); !variable.empty(); variable = GStr(next)) {
    // Must come before the move, which leaves the text's size unspecified.
    next += variable.size() + 1;
    variables.push_back(std::move(variable));
  }
  return variables;
}

// The previous blocks stay allocated: the guest may hold pointers into them.
void SetEnvironmentBlock(const std::vector<std::string>& variables) {
  // Each variable brings its own NUL and PutNew adds the last one. An empty text in the list would
  // end the block early for EnvironmentVars. Widening goes byte by byte and keeps the NULs, so
  // both blocks hold the same list.
  std::string block;
  for (const std::string& variable : variables) block.append(variable).push_back('\0');
  g_proc->environ_a = PutNew(block);
  g_proc->environ_w = PutNew(win32::Widen(block));
}

namespace hle {
namespace {

std::mutex g_environment_mu;  // guards the process's two block addresses

// Compares the whole name without regard to ASCII case: "Path=x" matches "PATH", but "PATHEXT=x"
// does not, having "E" where the "=" must be. The size test comes first to keep the index in
// range.
bool Names(const std::string& variable, const std::string& name) {
  return variable.size() > name.size() && variable[name.size()] == '=' &&
         ascii::EqualNoCase(std::string_view(variable).substr(0, name.size()), name);
}

// Removes the variable when there is no value.
uint64_t SetEnvVar(const std::string& name, const std::optional<std::string>& value) {
  // The search starts at 1, so a name may begin with "=": "=C:" passes and "A=B" fails.
  if (name.empty() || name.find('=', 1) != name.npos) return Fail(kErrorInvalidParameter);
  const std::lock_guard lock(g_environment_mu);
  // Reading, editing and publishing happen under one lock, or two threads setting variables could
  // lose one of the changes. A variable that is replaced moves to the end; removing one that does
  // not exist succeeds too.
  std::vector<std::string> variables = EnvironmentVars();
  std::erase_if(variables, [&](const std::string& variable) { return Names(variable, name); });
  if (value) variables.push_back(name + "=" + *value);
  SetEnvironmentBlock(variables);
  return 1;
}

uint64_t hle_GetCommandLineA(Ctx&) {
  return g_proc->cmdline_a;
}
const Registrar r_GetCommandLineA("kernel32.dll", "GetCommandLineA", 0, hle_GetCommandLineA,
                                  kAlso64);

uint64_t hle_GetCommandLineW(Ctx&) {
  return g_proc->cmdline_w;
}
const Registrar r_GetCommandLineW("kernel32.dll", "GetCommandLineW", 0, hle_GetCommandLineW,
                                  kAlso64);

uint64_t hle_GetEnvironmentStrings(Ctx&) {
  // The lock covers only the reading of the address. The guest can go on using the block after a
  // later change, because that makes a new one.
  const std::lock_guard lock(g_environment_mu);
  return g_proc->environ_a;
}
const Registrar r_GetEnvironmentStrings("kernel32.dll", "GetEnvironmentStrings", 0,
                                        hle_GetEnvironmentStrings);

uint64_t hle_GetEnvironmentStringsW(Ctx&) {
  const std::lock_guard lock(g_environment_mu);
  return g_proc->environ_w;
}
const Registrar r_GetEnvironmentStringsW("kernel32.dll", "GetEnvironmentStringsW", 0,
                                         hle_GetEnvironmentStringsW);

// Nothing is freed: the guest was given the live block itself, which EnvironmentVars goes on
// parsing.
const Registrar r_FreeEnvironmentStringsA("kernel32.dll", "FreeEnvironmentStringsA", 1, Answer<1>);
const Registrar r_FreeEnvironmentStringsW("kernel32.dll", "FreeEnvironmentStringsW", 1, Answer<1>);

uint64_t hle_GetEnvironmentVariableA(Ctx& c) {
  const std::string name = GStr(Arg(c, 0));
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  const std::lock_guard lock(g_environment_mu);
  for (const std::string& variable : EnvironmentVars()) {
    // Skips the name and the "=": for "TEMP=C:\TEMP" the value starts at offset 5.
    if (Names(variable, name)) return CopyOut(buffer, size, variable.substr(name.size() + 1));
  }
  return Fail(kErrorEnvVarNotFound);
}
const Registrar r_GetEnvironmentVariableA("kernel32.dll", "GetEnvironmentVariableA", 3,
                                          hle_GetEnvironmentVariableA);

uint64_t hle_SetEnvironmentVariableA(Ctx& c) {
  const std::string name = GStr(Arg(c, 0));
  const gaddr value = Arg(c, 1);
  // A null address removes the variable, while an empty text keeps it as "NAME=".
  return SetEnvVar(name, value ? std::optional(GStr(value)) : std::nullopt);
}
const Registrar r_SetEnvironmentVariableA("kernel32.dll", "SetEnvironmentVariableA", 2,
                                          hle_SetEnvironmentVariableA);

uint64_t hle_SetEnvironmentVariableW(Ctx& c) {
  const std::string name = win32::Narrow(GWStr(Arg(c, 0)));
  const gaddr value = Arg(c, 1);
  return SetEnvVar(name, value ? std::optional(win32::Narrow(GWStr(value))) : std::nullopt);
}
const Registrar r_SetEnvironmentVariableW("kernel32.dll", "SetEnvironmentVariableW", 2,
                                          hle_SetEnvironmentVariableW);

// Copies the text as it is: references to variables are not expanded.
uint64_t hle_ExpandEnvironmentStringsA(Ctx& c) {
  const std::string source = GStr(Arg(c, 0));
  const gaddr buffer = Arg(c, 1);
  const uint32_t size = Arg32(c, 2);
  // The result of the copy is dropped, since the answer is the size needed with the terminator,
  // whether or not it fits: "%TEMP%" gives 7.
  CopyOut(buffer, size, source);
  return source.size() + 1;
}
const Registrar r_ExpandEnvironmentStringsA("kernel32.dll", "ExpandEnvironmentStringsA", 3,
                                            hle_ExpandEnvironmentStringsA);

uint64_t hle_GetStartupInfo(Ctx& c) {
  const gaddr info = Arg(c, 0);
  // The size of STARTUPINFO for each pointer width. The A and W forms differ only in what their
  // pointers point to, so one handler fills both: everything zero but the leading size field.
  const uint32_t size = g_proc->x64 ? 104 : 68;
  std::memset(GPtr(info), 0, size);
  Wr32(info, size);
  return 0;
}
const Registrar r_GetStartupInfoA("kernel32.dll", "GetStartupInfoA", 1, hle_GetStartupInfo,
                                  kAlso64);
const Registrar r_GetStartupInfoW("kernel32.dll", "GetStartupInfoW", 1, hle_GetStartupInfo,
                                  kAlso64);

}  // namespace
}  // namespace hle
}  // namespace recomp
