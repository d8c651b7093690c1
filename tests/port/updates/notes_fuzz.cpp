// Whatever a release's notes hold, they can be wrapped and drawn, and wrapping loses only spaces.
#include <cstdlib>
#include <sstream>
#include <string>

#include "mutate.h"
#include "port/menu/release_notes.h"
#include "port/updates/releases.h"

std::vector<std::vector<uint8_t>> FuzzSeeds() {
  // Holds a heading, bullets of two depths, bold and code marks, a table row, blank lines and
  // letters of several bytes, for mutations to start from.
  const std::string notes = "# New\r\n\n- **one** two three four\n  - `пять` ⚙ six\n| a |\n\n end ";
  return {{notes.begin(), notes.end()}};
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const qv::app_ui::Writer writer(16, "en", false, nullptr);
  auto canvas = qv::random_map::Image::Filled(60, 20, 0);
  std::istringstream notes(qv::PlainNotes(std::string(data, data + size)));
  for (std::string line; std::getline(notes, line);) {
    std::string joined;
    for (const std::string& piece : qv::menu::WrapNote(writer, line, canvas.w)) {
      writer.Draw(canvas, 0, 0, piece, 0);
      joined += piece;
    }
    // Wrapping drops spaces at breaks and adds others to indent continued lines, so they are taken
    // out of both sides. A letter lost, doubled or moved still aborts.
    std::erase(line, ' ');
    std::erase(joined, ' ');
    if (joined != line) std::abort();
  }
  return 0;
}
