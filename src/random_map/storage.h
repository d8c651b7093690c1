// Generated maps on the disk. They are known by their file names: the time of their creation and
// their seed.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace qv::random_map {

// `when` is in seconds since 1970; the title shows it in local time.
std::string MapTitle(int64_t when, uint32_t seed);
std::string MapFileName(std::string_view title);

// Both take a name without its folder, of the current naming or the older one. The title is empty
// for any other name.
std::string TitleOfFile(std::string_view name);
bool IsMapFileName(std::string_view name);

// Both make the path's folder if need be. They write beside the path and move the file into place
// once its bytes are on the disk, so that the path never holds half a file. WriteNewFile never
// replaces a file: it fails with "exists".
bool WriteNewFile(const std::string& path, std::span<const uint8_t> bytes, std::string* error);
bool ReplaceFile(const std::string& path, std::span<const uint8_t> bytes, std::string* error);

// Removes the halves of maps that a program left in the folder when it ended while it wrote them.
// A new map has a new name, so that no later write would take them over.
void RemoveUnfinishedMaps(const std::string& folder);

}  // namespace qv::random_map
