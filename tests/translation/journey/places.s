# The addresses at which the port expects functions of the game. Each holds a jump to the function
# itself, and bears its name for the rest of the game, so that every call passes here. The linker puts
# this file first, which makes the offsets right: .text begins at 0x00401000.
  .intel_syntax noprefix
  .text

.macro place address, name
  .org 0x\address - 0x00401000, 0xCC
  .def _\name; .scl 2; .type 32; .endef
  .globl _\name
_\name:
  jmp _\name\()Itself
.endm

# The game has no use for this one yet.
.macro vacant address
  .org 0x\address - 0x00401000, 0xCC
  .def vacant_\address; .scl 3; .type 32; .endef
vacant_\address:
  ret
.endm

  vacant 004A3450
  vacant 004A37C0
  vacant 004ACBB0
  vacant 004BE240
  vacant 005438F0
  vacant 0058D970
  vacant 00598170
  vacant 005A29A0
  vacant 0062B6A0
  vacant 0063B840
  vacant 0069FB50
  vacant 006ECB80
  vacant 0071E6D0
  place 00720530, PaintPass
  place 00748970, TimerPass
  vacant 0076D9B0
  vacant 0076DEB0
  vacant 007A3A40
  vacant 007A3B00
  vacant 007CA0D0
  vacant 007DD690
  vacant 007DD8D0
  vacant 007DEB60
  vacant 007DEFD0
  vacant 008AC0C0
  place 008D0C70, ShowFrame
  place 008D1360, PrepareFrame
  vacant 008D22D0
  place 008D2E20, WindowRect
  place 008D3750, SetDisplayMode

# The game's other code and its data lie behind this.
  .org 0x0096F2E8 - 0x00401000, 0xCC
