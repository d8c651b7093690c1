/*
 * Asks the repository for its releases on a worker thread and publishes the outcome as a fresh
 * object, which readers pick up through a shared pointer. The state goes from none to loading and
 * then to ready or failed; after a failure the next call asks again. Drafts and pre-releases are
 * passed over, and the Markdown of the kept notes becomes plain text line by line.
 */
#include "port/updates/releases.h"

#include <cstdio>
#include <sstream>
#include <utility>

#include "platform/host_process.h"
#include "port/build_settings.h"
#include "port/updates/repository.h"
#include "port/updates/version.h"

namespace qv {
namespace {

using install::Json;
using Latest = updates::Published<ReleaseList>;

constexpr size_t kRecentReleases = 5;
constexpr size_t kDateLength = std::string_view("2000-01-01").size();

std::string Without(std::string_view text, std::string_view mark) {
  std::string rest;
  for (size_t at = 0; (at = text.find(mark)) != text.npos; text.remove_prefix(at + mark.size())) {
    rest += text.substr(0, at);
  }
  return rest.append(text);
}

// An item's indent is doubled and its dash becomes a bullet: "  - **Fix**" gives four spaces and
// "– Fix". Copying resumes right after the dash, so the item's own space stays.
std::string PlainLine(std::string_view markdown) {
  constexpr std::string_view kItem = "- ";
  const std::string line = Without(Without(markdown, "**"), "`");
  const size_t indent = line.find_first_not_of(' ');
  if (indent == line.npos) return {};
  if (line.compare(indent, kItem.size(), kItem) != 0) return line;
  return std::string(2 * indent, ' ')
      .append(indent == 0 ? kBullet : kNestedBullet)
      .append(line, indent + 1);
}

void Fail(const std::string& = {}) {
  Latest::Announce({.state = kWnFailed});
}

void Fetch() {
  const updates::Reply reply = updates::AskRepository("releases?per_page=30");
  if (reply.json.type != Json::Type::Array) {
    std::fprintf(stderr, "qv: releases: %s (HTTP %d)\n", reply.error.c_str(), reply.status);
    return Fail();
  }
  const std::string pretended = recomp::platform::Variable("QV_TEST_VERSION");
  ReleaseList list = {.state = kWnReady};
  for (const Json& release : reply.json.arr) {
    if (release["draft"].b || release["prerelease"].b) continue;
    const std::string& tag = release["tag_name"].str;
    // Judged before the limit below, which skips rather than stops, so a newer release counts even
    // when it stands after the fifth.
    list.has_newer |= Newer(tag, pretended.empty() ? kVersion : pretended);
    if (list.recent.size() == kRecentReleases) continue;
    list.recent.push_back(
        {tag, PlainNotes(release["body"].str), release["published_at"].str.substr(0, kDateLength)});
  }
  Latest::Announce(std::move(list));
}

}  // namespace

std::shared_ptr<const ReleaseList> CurrentReleases() {
  return Latest::Get();
}

void FetchReleases() {
  const Wn state = Latest::Get()->state;
  if (state == kWnLoading || state == kWnReady) return;
  // Set before the worker starts: Fail may run at once on this thread, and a later Set would hide
  // its kWnFailed.
  Latest::Set({.state = kWnLoading});
  StartWorker("releases", Fetch, Fail);
}

std::string PlainNotes(std::string_view markdown) {
  std::string plain;
  std::istringstream lines{std::string(markdown)};
  for (std::string line; std::getline(lines, line);) {
    if (line.ends_with('\r')) line.pop_back();
    if (line.starts_with('|')) continue;
    line = PlainLine(line);
    // Keeps a single empty line between paragraphs and none at the start.
    if (line.empty() && (plain.empty() || plain.ends_with("\n\n"))) continue;
    plain += line + '\n';
  }
  // With no text at all, npos + 1 wraps to 0 and the erase starts at the front.
  plain.erase(plain.find_last_not_of('\n') + 1);
  return plain;
}

std::string ReleasesPage() {
  return Build().repository_url + "/releases";
}

}  // namespace qv
