// The panel in which a random map is set up: the form on the left, and on the right the card of the
// player whose row was touched last. It has no lock of its own.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "port/map_screens/canvas.h"
#include "port/map_screens/form.h"
#include "port/map_screens/hero_card.h"
#include "port/map_screens/look.h"

namespace qv::random_map {

class Panel {
 public:
  static constexpr int32_t kW = 1200, kH = 640;

  // A new map, in the edit mode.
  void Init(Look look, uint32_t seed);
  // These are known later than the rest of the look, or change.
  void SetLocale(Locale locale);
  void SetCatalog(const Catalog* catalog);
  void SetHeroArt(const HeroArt* art);
  void SetTemplates(std::vector<TemplateInfo> templates);

  const Look& look() const { return look_; }
  FontText Text(std::string_view english) const { return look_.locale.Text(english); }

  // Only kEdit lets the settings change. The message stands under the players.
  enum class Mode { kEdit, kWorking, kDone };
  Mode mode() const { return mode_; }
  void SetMode(Mode mode, FontText message = {}, bool error = false);

  const MapSetup& setup() const { return form_.setup(); }

  // A generated map's stored settings; its seed cannot be changed. NewMap goes back to those of a
  // new map, and does nothing when none is being edited.
  void EditMap(const MapSetup& setup, std::string title);
  void NewMap(uint32_t seed);
  bool editing() const { return !editing_.empty(); }

  // A rolled seed came from here, and not from the player.
  void SetSeed(uint32_t seed);
  bool rolled() const { return rolled_; }
  bool typing() const { return seed_focus_; }
  bool choosing() const { return templates_open_; }

  // Drawn anew only after a change, which `changed` tells.
  const Canvas& Picture(bool* changed = nullptr);

  // Input, in pixels of the picture last drawn, and what it asks of the panel's owner.
  enum Action { kNone, kCreate, kCancel, kClose, kNewSeedAction };
  static constexpr char kBackspace = 8, kEnter = 13, kEscape = 27;
  Action Click(int x, int y, bool right);
  Action Key(char key);
  bool Wheel(int x, int y, int dy);  // false when it is of no use there

 private:
  friend class FormPainter;

  void StartOver(uint32_t seed);
  bool CanCreate() const;
  Action Use(const Hit& hit, int dir);
  bool Change(const Hit& hit, int dir);
  bool StepPlayer(const Hit& hit, int dir);
  void EditSeed(uint64_t seed, bool typed);
  void Redraw();

  Look look_;
  Form form_;
  Mode mode_ = Mode::kEdit;
  FontText message_;
  bool message_error_ = false;
  std::string editing_;  // the map's title
  int card_player_ = 0;
  HeroCard card_;

  bool rolled_ = true;
  bool seed_focus_ = false;
  bool seed_typed_ = false;  // else the next digit replaces the seed
  bool templates_open_ = false;
  int pages_turned_ = 0;  // from the page of the chosen template

  Image background_;
  Canvas canvas_;
  bool dirty_ = true;
};

}  // namespace qv::random_map
