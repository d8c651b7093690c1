# Functions that run into the end of a translation. They begin at round addresses, so that the tests
# can tell the place that a message names.
  .intel_syntax noprefix
  .text

.macro function name
  .p2align 12, 0xCC
  .def \name; .scl 2; .type 32; .endef
  .globl \name
\name:
.endm

function _Breakpoint
  int3
  ret

function _Untranslated
  nop
  enter 8, 0
  ret

function _JumpsFar
  .byte 0xEA, 0, 0, 0, 0, 0x1B, 0

function _Undecodable
  jmp bytes
bytes:
  .byte 0xFF, 0xFF

function _DividesByZero
  xor ecx, ecx
  div ecx
  ret

function _ThroughTable
  mov eax, [esp + 4]
  jmp [eax * 4 + _cases]
first_case:
  mov eax, 10
  ret
second_case:
  mov eax, 20
  ret

function _LeavesTheCode
  cmp dword ptr [esp + 4], 0
  nop
  jne _cases
  ret

function _Returns
  ret

function _ExpectsNoReturn
  call _Returns

  .data
  .globl _cases
_cases:
  .long first_case, second_case
