// Runs a guest program on an i386 processor, without our runtime: a program for 32-bit Linux, which
// the tests start in qemu-i386. It maps the executable, gives it a thread block, and has the few
// functions of Windows that the tests of translated code call.
//
//   processor EXECUTABLE TEST
typedef unsigned int u32;
typedef unsigned char u8;
typedef unsigned short u16;

#define WINAPI __attribute__((stdcall))

// Makes a Linux system call with up to six arguments. A failure comes back as a small negative
// number, which the callers check where it matters.
static int Call(int number, u32 a, u32 b, u32 c, u32 d, u32 e, u32 f) {
  int result;
  const u32 last = f;
  // The sixth argument belongs in ebp, which the compiler may be using itself, so it travels over
  // the stack. It must be pushed first, while esp and ebp still have the values that its memory
  // operand may be addressed by. After the call ebp is restored and the pushed argument dropped.
  __asm__ volatile(
      "push %[last]\n\tpush %%ebp\n\tmov 4(%%esp), %%ebp\n\tint $0x80\n\tpop %%ebp\n\tadd $4, %%esp"
      : "=a"(result)
      : "a"(number), "b"(a), "c"(b), "d"(c), "S"(d), "D"(e), [last] "m"(last)
      : "memory");
  return result;
}

enum {
  kExit = 252,
  kRead = 3,
  kWrite = 4,
  kOpen = 5,
  kSigaction = 174,
  kMap = 192,
  kThreadArea = 243
};

static u32 Length(const char* text) {
  u32 length = 0;
  while (text[length]) ++length;
  return length;
}

static void Write(const char* text) {
  Call(kWrite, 1, (u32)text, Length(text), 0, 0, 0);
}

__attribute__((noreturn)) static void Exit(u32 code) {
  // The loop keeps the promise of noreturn even if the call were to come back.
  for (;;) Call(kExit, code, 0, 0, 0, 0, 0);
}

__attribute__((noreturn)) static void Fail(const char* what) {
  Write(what);
  Write("\n");
  Exit(99);
}

// Compilers may emit calls to memcpy and memset for plain copies and initializers, so both exist
// here under their usual names and are not static.
void* memcpy(void* to, const void* from, u32 size) {
  for (u32 i = 0; i < size; ++i) ((u8*)to)[i] = ((const u8*)from)[i];
  return to;
}
void* memset(void* to, int value, u32 size) {
  // volatile keeps the compiler from recognizing the loop and replacing it with a call to memset,
  // which would be this function again.
  for (u32 i = 0; i < size; ++i) ((volatile u8*)to)[i] = (u8)value;
  return to;
}

// Structured exceptions.

typedef struct Exception {
  // The fields lie as in the exception record of Windows, because the guest's handlers read them
  // directly.
  u32 code, flags;
  struct Exception* nested;
  void* address;
  u32 count, values[15];
} Exception;

typedef struct Record {
  // The guest links these records itself, usually on its stack, with the innermost first.
  struct Record* next;
  int (*handler)(Exception*, struct Record*, void* context, void* unused);
} Record;

// What the guest reaches through fs. Word 0, at fs:0, is the head of the chain of exception
// records, shared by the guest, Raise and RtlUnwind.
static u32 thread_block[1024];
#define kEndOfChain ((Record*)-1)

// Offers the exception to each handler from the innermost outwards. An answer of 0 means to go on,
// so Raise returns to where the exception came from; other answers pass it to the next record. A
// handler that takes the exception does not come back here: it unwinds and jumps into its own
// function. The context starts as zeros and does not hold the registers.
static void Raise(Exception* exception) {
  static u32 context[256];
  for (Record* record = (Record*)thread_block[0]; record != kEndOfChain; record = record->next) {
    if (record->handler(exception, record, context, 0) == 0) return;
  }
  Fail("unhandled exception");
}

static void WINAPI RaiseException(u32 code, u32 flags, u32 count, const u32* values) {
  Exception exception = {code, flags & 1, 0, 0, count, {0}};
  for (u32 i = 0; i < count; ++i) exception.values[i] = values[i];
  Raise(&exception);
}

// Calls the handlers inside the target once more, now with flag 2 for unwinding, so that they can
// run their cleanup. The target itself is not called and stays at the head of the chain. Each
// record is unlinked only after its handler has returned.
static void WINAPI RtlUnwind(Record* target, void* address, Exception* exception, u32 result) {
  (void)address, (void)result;
  exception->flags |= 2;
  while ((Record*)thread_block[0] != target) {
    Record* const record = (Record*)thread_block[0];
    record->handler(exception, record, 0, 0);
    thread_block[0] = (u32)record->next;
  }
}

