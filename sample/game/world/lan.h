// A second player. Each tells the other where its army is going; the host's word also names the
// map.
#pragma once

void HostGame(void);
void JoinGame(void);  // the first one that is found
void LeaveLan(void);

void TellOtherPlayer(void);
