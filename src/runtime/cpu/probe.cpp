/*
 * Prints a line to stderr with ecx and four stack words of a 32-bit guest function, each followed
 * by what it seems to point at. Probe reads the words and passes each to Describe, which tries it
 * first as the address of a text and then as the address of a pointer. Every guess is checked
 * against committed memory before it is read, so plain numbers do no harm.
 */
#include <optional>
#include <string>

#include "runtime/dispatch.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

bool IsReadable(uint32_t address, uint32_t size) {
  // The sum is made in 64 bits, so a word near the top of the address space cannot wrap round to a
  // low page.
  return g_proc->mem.IsCommitted(address) && g_proc->mem.IsCommitted(uint64_t{address} + size - 1);
}

// The printable text at the address, cut to 64 characters; none when something else lies there.
std::optional<std::string> TextAt(uint32_t address) {
  // A text that reaches this length is accepted without a terminator. A NUL at the first byte
  // gives an empty text, which is not the same as none.
  constexpr size_t kLongest = 64;
  std::string text;
  while (text.size() < kLongest) {
    const uint32_t at = address + static_cast<uint32_t>(text.size());
    if (!IsReadable(at, 1)) return {};
    const uint8_t c = Rd8(at);
    if (c == 0) break;
    if (c < ' ' || c > '~') return {};
    text += static_cast<char>(c);
  }
  return text;
}

// A text of one or two characters is more likely a number.
bool IsTelling(const std::optional<std::string>& text) {
  return text && text->size() > 2;
}

std::string Describe(uint32_t word) {
  const std::optional<std::string> text = TextAt(word);
  if (IsTelling(text)) return "=\"" + *text + '"';
  if (!IsReadable(word, 4)) return {};
  const uint32_t pointed_at = Rd32(word);
  if (pointed_at == 0) return "->null";
  const std::optional<std::string> further = TextAt(pointed_at);
  // Behind a pointer an empty text is shown too, as ->"", while one or two characters still count
  // as a number.
  if (IsTelling(further) || (further && further->empty())) return "->\"" + *further + '"';
  return {};
}

}  // namespace

void Probe(Ctx& ctx, gaddr va, const char* name) {
  const auto address = Printable(va);
  if (g_proc->x64) {
    FatalF("probe %s at %08llX: probes are not supported in x64 guests yet", name, address);
  }
  char head[128];
  std::snprintf(head, sizeof head, "probe: %s (%08llX) ecx %08X args", name, address, ctx.ecx);
  std::string line = head;
  for (uint32_t i = 1; i <= 4; ++i) {
    // The word at esp itself is skipped as the return address, so this fits only at a function's
    // entry.
    const uint32_t word = Rd32(ctx.esp + 4 * i);
    char digits[16];
    std::snprintf(digits, sizeof digits, " %08X", word);
    line += digits + Describe(word);
  }
  std::fprintf(stderr, "%s\n", line.c_str());
}

}  // namespace recomp
