// Secrets on the user's disk. Linux has no service that every machine offers for this, so they are
// encrypted with a random key in a file that only the user can read. That keeps them from other
// users and from whoever is handed the one file, not from the user's own programs.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

namespace recomp::platform {

// Makes the key when there is none.
std::optional<std::string> Protect(std::string_view secret, const std::filesystem::path& key_file);
// Nothing when the key is another or a byte has changed.
std::optional<std::string> Unprotect(std::string_view sealed,
                                     const std::filesystem::path& key_file);

// As a whole or not at all. The file and its folder, made if need be, are for the user alone.
std::error_code WritePrivateFile(const std::filesystem::path& file, std::string_view contents);

}  // namespace recomp::platform
