/*
 * Passes the command line to qv::Start, whose result becomes the exit code.
 */
#include <SDL3/SDL_main.h>

#include "start/start.h"

int main(int argc, char** argv) {
  return qv::Start(argc, argv);
}
