// The panel "What's new?": the notes of the recent releases, page by page.
#include "port/menu/release_notes.h"

#include <algorithm>
#include <memory>
#include <sstream>
#include <utility>

#include "gfx/present_state.h"
#include "port/menu/host.h"
#include "port/texts/ui_text.h"
#include "port/updates/version.h"

namespace qv::menu {
namespace {

using app_ui::ButtonList;
using app_ui::Ui;

// Stand in for the frame's size while nothing has been presented.
constexpr int kUsualFrameW = 800, kUsualFrameH = 600;
constexpr int kWidest = 720, kBesidePanel = 40;
constexpr int kFewestLines = 6, kAboveButtons = 4;

struct Line {
  std::string text;
  uint32_t ink = random_map::kInk;
};

// In spaces, for the further lines of an item.
size_t HangingIndent(std::string_view line) {
  // A line of spaces only, or an empty one, has no first character; the minimum keeps the start
  // within the line for substr.
  const size_t lead = std::min(line.find_first_not_of(' '), line.size());
  const std::string_view item = line.substr(lead);
  const size_t space = line.find(' ', lead);
  if (space == line.npos || !(item.starts_with(kBullet) || item.starts_with(kNestedBullet))) {
    return 0;
  }
  return lead + space + 1;
}

std::string Heading(const Ui& ui, const Release& release) {
  std::string heading = "Kestrune " + release.tag;
  if (!release.date.empty()) heading += "  (" + release.date + ")";
  // Equality is asked through Newer in both directions, not by comparing the texts.
  if (!Newer(release.tag, kVersion) && !Newer(kVersion, release.tag)) {
    heading.append("  ") += ui.T("(your version)");
  }
  return heading;
}

std::vector<Line> LinesOf(Ui& ui, const std::vector<Release>& releases) {
  std::vector<Line> lines;
  for (const Release& release : releases) {
    if (!lines.empty()) lines.emplace_back();
    lines.push_back({Heading(ui, release), random_map::kGold});
    std::istringstream text(release.text);
    for (std::string note; std::getline(text, note);) {
      // An empty line comes back as one empty piece, so the notes keep their blank lines.
      for (std::string& piece : WrapNote(ui.W(), note, ui.right() - ui.left())) {
        lines.push_back({std::move(piece)});
      }
    }
  }
  return lines;
}

// What the panel keeps while it is open.
struct Reader {
  int frame_h = 0;
  int page = 0;
  std::vector<Line> lines;  // of a list that is ready, and so final
};

ButtonList WithPager(ButtonList buttons, const std::shared_ptr<Reader>& reader, int page,
                     int pages) {
  const auto turn = [=](int by) {
    // The clamp makes the arrows stop at the ends: from page 0, going back gives -1 and so 0
    // again.
    return [=] { reader->page = std::clamp(page + by, 0, pages - 1); };
  };
  const std::string counter = std::to_string(page + 1) + " / " + std::to_string(pages);
  buttons.insert(buttons.begin(), {{"←", turn(-1)}, {counter, nullptr}, {"→", turn(1)}});
  return buttons;
}

// The game's buttons may be so wide that they need more rows than usual.
int RoomBelowLines(const Ui& ui, const ButtonList& buttons) {
  constexpr int kUsual = 110, kManyPages = 99;
  // Lays the buttons out without a writer's output, only to learn their height. The counter is a
  // wide "99 / 99" because the real number of pages depends on this very height. The reader may be
  // null, as these arrows are not clicked.
  Ui measure(ui.width(), nullptr, ui.lang(), nullptr);
  measure.Buttons(WithPager(buttons, nullptr, kManyPages - 1, kManyPages));
  return std::max(kUsual, kAboveButtons + measure.y + app_ui::Panel::kBelowLastRow);
}

void Page(Ui& ui, const std::shared_ptr<Reader>& reader, const ButtonList& buttons) {
  const std::vector<Line>& lines = reader->lines;
  const int pitch = ui.LineHeight() + Ui::kLineGap, count = static_cast<int>(lines.size());
  const int room = reader->frame_h - ui.y - RoomBelowLines(ui, buttons);
  const int per_page = std::max(kFewestLines, room / pitch);
  const int pages = (count + per_page - 1) / per_page, first = reader->page * per_page;
  // Runs on past the last line, so that a short last page is as high as the others and the buttons
  // stay under the pointer.
  for (int i = first; i < first + per_page; ++i) {
    if (i < count) ui.Text(ui.left(), ui.y, lines[i].text, lines[i].ink);
    ui.Gap(pitch);
  }
  ui.Gap(kAboveButtons);
  ui.Buttons(pages > 1 ? WithPager(buttons, reader, reader->page, pages) : buttons);
}

std::string InsteadOfNotes(const Ui& ui, Wn state) {
  // Asked only when there are no lines, so a ready list here is an empty one.
  if (state == kWnFailed) return ui.T("Could not reach GitHub. Try again later.");
  if (state != kWnReady) return ui.T("Checking GitHub…");
  return TrIn(ui.lang(), "You have the latest version: {1}.", {kVersion});
}

void LayOutNotes(Ui& ui, const std::shared_ptr<Reader>& reader) {
  const ReleaseList& list = TheHost().releases();
  const ButtonList buttons = {{ui.T("Go to releases"), [] { OpenPage(ReleasesPage()); }},
                              {ui.T("Close"), ShowSettings}};
  ui.Close(ShowSettings);
  ui.Title(ui.T("What's new?"));
  // Tried at each layout until the list has something, so the notes appear once they arrive. From
  // then on the lines are kept, and a later list cannot shift the page being read.
  if (reader->lines.empty()) reader->lines = LinesOf(ui, list.recent);
  if (!reader->lines.empty()) return Page(ui, reader, buttons);
  ui.Paragraph(InsteadOfNotes(ui, list.state), /*centred=*/true);
  ui.Buttons(buttons);
}

}  // namespace

// Fills each piece with as many words as fit. If 6 letters fit, "aaa bb cc" first ends at 3, moves
// on to 6, and stops as the whole is too wide: "aaa bb" is stored, the space dropped, and "cc" is
// the last piece. A single word wider than `max_w` stays whole and sticks out.
std::vector<std::string> WrapNote(const app_ui::Writer& writer, std::string_view line, int max_w) {
  const std::string hang(HangingIndent(line), ' ');
  std::vector<std::string> pieces;
  // The first piece has no added indent, because the line still carries its own leading spaces.
  for (std::string indent;; indent = hang) {
    const auto fits = [&](size_t end) {
      return writer.Width(indent + std::string(line.substr(0, end))) <= max_w;
    };
    // The first word always stays, so that wrapping ends.
    size_t end = line.find(' ', line.find_first_not_of(' '));
    while (end != line.npos) {
      // May be npos, which stands for the whole rest of the line; if that fits, the loop ends and
      // the last piece is stored.
      const size_t next = line.find(' ', end + 1);
      if (!fits(next)) break;
      end = next;
    }
    pieces.push_back(indent + std::string(line.substr(0, end)));
    if (end == line.npos) return pieces;
    line.remove_prefix(end + 1);
  }
}

void ShowWhatsNew() {
  FetchReleases();
  const recomp::gfx::Presentation frame = recomp::gfx::LastPresentation();
  const auto reader = std::make_shared<Reader>();
  reader->frame_h = frame.src_h > 0 ? frame.src_h : kUsualFrameH;
  // A frame 800 wide would leave 760, so the panel gets 720; one of 640 gives 600.
  TheHost().Open(std::min((frame.src_w > 0 ? frame.src_w : kUsualFrameW) - kBesidePanel, kWidest),
                 [reader](Ui& ui) { LayOutNotes(ui, reader); });
}

}  // namespace qv::menu
