// What our guest programs call of Windows: declare here, and list in the library's .def file, what
// a program starts to use.
#pragma once

typedef unsigned char BYTE;
typedef unsigned short WORD;
// A long has 32 bits on Windows, and the structures below rely on that for their layout.
typedef unsigned long DWORD;
typedef int BOOL;
typedef void* HANDLE;

#define NULL ((void*)0)
// The called function removes its arguments from the stack, so a declaration with the wrong
// parameters unbalances it.
#define WINAPI __stdcall
#define IMPORT __declspec(dllimport)

#define INFINITE 0xFFFFFFFFul
// What CreateFileA and FindFirstFileA return on failure. CreateThread and CreateEventA return NULL
// instead, so the test depends on the call.
#define INVALID_HANDLE_VALUE ((HANDLE)-1)
#define GENERIC_READ 0x80000000ul
#define GENERIC_WRITE 0x40000000ul

enum { WAIT_OBJECT_0 = 0, WAIT_TIMEOUT = 258, CREATE_SUSPENDED = 4 };
enum { CREATE_NEW = 1, CREATE_ALWAYS, OPEN_EXISTING, OPEN_ALWAYS, TRUNCATE_EXISTING };

enum {
  // The cast makes the code fit an enum constant, which is an int. Compared with a DWORD it turns
  // back into the same bits.
  EXCEPTION_ACCESS_VIOLATION = (int)0xC0000005,
  // The sign of a filter's answer decides: below zero goes on where the exception occurred, zero
  // asks the next outer block, above zero runs the handler.
  EXCEPTION_CONTINUE_EXECUTION = -1,
  EXCEPTION_CONTINUE_SEARCH = 0,
  EXCEPTION_EXECUTE_HANDLER = 1,
};

typedef struct EXCEPTION_RECORD {
  DWORD ExceptionCode;
  DWORD ExceptionFlags;
  struct EXCEPTION_RECORD* ExceptionRecord;
  void* ExceptionAddress;
  DWORD NumberParameters;
  // The first NumberParameters entries count. For an access violation entry 0 is 0 for a read or 1
  // for a write, and entry 1 is the address.
  DWORD ExceptionInformation[15];
} EXCEPTION_RECORD;

typedef struct EXCEPTION_POINTERS {
  EXCEPTION_RECORD* ExceptionRecord;
  void* ContextRecord;
} EXCEPTION_POINTERS;

// Compiler intrinsics that work inside __except: the code in the filter and its block, the
// pointers in the filter alone, since what they point to is gone after unwinding.
#define GetExceptionCode() ((DWORD)__exception_code())
#define GetExceptionInformation() ((EXCEPTION_POINTERS*)__exception_info())

// Room for the system's own structure, 24 bytes in 32-bit code. Its address matters, so it must
// not be copied or moved once initialized.
typedef struct CRITICAL_SECTION {
  DWORD words[6];
} CRITICAL_SECTION;

typedef struct WIN32_FIND_DATAA {
  DWORD dwFileAttributes;
  // Three times of 8 bytes each: creation, last access, last write. They are split into DWORDs,
  // which keeps the fields after them at the right offsets.
  DWORD times[6];
  DWORD nFileSizeHigh;
  DWORD nFileSizeLow;
  DWORD reserved[2];
  // The bare name, without the directory of the pattern, which the caller must put in front to
  // open the file.
  char cFileName[260];
  char cAlternateFileName[14];
} WIN32_FIND_DATAA;

IMPORT void WINAPI ExitProcess(DWORD code);
IMPORT void WINAPI RaiseException(DWORD code, DWORD flags, DWORD count, const DWORD* values);
// Calls the handlers of the frames inside the given one once more, with the unwinding flag, and
// takes them off the chain.
IMPORT void WINAPI RtlUnwind(void* frame, void* address, EXCEPTION_RECORD* record, void* result);
// With CREATE_SUSPENDED the thread does not run before ResumeThread. The handle must be closed
// even if nobody waits for the thread.
IMPORT HANDLE WINAPI CreateThread(void* security, DWORD stack, DWORD(WINAPI* start)(void*),
                                  void* parameter, DWORD flags, DWORD* id);
IMPORT DWORD WINAPI ResumeThread(HANDLE thread);
IMPORT void WINAPI ExitThread(DWORD code);
IMPORT DWORD WINAPI GetCurrentThreadId(void);
// An event without manual_reset lets one waiting thread through and resets itself; with it, all
// pass until it is reset.
IMPORT HANDLE WINAPI CreateEventA(void* security, BOOL manual_reset, BOOL set, const char* name);
IMPORT BOOL WINAPI SetEvent(HANDLE event);
IMPORT DWORD WINAPI WaitForSingleObject(HANDLE object, DWORD milliseconds);
// When waiting for any object, the result minus WAIT_OBJECT_0 is the index of the one that ended
// the wait.
IMPORT DWORD WINAPI WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all,
                                           DWORD milliseconds);
