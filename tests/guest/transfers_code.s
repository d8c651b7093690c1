# Fills the registers with known values and lets each kind of transfer show them.
  .intel_syntax noprefix
  .text

.macro function name
  .def \name; .scl 2; .type 32; .endef
  .globl \name
\name:
.endm

# In the other syntax the assembler takes this for the address itself.
.macro through_import transfer
  .att_syntax
  \transfer *__imp__SayRegisters@0
  .intel_syntax noprefix
.endm

function _CallsWithEveryRegister
  push ebp
  push ebx
  push esi
  push edi
  mov eax, 0x11111111
  mov ecx, 0x22222222
  mov edx, 0x33333333
  mov ebx, 0x44444444
  mov ebp, 0x55555555
  mov esi, 0x66666666
  mov edi, 0x77777777
  cmp ecx, edx
  through_import call
  xor eax, eax
  mov al, 0x80
  add ah, 0xFF
  through_import call
  mov cl, 5
  shl edi, cl
  dec bx
  call Changes
  through_import call
  jc carried
  mov eax, 0xBAD
carried:
  adc esi, 0
  std
  call Jumps
  cld
  pushfd
  pop eax
  and eax, 0xCD5
  through_import call
  pop edi
  pop esi
  pop ebx
  pop ebp
  ret

# Returns a condition in a flag, and registers that no C function would change.
function Changes
  mov ebp, 0x12345678
  xchg ebx, esi
  cmp ebp, 0x7FFFFFFF
  ret

function Jumps
  inc edx
  mov ecx, offset Shows
  jmp ecx

function Shows
  through_import jmp
