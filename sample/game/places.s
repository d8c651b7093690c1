# The addresses at which the port expects functions of the game. Each holds a jump to the function
# itself, and bears its name for the rest of the game, so that every call passes here. The linker puts
# this file first, which makes the offsets right: .text begins at 0x00401000.
  .intel_syntax noprefix
  .text

.macro function address, symbol
  .org 0x\address - 0x00401000, 0xCC
  .def \symbol; .scl 2; .type 32; .endef
  .globl \symbol
\symbol:
.endm

.macro method address, name
  function \address, _\name
  jmp _\name\()Itself
.endm

# Its caller removes the arguments. It is named as a method is.
.macro cdecl address, name
  method \address, \name
.endm

.macro stdcall address, name, bytes
  function \address, "_\name@\bytes"
  jmp "_\name\()Itself@\bytes"
.endm

  method  00401CE0, Tidy
  method  00401D30, Assign
  method  0041B690, SetOffset
  stdcall 004A3450, OpenAdventure, 0
  method  004A37C0, BuildPanel
  method  004ACBB0, LayOutAdventure
  method  004BE240, ScrollStep
  method  004F5480, ResizeMapView
  method  005438F0, ArmyStep
  method  00563470, GroundHeight
  method  005640A0, Place
  method  00564500, SetFrame
  method  0058D970, MovieStep
  method  00598170, PaintBorder
  method  005A1200, UpdateButton
  method  005A29A0, AddControl
  method  005D5600, FrameCount
  stdcall 0062B6A0, OpenBattle, 4
  stdcall 0063B840, LookUpOption, 8
  stdcall 0069FB50, OpenMainMenu, 0
  stdcall 006ECB80, PlayClick, 0
  stdcall 00705B60, Direction, 4
  stdcall 0071E180, GameTime, 0
  method  0071E6D0, Open
  method  0071EEE0, MoveTo
  method  0071FD10, Invalidate
  stdcall 00720530, PaintPass, 4
  stdcall 00748970, TimerPass, 0
  stdcall 0076D9B0, OpenIntro, 4
  stdcall 0076DEB0, OpenNewGame, 0
  method  007A3A40, EndShot
  method  007A3B00, MissileStep
  method  007B58A0, ReadMapFolder
  method  007B71A0, ShowList
  method  007CA0D0, SetUpOptions
  method  007DD690, EndFlight
  method  007DD8D0, FlightStep
  method  007DEB60, EndWalk
  method  007DEFD0, WalkStep
  method  008AC0C0, BuildTown
  stdcall 008D0C70, ShowFrame, 0
  stdcall 008D1360, PrepareFrame, 0

# The port knows the start's display mode from the player's choices by where the call returns to.
  function 008D16B9, _SetFirstMode
  .rept 4
  push dword ptr [esp + 16]
  .endr
  call _SetMode
  .org 0x008D16CE - 0x00401000, 0xCC
  add esp, 16
  ret

  stdcall 008D22D0, PlaceTopWindow, 0
  stdcall 008D2E20, GameRect, 4
  cdecl   008D3750, SetMode

# From here to the end lie the virtual tables and variables that have fixed addresses (engine/fixed.h).
# The linker can place nothing but the start of its first section, so that one is writable.
  .org 0x00970000 - 0x00401000, 0xCC
  .org 0x00AD6000 - 0x00401000, 0

  .section .drectve, "yn"
  .ascii " /section:.text,ERW"
