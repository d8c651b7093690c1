// The panel's state and its input. panel_drawing.cpp draws it.
#include "port/map_screens/panel.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/ascii.h"
#include "random_map/generator.h"

namespace qv::random_map {

void Panel::Init(Look look, uint32_t seed) {
  look_ = std::move(look);
  // An empty background makes the next Redraw build it from the new art.
  background_ = {};
  StartOver(seed);
}

void Panel::SetLocale(Locale locale) {
  look_.locale = std::move(locale);
  dirty_ = true;
}

void Panel::SetCatalog(const Catalog* catalog) {
  look_.catalog = catalog;
  dirty_ = true;
}

void Panel::SetHeroArt(const HeroArt* art) {
  look_.heroes = art;
  dirty_ = true;
}

void Panel::SetTemplates(std::vector<TemplateInfo> templates) {
  form_.SetTemplates(std::move(templates));
  dirty_ = true;
}

void Panel::SetMode(Mode mode, FontText message, bool error) {
  mode_ = mode;
  message_ = std::move(message);
  message_error_ = error && !message_.bytes.empty();
  dirty_ = true;
}

void Panel::StartOver(uint32_t seed) {
  form_.ResetSetup(seed);
  editing_.clear();
  card_player_ = 0;
  templates_open_ = seed_focus_ = false;
  SetSeed(seed);
  SetMode(Mode::kEdit);
}

// The title must not be empty, because editing() goes by it. The seed is the map's own, so it does
// not count as rolled.
void Panel::EditMap(const MapSetup& setup, std::string title) {
  form_.Load(setup);
  editing_ = std::move(title);
  card_player_ = 0;
  seed_typed_ = seed_focus_ = rolled_ = false;
  SetMode(Mode::kEdit);
}

void Panel::NewMap(uint32_t seed) {
  if (editing()) StartOver(seed);
}

void Panel::SetSeed(uint32_t seed) {
  form_.SetSeed(seed);
  rolled_ = dirty_ = true;
  seed_typed_ = false;
}

// Wider than a seed, so that a digit too many is seen as out of range instead of wrapping. Such a
// number leaves the seed as it was.
void Panel::EditSeed(uint64_t seed, bool typed) {
  if (seed < kSeedCount) form_.SetSeed(static_cast<uint32_t>(seed));
  rolled_ = false;
  seed_typed_ = typed;
  dirty_ = true;
}

bool Panel::CanCreate() const {
  return Refusal(setup()).empty();
}

const Canvas& Panel::Picture(bool* changed) {
  if (changed) *changed = dirty_;
  if (std::exchange(dirty_, false)) Redraw();
  return canvas_;
}

Panel::Action Panel::Click(int x, int y, bool right) {
  // Any click closes the list and ends typing in the seed field. A click on the template box, the
  // page turner or the field sets its flag again below.
  const bool was_choosing = std::exchange(templates_open_, false);
  dirty_ |= std::exchange(seed_focus_, false) || was_choosing;

  // The picture may be older than the settings: several clicks can come between two frames.
  const auto hit =
      std::ranges::find_if(canvas_.hits, [&](const Hit& h) { return h.area.Holds(x, y); });
  if (hit != canvas_.hits.end() && was_choosing && hit->control == Control::kTemplatePage) {
    templates_open_ = true;
    pages_turned_ += right ? -hit->dir : hit->dir;
    return kNone;
  }
  // While the list is open only its entries count, and otherwise all but them. So a second click
  // on an old picture of the list does nothing.
  if (hit == canvas_.hits.end() || was_choosing != (hit->control == Control::kTemplateEntry)) {
    return kNone;
  }
  if (!was_choosing) return Use(*hit, right ? -hit->dir : hit->dir);
  // SetTemplates may have shortened the list since the picture was drawn.
  if (hit->index < std::ssize(form_.templates())) {
    form_.ChooseTemplate(form_.templates()[hit->index]);
  }
  return kNone;
}

Panel::Action Panel::Use(const Hit& hit, int dir) {
  switch (hit.control) {
    case Control::kBiography:
      // Takes the direction of the hit itself, so the right button scrolls the same way. This
      // works in every mode.
      dirty_ |= card_.Scroll(hit.dir);
      return kNone;
    case Control::kCreateId:
      // After the work this control is the OK button.
      if (mode_ != Mode::kEdit) return kClose;
      return CanCreate() ? kCreate : kNone;
    case Control::kCloseId:
      return mode_ == Mode::kWorking ? kCancel : kClose;
    case Control::kNewSeed:
      return mode_ == Mode::kEdit ? kNewSeedAction : kNone;
    default:
      if (mode_ == Mode::kEdit && Change(hit, dir)) dirty_ = true;
      return kNone;
  }
}

// False when the picture stays as it is.
bool Panel::Change(const Hit& hit, int dir) {
  switch (hit.control) {
    case Control::kTemplate:
      templates_open_ = true;
      pages_turned_ = 0;
      break;
    case Control::kSize:
      form_.ChooseSize(hit.index);
      break;
    case Control::kPlayers:
      form_.SetPlayers(kMinPlayers + hit.index);
      break;
    case Control::kRandomPlayers:
      form_.ChooseRandomPlayers();
      break;
    case Control::kUnderground:
      form_.ChooseUnderground(hit.index);
      break;
    case Control::kWater:
      form_.ChooseWater(hit.index);
      break;
    case Control::kMonsters:
      form_.ChooseMonsters(hit.index);
      break;
    case Control::kObelisks:
      form_.ChooseObelisks(hit.index);
      break;
    case Control::kTreasures:
      form_.ChooseTreasures(hit.index);
      break;
    case Control::kSeed:
      // Signed and wider than the seed: one step down from 0 gives -1, which is clamped to 0
      // instead of wrapping to a huge number.
      EditSeed(std::clamp<int64_t>(int64_t{setup().seed} + dir, 0, kSeedCount - 1), false);
      break;
    case Control::kSeedField:
      seed_focus_ = true;
      seed_typed_ = false;
      break;
    default:
      // What remains belongs to a row of players. An older picture may show more rows than there
      // are now.
      return hit.index < form_.rows() && StepPlayer(hit, dir);
  }
  return true;
}

// The card moves to the touched row first. The form is called on the left of each `||`, so that it
// acts even when the card has moved; the result is false only if neither changed anything.
bool Panel::StepPlayer(const Hit& hit, int dir) {
  const int row = hit.index;
  const bool other_card = std::exchange(card_player_, row) != row;
  if (hit.control == Control::kWho) return form_.ToggleWho(row) || other_card;
  if (hit.control == Control::kHero) return form_.StepHero(row, dir, look_.catalog) || other_card;
  if (hit.control == Control::kFaction) form_.StepFaction(row, dir);
  if (hit.control == Control::kTeam) form_.StepTeam(row, dir);
  return true;
}

Panel::Action Panel::Key(char key) {
  if (key == kEscape || key == kEnter) {
    // Escape or Enter first ends typing, and Escape then closes the list. Only a further press
    // reaches the panel itself.
    if (std::exchange(seed_focus_, false) ||
        (key == kEscape && std::exchange(templates_open_, false))) {
      dirty_ = true;
      return kNone;
    }
    if (mode_ == Mode::kWorking) return key == kEscape ? kCancel : kNone;
    if (key == kEscape || mode_ == Mode::kDone) return kClose;
    return CanCreate() ? kCreate : kNone;
  }
  if (mode_ != Mode::kEdit || editing()) return kNone;
  const uint64_t seed = setup().seed;
  // After a typed 42 a 7 makes 427; otherwise the 7 replaces the seed. Digits count even without
  // focus on the field.
  if (ascii::IsDigit(key)) EditSeed((seed_typed_ ? seed * 10 : 0) + (key - '0'), true);
  if (key == kBackspace) EditSeed(seed / 10, true);
  return kNone;
}

bool Panel::Wheel(int x, int y, int dy) {
  // Over the scrolling part of the card the wheel belongs to the card, even with the list open.
  // Elsewhere it turns pages, if the picture has a page turner.
  if (dy != 0 && templates_open_ && !card_.ScrollsAt(x, y)) {
    if (std::ranges::count(canvas_.hits, Control::kTemplatePage, &Hit::control) == 0) return false;
    pages_turned_ -= dy;
    return dirty_ = true;
  }
  if (dy == 0 || !card_.ScrollsAt(x, y)) return false;
  dirty_ |= card_.Scroll(-dy);
  return true;
}

}  // namespace qv::random_map
