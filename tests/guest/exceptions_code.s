# Functions with exception records whose faulting access the C compiler would not place like this.
  .intel_syntax noprefix
  .text

  .def _FaultAtHome; .scl 2; .type 32; .endef
  .globl _FaultAtHome
_FaultAtHome:
  push ebp
  mov ebp, esp
  push ebx
  push edi
  push esi
  sub esp, 24
  mov [ebp - 36], esp
  mov dword ptr [ebp - 16], 0
  mov dword ptr [ebp - 20], offset scopes
  mov dword ptr [ebp - 24], offset __except_handler3
  mov eax, fs:[0]
  mov [ebp - 28], eax
  lea eax, [ebp - 28]
  mov fs:[0], eax
  mov eax, [ebp + 8]
  mov eax, [eax]
finish:
  mov ecx, [ebp - 28]
  mov fs:[0], ecx
  lea esp, [ebp - 12]
  pop esi
  pop edi
  pop ebx
  pop ebp
  ret
block:
  mov esp, [ebp - 24]
  add ebp, 12
  mov eax, 77
  jmp finish

  .def take; .scl 3; .type 32; .endef
take:
  mov eax, 1
  ret

  .def _FaultInPrologue; .scl 2; .type 32; .endef
  .globl _FaultInPrologue
_FaultInPrologue:
  mov eax, [esp + 4]
  mov eax, [eax]
  push ebp
  mov ebp, esp
  mov ecx, fs:[0]
  mov fs:[0], ecx
  pop ebp
  ret

# Counts its argument down by jumps from function to function, each of which writes to the list of
# exception records.
  .def _CountDown; .scl 2; .type 32; .endef
  .globl _CountDown
_CountDown:
  mov eax, fs:[0]
  mov fs:[0], eax
  dec dword ptr [esp + 4]
  jne _CountOn
  mov eax, 7
  ret

  .def _CountOn; .scl 2; .type 32; .endef
  .globl _CountOn
_CountOn:
  mov eax, fs:[0]
  mov fs:[0], eax
  mov eax, offset _CountDown
  jmp eax

  .section .rdata, "dr"
scopes:
  .long -1, take, block
