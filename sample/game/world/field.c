/*
 * Holds the figures of a battlefield, moves them and paints them. SetUpField gives each figure its
 * picture and flags, places the field in the window and ends with LineUp. Later changes go through
 * PlaceItself and SetFrameItself. Repainting and painting both take a figure's rectangle from
 * RectOf, so the area marked is the area drawn.
 */
#include "game/world/field.h"

enum { kFieldWidth = 560, kFrames = 4 };

static Class body_class = {0, ".?AVt_body@@", {NULL, NULL, BodySize}, NULL};

int METHOD BodySize(void* body) {
  (void)body;
  return 1;
}

int METHOD FrameCountItself(Figure* figure) {
  return figure->flat ? 1 : kFrames;
}

// The field rises towards its far end.
int METHOD GroundHeightItself(Field* field, Figure* figure, const Point* at) {
  (void)field, (void)figure;
  return at->x / 40;
}

const Point* WINAPI DirectionItself(int facing) {
  static const Point kDirections[] = {{1, 0},  {1, 1},   {0, 1},  {-1, 1},
                                      {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};
  // The mask wraps any number into the table: 8 gives direction 0, and -1 gives direction 7. The
  // result points to static data, so callers need not free it.
  return &kDirections[facing & 7];
}

// In the window.
static Rect RectOf(const Field* field, const Figure* figure) {
  // Odd frames add a pixel, which makes a figure bob: height 10 in frame 3 lifts it by 11. A flat
  // figure ignores its height and stays on the ground.
  const int lift = figure->flat ? 0 : figure->at.z + figure->frame % 2;
  return Sized(field->corner.x + figure->at.x, field->corner.y + figure->at.y - lift,
               Width(figure->picture.box), Height(figure->picture.box));
}

static void RepaintFigure(const Field* field, const Figure* figure) {
  const Rect rect = RectOf(field, figure);
  Invalidate(field->window, &rect);
}

void METHOD PlaceItself(Field* field, Figure* figure, const Place3* at) {
  // Marks the old place before the figure leaves it; the second call marks the new one.
  RepaintFigure(field, figure);
  figure->at = *at;
  RepaintFigure(field, figure);
}

void METHOD SetFrameItself(Field* field, Figure* figure, int frame) {
  RepaintFigure(field, figure);
  figure->frame = frame;
  RepaintFigure(field, figure);
}

void SetUpField(Field* field, Window* window, int own_faction, int enemy_faction) {
  const Layer pictures[kFigures] = {[kWalker] = PictureOf(own_faction),
                                    [kFlyer] = FindLayer("figures", "flyer"),
                                    [kShadow] = FindLayer("figures", "shadow"),
                                    [kMissile] = FindLayer("figures", "missile"),
                                    [kEnemy] = PictureOf(enemy_faction)};
  field->window = window;
  // Relative to the window: at 800 x 600 the corner is (120, 420).
  field->corner = (Point){(Width(window->rect) - kFieldWidth) / 2, Height(window->rect) * 7 / 10};
  for (int i = 0; i < kFigures; ++i) {
    Figure* const figure = &field->figures[i];
    figure->body = VirtualTable(&body_class);
    figure->picture = pictures[i];
    figure->shown = i != kMissile;
    figure->flat = i == kShadow;
  }
  LineUp(field);
}

void PaintField(const Field* field, Canvas* canvas) {
  // Later figures cover earlier ones, so the shadow comes first and the missile last.
  static const int kBackToFront[] = {kShadow, kEnemy, kWalker, kFlyer, kMissile};
  for (int i = 0; i < kFigures; ++i) {
    const Figure* const figure = &field->figures[kBackToFront[i]];
    // Invalidate takes RectOf's result as it is, but the canvas needs the window's own corner
    // added.
    const Rect rect = Moved(RectOf(field, figure), field->window->rect.l, field->window->rect.t);
    if (figure->shown) PaintLayer(canvas, &figure->picture, rect.l, rect.t);
  }
}
