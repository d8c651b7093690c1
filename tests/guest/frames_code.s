# Functions with exception handling as an older compiler makes them. Their catch blocks are code of the
# function itself, which the run-time library (frames.c) calls: they run in its frame, and return the
# address at which it goes on.
#
# The linker puts this file first, which makes the place of _Settles right: .text begins at 0x00401000.
  .intel_syntax noprefix
  .text

# The port has a hand-written function in the place of the one at this address. The next such address
# lies far behind the program.
  .org 0x004BE240 - 0x00401000, 0xCC

.macro function name
  .def \name; .scl 2; .type 32; .endef
  .globl \name
\name:
.endm

.macro mark number
  push \number
  call _Mark
  pop ecx
.endm

.macro throw type
  push \type
  call _Throw
.endm

# Completes the record whose handler was pushed last, and keeps two words more and the registers.
.macro link_record
  mov eax, fs:[0]
  push eax
  mov fs:[0], esp
  sub esp, 8
  push ebx
  push esi
  push edi
.endm

# A frame with a record for typed exceptions. Below the frame pointer lie the state, the handler, the
# next record, the stack pointer for the code behind a catch block, and a local.
.macro enter_typed handler
  push ebp
  mov ebp, esp
  push -1
  mov eax, offset \handler
  push eax
  link_record
  mov [ebp - 16], esp
.endm

# A frame with a record for structured exceptions. Below the frame pointer lie the level, the scopes,
# the handler, the next record, the exception's pointers and the stack pointer for the handlers' blocks.
.macro enter_structured scopes
  push ebp
  mov ebp, esp
  push -1
  mov eax, offset \scopes
  push eax
  mov eax, offset _HandleStructured
  push eax
  link_record
  mov [ebp - 24], esp
.endm

.macro leave_frame record
  mov ecx, [ebp - \record]
  mov fs:[0], ecx
  pop edi
  pop esi
  pop ebx
  mov esp, ebp
  pop ebp
.endm

.macro typed_handler name, tries
  .def \name; .scl 3; .type 32; .endef
\name:
  mov eax, offset \tries
  jmp _HandleTyped
.endm

# int Settles(int n): throws and catches n times.
function _Settles
  enter_typed settles_handler
  mov eax, [ebp + 8]
  mov [ebp - 20], eax
settles_again:
  mov dword ptr [ebp - 4], 0
  throw 1
settles_end:
  mov dword ptr [ebp - 4], -1
  dec dword ptr [ebp - 20]
  jne settles_again
  mov eax, [ebp + 8]
  add eax, 100
  leave_frame 12
  ret
settles_catch:
  mark 5
  mov eax, offset settles_end
  ret
typed_handler settles_handler, settles_tries

# int GoesOnInSettles(int n): the code behind the catch block ends with a jump to the function above,
# whose frame then lies where this one's did.
function _GoesOnInSettles
  enter_typed goes_on_handler
  mov dword ptr [ebp - 4], 0
  throw 1
goes_on_end:
  leave_frame 12
  jmp _Settles
goes_on_catch:
  mark 1
  mov eax, offset goes_on_end
  ret
typed_handler goes_on_handler, goes_on_tries

# int Nests(int depth): three times
#   try { throw 1; } catch (...) {
#     if (depth) Nests(depth - 1);
#     try { throw 2; } catch (...) { Mark(2); }  // where depth is 0, a fault in place of the throw
#     Mark(3);
#   }
#   Mark(4);
function _Nests
  enter_typed nests_handler
  mov dword ptr [ebp - 20], 3
nests_again:
  mov dword ptr [ebp - 4], 0
  throw 1
nests_end:
  mov dword ptr [ebp - 4], -1
  mark 4
  dec dword ptr [ebp - 20]
  jne nests_again
  mov eax, [ebp + 8]
  add eax, 1000
  leave_frame 12
  ret
nests_catch:
  mov [ebp - 16], esp
  mark 1
  mov eax, [ebp + 8]
  dec eax
  js nests_deep_enough
  push eax
  call _Nests
  push eax
  call _Mark
  add esp, 8
nests_deep_enough:
  mov dword ptr [ebp - 4], 2
  mov eax, [ebp + 8]
  test eax, eax
  jne nests_throws
  mov eax, [eax]
