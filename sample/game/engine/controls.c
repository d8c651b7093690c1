/*
 * Builds buttons, text fields, pictures, dialogs and help balloons on top of the window code. Each
 * kind has a class that holds its paint method and, where it reacts to events, a second method
 * that returns whether it took the event. The Add functions fill in a new window before they open
 * it under its parent. State changes only ask for a repaint; the picture follows when the window
 * is next painted.
 */
#include "game/engine/controls.h"

#include "game/engine/sound.h"
#include "game/engine/text.h"

// The left part of the art and its right end, so that a button can be narrower than its picture.
static void METHOD PaintButton(Button* button, Canvas* canvas) {
  enum { kEnd = 16 };
  const Rect rect = button->window.rect;
  const Layer art =
      FindLayer("button.large", button->down || button->chosen ? "pressed" : "released");
  // The clip is in the surface, so the seam is moved there from the screen.
  const int seam = rect.r - kEnd - canvas->origin.x;
  Canvas part = *canvas;
  part.clip.r = Min(part.clip.r, seam);
  // The art is painted twice, each time clipped at the seam. For a button 120 wide and art 200
  // wide, the first 104 pixels come from the left of the art and the last 16 from its right end.
  PaintLayer(&part, &art, rect.l, rect.t);
  part.clip = canvas->clip;
  part.clip.l = Max(part.clip.l, seam);
  PaintLayer(&part, &art, rect.r - Width(art.box), rect.t);
  PaintCentred(canvas, rect, Phrase(button->window.name), 22, button->disabled ? 0x9A8464 : kInk);
}

static BOOL ButtonTakes(Button* button, const Event* event) {
  // Asked before `disabled`, so a disabled button still explains itself.
  if (event->kind == kAskForHelp) {
    ShowHelp(button->window.name, event->at);
    return 1;
  }
  if (button->disabled) return 0;
  // Worked out before `down` is overwritten below. A click needs both the press and the release on
  // the button.
  const BOOL clicked =
      event->kind == kRelease && button->down && Holds(button->window.rect, event->at);
  if (event->kind == kPress || event->kind == kRelease) {
    button->down = event->kind == kPress;
    UpdateButton(button);
  }
  if (clicked || (event->kind == kKeyDown && event->key == button->key)) {
    PlayClick();
    // The action can close the window that holds the button, as CloseParent does, so the button
    // must not be touched after it.
    button->action(button);
    return 1;
  }
  // A press is taken even though nothing happens until the release; a release that makes no click
  // is not.
  return event->kind == kPress;
}

static Class button_class = {0, ".?AVt_button@@", {PaintButton, ButtonTakes}, NULL};

Button* AddButton(void* parent, Rect rect, const char* text, int key, Action* action) {
  Button* const button = NEW_WINDOW(Button, &button_class, text, Width(rect), Height(rect));
  button->key = key;
  button->action = action;
  OpenAt(button, rect.l, rect.t, parent);
  return button;
}

void METHOD UpdateButtonItself(Button* button) {
  if (button->disabled) Log("button \"%s\" is disabled", button->window.name);
  Repaint(button);
}

void CloseParent(Button* button) {
  // Logged first, as the name belongs to the window that is about to close.
  Log("\"%s\" is closed", button->window.parent->name);
  Close(button->window.parent);
}

void METHOD AddControlItself(Controls* controls, Button* button) {
  controls->buttons[controls->count++] = button;
}

static void METHOD PaintTextField(TextField* field, Canvas* canvas) {
  const Rect rect = field->window.rect;
  Fill(canvas, rect, kInk);
  Fill(canvas, Inset(rect, 1), kPale);
  // Half the text size of 22 above the middle, so the line is centred in height.
  const Point at = {rect.l + 8, (rect.t + rect.b) / 2 - 11};
  PaintText(canvas, at, field->text, 22, kInk);
  // The cursor, a bar 2 pixels wide, directly behind the last letter.
  if (field->focused) Fill(canvas, Sized(at.x + TextWidth(field->text, 22), at.y, 2, 22), kInk);
}

