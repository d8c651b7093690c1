// Never run. It only has one of everything that the loader reads: imports, exports with and without
// a name, relocations, and a TLS directory.
#include "crt/win32.h"

__asm__(".section .drectve,\"yn\"\n.ascii \" /export:_Unnamed,@7,NONAME\"\n.text");

int Counter = 1;
int* const PointerToCounter = &Counter;
char ManyZeros[0x3000];

__declspec(dllexport) int Twice(int value) {
  return value * 2 + *PointerToCounter;
}

int Unnamed(void) {
  return ManyZeros[Counter];
}

int start(void) {
  OutputDebugStringA(GetCommandLineA());
  ExitProcess(Unnamed());
  return 0;
}

int _tls_index;
char TlsStart[8] = "initial";

// The linker takes the directory from this name.
const struct {
  char *start, *end;
  int* index;
  void* callbacks;
  DWORD zero_fill, characteristics;
} _tls_used = {TlsStart, TlsStart + 8, &_tls_index, NULL, 16, 0};
