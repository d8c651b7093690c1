// The movie at the start. Any key or click ends it.
#include "crt/media.h"
#include "game/engine/text.h"
#include "game/engine/timers.h"
#include "game/screens/screens.h"

enum { kPollTime = 5, kQuiet = 1024 };

typedef union Movie {
  AT(4, BINK* playing; WORD * pixels; Window * window);
  AT(68, BYTE finished);
  AT(84, BYTE has_new_frame);
} Movie;

void METHOD MovieStep(Movie* movie);

static Movie intro;
// Static, as TimerPass still writes to a mover after its step, even when that step has stopped it.
static Mover projector;

void METHOD MovieStepItself(Movie* movie) {
  BINK* const playing = movie->playing;
  // The mover only polls; Bink tells when the next frame is due.
  if (BinkWait(playing)) return;
  BinkDoFrame(playing);
  BinkCopyToBuffer(playing, movie->pixels, 2 * playing->Width, playing->Height, 0, 0,
                   BINKSURFACE565);
  movie->has_new_frame = 1;
  // Compared before BinkNextFrame moves on, while FrameNum is still that of the frame just copied.
  movie->finished = playing->FrameNum == playing->Frames;
  BinkNextFrame(playing);
}

static void METHOD Project(Mover* mover) {
  (void)mover;
  if (!intro.finished) MovieStep(&intro);
  if (intro.has_new_frame) Repaint(intro.window);
  intro.has_new_frame = 0;
  // This comes last, because closing the intro window runs End, which closes the movie and frees
  // its pixels.
  if (intro.finished) OpenMainMenu();
}

static void METHOD Paint(Window* window, Canvas* canvas) {
  const Rect rect = window->rect, area = Drawable(canvas, rect);
  const int width = intro.playing->Width, scale = Width(rect) / width;
  for (int y = area.t; y < area.b; ++y) {
    // Whole movie pixels are repeated: at a scale of 2, the screen columns 4 and 5 from the
    // window's left edge both show movie column 2.
    const WORD* const from = intro.pixels + (y - rect.t) / scale * width;
    WORD* const to = PixelAt(canvas, 0, y);
    for (int x = area.l; x < area.r; ++x) to[x] = from[(x - rect.l) / scale];
  }
}

static BOOL Takes(Window* window, const Event* event) {
  (void)window;
  if (event->kind == kPress || event->kind == kKeyDown) OpenMainMenu();
  return 1;
}

static void End(Window* window) {
  (void)window;
  // The numbers are read from the movie, so this goes before BinkClose.
  Log("the intro ends at frame %d of %d", intro.playing->FrameNum, intro.playing->Frames);
  StopMover(&projector);
  BinkClose(intro.playing);
  Free(intro.pixels);
}

static Class intro_class = {0, ".?AVt_movie_window@@", {Paint, Takes, End}, NULL};
static Class projector_class = {0, ".?AVt_projector@@", {Project}, NULL};

void WINAPI OpenIntroItself(int width) {
  BINK* const movie = intro.playing = BinkOpen("movies\\intro.bik", 0);
  if (!movie) {
    OpenMainMenu();
    return;
  }
  BinkSetVolume(movie, kQuiet);
  // The largest whole scale that fits into three quarters of the width: on 800, a movie 200 wide
  // gets 600 / 200 = 3.
  const int scale = width * 3 / 4 / movie->Width;
  intro.pixels = Allocate(2 * movie->Width * movie->Height);
  intro.window =
      NEW_WINDOW(Window, &intro_class, "intro", scale * movie->Width, scale * movie->Height);
  Open(intro.window, NULL, top_window);
  StartMover(&projector, &projector_class, kPollTime);
  Log("intro");
}
