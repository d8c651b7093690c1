#include "port/install/message_box.h"

#include <span>
#include <string_view>

#include "port/install/window.h"
#include "port/ui/writer.h"

namespace qv::install {
namespace {

bool OnWayland() {
  const char* const driver = SDL_GetCurrentVideoDriver();
  return driver && std::string_view(driver) == "wayland";
}

Page PageOf(const SDL_MessageBoxData& box) {
  Page page{.title = box.title, .text = box.message};
  std::erase(page.text, '\r');  // a game ends its lines as Windows does
  for (const auto& button : std::span(box.buttons, static_cast<size_t>(box.numbuttons))) {
    if (button.flags & SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT) page.usual = page.buttons.size();
    if (button.flags & SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT) page.escape = page.buttons.size();
    page.buttons.emplace_back(button.text);
  }
  return page;
}

// SDL's own box breaks no lines: a long one would take the buttons beyond the screen's edge.
bool ShowSdlBox(SDL_MessageBoxData box, int* chosen) {
  // In the fonts that X servers have for it, a line of this width in ours takes 450 to 760 pixels.
  constexpr int kTextSize = 20, kWidth = 520;
  const app_ui::Writer writer(kTextSize, "", false, nullptr);
  std::string text;
  for (std::string_view line : writer.Wrap(box.message, kWidth)) {
    do {  // a path has no spaces to break at
      const size_t fitting = writer.Fitting(line, kWidth);
      text.append(line.substr(0, fitting)) += '\n';
      line.remove_prefix(fitting);
    } while (!line.empty());
  }
  text.pop_back();
  box.message = text.c_str();
  return SDL_ShowMessageBox(&box, chosen);
}

}  // namespace

bool ShowMessageBox(const SDL_MessageBoxData* box, int* chosen) {
  if (!OnWayland() && ShowSdlBox(*box, chosen)) return true;
  Window window(box->window);
  if (!window.error().empty() || !OnWayland()) return false;

  const Page page = PageOf(*box);
  *chosen = -1;
  while (*chosen < 0 && !window.closed()) {
    if (const auto button = window.Show(page)) *chosen = box->buttons[*button].buttonID;
  }
  return true;
}

void ShowMessage(SDL_MessageBoxFlags icon, const std::string& title, const std::string& text) {
  const SDL_MessageBoxButtonData ok{
      SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT | SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, 0, "OK"};
  const SDL_MessageBoxData box{.flags = icon,
                               .title = title.c_str(),
                               .message = text.c_str(),
                               .numbuttons = 1,
                               .buttons = &ok};
  int ignored = 0;
  ShowMessageBox(&box, &ignored);
}

}  // namespace qv::install