static BOOL TextFieldTakes(TextField* field, const Event* event) {
  if (event->kind != kLetter) return 0;
  const int length = Length(field->text), letter = event->key;
  // The zero put back here keeps everything behind the text zero, which is why a new letter below
  // needs no terminator of its own.
  if (letter == '\b' && length > 0) field->text[length - 1] = 0;
  const BOOL fits_a_name = (letter >= '0' && letter <= '9') || (letter >= 'A' && letter <= 'Z') ||
                           (letter >= 'a' && letter <= 'z');
  // At most 31 characters, so that the last of the 32 bytes stays zero.
  if (fits_a_name && length + 1 < (int)sizeof field->text) field->text[length] = letter;
  Repaint(field);
  // Letters that don't fit are taken as well.
  return 1;
}

static Class text_field_class = {
    0x009959AC, ".?AVt_text_edit_window@@", {PaintTextField, TextFieldTakes}, NULL};

TextField* AddTextField(void* parent, Rect rect, const char* name) {
  TextField* const field =
      NEW_WINDOW(TextField, &text_field_class, name, Width(rect), Height(rect));
  field->editable = field->focused = 1;
  OpenAt(field, rect.l, rect.t, parent);
  return field;
}

void METHOD PaintPicture(Picture* picture, Canvas* canvas) {
  PaintLayer(canvas, &picture->layer, picture->window.rect.l, picture->window.rect.t);
}

Class picture_class = {0, ".?AVt_picture@@", {PaintPicture}, NULL};

Picture* AddPicture(void* parent, Point sheet_at, const char* sheet, const char* layer,
                    Class* type) {
  const Layer art = FindLayer(sheet, layer);
  Picture* const picture = NEW_WINDOW(Picture, type, layer, Width(art.box), Height(art.box));
  picture->layer = art;
  // The box is the layer's place in its sheet: with the sheet at 100 and the box from 30 on, the
  // picture opens at 130 in its parent.
  OpenAt(picture, sheet_at.x + art.box.l, sheet_at.y + art.box.t, parent);
  return picture;
}

void METHOD PaintDialog(Window* window, Canvas* canvas) {
  const Rect rect = window->rect;
  Fill(canvas, rect, kInk);
  Fill(canvas, Inset(rect, 2), kGold);
  Fill(canvas, Inset(rect, 6), 0xEADAB4);
  PaintCentred(canvas, Sized(rect.l, rect.t + 16, Width(rect), 40), Phrase(window->name), 28, kInk);
}

static void METHOD PaintBalloon(Window* window, Canvas* canvas) {
  Fill(canvas, window->rect, kInk);
  Fill(canvas, Inset(window->rect, 1), kPale);
  // The composed sentence is painted as it stands, while buttons and dialogs look up their names
  // with Phrase.
  PaintCentred(canvas, window->rect, window->name, 16, kInk);
}

static Class balloon_class = {0, ".?AVt_help_balloon@@", {PaintBalloon}, NULL};
static Window* balloon;

void ShowHelp(const char* text, Point at) {
  static char help[kMaxText];
  // Closes the former balloon before its text is overwritten, so there is one at a time.
  HideHelp();
  Print(help, "Click here for: %s", text);
  balloon = NEW_WINDOW(Window, &balloon_class, help, TextWidth(help, 16) + 24, 28);
  // `at` is on the screen, but OpenAt wants a place within the parent. The offset keeps the
  // balloon clear of the pointer's tip.
  OpenAt(balloon, at.x + 16 - top_window->rect.l, at.y + 24 - top_window->rect.t, top_window);
  balloon->floats = 1;  // only now, so that it lies under the pointer
  Log("help for \"%s\"", text);
}

void HideHelp(void) {
  // Does nothing without a balloon; the pointer is cleared so that a second call doesn't close it
  // again.
  if (balloon) Close(balloon);
  balloon = NULL;
}
