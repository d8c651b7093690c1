// Puts a translation into the game's archives, in place, and takes it out again.
//
// At every moment, whatever stops the program, each directory entry points at whole data: data is
// appended and flushed before an entry is switched to it, and entries are switched back and flushed
// before data is cut off. The next call finishes or undoes what was begun. What others have added
// to an archive stays: a pack that does not leave room for it is refused.
#pragma once

#include <string>
#include <vector>

#include "port/language/disk.h"

namespace qv {

struct LanguageChange {
  std::string game_dir;
  std::string code;                 // all but "en" are translations
  std::string patch;                // the translation's pack
  std::vector<std::string> others;  // all packs at hand: any of them may have been applied before
};

// In the game's folder, and copied with it. Remembers how to take the last translation out, for
// when its pack has been replaced or deleted, or is another player's.
inline constexpr char kUndoFile[] = "/translation.undo";

// True when the archives now carry the language. Else `error` says why not, and a translation that
// was refused leaves all of them English, as far as they can be written. Going back to English
// restores every byte that the archives had, but leaves the data behind their end, so that the way
// back to the translation needs no copying.
bool SetGameLanguage(const LanguageChange& change, std::string* error,
                     translation::Disk& disk = translation::RealDisk());

// What the archives carry, for when they could not be changed: "en" unless an entry still points
// into the data of the translation that was put in last.
std::string LanguageInArchives(const std::string& game_dir);

}  // namespace qv