static void OnFault(int signal, const u32* info, const u32* context) {
  (void)signal;
  // Five words of the signal context precede the registers, and the error code is the 14th of
  // those. Its bit 1 tells a write from a read: 6 gives 1, a write, and 4 gives 0. Together with
  // the address in info[3] this makes the two values of an access violation. If a handler answers
  // 0, returning from the signal runs the faulting instruction again.
  const u32 error = context[5 + 13];  // of the saved registers
  Exception exception = {0xC0000005, 0, 0, 0, 2, {error >> 1 & 1, info[3]}};
  Raise(&exception);
}

// What the guest imports.

static const char* test_name;
static const char* WINAPI TestName(void) {
  return test_name;
}
static void WINAPI Say(const char* line) {
  Write(line);
  Write("\n");
}
// The registers as PUSHFD and PUSHAD left them.
__attribute__((used)) static void PrintRegisters(const u32* saved) {
  static const struct {
    const char* name;
    // The index of the saved word. PUSHAD stores eax first and edi last, so edi lies lowest at 0,
    // eax at 7, and the flags, pushed before them, at 8.
    int place;
  } registers[] = {{"eax ", 7},  {" ecx ", 6}, {" edx ", 5}, {" ebx ", 4},
                   {" ebp ", 2}, {" esi ", 1}, {" edi ", 0}, {" flags ", 8}};
  for (int i = 0; i < 8; ++i) {
    // The mask and the layout of the line must match what the runtime's SayRegisters prints, since
    // the runner compares both outputs as text.
    const u32 value = saved[registers[i].place] & (i == 7 ? 0xCD5 : ~0u);
    char digits[9] = "";
    for (int digit = 0; digit < 8; ++digit) {
      digits[digit] = "0123456789ABCDEF"[value >> (28 - 4 * digit) & 15];
    }
    Write(registers[i].name);
    Write(digits);
  }
  Write("\n");
}
void SayRegisters(void);
// Flags and registers are saved before anything can change them. The C code expects the direction
// flag to be clear, hence cld, and gets esp as its pointer to the saved words. The add changes the
// flags, but popfl comes last and restores them.
__asm__(
    "SayRegisters:\n\tpushfl\n\tpusha\n\tcld\n\tpush %esp\n\tcall PrintRegisters\n\t"
    "add $4, %esp\n\tpopa\n\tpopfl\n\tret");

// For messages of timers, which name their procedure.
static u32 WINAPI DispatchMessageA(const u32* message) {
  // Word 3 of the message, its lParam, holds the procedure. It receives the window, the message,
  // the timer's id from word 2 and the time from word 4.
  void(WINAPI* const procedure)(u32, u32, u32, u32) = (void*)message[3];
  procedure(message[0], message[1], message[2], message[4]);
  return 0;
}

static void WINAPI ExitProcess(u32 code) {
  Exit(code);
}
// Bound to each import that the table lacks. The program still loads, and fails only if it calls
// one. As this does not return, the number of arguments on the stack is of no matter.
static void WINAPI Missing(void) {
  Fail("the test calls a function that only the runtime has");
}

static const struct {
  const char* name;
  void* function;
} functions[] = {{"TestName", TestName},         {"Say", Say},
                 {"SayRegisters", SayRegisters}, {"DispatchMessageA", DispatchMessageA},
                 {"ExitProcess", ExitProcess},   {"RaiseException", RaiseException},
                 {"RtlUnwind", RtlUnwind}};

static void* Find(const char* name) {
  for (u32 i = 0; i < sizeof functions / sizeof *functions; ++i) {
    const char *a = name, *b = functions[i].name;
    while (*a && *a == *b) ++a, ++b;
    if (*a == *b) return functions[i].function;
  }
  return Missing;
}

static u8* Map(u32 address, u32 size) {
  enum { kAll = 7, kPrivateFixedAnonymous = 0x32, kPrivateAnonymous = 0x22 };
  const u32 how = address ? kPrivateFixedAnonymous : kPrivateAnonymous;
  const int at = Call(kMap, address, size, kAll, how, (u32)-1, 0);
  // Errors are -4095 to -1, so they lie above 0xFFFFF000 as unsigned numbers: -12 is 0xFFFFFFF4.
  // The addresses of mappings are whole pages and cannot lie there.
  if ((u32)at > 0xFFFFF000) Fail("no memory");
  return (u8*)at;
}

