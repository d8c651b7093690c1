/*
 * Runs the update check and the download as two separate workers that report through one published
 * Update. A check reads the latest release and picks the file for this platform; the caller then
 * hands such an Update back to start the download. The download is compared with the size and
 * digest that the release gave, and only then written under a free name. Each report replaces the
 * whole Update, so fields of an earlier state do not carry over.
 */
#include "port/updates/update.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <string_view>

#include "base/ascii.h"
#include "base/bytes.h"
#include "base/digests.h"
#include "platform/user_folders.h"
#include "port/install/http.h"
#include "port/updates/releases.h"
#include "port/updates/repository.h"
#include "port/updates/version.h"
#include "random_map/storage.h"
#include "runtime/process/environment.h"

namespace qv {
namespace {

using install::Json;
using Latest = updates::Published<Update>;

constexpr std::string_view kPrefix = "kestrune-", kOtherPrefix = "Varnholt-";
constexpr std::string_view kSuffix = "-linux-x86_64.tar.gz";
// The suffix from its first dot on, ".tar.gz". NameFor takes it off, so that Save can put a copy
// number before it.
constexpr std::string_view kExtension = kSuffix.substr(kSuffix.find('.'));
constexpr std::string_view kHttps = "https://", kDigestKind = "sha256:";

void Fail(const std::string& = {}) {
  Latest::Announce({.state = Upd::kFailed});
}

// The last one that fits.
ReleaseFile FileForThisPlatform(const Json& assets) {
  ReleaseFile file;
  for (const Json& asset : assets.arr) {
    const std::string &name = asset["name"].str, &digest = asset["digest"].str;
    if (!name.starts_with(kPrefix) && !name.starts_with(kOtherPrefix)) continue;
    if (!name.ends_with(kSuffix)) continue;
    // A negative size becomes 0, which Fetch takes as unknown. A digest of another kind is left
    // empty, and Fetch then skips that comparison.
    file = {asset["browser_download_url"].str,
            static_cast<uint64_t>(std::max<int64_t>(asset["size"].integer(), 0)),
            digest.starts_with(kDigestKind) ? ascii::Lower(digest.substr(kDigestKind.size())) : ""};
  }
  return file;
}

void Check() {
  const updates::Reply reply = updates::AskRepository("releases/latest");
  const std::string &tag = reply.json["tag_name"].str, &page = reply.json["html_url"].str;
  // A failed request ends here too, since its null document yields no tag.
  if (tag.empty()) {
    std::fprintf(stderr, "qv: update check failed: %s (HTTP %d)\n", reply.error.c_str(),
                 reply.status);
    return Fail();
  }
  std::fprintf(stderr, "qv: update check: %s on GitHub, this is %s\n", tag.c_str(), kVersion);
  // A page that is not https is replaced by the general releases page. The file's address may be
  // empty here; Fetch turns that down later.
  Latest::Announce({.state = Newer(tag, kVersion) ? Upd::kNewer : Upd::kLatest,
                    .tag = tag,
                    .page = page.starts_with(kHttps) ? page : ReleasesPage(),
                    .file = FileForThisPlatform(reply.json["assets"])});
}

// Without the extension. The server chooses it, so it must not lead out of the folder.
std::string NameFor(const Update& update) {
  // Without a slash, npos + 1 wraps to 0 and the whole address is taken. A last part
  // "kestrune-1.2-linux-x86_64.tar.gz" becomes "kestrune-1.2-linux-x86_64".
  std::string name = update.file.url.substr(update.file.url.rfind('/') + 1);
  if (name.size() > kExtension.size() && name.ends_with(kExtension)) {
    name.resize(name.size() - kExtension.size());
  }
  if (name.empty()) {
    name.append(kPrefix).append(update.tag).append(kSuffix.substr(0, kSuffix.find('.')));
  }
  // Comes after the fallback name, because the tag in it is the server's choice as well and may
  // hold a slash.
  std::ranges::replace_if(
      name, [](char c) { return c == '/' || c == '\\' || c == ':' || c == '\0'; }, '_');
  return name;
}

// What is wrong with it; empty when `bytes` are the release's file.
std::string Fetch(const ReleaseFile& file, int* status, std::string* bytes) {
  // This also catches the empty address of a release without a file for this platform.
  if (!file.url.starts_with(kHttps)) return "not an https address";
  std::string error;
  // Lets HttpGet judge the amount while it receives; a size of 0 allows any amount. The exact size
  // can be compared only at the end.
  const auto within_size = [&](uint64_t received) { return !file.size || received <= file.size; };
  if (!install::HttpGet(file.url, "", status, bytes, &error, "", within_size)) return error;
  if (*status != updates::kHttpOk || bytes->empty()) return "no file";
  if (file.size && bytes->size() != file.size) return "wrong size";
  if (!file.sha256.empty() && install::Sha256Hex(bytes->data(), bytes->size()) != file.sha256) {
    return "wrong SHA-256 digest";
  }
  return {};
}

std::string Folder() {
  const std::string downloads = recomp::platform::DownloadsFolder();
  return downloads.empty() ? "./Downloads" : downloads;
}

// Under the first name that is free. Gives its path, or nothing and the error.
std::filesystem::path Save(const std::string& name, const std::string& bytes, std::string* error) {
  const std::filesystem::path folder = Folder();
  recomp::MakeDirs(folder.string());
  for (int copy = 1;; ++copy) {
    // The first try has the plain name, the next ones "name 2", "name 3" and so on, each before
    // the extension.
    std::filesystem::path path = folder / (copy == 1 ? name : name + " " + std::to_string(copy));
    path += kExtension;
    // symlink_status does not follow links, so a link that leads nowhere also counts as taken. A
    // path that cannot be examined counts as free, so the loop ends with the write's error instead
    // of going on for ever.
    const auto taken = [&] {
      std::error_code ignored;
      return exists(symlink_status(path, ignored));
    };
    if (taken()) continue;
    if (random_map::WriteNewFile(path.string(), recomp::AsBytes(bytes), error)) return path;
    // If the name is taken now, another program may have created it since the first look, so the
    // next one is tried. If it is still free, the write itself failed and other names would not
    // help.
    if (!taken()) return {};
  }
}

void Download(const Update& update) {
  int status = 0;
  std::string bytes, error = Fetch(update.file, &status, &bytes);
  // Settled before Save, which writes to the same `error`: a failed transfer ends as kFailed, a
  // failed write as kNotSaved.
  const bool arrived = error.empty();
  const std::filesystem::path path = arrived ? Save(NameFor(update), bytes, &error) : "";
  std::fprintf(stderr, "qv: update download: %s (%s HTTP %d)\n",
               path.empty() ? "failed" : path.c_str(), error.c_str(), status);
  if (!arrived) return Fail();
  if (path.empty()) {
    return Latest::Announce({.state = Upd::kNotSaved, .folder = Folder(), .error = error});
  }
  Latest::Announce({.state = Upd::kDone, .saved_as = path.filename().string()});
}

}  // namespace

std::shared_ptr<const Update> CurrentUpdate() {
  return Latest::Get();
}

void CheckForUpdates() {
  Latest::Set({.state = Upd::kChecking});
  StartWorker("update check", Check, Fail);
}

void DownloadUpdate(const Update& newer) {
  // Copied before the Set below, which may drop the last pointer to the very object that `newer`
  // refers to.
  auto download = [newer] { Download(newer); };
  Latest::Set({.state = Upd::kDownloading});
  StartWorker("update download", std::move(download), Fail);
}

}  // namespace qv
