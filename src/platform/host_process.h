// The host process itself.
#pragma once

#include <string>

namespace recomp::platform {

int ProcessId();

// An environment variable; empty when it is unset.
std::string Variable(const char* name);

// Sets an environment variable of this process; an empty value removes it. Unlike setenv, it is
// safe beside std::getenv on other threads, be it ours or a library's, and what that gave stays
// valid.
void SetVariable(const char* name, const std::string& value);

// Standard output and error go into this file from now on, which begins empty. They stay where they
// are when it cannot be opened.
void RedirectOutput(const std::string& file);

// After that, writes to where standard error went before; until then it does nothing. For
// what ends the program, which nobody should have to look for in a log.
void TellTerminal(const char* format, ...) __attribute__((format(printf, 1, 2)));

// At the end of the process, leaves alone all global objects that exist by now: threads that still
// run may be using them, and to destroy what they wait on would wait for them. What std::atexit
// gets from now on still runs, and so do the destructors of static objects in functions: what the
// game's threads use must not be one.
void KeepGlobalsAtExit();

// Ends the program while its threads go on. The libraries' exit handlers are left out: a graphics
// driver that is still at work would use what they have freed. Those of std::at_quick_exit run.
[[noreturn]] void EndAmidWork(int exit_code);

// Where a signal ends the program, as at a logout or by Ctrl+C, `work` runs before that from now
// on, on a thread of its own. The same signal a second time ends the program at once.
void RunBeforeEndBySignal(void (*work)());

// From now on large blocks, such as pictures, go back to the system when they are freed. Left to
// itself the C library soon takes them from its heap, where small blocks pin the holes they leave.
void GiveLargeBlocksBack();

// Lets the process open far more files at once than the system's usual 1,024.
void RaiseFileLimit();

// Ends the process with `exit_code` if it still runs after that many seconds. For a crash report:
// the crash may have left a lock held that the report waits for.
void ExitWithin(unsigned seconds, int exit_code);

}  // namespace recomp::platform