nests_throws:
  throw 2
nests_inner_end:
  mov dword ptr [ebp - 4], 1
  mark 3
  mov eax, offset nests_end
  ret
nests_inner_catch:
  mark 2
  mov eax, offset nests_inner_end
  ret
typed_handler nests_handler, nests_tries

# int Escapes(int n): throws out of catch blocks, for n from where it begins down to 1.
#   try {
#     try { throw 1; } catch (...) {
#       try {
#         try { throw 2; } catch (...) { if (n % 4) throw 2 + n % 4; if (n & 8) throw; }
#       } catch (3) { Mark(3); }
#       if (n & 4) throw 6;
#     }
#     Mark(6);
#   } catch (...) { Mark(4); }
# Each round takes some of the stack for good, as alloca does.
function _Escapes
  enter_typed escapes_handler
escapes_again:
  sub esp, 16
  mov [ebp - 16], esp
  mov dword ptr [ebp - 4], 1
  throw 1
escapes_second_end:
  mark 6
escapes_first_end:
  mov dword ptr [ebp - 4], -1
  mark 7
  dec dword ptr [ebp + 8]
  jne escapes_again
  mov eax, 77
  lea esp, [ebp - 32]
  leave_frame 12
  ret
escapes_first_catch:
  mark 4
  mov eax, offset escapes_first_end
  ret
escapes_second_catch:
  mov [ebp - 16], esp
  mark 1
  mov dword ptr [ebp - 4], 4
  throw 2
escapes_third_end:
  mov dword ptr [ebp - 4], 2
  mark 5
  test dword ptr [ebp + 8], 4
  je escapes_returns
  throw 6
escapes_returns:
  mov eax, offset escapes_second_end
  ret
escapes_third_catch:
  mark 3
  mov eax, offset escapes_third_end
  ret
escapes_fourth_catch:
  mark 2
  mov eax, [ebp + 8]
  and eax, 3
  je escapes_stays
  add eax, 2
  push eax
  call _Throw
escapes_stays:
  test dword ptr [ebp + 8], 8
  je escapes_ends_fourth
  throw 0
escapes_ends_fourth:
  mov eax, offset escapes_third_end
  ret
typed_handler escapes_handler, escapes_tries

# Hands the function's try blocks, in eax, to the run-time library.
function _HandleTyped
  push eax
  push dword ptr [esp + 12]
  push dword ptr [esp + 12]
  call _OfferToFrame
  add esp, 12
  ret

# void PutFirst(Link*): makes it the first record of the list.
function _PutFirst
  mov ecx, [esp + 4]
  mov eax, fs:[0]
  mov [ecx], eax
  mov fs:[0], ecx
  ret

# void TakeFirst(void): takes the first record off the list.
function _TakeFirst
  mov eax, fs:[0]
  mov eax, [eax]
  mov fs:[0], eax
  ret

# void GoOnBehind(int address, Link* record): takes the first record off the list, and goes on in the
# frame of the other.
function _GoOnBehind
  mov eax, fs:[0]
  mov eax, [eax]
  mov fs:[0], eax
  mov eax, [esp + 4]
  mov edx, [esp + 8]
  mov esp, [edx - 4]
  lea ebp, [edx + 12]
  jmp eax

# int Structured(int n): for n from where it begins down to 1
#   __try {
#     __try { Throw(1); } __except (1) { Throw(2); }
#   } __except (1) { Mark(2); }
#   __try {
#     __try { Throw(3); } __finally { if (n & 1) Throw(4); }
#   } __except (1) { Mark(4); }
function _Structured
  enter_structured structured_scopes
structured_again:
  mov dword ptr [ebp - 4], 1
  throw 1
structured_second:
  mov esp, [ebp - 24]
  mov dword ptr [ebp - 4], 0
  mark 1
  throw 2
structured_first:
  mov esp, [ebp - 24]
  mark 2
  mov dword ptr [ebp - 4], 3
  throw 3
structured_finally:
  mark 3
  test dword ptr [ebp + 8], 1
  je structured_returns
  throw 4
structured_returns:
  ret
