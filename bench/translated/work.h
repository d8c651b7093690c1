// Work for the guest and the host alike: each function is compiled for both.
#pragma once

typedef int (*Work)(void);

int Sorts(void);
int Hashes(void);
int MultipliesMatrices(void);
int CallsItself(void);
int WalksATree(void);
int DrawsNoise(void);
int WritesAJpeg(void);
int DrawsLetters(void);

static inline int Floor(double x) {
  const int whole = (int)x;
  return whole - (x < whole);
}
