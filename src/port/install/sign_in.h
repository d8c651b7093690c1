// The sign-in to the store, and the token that keeps the player signed in.
#pragma once

#include <chrono>
#include <string>
#include <string_view>

namespace qv::install {

// Opens the sign-in page in the browser and waits for the player to copy the address that it ends
// on. Gives the code in that address, or nothing after `patience`. Main thread, with video started.
std::string GogLoginCode(const std::string& url,
                         std::chrono::milliseconds patience = std::chrono::minutes(5));

// The code in the address of the page that follows a sign-in; empty for any other text.
std::string CodeIn(std::string_view text);

// An empty token means signed out. One that cannot be saved costs another sign-in, no more.
std::string LoadToken();
void SaveToken(const std::string& token);

// Where installer files would be unpacked. Creates nothing.
std::string ScratchDir();

}  // namespace qv::install
