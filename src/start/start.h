// From the command line to the running game.
#pragma once

namespace qv {

// Gives the program's exit code: the game's own, or 2 when it could not be started.
int Start(int argc, char** argv);

}  // namespace qv
