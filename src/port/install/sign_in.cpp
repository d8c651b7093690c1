/*
 * Gets a sign-in code by way of the clipboard and keeps the token between runs in the player
 * folder. GogLoginCode opens the page, tells the player what to copy, then polls the clipboard
 * until CodeIn finds a code there or time runs out. SaveToken puts a zero byte before a protected
 * token, and by that byte LoadToken tells it from one in plain text.
 */
#include "port/install/sign_in.h"

#include <SDL3/SDL_clipboard.h>
#include <SDL3/SDL_events.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "gfx/sdl.h"
#include "platform/desktop.h"
#include "platform/files.h"
#include "platform/secrets.h"
#include "port/folders.h"
#include "port/install/message_box.h"
#include "runtime/process/log.h"

namespace qv::install {
namespace {

namespace platform = recomp::platform;

constexpr std::chrono::milliseconds kClipboardPause(250);

// No token in plain text begins with a zero byte.
constexpr char kProtectedMark = '\0';
constexpr size_t kLongestPlainToken = 4096;
constexpr size_t kLongestTokenFile = 1 << 20;

std::string TokenPath() {
  return PlayerFolder() + "/gog.token";
}
std::string KeyPath() {
  return PlayerFolder() + "/token.key";
}

std::string CodeInClipboard() {
  SDL_PumpEvents();  // by which SDL learns that the clipboard has changed
  const recomp::gfx::SdlArray<char> text(SDL_GetClipboardText());
  return CodeIn(text ? text.get() : "");
}

}  // namespace

std::string GogLoginCode(const std::string& url, std::chrono::milliseconds patience) {
  native::OpenUrl(url);
  ShowMessage(SDL_MESSAGEBOX_INFORMATION, "Sign in to GOG.com",
              "Sign in in the browser. When it finishes on a blank page, copy that page's address "
              "(Ctrl+L, Ctrl+C).");
  // Counted from the return of ShowMessage, so what passes before that takes nothing from
  // `patience`.
  const auto deadline = std::chrono::steady_clock::now() + patience;
  while (std::chrono::steady_clock::now() < deadline) {
    if (std::string code = CodeInClipboard(); !code.empty()) return code;
    std::this_thread::sleep_for(kClipboardPause);
  }
  return {};
}

std::string CodeIn(std::string_view text) {
  constexpr std::string_view kParameter = "code=";
  const size_t parameter = text.find(kParameter);
  // Both marks must be there, so that other copied text with "code=" in it does not end the wait.
  if (parameter == text.npos || text.find("on_login_success") == text.npos) return {};
  text.remove_prefix(parameter + kParameter.size());
  // "on_login_success?code=ab12&x=1" gives "ab12". With neither "&" nor "#" behind it, the code
  // runs to the end of the text.
  return std::string(text.substr(0, text.find_first_of("&#")));
}

std::string LoadToken() {
  std::string stored(kLongestTokenFile, '\0');
  // A file that cannot be opened gives a count of 0, hence an empty token: signed out.
  stored.resize(
      std::ifstream(TokenPath(), std::ios::binary).read(stored.data(), kLongestTokenFile).gcount());
  if (!stored.starts_with(kProtectedMark)) return stored.substr(0, kLongestPlainToken);
  return platform::Unprotect(stored.substr(1), KeyPath()).value_or("");
}

void SaveToken(const std::string& token) {
  std::string stored;
  if (!token.empty()) {
    const auto sealed = platform::Protect(token, KeyPath());
    if (!sealed) return recomp::WarnF("installer: the sign-in token could not be protected\n");
    stored = kProtectedMark + *sealed;
  }
  // For an empty token this empties the file, which LoadToken reads as signed out.
  const std::error_code error = platform::WritePrivateFile(TokenPath(), stored);
  if (!error) return;
  recomp::WarnF("installer: %s could not be written: %s\n", TokenPath().c_str(),
                error.message().c_str());
  if (token.empty()) platform::RemoveFile(TokenPath());  // signing out must not leave it behind
}

std::string ScratchDir() {
  return WindowsStorageDir() + "/cache";
}

}  // namespace qv::install