structured_third:
  mov esp, [ebp - 24]
  mov dword ptr [ebp - 4], -1
  mark 4
  dec dword ptr [ebp + 8]
  jne structured_again
  mov eax, 88
  leave_frame 16
  ret

# int Finishes(int n): for n from where it begins down to 1
#   __try {
#     __try {
#       if (n & 2) continue;
#       Mark(1);
#     } __finally {
#       __try { Throw(1); } __except (1) { Mark(2); }
#       if (n & 1) Throw(2);
#     }
#     Mark(3);
#   } __except (1) { Mark(4); }
# No exception ends the inner __try block. So the function calls the __finally block itself or, where
# it jumps out, has LeaveTryBlocks call it.
function _Finishes
  enter_structured finishes_scopes
finishes_again:
  mov dword ptr [ebp - 4], 1
  test dword ptr [ebp + 8], 2
  je finishes_stays
  push -1
  lea eax, [ebp - 16]
  push eax
  call _LeaveTryBlocks
  add esp, 8
  jmp finishes_end
finishes_stays:
  mark 1
  mov dword ptr [ebp - 4], 0
  call finishes_finally
  mark 3
  jmp finishes_end
finishes_finally:
  push dword ptr [ebp - 24]
  mov [ebp - 24], esp
  mov dword ptr [ebp - 4], 2
  throw 1
finishes_inner:
  mov esp, [ebp - 24]
  pop dword ptr [ebp - 24]
  mov dword ptr [ebp - 4], 0
  mark 2
  test dword ptr [ebp + 8], 1
  je finishes_returns
  throw 2
finishes_returns:
  ret
finishes_outer:
  mov esp, [ebp - 24]
  mark 4
finishes_end:
  mov dword ptr [ebp - 4], -1
  dec dword ptr [ebp + 8]
  jne finishes_again
  mov eax, 55
  leave_frame 16
  ret

# void LeaveTryBlocks(Record*, int until): calls the __finally blocks of all levels up to that one. It
# keeps its caller's ebp, and has a record of its own on the list meanwhile.
function _LeaveTryBlocks
  mov eax, offset always
  push eax
  push dword ptr fs:[0]
  mov fs:[0], esp
leave_next:
  mov edx, [esp + 12]
  mov eax, [edx + 12]
  cmp eax, [esp + 16]
  je leave_done
  lea eax, [eax + 2 * eax]
  shl eax, 2
  add eax, [edx + 8]
  mov ecx, [eax]
  mov [edx + 12], ecx
  cmp dword ptr [eax + 4], 0
  jne leave_next
  call [eax + 8]
  jmp leave_next
leave_done:
  pop dword ptr fs:[0]
  pop ecx
  ret

  .def always; .scl 3; .type 32; .endef
always:
  mov eax, 1
  ret

# void EnterBlock(block, record): the block loads the stack pointer itself.
function _EnterBlock
  mov eax, [esp + 4]
  mov edx, [esp + 8]
  lea ebp, [edx + 16]
  jmp eax

  .section .rdata, "dr"
# For each try block, the inner ones first: its first and last state, the last one of its catch block,
# the type that it catches (0 for all) and the catch block. The function's states are numbered in the
# order of its text.
settles_tries:
  .long 0, 0, 1, 0, settles_catch
  .long 0, 0, 0, 0, 0
goes_on_tries:
  .long 0, 0, 1, 0, goes_on_catch
  .long 0, 0, 0, 0, 0
nests_tries:
  .long 2, 2, 3, 0, nests_inner_catch
  .long 0, 0, 3, 0, nests_catch
  .long 0, 0, 0, 0, 0
escapes_tries:
  .long 4, 4, 5, 0, escapes_fourth_catch
  .long 3, 5, 6, 3, escapes_third_catch
  .long 1, 1, 6, 0, escapes_second_catch
  .long 0, 6, 7, 0, escapes_first_catch
  .long 0, 0, 0, 0, 0
structured_scopes:
  .long -1, always, structured_first
  .long 0, always, structured_second
  .long -1, always, structured_third
  .long 2, 0, structured_finally
finishes_scopes:
  .long -1, always, finishes_outer
  .long 0, 0, finishes_finally
  .long 0, always, finishes_inner
