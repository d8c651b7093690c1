# What C cannot say.

# Code that runs in the frame of a function with __try blocks. The compiler's pieces expect in ebp
# the end of the registration record; the function's own frame pointer lies three saved registers
# above.
  .intel_syntax noprefix
  .text

  .def _CallInFrame; .scl 2; .type 32; .endef
  .globl _CallInFrame
_CallInFrame:
  push ebp
  push ebx
  push esi
  push edi
  mov eax, [esp + 20]
  mov ebp, [esp + 24]
  add ebp, 16
  call eax
  pop edi
  pop esi
  pop ebx
  pop ebp
  ret

  .def _ContinueInFrame; .scl 2; .type 32; .endef
  .globl _ContinueInFrame
_ContinueInFrame:
  mov eax, [esp + 4]
  mov edx, [esp + 8]
  mov esp, [edx - 8]
  lea ebp, [edx + 28]
  mov edx, offset enter_block
  jmp edx

  .def enter_block; .scl 3; .type 32; .endef
enter_block:
  sub ebp, 12
  jmp eax

# Lowers the stack by eax bytes for a function with large locals, and touches every page on the way,
# since a stack grows page by page.
  .def __chkstk; .scl 2; .type 32; .endef
  .globl __chkstk
__chkstk:
  push ecx
  lea ecx, [esp + 8]
next_page:
  cmp eax, 4096
  jb last_page
  sub ecx, 4096
  test [ecx], eax
  sub eax, 4096
  jmp next_page
last_page:
  sub ecx, eax
  test [ecx], eax
  mov eax, esp
  mov esp, ecx
  mov ecx, [eax]
  push [eax + 4]
  ret
