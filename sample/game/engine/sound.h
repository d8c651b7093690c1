// Music, clicks and the sound of movies. Without a sound card all of it does nothing.
#pragma once

#include "crt/win32.h"

void StartSound(void);
void WINAPI PlayClick(void);
void PlayMusic(void);
void StopMusic(void);
