#include "runtime/images/unwind.h"

#include <algorithm>
#include <limits>

#include "runtime/images/pe_image.h"

namespace recomp::unwind {
namespace {

// A function entry: the addresses of its begin, its end and its unwind data from the image's base.
constexpr uint32_t kEntryUnwind = 8;

enum Op : uint8_t {
  kPush = 0,
  kAllocateLarge = 1,
  kAllocateSmall = 2,
  kSetFrame = 3,
  kSaveRegister = 4,
  kSaveRegisterFar = 5,
  kSaveXmm = 8,
  kSaveXmmFar = 9,
  kMachineFrame = 10,
};

struct Code {
  explicit Code(gaddr slot)
      : offset(Rd8(slot)), op(Rd8(slot + 1) & 15), info(Rd8(slot + 1) >> 4), operand(slot + 2) {}

  uint32_t slots() const {
    switch (op) {
      case kAllocateLarge:
        return info == 0 ? 2 : 3;
      case kSaveRegister:
      case kSaveXmm:
        return 2;
      case kSaveRegisterFar:
      case kSaveXmmFar:
        return 3;
      default:
        return 1;
    }
  }

  uint8_t offset;  // of the end of its instruction in the prologue
  uint8_t op;
  uint8_t info;
  gaddr operand;
};

template <class Visit>
void ForEachCode(const Info& info, Visit visit) {
  for (uint32_t slot = 0; slot < info.count;) {
    const Code code(info.codes + 2 * slot);
    visit(code);
    slot += code.slots();
  }
}

// An entry may stand for another one.
gaddr Resolve(gaddr image_base, gaddr function) {
  uint32_t unwind = Rd32(function + kEntryUnwind);
  while (unwind & 1) {
    function = image_base + (unwind & ~1u);
    unwind = Rd32(function + kEntryUnwind);
  }
  return function;
}

uint64_t FramePointer(const Info& info, const Regs& regs) {
  return regs.gpr[info.frame_reg] - 16 * info.frame_off;
}

// `offset` is how far into the function it runs.
gaddr EstablisherFrame(const Info& info, const Regs& regs, uint64_t offset) {
  if (info.frame_reg == 0) return regs.gpr[kRsp];
  bool set = offset >= info.prolog || (info.flags & kChained) != 0;
  ForEachCode(info,
              [&](const Code& code) { set |= code.op == kSetFrame && code.offset <= offset; });
  return set ? FramePointer(info, regs) : regs.gpr[kRsp];
}

uint64_t Pop(Regs& regs) {
  const uint64_t value = Rd64(regs.gpr[kRsp]);
  regs.gpr[kRsp] += 8;
  return value;
}

// An instruction that releases the function's stack: an addition to rsp, or a lea from the frame
// pointer. Gives its length, or 0 when there is none.
uint32_t ReleaseStack(const Info& info, gaddr pc, Regs& regs) {
  const uint8_t rex = Rd8(pc), opcode = Rd8(pc + 1), modrm = Rd8(pc + 2);
  const bool wide = (rex & 0xF8) == 0x48;
  const bool extended_target = (rex & 4) != 0, extended_base = (rex & 1) != 0;
  if (!wide) return 0;
  if (modrm == 0xC4 && !extended_base && (opcode == 0x83 || opcode == 0x81)) {
    const bool near = opcode == 0x83;
    regs.gpr[kRsp] += near ? int64_t{Rd<int8_t>(pc + 3)} : int64_t{Rd<int32_t>(pc + 3)};
    return near ? 4 : 7;
  }
  const uint8_t mod = modrm >> 6;
  const int base = (modrm & 7) | extended_base << 3;
  if (opcode != 0x8D || info.frame_reg == 0 || base != info.frame_reg || (modrm >> 3 & 7) != kRsp ||
      extended_target || (mod != 1 && mod != 2)) {
    return 0;
  }
  // r12 as a base takes one more byte.
  const gaddr displacement = pc + 3 + ((modrm & 7) == kRsp);
  regs.gpr[kRsp] = regs.gpr[base] + (mod == 1 ? int64_t{Rd<int8_t>(displacement)}
                                              : int64_t{Rd<int32_t>(displacement)});
  return static_cast<uint32_t>(displacement - pc) + (mod == 1 ? 1 : 4);
}

bool EndsFunction(gaddr pc, bool at_start) {
  const uint8_t opcode = Rd8(pc);
  if (opcode == 0xC3 || opcode == 0xC2) return true;
  const gaddr jump = opcode == 0x48 ? pc + 1 : pc;
  if (Rd8(jump) == 0xFF && Rd8(jump + 1) == 0x25) return true;
  // A jump by itself is more likely one inside the function.
  return opcode == 0xE9 && !at_start;
}

// An epilogue has no unwind codes: what is left of it is carried out instead. False, with nothing
// changed, when the function is not in its epilogue.
bool FinishEpilogue(const Info& info, Regs& regs) {
  Regs caller = regs;
  gaddr pc = regs.rip;
  pc += ReleaseStack(info, pc, caller);
  for (;;) {
    const uint8_t prefix = Rd8(pc);
    const bool prefixed = prefix == 0x40 || prefix == 0x41;
    const uint8_t opcode = prefixed ? Rd8(pc + 1) : prefix;
    if (opcode < 0x58 || opcode > 0x5F) break;
    caller.gpr[(opcode & 7) | (prefix == 0x41) << 3] = Pop(caller);
    pc += prefixed ? 2 : 1;
  }
  if (!EndsFunction(pc, pc == regs.rip)) return false;
  caller.rip = Pop(caller);
  regs = caller;
  return true;
}

// Undoes the prologue as far as it has run. True when the function was entered by an interrupt,
// whose frame then gave the caller's rip and rsp.
bool UndoPrologue(const Info& info, Regs& regs, gaddr frame, uint64_t offset) {
  bool interrupted = false;
  uint64_t& rsp = regs.gpr[kRsp];
  ForEachCode(info, [&](const Code& code) {
    if (code.offset > offset) return;
    switch (code.op) {
      case kPush:
        regs.gpr[code.info] = Pop(regs);
        break;
      case kAllocateLarge:
        rsp += code.info == 0 ? uint64_t{8} * Rd16(code.operand) : Rd32(code.operand);
        break;
      case kAllocateSmall:
        rsp += 8 * code.info + 8;
        break;
      case kSetFrame:
        rsp = FramePointer(info, regs);
        break;
      case kSaveRegister:
        regs.gpr[code.info] = Rd64(frame + 8 * Rd16(code.operand));
        break;
      case kSaveRegisterFar:
        regs.gpr[code.info] = Rd64(frame + Rd32(code.operand));
        break;
      case kSaveXmm:
        regs.xmm[code.info] = Rd<Xmm>(frame + 16 * Rd16(code.operand));
        break;
      case kSaveXmmFar:
        regs.xmm[code.info] = Rd<Xmm>(frame + Rd32(code.operand));
        break;
      case kMachineFrame:
        if (code.info != 0) rsp += 8;
        regs.rip = Rd64(rsp);
        rsp = Rd64(rsp + 24);
        interrupted = true;
        break;
    }
  });
  return interrupted;
}

}  // namespace

Info Read(gaddr image_base, gaddr unwind) {
  Info info;
  info.version = Rd8(unwind) & 7;
  info.flags = Rd8(unwind) >> 3;
  info.prolog = Rd8(unwind + 1);
  info.count = Rd8(unwind + 2);
  info.frame_reg = Rd8(unwind + 3) & 15;
  info.frame_off = Rd8(unwind + 3) >> 4;
  info.codes = unwind + 4;
  const gaddr behind_codes = info.codes + 2 * ((info.count + 1) & ~1);
  if (info.flags & kChained) {
    info.chained = behind_codes;
  } else if (info.flags & (kExceptionHandler | kTerminationHandler)) {
    info.handler = image_base + Rd32(behind_codes);
    info.handler_data = behind_codes + 4;
  }
  return info;
}

gaddr Lookup(const PeImage& image, gaddr pc) {
  const auto next = std::ranges::upper_bound(image.functions, pc, {}, &PeFunction::begin);
  if (next == image.functions.begin()) return 0;
  const PeFunction& function = next[-1];
  return pc < function.end ? function.entry : 0;
}

gaddr VirtualUnwind(gaddr image_base, gaddr function, Regs& regs, uint8_t handler_types,
                    gaddr& handler, gaddr& handler_data) {
  constexpr uint64_t kPastPrologue = std::numeric_limits<uint64_t>::max();
  const auto read = [&] {
    function = Resolve(image_base, function);
    return Read(image_base, image_base + Rd32(function + kEntryUnwind));
  };
  handler = handler_data = 0;
  Info info = read();
  const uint64_t offset = regs.rip - image_base - Rd32(function);
  const bool in_prologue = offset < info.prolog;
  const gaddr frame = EstablisherFrame(info, regs, offset);
  if (!in_prologue && FinishEpilogue(info, regs)) return frame;

  bool interrupted = UndoPrologue(info, regs, frame, offset);
  while (info.flags & kChained) {
    function = info.chained;
    info = read();
    interrupted |= UndoPrologue(info, regs, frame, kPastPrologue);
  }
  if (!in_prologue && (info.flags & handler_types) != 0) {
    handler = info.handler;
    handler_data = info.handler_data;
  }
  if (!interrupted) regs.rip = Pop(regs);
  return frame;
}

}  // namespace recomp::unwind
