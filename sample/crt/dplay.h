// What our guest programs call of DirectPlay 8.
#pragma once

#include "com.h"

// The handler given to Initialize gets one of these as its second argument, which decides the
// structure that the third points to.
#define DPN_MSGID_CREATE_PLAYER 0xFFFF0007ul
#define DPN_MSGID_DESTROY_PLAYER 0xFFFF0009ul
#define DPN_MSGID_ENUM_HOSTS_RESPONSE 0xFFFF000Bul
#define DPN_MSGID_RECEIVE 0xFFFF0011ul
#define DPNSEND_SYNC 0x80000000ul
// Zero as the player of SendTo addresses everyone in the session, the sender included unless
// DPNSEND_NOLOOPBACK is set.
enum { DPNSEND_NOLOOPBACK = 0x20, DPNID_ALL_PLAYERS_GROUP = 0 };

// The caller sets dwSize first. The application's GUID tells games apart, the instance's GUID
// sessions of the same game.
typedef struct DPN_APPLICATION_DESC {
  DWORD dwSize, dwFlags;
  GUID guidInstance, guidApplication;
  DWORD dwMaxPlayers, dwCurrentPlayers;
  // UTF-16 text, ended by a zero WORD.
  const WORD* pwszSessionName;
  // Holds pointers as well as sizes, so these words must be zero when they are not used.
  DWORD password_and_data[5];
} DPN_APPLICATION_DESC;

typedef struct DPN_BUFFER_DESC {
  DWORD dwBufferSize;
  void* pBufferData;
} DPN_BUFFER_DESC;

// The beginning of a longer structure, enough for the fields read here, so dwSize is larger than
// its sizeof. The addresses are objects that belong to DirectPlay: a handler that keeps one beyond
// its return must take a reference.
typedef struct DPNMSG_ENUM_HOSTS_RESPONSE {
  DWORD dwSize;
  void *pAddressSender, *pAddressDevice;
  const DPN_APPLICATION_DESC* pApplicationDescription;
} DPNMSG_ENUM_HOSTS_RESPONSE;

// Likewise cut short. The data lies in DirectPlay's buffer, so a handler that simply returns
// success must have copied what it needs by then.
typedef struct DPNMSG_RECEIVE {
  DWORD dwSize, dpnidSender;
  void *pvPlayerContext, *pReceiveData;
  DWORD dwReceiveDataSize;
} DPNMSG_RECEIVE;

// clang-format off
INTERFACE(IDirectPlay8Peer,
  SLOT(3, Initialize, void* context, int(WINAPI* handler)(void*, DWORD, void*), DWORD flags);
  SLOT(5, CancelAsyncOperation, DWORD operation, DWORD flags);
  SLOT(6, Connect, const DPN_APPLICATION_DESC*, void* host, void* device, void* security,
       void* credentials, void* data, DWORD size, void* player_context, void* context,
       DWORD* operation, DWORD flags);
  SLOT(7, SendTo, DWORD player, const DPN_BUFFER_DESC*, DWORD count, DWORD timeout, void* context,
       DWORD* operation, DWORD flags);
  SLOT(9, Host, const DPN_APPLICATION_DESC*, void* devices, DWORD count, void* security,
       void* credentials, void* player_context, DWORD flags);
  SLOT(24, Close, DWORD flags);
  SLOT(25, EnumHosts, const DPN_APPLICATION_DESC*, void* host, void* device, void* data, DWORD size,
       DWORD count, DWORD interval, DWORD timeout, void* context, DWORD* operation, DWORD flags);
);
// clang-format on

static const GUID CLSID_DirectPlay8Peer = {
    0x286F484D, 0x375E, 0x4458, {0xA2, 0x72, 0xB1, 0x38, 0xE2, 0xF8, 0x0A, 0x6A}};
