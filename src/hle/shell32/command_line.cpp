/*
 * Splits a command line into a program name and arguments, and lays them out in guest memory for
 * CommandLineToArgvW. One view moves along the line: the Take helpers cut pieces off its front, so
 * each sees what the one before it left. The name goes first, under simpler rules, then blanks and
 * arguments alternate until the line is empty.
 */
#include "hle/shell32/command_line.h"

#include <cstring>

#include "base/take.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/process.h"

namespace recomp::win32 {
namespace {

constexpr std::u16string_view kBlanks = u" \t";

bool TakeQuote(std::u16string_view& line) {
  return TakePrefix(line, u"\"");
}

// It is a path, so backslashes are nothing special.
std::u16string_view TakeProgram(std::u16string_view& line) {
  if (!TakeQuote(line)) return TakeFront(line, line.find_first_of(kBlanks));
  const std::u16string_view name = TakeFront(line, line.find(u'"'));
  // The closing quote may be missing; the name then runs to the end of the line.
  TakeQuote(line);
  return name;
}

// Stops at a blank outside quotes. A pair of quotes with nothing between them gives an empty
// argument.
std::u16string TakeArgument(std::u16string_view& line) {
  std::u16string argument;
  for (bool quoted = false; !line.empty() && (quoted || kBlanks.find(line[0]) == kBlanks.npos);) {
    const size_t backslashes = TakeFront(line, line.find_first_not_of(u'\\')).size();
    if (!TakeQuote(line)) {
      // Backslashes count as themselves unless a quote follows, so C:\dir keeps its one.
      backslashes ? argument.append(backslashes, u'\\') : argument.append(TakeFront(line, 1));
      continue;
    }
    // Before a quote, two backslashes make one. Three and a quote give one backslash and a literal
    // quote.
    argument.append(backslashes / 2, u'\\');
    // An odd backslash makes the quote literal, and so does a second quote inside quotes. `quoted`
    // stays as it was in both cases.
    if (backslashes % 2 != 0 || (quoted && TakeQuote(line))) {
      argument += u'"';
    } else {
      quoted = !quoted;
    }
  }
  return argument;
}

}  // namespace

std::vector<std::u16string> SplitCommandLine(std::u16string_view line) {
  std::vector<std::u16string> arguments{std::u16string(TakeProgram(line))};
  for (;;) {
    TakeFront(line, line.find_first_not_of(kBlanks));
    if (line.empty()) return arguments;
    // The line starts with a non-blank here, so each round takes something off it and the loop
    // ends.
    arguments.push_back(TakeArgument(line));
  }
}

}  // namespace recomp::win32

namespace recomp::hle {
namespace {

size_t BytesOf(const std::u16string& text) {
  return (text.size() + 1) * sizeof(char16_t);
}

// One block: the pointers with a null one behind them, then the texts.
uint64_t hle_CommandLineToArgvW(Ctx& c) {
  const std::vector<std::u16string> arguments = win32::SplitCommandLine(GWStr(Arg(c, 0)));
  const gaddr count = Arg(c, 1);
  const size_t pointer_size = g_proc->x64 ? 8 : 4;
  // For "a.exe x" in a 32-bit program this is 3 * 4 = 12 bytes; the texts add 12 and 4, so the
  // block has 28.
  const size_t pointers = (arguments.size() + 1) * pointer_size;
  size_t size = pointers;
  for (const std::u16string& argument : arguments) size += BytesOf(argument);

  // The loop below does not write the closing null pointer, so the block has to come zeroed.
  const gaddr block = MustAllocProcess(size, true);
  gaddr pointer = block, text = block + pointers;
  for (const std::u16string& argument : arguments) {
    WritePointer(pointer, text);
    std::memcpy(GPtr(text), argument.c_str(), BytesOf(argument));
    pointer += pointer_size;
    text += BytesOf(argument);
  }
  Wr32(count, static_cast<uint32_t>(arguments.size()));
  return block;
}
const Registrar r_CommandLineToArgvW("shell32.dll", "CommandLineToArgvW", 2, hle_CommandLineToArgvW,
                                     kAlso64);

}  // namespace
}  // namespace recomp::hle
