// The guest's side: hands its functions to the host.
#include "crt/win32.h"
#include "work.h"

IMPORT void WINAPI Measure(const Work* work);

int start(void) {
  static const Work work[] = {Sorts,      Hashes,     MultipliesMatrices, CallsItself,
                              WalksATree, DrawsNoise, WritesAJpeg,        DrawsLetters};
  Measure(work);
  return 0;
}
