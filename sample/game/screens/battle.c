// A battle. Nobody wins it: "Attack" only sets the field in motion. Like a town, it is on the
// screen by the time that it is set up.
#include "game/engine/pointer.h"
#include "game/engine/screen.h"
#include "game/engine/text.h"
#include "game/screens/screens.h"
#include "game/world/field.h"
#include "game/world/party.h"

typedef union Context {
  AT(8, Army* armies[2]);
} Context;

typedef union Battle {
  Window window;
  AT(260, Field* field);
  AT(320, Context* context; BOOL at_night);
} Battle;

static void METHOD Paint(Battle* battle, Canvas* canvas) {
  if (battle->at_night) {
    PaintLandscape(canvas, battle->window.rect, 0x1A1030, 0x6A4060, 0x3A3428);
  } else {
    PaintLandscape(canvas, battle->window.rect, 0x8CB8DC, 0xF4ECD4, 0xB8A870);
  }
  PaintField(battle->field, canvas);
}

static void End(Battle* battle) {
  EndRound(battle->field);
}

static void Attack(Button* button) {
  // The cast holds because Attack is given only to a button that is added to the Battle itself.
  StartRound(((Battle*)button->window.parent)->field);
}

static Class battle_class = {0x00984388, ".?AVt_combat_window@@", {Paint, NULL, End}, NULL};

void WINAPI OpenBattleItself(int enemy_faction) {
  // These outlive the window, which keeps pointers to the context and the field. Each battle uses
  // them again, so the enemy is mustered and the field set up every time.
  static Army enemy;
  static Context context = {.armies = {&journey.army, &enemy}};
  static Field field;
  MusterFaction(&enemy, enemy_faction);

  const int width = Width(top_window->rect), height = Height(top_window->rect);
  Battle* const battle = NEW_WINDOW(Battle, &battle_class, "battle", width, height);
  battle->context = &context;
  battle->field = &field;
  // Odd factions are met at night: 3 % 2 is 1, while 4 % 2 is 0.
  battle->at_night = enemy_faction % 2;
  SetUpField(&field, &battle->window, 0, enemy_faction);
  OpenAt(battle, 0, 0, top_window);
  // On a screen 800 wide, Attack runs from 460 to 610 and Back from 630 to 780, with 20 between
  // them and 20 to the edge.
  AddButton(battle, Sized(width - 340, height - 60, 150, kButtonHeight), "Attack", 'A', Attack);
  AddButton(battle, Sized(width - 170, height - 60, 150, kButtonHeight), "Back", VK_ESCAPE,
            CloseParent);
  SetLook(kArrow);
  // Shows the battle at once, without waiting for the main loop to come round.
  if (PrepareFrame()) ShowFrame();
  Log("battle against %s", kFactionNames[enemy_faction]);
}
