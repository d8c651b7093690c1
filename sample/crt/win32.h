// What our guest programs call of Windows: declare here, and list in the library's .def file, what
// a program starts to use.
#pragma once

typedef unsigned char BYTE;
typedef unsigned short WORD;
typedef unsigned long DWORD;
typedef int BOOL;
typedef void* HANDLE;

#define NULL ((void*)0)
#define WINAPI __stdcall
#define IMPORT __declspec(dllimport)

#define INFINITE 0xFFFFFFFFul
enum { WAIT_OBJECT_0 = 0, WAIT_TIMEOUT = 258, CREATE_SUSPENDED = 4 };

enum {
  EXCEPTION_ACCESS_VIOLATION = (int)0xC0000005,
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
  DWORD ExceptionInformation[15];
} EXCEPTION_RECORD;

typedef struct EXCEPTION_POINTERS {
  EXCEPTION_RECORD* ExceptionRecord;
  void* ContextRecord;
} EXCEPTION_POINTERS;

#define GetExceptionCode() ((DWORD)__exception_code())
#define GetExceptionInformation() ((EXCEPTION_POINTERS*)__exception_info())

typedef struct CRITICAL_SECTION {
  DWORD words[6];
} CRITICAL_SECTION;

IMPORT void WINAPI ExitProcess(DWORD code);
IMPORT void WINAPI RaiseException(DWORD code, DWORD flags, DWORD count, const DWORD* values);
IMPORT void WINAPI RtlUnwind(void* frame, void* address, EXCEPTION_RECORD* record, void* result);
IMPORT HANDLE WINAPI CreateThread(void* security, DWORD stack, DWORD(WINAPI* start)(void*),
                                  void* parameter, DWORD flags, DWORD* id);
IMPORT DWORD WINAPI ResumeThread(HANDLE thread);
IMPORT void WINAPI ExitThread(DWORD code);
IMPORT DWORD WINAPI GetCurrentThreadId(void);
IMPORT HANDLE WINAPI CreateEventA(void* security, BOOL manual_reset, BOOL set, const char* name);
IMPORT BOOL WINAPI SetEvent(HANDLE event);
IMPORT DWORD WINAPI WaitForSingleObject(HANDLE object, DWORD milliseconds);
IMPORT DWORD WINAPI WaitForMultipleObjects(DWORD count, const HANDLE* objects, BOOL all,
                                           DWORD milliseconds);
IMPORT BOOL WINAPI CloseHandle(HANDLE object);
IMPORT void WINAPI InitializeCriticalSection(CRITICAL_SECTION* section);
IMPORT void WINAPI EnterCriticalSection(CRITICAL_SECTION* section);
IMPORT void WINAPI LeaveCriticalSection(CRITICAL_SECTION* section);
IMPORT unsigned WINAPI InterlockedIncrement(unsigned* value);
IMPORT DWORD WINAPI TlsAlloc(void);
IMPORT BOOL WINAPI TlsSetValue(DWORD slot, void* value);
IMPORT void* WINAPI TlsGetValue(DWORD slot);
IMPORT void* WINAPI VirtualAlloc(void* address, DWORD size, DWORD type, DWORD protection);
IMPORT char* WINAPI GetCommandLineA(void);
IMPORT void WINAPI OutputDebugStringA(const char* text);

enum { TIME_ONESHOT = 0, TIME_PERIODIC = 1 };
typedef void(WINAPI TIMECALLBACK)(unsigned timer, unsigned message, DWORD user, DWORD, DWORD);
IMPORT unsigned WINAPI timeSetEvent(unsigned delay, unsigned resolution, TIMECALLBACK* callback,
                                    DWORD user, unsigned flags);
IMPORT unsigned WINAPI timeKillEvent(unsigned timer);
