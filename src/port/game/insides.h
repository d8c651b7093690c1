// What we know of the game's insides: where its variables, functions and virtual tables lie, and
// the offsets of fields in its objects. All of it is fixed by the game's executable, and no such
// number stands anywhere else. Fields are 32 bits wide unless a comment says otherwise.
#pragma once

#include <cstdint>

namespace recomp::gen {

// Virtual tables and type data lie between these two, inclusive.
inline constexpr uint32_t kImageFirst = 0x00401000;
inline constexpr uint32_t kImageLast = 0x00AD6000;

// Type data: the word before a virtual table names a locator, and that a descriptor.
inline constexpr uint32_t kLocatorDescriptor = 12;
inline constexpr uint32_t kDescriptorName = 8;  // the text itself

// Variables.
inline constexpr uint32_t kTopWindow = 0x00ABACF4;
inline constexpr uint32_t kTimers = 0x00ABDC98;
inline constexpr uint32_t kScreenW = 0x00AD2508;  // of the mode that the game has set
inline constexpr uint32_t kPrimarySurface = 0x00AD2548;
inline constexpr uint32_t kBackSurface = 0x00AD254C;

// A list is a ring of nodes through a head node.
inline constexpr uint32_t kNodeNext = 0;
inline constexpr uint32_t kNodeItem = 8;

// A string object.
inline constexpr uint32_t kStringText = 4;
inline constexpr uint32_t kStringLength = 8;
inline constexpr uint32_t kStringSize = 16;
inline constexpr uint32_t kStringAssign = 0x00401D30;  // method (text, length)
inline constexpr uint32_t kStringTidy = 0x00401CE0;    // method (1)

// Any window.
inline constexpr uint32_t kChildren = 52;  // a list's head node
inline constexpr uint32_t kParent = 124;
inline constexpr uint32_t kRect = 144;               // left, top, right, bottom on the screen
inline constexpr uint32_t kVisible = 160;            // byte
inline constexpr uint32_t kSetRect = 0x0071EEE0;     // method (rectangle within the parent, 1)
inline constexpr uint32_t kInvalidate = 0x0071FD10;  // method (rectangle within the window)

// Kinds of window.
inline constexpr uint32_t kAdventureFrameVtable = 0x00979720;
inline constexpr uint32_t kAdventureMapVtable = 0x00979BC0;
inline constexpr uint32_t kCombatWindowVtable = 0x00984388;
inline constexpr uint32_t kCreatureArrayWindowVtable = 0x00984CA8;
inline constexpr uint32_t kDragWindowVtable = 0x009880FC;
inline constexpr uint32_t kMainMenuVtable = 0x0098BABC;
inline constexpr uint32_t kCursorWindowVtable = 0x0098D174;
inline constexpr uint32_t kTextEditVtable = 0x009959AC;
inline constexpr uint32_t kTownWindowVtable = 0x009966E4;
inline constexpr char kHelpBalloonClass[] = ".?AVt_help_balloon@@";
inline constexpr char kNewMapDialogClass[] = ".?AVt_new_map_dialog@@";
inline constexpr char kTextEditClassPart[] = "edit_window@";

// Of single kinds of window.
inline constexpr uint32_t kMapResize = 0x004F5480;     // method of the map view (rectangle)
inline constexpr uint32_t kButtonDisabled = 228;       // byte
inline constexpr uint32_t kButtonUpdate = 0x005A1200;  // method
inline constexpr uint32_t kResolutionButtons = 260;    // the options dialog's list itself
inline constexpr uint32_t kCursorLook = 216;           // of the pointer window's first child
inline constexpr uint32_t kTextEditFocus = 311;        // two bytes; both are set while it has it
inline constexpr uint32_t kCombatBattlefield = 260;
inline constexpr uint32_t kCombatContext = 320;
inline constexpr uint32_t kTownOfWindow = 1744;

// A row of army slots: a block for each slot, with the slot's own windows among its words.
inline constexpr uint32_t kArmy = 208;
inline constexpr uint32_t kSlots = 284;
inline constexpr uint32_t kSlotSize = 60;
inline constexpr int kSlotCount = 7;

// The new-game dialog and the entries of its list.
inline constexpr uint32_t kDialogFolder = 272;  // a string object
inline constexpr uint32_t kDialogListStart = 292;
inline constexpr uint32_t kDialogListEnd = 296;
inline constexpr uint32_t kDialogSelection = 380;
inline constexpr uint32_t kDialogListState[] = {436, 400};  // cleared with a new order
inline constexpr uint32_t kReadMapFolder = 0x007B58A0;      // method (string object)
inline constexpr uint32_t kSortList = 0x007B71A0;           // method (0, 7)
inline constexpr uint32_t kMapItemVtable = 0x0098D4D4;
inline constexpr uint32_t kItemName = 8;  // a string object

// What a border strip is asked to draw: the columns from the first up to the second.
inline constexpr uint32_t kDrawingLeft = 28;
inline constexpr uint32_t kDrawingRight = 36;

// The display mode. Its calls that return to these places do not carry the player's choice between
// a window and the full screen.
inline constexpr uint32_t kGameWindowRect = 0x008D2E20;  // function (rectangle to fill)
inline constexpr uint32_t kModeCallsOfItsOwn[] = {0x008D16CE, 0x008D1705, 0x008D170F};

// The player of the intro.
inline constexpr uint32_t kIntroMovie = 4;
inline constexpr uint32_t kIntroFinished = 68;  // byte
inline constexpr uint32_t kIntroPending = 84;   // byte, cleared when a movie is left out

// Armies, their stacks, and towns.
inline constexpr uint32_t kContextArmies = 8;  // two
inline constexpr uint32_t kArraySlots = 16;
inline constexpr int kStackSlots = 7;
inline constexpr uint32_t kStackKind = 8;  // one of the next two
inline constexpr uint32_t kCreatureStackVtable = 0x00984624;
inline constexpr uint32_t kHeroStackVtable = 0x00989298;
inline constexpr uint32_t kHeroAlignment = 168;
inline constexpr uint32_t kCreatureType = 156;
inline constexpr uint32_t kLastCreatureType = 511;
inline constexpr uint32_t kCreatureTraits = 0x00AB1F30;  // an array, by type
inline constexpr uint32_t kTraitsSize = 224;
inline constexpr uint32_t kTraitsAlignment = 68;
inline constexpr uint32_t kTownVtable = 0x00995F4C;
inline constexpr uint32_t kTownType = 280;

// Timers. Movers are timers that move something by one step at a time. Times are in milliseconds.
inline constexpr uint32_t kTime = 0x0071E180;  // function
inline constexpr uint32_t kTimerList = 12;     // in what kTimers names
inline constexpr uint32_t kTimerInterval = 4;
inline constexpr uint32_t kTimerDue = 20;
inline constexpr uint32_t kHeldMover = 8;  // the mover itself, in an object that has one
inline constexpr uint32_t kScrollSpeed = 544;

inline constexpr uint32_t kArmyMoverVtable = 0x0097B37C;
namespace army_mover {
inline constexpr uint32_t kSprite = 52;  // points kIntoSprite bytes into it
inline constexpr uint32_t kIntoSprite = 12;
inline constexpr uint32_t kStep = 64;  // x, y; to be divided
inline constexpr uint32_t kDivisor = 80;
inline constexpr uint32_t kStepsLeft = 88;
inline constexpr uint32_t kMoving = 95;  // byte
}  // namespace army_mover
inline constexpr uint32_t kSpriteOffset = 100;      // x, y
inline constexpr uint32_t kSetOffset = 0x0041B690;  // method of a sprite (point)

inline constexpr uint32_t kMoverField = 36;     // of the three kinds in combat
inline constexpr uint32_t kMoverCreature = 72;  // walking or flying

inline constexpr uint32_t kCombatWalkVtable = 0x0098E9BC;
namespace walk_mover {
inline constexpr uint32_t kReach = 84;
inline constexpr uint32_t kSpeedTerms[] = {92, 120};
inline constexpr uint32_t kPath = 100;
inline constexpr uint32_t kPathIndex = 116;
inline constexpr uint32_t kDivisor = 124;
inline constexpr uint32_t kStepSize = 36;
inline constexpr uint32_t kStepFlags = 8;
inline constexpr uint32_t kStepTurns = 0x20;
inline constexpr int kFacingShift = 13, kFacingBits = 5;  // signed
}  // namespace walk_mover

inline constexpr uint32_t kFlightVtable = 0x0098E98C;
namespace flight_mover {
inline constexpr uint32_t kFirstFactor = 80;   // x, y, z
inline constexpr uint32_t kSecondFactor = 92;  // x, y, z
inline constexpr uint32_t kTarget = 104;       // x, y, z
inline constexpr uint32_t kState = 116;
inline constexpr uint32_t kShadow = 140;
inline constexpr uint32_t kDivisor = 156;
}  // namespace flight_mover

inline constexpr uint32_t kMissileVtable = 0x0098D1FC;
namespace missile_mover {
inline constexpr uint32_t kMovement = 80;  // x, y, z; to be divided
inline constexpr uint32_t kDivisor = 92;
inline constexpr uint32_t kDistanceLeft = 96;
inline constexpr uint32_t kArcs = 104;  // byte
inline constexpr uint32_t kMissile = 112;
inline constexpr uint32_t kSpeed = 116;
inline constexpr uint32_t kArcTerm = 132;
}  // namespace missile_mover

// The combat field, and the creatures, missiles and shadows on it.
inline constexpr uint32_t kPosition = 12;  // x, y, z
inline constexpr uint32_t kAnimation = 104;
inline constexpr uint32_t kAnimationsOutOfFlight[] = {13, 14};
inline constexpr uint32_t kFacing = 108;
inline constexpr uint32_t kAnimationFrame = 112;
inline constexpr uint32_t kCreatureBody = 8;         // an object of its own within the creature
inline constexpr uint32_t kBodySizeSlot = 8;         // in its virtual table: a method
inline constexpr uint32_t kFrameCount = 0x005D5600;  // method of a creature
inline constexpr uint32_t kDirection = 0x00705B60;   // function (facing): the address of x, y
inline constexpr uint32_t kPlace = 0x005640A0;       // method of the field (object, point)
inline constexpr uint32_t kSetFrame = 0x00564500;    // method of the field (creature, frame)
inline constexpr uint32_t kGroundZ = 0x00563470;     // method of the field (creature, point)

}  // namespace recomp::gen
