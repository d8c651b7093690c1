// Settles the game's language for this run, before the game is loaded.
#pragma once

#include <functional>
#include <string>

#include "port/install/download.h"

namespace qv {

void ShowLanguageWarning(const std::string& text);

// The windows that it may open and wait for, and a download that nobody waits for.
struct LanguageDialogs {
  std::function<decltype(install::DownloadWithProgress)> download = install::DownloadWithProgress;
  std::function<decltype(install::DownloadInBackground)> download_later =
      install::DownloadInBackground;
  std::function<void(const std::string& text)> warn = ShowLanguageWarning;
};

// A game that the store sold translated keeps its language. Otherwise QV_LANG, or else the choice
// saved in the player folder `data`, names a translation, whose pack is found or downloaded and
// applied. An earlier pack serves while a new release is downloaded, which the next start takes.
// Every failure ends in English, or in what is in a game that cannot be written. Afterwards QV_LANG
// and language_in_use.h tell the outcome. False when the player has closed the download's window:
// the program is to end then, and the game and the saved choice are as they were.
bool ChooseLanguage(const std::string& game, const std::string& data,
                    const LanguageDialogs& dialogs = {});

}  // namespace qv
