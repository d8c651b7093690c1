/*
 * Draws the card of one player's hero: portrait, captions, skills, statistics, starting army and a
 * biography that can be scrolled. DrawCard runs the sections of CardPainter from the top down,
 * each starting from the bottom that an earlier one gave, and leaves the remaining room to
 * DrawBiography. That method keeps the text, the scroll position and its limit between drawings,
 * and Scroll moves within the limit that the last drawing found. Where no hero is chosen or no art
 * is there, notes, dashes and plain words take their place.
 */
#include "port/map_screens/hero_card.h"

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "port/ui/palette.h"

namespace qv::random_map {
namespace {

constexpr int kHeadingFont = 22, kBiographyFont = 20;
constexpr int32_t kMargin = 14, kRuleGap = 8, kHeadingGap = 6;

constexpr int32_t kPortraitX = 110, kPortraitY = 72, kPortraitRadius = 41;
constexpr int32_t kColourRingInner = 40, kColourRingOuter = 44;
constexpr uint32_t kBehindPortrait = 0xFF1A120A;
constexpr int32_t kCaptionsTop = 122, kCaptionWidth = 192, kLineGap = 2;

constexpr int32_t kSkillsX = 214, kSkillsTop = 32, kSkillIconHeight = 54, kSkillGap = 6;
constexpr int32_t kSkillsInset = 4, kSkillsNoteGap = 10;
constexpr size_t kSkillsNoteLines = 3;

constexpr int kStatColumns = 3;
constexpr int32_t kStatsGap = 10, kStatRowHeight = 40, kStatTitleX = 38, kStatTextY = 5;
constexpr int32_t kStatValueRoom = 40;

constexpr int32_t kSectionGap = 4;
constexpr int32_t kCreatureCentre = 27, kCreatureRadius = 26, kCreatureRingOuter = 28;
constexpr int32_t kCreatureTextX = 64, kCreatureGap = 6;
constexpr size_t kArmyNoteLines = 2;

constexpr int32_t kBiographyGap = 4, kBiographyBottom = 610;
constexpr int32_t kScrollBarWidth = 14, kScrollBarRoom = 20, kScrollArrowInset = 4;
constexpr int32_t kScrollArrowRows = 6, kThumbInset = 3, kShortestThumb = 4;
constexpr unsigned char kNoBreakSpace = 0xA0;

std::string Capitalised(std::string words) {
  for (size_t i = 0; i < words.size(); ++i) {
    // Raises the first letter and each one behind a space, and leaves the others as they are.
    if (i == 0 || words[i - 1] == ' ') words[i] = ascii::Upper(words[i]);
  }
  return words;
}

// All of the card above the biography's text. Each section takes its top and gives its bottom.
class CardPainter {
 public:
  CardPainter(Canvas& canvas, const Look& look, const PlayerSetup& player, const HeroChoice* hero,
              int32_t x0, int32_t x1)
      : canvas_(canvas),
        look_(look),
        font_(*look.font),
        art_(look.heroes),
        faction_(player.faction),
        hero_(hero),
        x0_(x0),
        left_(x0 + kMargin),
        right_(x1 - kMargin) {}

  void DrawPortrait(uint32_t colour);
  int32_t DrawCaptions();
  void DrawSkills(int32_t bottom);
  int32_t DrawStatistics(int32_t y);
  int32_t DrawArmy(int32_t y);
  int32_t DrawHeading(int32_t x, int32_t y, std::string_view english);

 private:
  FontText Text(std::string_view english) const { return look_.locale.Text(english); }
  int32_t DrawNote(int32_t x, int32_t y, std::string_view english, size_t most_lines);
  void DrawStatTitle(const FontText& title, int32_t x, int32_t y, int32_t width);
  void DrawCreature(const std::string& keyword, int32_t x, int32_t y, int32_t width);