IMPORT BOOL WINAPI CloseHandle(HANDLE object);
IMPORT void WINAPI InitializeCriticalSection(CRITICAL_SECTION* section);
// The owner may enter again without blocking, but must leave as many times as it entered.
IMPORT void WINAPI EnterCriticalSection(CRITICAL_SECTION* section);
IMPORT void WINAPI LeaveCriticalSection(CRITICAL_SECTION* section);
// Returns the value after the addition, in one step that other threads can't split.
IMPORT unsigned WINAPI InterlockedIncrement(unsigned* value);
IMPORT DWORD WINAPI TlsAlloc(void);
IMPORT BOOL WINAPI TlsSetValue(DWORD slot, void* value);
IMPORT void* WINAPI TlsGetValue(DWORD slot);
IMPORT void* WINAPI VirtualAlloc(void* address, DWORD size, DWORD type, DWORD protection);
IMPORT char* WINAPI GetCommandLineA(void);
IMPORT void WINAPI OutputDebugStringA(const char* text);
// Kept for each thread and overwritten by later calls, so read it directly after the one that
// failed.
IMPORT DWORD WINAPI GetLastError(void);
// Wraps to zero after about 49.7 days. Unsigned subtraction still gives the time passed: 0x10 -
// 0xFFFFFFF0 is 0x20, or 32 ms.
IMPORT DWORD WINAPI GetTickCount(void);
IMPORT void WINAPI Sleep(DWORD milliseconds);
IMPORT HANDLE WINAPI GetProcessHeap(void);
IMPORT void* WINAPI HeapAlloc(HANDLE heap, DWORD flags, DWORD size);
IMPORT BOOL WINAPI HeapFree(HANDLE heap, DWORD flags, void* memory);

#define HKEY_CURRENT_USER ((HANDLE)0x80000001ul)
enum { REG_DWORD = 4 };
// Opens the key if it exists and creates it otherwise; made tells which.
IMPORT long WINAPI RegCreateKeyExA(HANDLE parent, const char* name, DWORD reserved, char* type,
                                   DWORD options, DWORD access, void* security, HANDLE* key,
                                   DWORD* made);
// On entry size holds the room in bytes, on return the size of the data, so set it again before
// each call.
IMPORT long WINAPI RegQueryValueExA(HANDLE key, const char* name, DWORD* reserved, DWORD* type,
                                    void* value, DWORD* size);
IMPORT long WINAPI RegSetValueExA(HANDLE key, const char* name, DWORD reserved, DWORD type,
                                  const void* value, DWORD size);
IMPORT long WINAPI RegCloseKey(HANDLE key);

enum { TIME_ONESHOT = 0, TIME_PERIODIC = 1 };
typedef void(WINAPI TIMECALLBACK)(unsigned timer, unsigned message, DWORD user, DWORD, DWORD);
// The callback runs on another thread, so what it shares with the program needs a lock or an
// event. Zero means failure.
IMPORT unsigned WINAPI timeSetEvent(unsigned delay, unsigned resolution, TIMECALLBACK* callback,
                                    DWORD user, unsigned flags);
IMPORT unsigned WINAPI timeKillEvent(unsigned timer);

IMPORT HANDLE WINAPI CreateFileA(const char* name, DWORD access, DWORD share, void* security,
                                 DWORD disposition, DWORD attributes, HANDLE model);
// At the end of a file this succeeds with *done at zero, so the return value alone does not end a
// reading loop.
IMPORT BOOL WINAPI ReadFile(HANDLE file, void* bytes, DWORD size, DWORD* done, void* overlapped);
IMPORT BOOL WINAPI WriteFile(HANDLE file, const void* bytes, DWORD size, DWORD* done,
                             void* overlapped);
IMPORT BOOL WINAPI DeleteFileA(const char* name);
IMPORT DWORD WINAPI SetFilePointer(HANDLE file, int distance, int* high, DWORD from);
IMPORT DWORD WINAPI GetFileSize(HANDLE file, DWORD* high);
IMPORT DWORD WINAPI GetFileAttributesA(const char* name);
IMPORT BOOL WINAPI CreateDirectoryA(const char* name, void* security);
IMPORT BOOL WINAPI MoveFileA(const char* from, const char* to);
// Delivers the first match already, so loops handle it before they call FindNextFileA. The search
// ends with FindClose, not CloseHandle.
IMPORT HANDLE WINAPI FindFirstFileA(const char* pattern, WIN32_FIND_DATAA* found);
IMPORT BOOL WINAPI FindNextFileA(HANDLE search, WIN32_FIND_DATAA* found);
IMPORT BOOL WINAPI FindClose(HANDLE search);

IMPORT HANDLE WINAPI FindResourceA(HANDLE module, const char* name, const char* type);
// Takes the type before the name, the reverse of FindResourceA. Both are strings, so the compiler
// won't notice a mix-up.
IMPORT HANDLE WINAPI FindResourceExA(HANDLE module, const char* type, const char* name,
                                     WORD language);
// Takes what a find function returned; LockResource then turns the result into the address of the
// bytes.
IMPORT HANDLE WINAPI LoadResource(HANDLE module, HANDLE resource);
IMPORT const char* WINAPI LockResource(HANDLE resource);
// The callback is untyped in these three functions and takes different arguments in each. It must
// be WINAPI and return nonzero to go on.
IMPORT BOOL WINAPI EnumResourceTypesA(HANDLE module, void* callback, int parameter);
IMPORT BOOL WINAPI EnumResourceNamesA(HANDLE module, const char* type, void* callback,
                                      int parameter);
IMPORT BOOL WINAPI EnumResourceLanguagesA(HANDLE module, const char* type, const char* name,
                                          void* callback, int parameter);
// Gives the size of the block that the caller allocates for GetFileVersionInfoA, or zero if the
// file has no version.
IMPORT DWORD WINAPI GetFileVersionInfoSizeA(const char* file, DWORD* handle);
IMPORT BOOL WINAPI GetFileVersionInfoA(const char* file, DWORD handle, DWORD size, void* block);
// Stores at value a pointer into the block, not a copy, so the block must outlive its use.
IMPORT BOOL WINAPI VerQueryValueA(void* block, const char* path, void* value, DWORD* length);
IMPORT DWORD WINAPI VerLanguageNameA(DWORD language, char* name, DWORD size);
