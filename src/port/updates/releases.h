// The program's recent releases and their notes, from its repository.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace qv {

struct Release {
  std::string tag;
  std::string text;  // its notes, as plain lines
  std::string date;
};

// How far "What's new?" has come.
enum Wn { kWnNone, kWnLoading, kWnReady, kWnFailed };

struct ReleaseList {
  Wn state = kWnNone;
  std::vector<Release> recent;  // five at most, without drafts and pre-releases
  bool has_newer = false;       // than the running version, or than QV_TEST_VERSION
};

// It never changes; news come as another object.
std::shared_ptr<const ReleaseList> CurrentReleases();

// In the background, unless the list is there or on its way. For one thread.
void FetchReleases();

// Markdown without its marks and tables.
std::string PlainNotes(std::string_view markdown);
inline constexpr std::string_view kBullet = "•", kNestedBullet = "–";

std::string ReleasesPage();  // for a web browser

}  // namespace qv