  Canvas& canvas_;
  const Look& look_;
  const Font& font_;
  const HeroArt* const art_;
  const int faction_;
  const HeroChoice* const hero_;
  const int32_t x0_, left_, right_;
};

int32_t CardPainter::DrawHeading(int32_t x, int32_t y, std::string_view english) {
  const Line line(look_.FontOfSize(kHeadingFont), Text(english));
  // The text is centred between `x` and the right margin, with a thin rule on both sides at half
  // its height. From 14 to 414, a text 100 wide starts at 164, the left rule ends at 156 and the
  // right one begins at 272.
  const int32_t start = x + (right_ - x - line.width) / 2, rule = y + line.font->line() / 2;
  canvas_.Write(line, start, y, kGold);
  canvas_.Fill({x, rule, start - kRuleGap, rule + 1}, kDim);
  canvas_.Fill({start + line.width + kRuleGap, rule, right_, rule + 1}, kDim);
  return y + line.font->line();
}

int32_t CardPainter::DrawNote(int32_t x, int32_t y, std::string_view english, size_t most_lines) {
  const std::vector<Line> lines = Wrap(font_, Text(english), right_ - x);
  // Lines beyond `most_lines` are dropped, and `y` ends below the last one written.
  for (size_t i = 0; i < std::min(lines.size(), most_lines); ++i, y += font_.line()) {
    canvas_.Write(lines[i], x, y, kDim);
  }
  return y;
}

void CardPainter::DrawPortrait(uint32_t colour) {
  const Disc disc = {x0_ + kPortraitX, kPortraitY, kPortraitRadius};
  // Gives the left or top edge of something `size` long that is centred on the portrait. For a
  // centre of 110, a size of 58 starts at 81. A larger picture starts outside the disc and is
  // trimmed to it by Blit.
  const auto centred = [](int32_t centre, int32_t size) {
    return centre - kPortraitRadius + (2 * kPortraitRadius - size) / 2;
  };
  const Image* const portrait =
      hero_ && art_ ? art_->Portrait(faction_, hero_->keyword, hero_->name) : nullptr;
  // A filled disc, since the inner radius is 0. It goes first, so that it shows through wherever
  // the portrait is transparent.
  canvas_.Ring(disc, 0, portrait ? kBehindPortrait : kPlateDim);
  if (portrait) {
    canvas_.Blit(*portrait, centred(disc.x, portrait->w), centred(disc.y, portrait->h), &disc);
  } else {
    const Line mark(look_.FontOfSize(kLargestButtonFont), AsItIs("?"));
    canvas_.Write(mark, centred(disc.x, mark.width), centred(disc.y, mark.font->line()), kInk);
  }
  // Drawn last, because it begins one pixel inside the portrait's radius and so covers its soft
  // edge.
  canvas_.Ring({disc.x, disc.y, kColourRingOuter}, kColourRingInner, colour);
}

int32_t CardPainter::DrawCaptions() {
  int32_t y = kCaptionsTop;
  // Writes one line centred below the portrait and moves `y` on, so the three calls stack and the
  // method returns the row below them.
  const auto caption = [&](const FontText& text, uint32_t ink) {
    const Line line(font_, text, kCaptionWidth);
    canvas_.Write(line, x0_ + kPortraitX - line.width / 2, y, ink);
    y += font_.line() + kLineGap;
  };
  const FontText comma = AsItIs(", ");
  caption(hero_ ? AsItIs(hero_->name) : Text("Random hero"), kGold);
  FontText faction = Text(faction_ < 0 ? "Random faction" : kFactionWords[faction_]);
  // A value above 1 adds no word, and the caption names the faction alone.
  if (hero_ && hero_->sex <= 1) faction += comma + Text(hero_->sex == 0 ? "Female" : "Male");
  caption(faction, kInk);
  caption(Text("Level 1") + comma +
              (hero_ ? Text(HeroArt::ClassTitle(hero_->hero_class)) : AsItIs("?????")),
          kInk);
  return y;
}

void CardPainter::DrawSkills(int32_t bottom) {
  const int32_t left = x0_ + kSkillsX;
  const int32_t below_heading = DrawHeading(left, kSkillsTop, "Skills");
  // Without a hero the class is -1. If no skills come back, a note takes the place of the icons.
  const auto keywords = HeroArt::ClassSkills(hero_ ? hero_->hero_class : -1);
  if (keywords.empty()) {
    DrawNote(left, below_heading + kSkillsNoteGap,
             "Skills come with the hero's class: choose a hero to see them.", kSkillsNoteLines);
    return;
  }

  struct Item {
    const Image* icon;
    Line name;
    int32_t width() const { return std::max(name.width, icon ? icon->w : 0); }
  };
  std::vector<Item> items;
  const auto count = static_cast<int32_t>(keywords.size());  // every class has two or three
  // What the items leave free of the row. It is shared out as gaps between them: in 300 pixels,
  // items of 60, 80 and 70 leave 90, so the gaps are 45 and the items start at 0, 105 and 230.
  int32_t spare = right_ - left;
  for (const std::string& keyword : keywords) {
    items.push_back({art_ ? art_->SkillIcon(keyword) : nullptr,
                     {font_, AsItIs(art_ ? art_->SkillName(keyword) : keyword),
                      (right_ - left) / count - kSkillGap}});
    spare -= items.back().width();
  }

  const int32_t top = below_heading + kSkillsInset;
  // Centres the icons and names as one block above `bottom`. With too little height they start at
  // the top instead of above it.
  const int32_t y = top + std::max(bottom - top - kSkillIconHeight - font_.line(), 0) / 2;
  int32_t x = left;
  for (const Item& item : items) {
    // The last item is set against the right edge, which hides what the division of the spare
    // width has rounded away.
    if (&item == &items.back()) x = right_ - item.width();
    if (item.icon) canvas_.Blit(*item.icon, x + (item.width() - item.icon->w) / 2, y);
    canvas_.WriteBetween(item.name, x, x + item.width(), y + kSkillIconHeight, kInk);
    x += item.width() + spare / (count - 1);
  }
}

int32_t CardPainter::DrawStatistics(int32_t y) {
  const int32_t top = DrawHeading(left_, y, "Statistics") + kHeadingGap;
  const int32_t width = (right_ - left_) / kStatColumns;
  const auto values = HeroArt::Stats(hero_ ? hero_->hero_class : -1);
  for (int stat = 0; stat < HeroArt::kStatCount; ++stat) {
    // Fills the grid row by row: with three columns, statistic 4 stands in the second column of
    // the second row.
    const int32_t x = left_ + stat % kStatColumns * width;
    y = top + stat / kStatColumns * kStatRowHeight;
    if (const Image* const icon = art_ ? art_->StatIcon(HeroArt::kStats[stat]) : nullptr) {
      canvas_.Blit(*icon, x, y);
    }
    DrawStatTitle(Text(HeroArt::kStatTitles[stat]), x + kStatTitleX, y + kStatTextY,
                  width - kStatTitleX - kStatValueRoom);
    std::string number = std::to_string(values[stat]);
    // Damage is a range, so its upper end is joined to the value from the table.
    if (stat == HeroArt::kDamage) number += "-" + std::to_string(HeroArt::kDamageHigh);
    const Line value(font_, AsItIs(hero_ ? number : "-"));
    canvas_.Write(value, x + width - kMargin - value.width, y + kStatTextY, hero_ ? kGold : kDim);
  }
  // `y` is still the top of the last row drawn, which makes this the bottom of the grid.
  return y + kStatRowHeight;
}

// On two lines where that spares it from being cut.
void CardPainter::DrawStatTitle(const FontText& title, int32_t x, int32_t y, int32_t width) {
  const std::vector<Line> lines = Wrap(font_, title, width);
  // Only a title of exactly two lines is split, and only if both fit the height of a row. Any
  // other is written on one line and cut to the width.
  if (lines.size() != 2 || 2 * font_.line() > kStatRowHeight) {
    return canvas_.Write({font_, title, width}, x, y, kInk);
  }
  // Half a line up, so that the pair is centred where the single line would stand.
  y -= font_.line() / 2;
  // Measured again with the width, because Wrap leaves a word that is too wide whole.
  canvas_.Write({font_, lines[0].text, width}, x, y, kInk);
  canvas_.Write({font_, lines[1].text, width}, x, y + font_.line(), kInk);
}

int32_t CardPainter::DrawArmy(int32_t y) {
  y = DrawHeading(left_, y, "Starting army") + kHeadingGap;
  const int32_t gaps = 3 * kLineGap;
  if (faction_ < 0) {
    // Two lines of note and the two added here make the four lines that the creatures take, so a
    // full note leaves the biography in the same place.
    return DrawNote(left_, y,
                    "The game gives the hero a week's growth of its town's level 1 creatures.",
                    kArmyNoteLines) +
           2 * font_.line() + gaps;
  }
  // Each creature gets half of the card, so two of them fill the row.
  const int32_t width = (right_ - left_) / 2;
  int32_t x = left_;
  for (const std::string& keyword : HeroArt::Army(faction_)) {
    DrawCreature(keyword, x, y, width);
    x += width;
  }
  return y + 4 * font_.line() + gaps;
}

void CardPainter::DrawCreature(const std::string& keyword, int32_t x, int32_t y, int32_t width) {
  // Taken before any text is written, as `write` moves `y` down.
  const Disc disc = {x + kCreatureCentre, y + kCreatureCentre, kCreatureRadius};
  if (const Image* const icon = art_ ? art_->CreatureIcon(keyword) : nullptr) {
    canvas_.Blit(*icon, disc.x - icon->w / 2, disc.y - icon->h / 2, &disc);
  }
  canvas_.Ring({disc.x, disc.y, kCreatureRingOuter}, kCreatureRadius, kEdge);

  const int32_t room = width - kCreatureTextX - kCreatureGap;
  const auto write = [&](const FontText& text, uint32_t ink) {
    canvas_.Write({font_, text, room}, x + kCreatureTextX, y, ink);
    y += font_.line() + kLineGap;
  };
  const HeroArt::Creature* const creature = art_ ? art_->FindCreature(keyword) : nullptr;
  // The keyword stands in for a creature that is not found or has no plural.
  const std::string& name = creature && !creature->plural.empty() ? creature->plural : keyword;
  write(AsItIs(std::to_string(creature ? creature->growth : 0) + " " + Capitalised(name)), kGold);
  // Without its data there is only the line with the name, and a growth of 0.
  if (!creature) return;

  const FontText comma = AsItIs(", ");
  const auto stat = [&](std::string_view english, int32_t value) {
    return Text(english) + AsItIs(" " + std::to_string(value));
  };
  // This line and the last stay open for now, because the move is added to one of them: to the
  // last if the whole still fits in `room`, or else to this one.
  FontText first = stat("Level", creature->level) + comma + stat("HP", creature->hit_points);
  FontText last = stat("Damage", creature->low) + AsItIs("-" + std::to_string(creature->high)) +
                  comma + stat("Speed", creature->speed);
  // A number that has lost its last digit would still look right.
  const FontText move = comma + stat("Move", creature->move);
  (font_.Width(last + move) <= room ? last : first) += move;
  write(first, kDim);
  write(stat("Attack", creature->attack) + comma + stat("Defense", creature->defense), kDim);
  write(last, kDim);
}

FontText BiographyOf(const HeroChoice* hero, const Locale& locale) {
  if (!hero) return locale.Text("The game picks a hero when the map starts.");
  return hero->biography.empty() ? locale.Text("No biography.") : AsItIs(hero->biography);
}

}  // namespace

void HeroCard::DrawCard(Canvas& canvas, const Look& look, const Form& form, int row, int32_t x0,
                        int32_t x1) {
  const HeroChoice* const hero = form.HeroOf(row, look.catalog);
  CardPainter painter(canvas, look, form.setup().players[row], hero, x0, x1);
  painter.DrawPortrait(kPlayerColour[row]);
  int32_t y = painter.DrawCaptions();
  // The skills stand beside the portrait and captions and give back no bottom, so the statistics
  // go on from the captions' `y`.
  painter.DrawSkills(y + kLineGap);
  y = painter.DrawStatistics(y + kStatsGap);
  y = painter.DrawArmy(y + kSectionGap);
  y = painter.DrawHeading(x0 + kMargin, y + kSectionGap, "Biography");
  // The bottom is fixed, so the biography gets less room the further down the sections above it
  // reach.
  DrawBiography(canvas, look.FontOfSize(kBiographyFont), BiographyOf(hero, look.locale),
                {x0, y + kBiographyGap, x1, kBiographyBottom});
}

void HeroCard::DrawBiography(Canvas& canvas, const Font& font, const FontText& text,
                             const Rect& room) {
  // Stores the new text and compares it with the old one. Drawing the same text again keeps the
  // scroll position, while another text starts at the top.
  if (std::exchange(bio_text_, text) != text) bio_scroll_ = 0;
  FontText words = text;
  // Line breaks and other control characters become spaces, at which Wrap can end a line. The byte
  // is taken as unsigned because a signed one from 0x80 up would be negative and be replaced as
  // well.
  std::ranges::replace_if(
      words.bytes, [](unsigned char c) { return c < ' ' || c == kNoBreakSpace; }, ' ');

  // At least 1, since a font without height would make the division below fail.
  const int32_t height = std::max(font.line(), 1), width = room.width() - 2 * kMargin;
  const int visible = std::max(room.height() / height, 1);
  std::vector<Line> lines = Wrap(font, words, width);
  // The bar takes width from the text only when it is needed. The lines are then wrapped again, so
  // the count below is that of the narrower text.
  if (lines.size() > static_cast<size_t>(visible)) {
    lines = Wrap(font, words, width - kScrollBarRoom);
  }
  const auto count = static_cast<int>(lines.size());
  bio_max_ = std::max(count - visible, 0);
  // The new wrapping may have fewer lines than the last, and a position past the limit would read
  // beyond them.
  bio_scroll_ = std::min(bio_scroll_, bio_max_);
  // Holds whole lines only: a room of 130 with lines of 24 gives five lines and a box 120 high.
  bio_box_ = {room.left, room.top, room.right, room.top + visible * height};

  for (int i = 0; i < std::min(visible, count); ++i) {
    canvas.Write(lines[bio_scroll_ + i], room.left + kMargin, room.top + i * height, kInk);
  }
  if (bio_max_ > 0) DrawScrollBar(canvas, count, visible);
}

void HeroCard::DrawScrollBar(Canvas& canvas, int lines, int visible) const {
  const int32_t right = bio_box_.right - kMargin, left = right - kScrollBarWidth;
  const int32_t top = bio_box_.top, bottom = bio_box_.bottom, middle = left + kScrollBarWidth / 2;
  canvas.Plate({left, top, right, bottom}, kPlateDim, kEdge);
  for (int32_t row = 0; row < kScrollArrowRows; ++row) {
    // Both arrows are drawn from their tips inwards, the upper one downwards and the lower one
    // upwards. They widen by a pixel on each side per row, from 2 to 12.
    for (const int32_t y : {top + kScrollArrowInset + row, bottom - 1 - kScrollArrowInset - row}) {
      canvas.Fill({middle - 1 - row, y, middle + 1 + row, y + 1}, kInk);
    }
  }

  // The part between the two arrows, each of which takes a square of the bar's width.
  const int32_t track = std::max(bio_box_.height() - 2 * kScrollBarWidth, 1);
  // Maps a line to its place on the track. With 40 lines, 10 of them visible, a track of 200 and a
  // scroll of 10, the thumb runs from 50 to 100.
  const auto place = [&](int line) { return top + kScrollBarWidth + line * track / lines; };
  const int32_t thumb = place(bio_scroll_);
  // The lower limit keeps the thumb visible in a very long text, where its share of the track
  // could round to nothing.
  canvas.Fill({left + kThumbInset, thumb, right - kThumbInset,
               std::max(place(bio_scroll_ + visible), thumb + kShortestThumb)},
              kLit);

  // The whole bar is clickable, not just its arrows: the upper half scrolls back and the lower
  // half forward, wherever the thumb is.
  const int32_t half = top + bio_box_.height() / 2;
  canvas.hits.push_back(
      {.area = {left, top, right, half}, .control = Control::kBiography, .dir = -1});
  canvas.hits.push_back({.area = {left, half, right, bottom}, .control = Control::kBiography});
}

bool HeroCard::Scroll(int lines) {
  // The limit is 0 when all of the text is visible, so scrolling then does nothing and the result
  // is false.
  const int to = std::clamp(bio_scroll_ + lines, 0, bio_max_);
  return std::exchange(bio_scroll_, to) != to;
}

}  // namespace qv::random_map
