// Lines for the log.
#pragma once

// Writes the text with each %d replaced by the next number.
void Log(const char* text, ...);