static u32 Word(const u8* at) {
  return *(const u32*)at;
}

// Places the executable at the base it was linked for, so no relocations are needed, fills in its
// imports and returns the address of its entry point.
static u32 Load(const char* path) {
  enum { kLargest = 64 << 20 };
  u8* const file = Map(0, kLargest);
  const int fd = Call(kOpen, (u32)path, 0, 0, 0, 0, 0);
  if (fd < 0) Fail("cannot open the executable");
  for (u32 size = 0;;) {
    // A read may deliver less than was asked for, so it repeats until nothing more comes.
    const int got = Call(kRead, (u32)fd, (u32)(file + size), kLargest - size, 0, 0, 0);
    if (got <= 0) break;
    size += (u32)got;
  }
  const u8* const pe = file + Word(file + 0x3C);
  const u32 base = Word(pe + 52);
  u8* const image = Map(base, Word(pe + 80));
  const u8* section = pe + 24 + *(const u16*)(pe + 20);
  for (int i = *(const u16*)(pe + 6); i > 0; --i, section += 40) {
    // Copies the smaller of the size in memory and the size in the file. With 0x123 and 0x200 the
    // padding stays behind; with 0x3000 and 0x200 the rest keeps the zeros of the fresh mapping.
    const u32 size = Word(section + 8), raw = Word(section + 16);
    memcpy(image + Word(section + 12), file + Word(section + 20), size < raw ? size : raw);
  }
  // Each library has 20 bytes, and one without a name ends the list. The library's name is not
  // compared, only those of its functions.
  for (const u8* library = image + Word(pe + 128); Word(library + 12); library += 20) {
    for (u32* slot = (u32*)(image + Word(library + 16)); *slot; ++slot) {
      // The top bit marks an import by number. Otherwise the slot holds the offset of a two-byte
      // hint with the name behind it, hence the 2 below. The function's address then replaces the
      // slot's content.
      const int by_number = *slot >> 31;
      *slot = (u32)Find(by_number ? "" : (const char*)image + *slot + 2);
    }
  }
  return base + Word(pe + 40);
}

static void StartThreadBlock(void) {
  thread_block[0] = (u32)kEndOfChain;
  u32 descriptor[4] = {(u32)-1, (u32)thread_block, 0xFFFFF, 0x51};  // 32-bit, in pages, usable
  if (Call(kThreadArea, (u32)descriptor, 0, 0, 0, 0, 0) != 0) Fail("no thread area");
  // The kernel has replaced the -1 with the entry it chose. A selector is that index times 8, plus
  // 3 for user privilege: entry 12 gives 99.
  __asm__ volatile("mov %0, %%fs" : : "r"(descriptor[0] * 8 + 3));
}

__attribute__((used)) static void Run(const u32* stack) {
  // The stack begins with the argument count, followed by the program's own name, so the
  // executable is word 2 and the test word 3.
  if (stack[0] != 3) Fail("usage: processor EXECUTABLE TEST");
  test_name = (const char*)stack[3];
  const u32 entry = Load((const char*)stack[2]);
  StartThreadBlock();
  // kNested leaves the signal unblocked while OnFault runs. A guest handler that takes the
  // exception jumps away without returning from the signal, and a later fault must still arrive.
  enum { kSegv = 11, kInfo = 4, kNested = 0x40000000 };
  const u32 action[5] = {(u32)OnFault, kInfo | kNested, 0, 0, 0};
  // Comes after StartThreadBlock, because OnFault walks the chain that begins there. The 8 is the
  // size of the signal mask in bytes.
  Call(kSigaction, kSegv, (u32)action, 0, 8, 0, 0);
  // As a Windows program finds it: 53 bits of precision.
  const u16 control = 0x27F;
  __asm__ volatile("fldcw %0" : : "m"(control));
  Exit(((u32(*)(void))entry)());
}

// Keeps the original esp, which points to the argument count, before aligning the stack. The 12
// bytes and the pushed pointer make 16, so the stack is aligned at the call.
__asm__(
    ".globl _start\n_start:\n\tmov %esp, %eax\n\tand $-16, %esp\n\tsub $12, %esp\n\tpush "
    "%eax\n\tcall Run");
