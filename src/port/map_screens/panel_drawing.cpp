// The panel's background, its form and the list of templates.
#include <algorithm>
#include <cstddef>
#include <initializer_list>
#include <iterator>
#include <string>
#include <utility>

#include "port/map_screens/controls.h"
#include "port/map_screens/panel.h"
#include "port/map_screens/reason.h"
#include "port/ui/dialog_art.h"
#include "random_map/generator.h"

namespace qv::random_map {
namespace {

constexpr int32_t kSetupW = 600, kBorder = 18;
// The form lies to the left of these columns, and the card begins at the right one.
constexpr Columns kDivider = {589, 611};
constexpr Rect kPlainDivider = {kSetupW, 10, kSetupW + 1, Panel::kH - 10};

constexpr int kTitleFont = 24;
constexpr int32_t kTitleTop = 24, kTitleWidth = 540, kTitleGap = 6;

// The settings: a label and its controls in each row.
constexpr int32_t kLabelX = 24, kTreasuresLabelX = 350, kRowGap = 16;
// Left and right edges in pixels of the picture, for this and the other columns.
constexpr Columns kWholeRow = {150, 580};
constexpr Columns kPlayerCounts = {150, 442}, kRandomPlayers = {446, 580};
constexpr Columns kObelisks = {150, 322}, kTreasures = {450, 580};
constexpr Columns kSeed = {150, 410}, kNewSeed = {420, 577};
constexpr int kMostTreasures = 4;

// The table of players.
constexpr int32_t kTableGap = 2, kHeadingGap = 5, kPlayerGap = 11;
constexpr Columns kSquare = {22, 38}, kPlaceholderSquare = {20, 36};
constexpr Columns kWho = {44, 164}, kFaction = {172, 322}, kTeam = {330, 410}, kHero = {418, 580};
constexpr int32_t kHeadingIndent = 22;  // over the value, behind the arrow

constexpr int32_t kMessageWidth = 560, kMessageGap = 2;

constexpr int32_t kButtonsBottom = 610;
// A pair of buttons and a single one share the centre of the form: 100 to 500 and 204 to 396 both
// have their middle at 300.
constexpr Columns kLeftButton = {100, 292}, kRightButton = {308, 500}, kOnlyButton = {204, 396};

// The open list of templates.
constexpr Columns kListBox = {14, 586};
constexpr int32_t kListBottom = 618, kListMargin = 5, kListGap = 9;
constexpr Columns kPages = {220, 380};
constexpr int32_t kEntryPadding = 3, kEntryIndent = 8, kEntryGap = 4;
constexpr int kMostInOneColumn = 10, kMostInTwoColumns = 24;

FontText Number(int64_t number) {
  return AsItIs(std::to_string(number));
}

// Both ends are included. The place of a number in the list, not the number, is what a choice
// reports.
std::vector<FontText> Numbers(int first, int last) {
  std::vector<FontText> numbers;
  for (int number = first; number <= last; ++number) numbers.push_back(Number(number));
  return numbers;
}

Image Background(const GameDialogArt& art) {
  Canvas canvas;
  DrawParchment(canvas.image, Panel::kW, Panel::kH, art.parchment);
  DrawDialogFrame(canvas.image, art.dialog, kBorder);
  // Where the art gives no divider, a thin line takes its place.
  if (!DrawDialogDivider(canvas.image, art.dialog, kBorder, kDivider.left)) {
    canvas.Fill(kPlainDivider, kDim);
  }
  // A member of a local object is not moved by a plain return, so without the move the whole
  // picture would be copied.
  return std::move(canvas.image);
}

}  // namespace

// Draws the form from the top down.
class FormPainter {
 public:
  // The fields are set in the order of their declaration, which matters here: `controls_` needs
  // the canvas and the look, and `refusal_` needs the setup and `edit_`. The look must have a
  // font, which Redraw checks beforehand. Outside the edit mode there is no refusal.
  explicit FormPainter(Panel& panel)
      : panel_(panel),
        form_(panel.form_),
        setup_(panel.setup()),
        look_(panel.look_),
        font_(*look_.font),
        canvas_(panel.canvas_),
        controls_(canvas_, look_),
        edit_(panel.mode_ == Panel::Mode::kEdit),
        refusal_(edit_ ? Refusal(setup_) : "") {}

  // The order is fixed: each part starts at the `y_` that the one before it left, and DrawMessage
  // needs to know whether DrawPlayers met uncertain rows.
  void DrawForm() {
    DrawTitle();
    // DrawTitle has left `y_` at the template row, so the open list starts just below that row.
    list_top_ = y_ + font_.line() + kListGap;
    DrawSettings();
    DrawPlayers();
    DrawMessage();
    DrawBigButtons();
  }
  void DrawTemplateList();

 private:
  FontText Text(std::string_view english) const { return panel_.Text(english); }
  std::vector<FontText> Words(std::initializer_list<std::string_view> english) const;
  void DrawLabel(std::string_view english, int32_t x = kLabelX);
  // The place of a word in the list is its choice, and -1 marks none as chosen.
  void DrawChoices(Columns at, Control control, const std::vector<FontText>& words, int chosen) {
    controls_.Choices(at, y_, words, chosen, {control, edit_});
  }
  void NextRow() { y_ += font_.line() + kRowGap; }

  void DrawTitle();
  void DrawSettings();
  void DrawSeed();
  void DrawPlayers();
  void DrawPlayer(int row, bool certain);
  void DrawPlaceholder();
  void DrawMessage();
  void DrawBigButtons();

  const Panel& panel_;
  const Form& form_;
  const MapSetup& setup_;
  const Look& look_;
  const Font& font_;
  Canvas& canvas_;
  Controls controls_;
  const bool edit_;
  const std::string refusal_;
  // The top of the next row.
  int32_t y_ = 0;
  int32_t list_top_ = 0;
  bool uncertain_rows_ = false;
};

std::vector<FontText> FormPainter::Words(std::initializer_list<std::string_view> english) const {
  std::vector<FontText> words;
  for (const std::string_view word : english) words.push_back(Text(word));
  return words;
}

void FormPainter::DrawLabel(std::string_view english, int32_t x) {
  canvas_.Write({font_, Text(english)}, x, y_ + Controls::kPadding, kInk);
}

void FormPainter::DrawTitle() {
  const Font& font = look_.FontOfSize(kTitleFont);
  const FontText title =
      panel_.editing() ? Text("Edit") + AsItIs(" " + panel_.editing_) : Text("Random map");
  canvas_.WriteBetween({font, title, kTitleWidth}, 0, kSetupW, kTitleTop, kGold);
  // Set, not added to, so the title has to be drawn first.
  y_ = kTitleTop + font.line() + kTitleGap;
}

void FormPainter::DrawSettings() {
  DrawLabel("Template");
  // With a single template there is nothing to choose, so the box is disabled.
  controls_.DropBox(kWholeRow, y_, Text(form_.template_name()),
                    {Control::kTemplate, edit_ && form_.templates().size() > 1},
                    panel_.templates_open_);
  NextRow();
  DrawLabel("Map size");
  DrawChoices(kWholeRow, Control::kSize,
              Words({"Small", "Medium", "Large", "Extra large", "Random"}), form_.size_option());
  NextRow();
  DrawLabel("Players");
  const bool random = form_.random_players();
  // The counts and the Random button are one setting in two groups, so one of them gets -1. With
  // the count fixed, the lowest one is choice 0; Change adds the minimum again.
  DrawChoices(kPlayerCounts, Control::kPlayers, Numbers(kMinPlayers, kMaxPlayers),
              random ? -1 : form_.rows() - kMinPlayers);
  DrawChoices(kRandomPlayers, Control::kRandomPlayers, Words({"Random"}), random ? 0 : -1);
  NextRow();
  DrawLabel("Underground");
  DrawChoices(kWholeRow, Control::kUnderground, Words({"No", "Yes", "Random"}),
              form_.underground_option());
  NextRow();
  DrawLabel("Water");
  // The setting itself serves as the index here and for the monsters, so the words have to stay in
  // the order of its values.
  DrawChoices(kWholeRow, Control::kWater,
              Words({"None|water", "Normal|water", "Islands", "Random|water"}), setup_.water);
  NextRow();
  DrawLabel("Monsters");
  DrawChoices(kWholeRow, Control::kMonsters, Words({"Weak", "Normal", "Strong", "Random"}),
              setup_.monsters);
  NextRow();
  DrawLabel("Obelisks");
  DrawChoices(kObelisks, Control::kObelisks, Words({"No", "Yes"}), setup_.obelisks);
  DrawLabel("Treasures", kTreasuresLabelX);
  DrawChoices(kTreasures, Control::kTreasures, Numbers(0, kMostTreasures), setup_.treasures);
  NextRow();
  DrawSeed();
  NextRow();
}

void FormPainter::DrawSeed() {
  using enum Controls::Typing;
  const bool enabled = edit_ && !panel_.editing();
  // The same flag decides in Key whether a digit is appended or replaces the seed, so the field
  // shows what the next digit will do.
  const Controls::Typing focused = panel_.seed_typed_ ? kAppends : kReplaces;
  DrawLabel("Seed");
  controls_.Field(kSeed, y_, Number(setup_.seed), {Control::kSeed, enabled}, Control::kSeedField,
                  panel_.seed_focus_ ? focused : kNo);
  controls_.Button(kNewSeed, y_, Text("New"), {Control::kNewSeed, enabled});
}

void FormPainter::DrawPlayers() {
  y_ += kTableGap;
  canvas_.Write({font_, Text("Player")}, kWho.left, y_, kGold);
  canvas_.Write({font_, Text("Faction")}, kFaction.left + kHeadingIndent, y_, kGold);
  canvas_.Write({font_, Text("Team")}, kTeam.left + kHeadingIndent, y_, kGold);
  canvas_.Write({font_, Text("Starting hero")}, kHero.left + kHeadingIndent, y_, kGold);
  y_ += font_.line() + kHeadingGap;

  const PlayerCounts counts = CountsOf(setup_);
  int humans = 0, computers = 0;
  // `y_` moves on for every possible row, drawn or not, so the message keeps its place when the
  // number of players changes.
  for (int row = 0; row < kMaxPlayers; ++row, y_ += font_.line() + kPlayerGap) {
    if (row < form_.rows()) {
      // Humans and computers are counted apart, from the top. If at least 1 human is sure to play
      // and two rows are human, the first is certain and the second gets a question mark.
      const bool certain = setup_.players[row].human ? ++humans <= counts.min_humans
                                                     : ++computers <= counts.min_computers;
      uncertain_rows_ |= !certain;
      DrawPlayer(row, certain);
    } else if (setup_.random_humans && setup_.random_computers) {
      uncertain_rows_ = true;
      DrawPlaceholder();
    }
  }
}

void FormPainter::DrawPlayer(int row, bool certain) {
  const PlayerSetup& player = setup_.players[row];
  // A computer's colour depends on how many humans come before it.
  const bool coloured = certain && (player.human || !setup_.random_humans);
  const int32_t top = y_ + (font_.line() - 2 * Controls::kPadding) / 2;
  // The square is as high as its columns are wide, 38 - 22 = 16 pixels.
  canvas_.Plate({kSquare.left, top, kSquare.right, top + kSquare.right - kSquare.left},
                coloured ? kPlayerColour[row] : kPlateDim, coloured ? kEdge : kDim);

  // The question mark is part of the text that is looked up, so a translation needs entries with
  // and without it.
  const std::string who = std::string(player.human ? "Human" : "Computer") + (certain ? "" : "?");
  // The row is passed along so that a click finds its player again: StepPlayer reads it from the
  // hit.
  controls_.Button(kWho, y_, Text(who), {Control::kWho, edit_ && form_.OffersWho(row), row});
  controls_.ValueBox(kFaction, y_,
                     Text(player.faction < 0 ? "Random" : kFactionWords[player.faction]),
                     {Control::kFaction, edit_, row});
  controls_.ValueBox(kTeam, y_, Number(TeamOf(setup_.players, row) + 1),
                     {Control::kTeam, edit_, row});
  const HeroChoice* const hero = form_.HeroOf(row, look_.catalog);
  // The order of the tests guards the call: no catalogue or a random faction ends it early.
  // Without heroes to step through, the box is disabled.
  const bool has_heroes =
      look_.catalog && player.faction >= 0 && !look_.catalog->Heroes(player.faction).empty();
  controls_.ValueBox(kHero, y_, hero ? AsItIs(hero->name) : Text("Random"),
                     {Control::kHero, edit_ && has_heroes, row});
}

void FormPainter::DrawPlaceholder() {
  const int32_t top = y_ + Controls::kPadding;
  canvas_.Plate(
      {kPlaceholderSquare.left, top - 1, kPlaceholderSquare.right, top + font_.line() + 1},
      kPlateDim, kDim);
  // One disabled role does for all four boxes, since none of them takes a click.
  const Role none = {Control::kWho, false};
  controls_.Button(kWho, y_, Text("Maybe"), none);
  controls_.Button(kFaction, y_, Text("Random"), none);
  controls_.Button(kTeam, y_, AsItIs("-"), none);
  controls_.Button(kHero, y_, Text("Random"), none);
}

void FormPainter::DrawMessage() {
  // A refusal goes before the message that was set, and that goes before the note about uncertain
  // rows. The lack of a human has a wording of its own, whatever the refusal says.
  FontText message = panel_.message_;
  if (!refusal_.empty() && form_.Humans() == 0) {
    message = Text("At least one player must be human.");
  } else if (!refusal_.empty()) {
    message = Text("Could not create the map:") + AsItIs(" ") + Reason(look_.locale, refusal_);
  } else if (message.bytes.empty() && uncertain_rows_) {
    message = Text("Rows with \"?\": in the game if the seed gives that many players.");
  }
  const uint32_t ink = panel_.message_error_ || !refusal_.empty() ? kWarn : kInk;

  const std::string& text = message.bytes;
  // The text is split into two lines at most. The character at the break is left out, hence the
  // `end + 1` below.
  const size_t end = LineEnd(font_, text, kMessageWidth);
  y_ += kMessageGap;
  canvas_.WriteBetween({font_, AsItIs(text.substr(0, end))}, 0, kSetupW, y_, ink);
  if (end == text.size()) return;
  canvas_.WriteBetween({font_, AsItIs(text.substr(end + 1))}, 0, kSetupW,
                       y_ + font_.line() + kMessageGap, ink);
}

void FormPainter::DrawBigButtons() {
  const auto button = [&](Columns at, std::string_view english, Role role) {
    controls_.BigButton(at, kButtonsBottom, Text(english), role);
  };
  if (edit_) {
    // The button is disabled while there is a refusal; Key and Use check the same through
    // CanCreate.
    button(kLeftButton, panel_.editing() ? "Update map" : "Create map",
           {Control::kCreateId, refusal_.empty()});
    button(kRightButton, "Close", {Control::kCloseId, true});
  } else if (panel_.mode_ == Panel::Mode::kWorking) {
    // Use turns this control into kCancel while the work goes on, and into kClose otherwise.
    button(kRightButton, "Cancel", {Control::kCloseId, true});
  } else {
    // Shares the control of the create button, which Use answers with kClose once the edit mode is
    // over.
    button(kOnlyButton, "OK", {Control::kCreateId, true});
  }
}

// A list that is too long for the panel has pages, and below them a line that turns them.
void FormPainter::DrawTemplateList() {
  // The count must not be 0, or the divisions below would fail; Redraw sees to that.
  const auto count = static_cast<int>(form_.templates().size());
  // Each comparison adds one: 10 templates take one column, 11 take two and 25 take three.
  const int columns = 1 + (count > kMostInOneColumn) + (count > kMostInTwoColumns);
  const int32_t row_height = font_.line() + 2 * kEntryPadding;
  const int32_t turner = kListBottom - kListMargin - font_.line() - 2 * Controls::kPadding;
  const auto rows_above = [&](int32_t bottom) {
    // At least one row, so that a very tall font does not lead to a division by zero.
    return std::max((bottom - list_top_ - 2 * kListMargin) / row_height, 1);
  };
  // Rounded up: 25 templates in three columns need 9 rows.
  int rows = (count + columns - 1) / columns;
  const bool paged = rows > rows_above(kListBottom);
  // The page turner takes room from the entries, so the rows are fitted again above it. The page
  // size follows from this number.
  if (paged) rows = rows_above(turner);
  const int on_page = rows * columns, pages = (count + on_page - 1) / on_page;
  const auto chosen =
      std::ranges::find(form_.templates(), form_.template_name(), &TemplateInfo::name);
  // A template that is not in the list gives `count` here, which the remainder below turns into 0,
  // the first page.
  const auto place = static_cast<int>(chosen - form_.templates().begin());
  // A remainder can be negative in C++. With three pages, one turn back from the first gives -1,
  // and adding 3 before the second remainder gives 2, the last page.
  const int turned = (place % count / on_page + panel_.pages_turned_) % pages;
  const int first = (turned + pages) % pages * on_page;

  const Rect box = {kListBox.left, list_top_, kListBox.right,
                    paged ? kListBottom : list_top_ + rows * row_height + 2 * kListMargin};
  const int32_t column_width = (box.width() - 2 * kListMargin) / columns;
  // The list lies over the form, so the controls drawn so far must not take clicks through it.
  // This has to come before the turner and the entries add their own hits.
  canvas_.hits.clear();
  canvas_.Plate(box, kList, kEdge);
  if (paged) {
    controls_.ValueBox(kPages, turner,
                       AsItIs(std::to_string(first / on_page + 1) + " / " + std::to_string(pages)),
                       {Control::kTemplatePage, true});
  }

  for (int i = first; i < std::min(first + on_page, count); ++i) {
    // Entries run down a column before the next begins: with 9 rows the one at offset 12 stands in
    // column 1, row 3, both counted from 0.
    const int32_t x = box.left + kListMargin + (i - first) / rows * column_width;
    const int32_t y = box.top + kListMargin + (i - first) % rows * row_height;
    const Rect entry = {x, y, x + column_width - kEntryGap, y + row_height};
    const TemplateInfo& info = form_.templates()[i];
    // A template that does not fit is only dimmed and can still be chosen.
    uint32_t ink = form_.Fits(info) ? kInk : kDim;
    if (info.name == form_.template_name()) {
      canvas_.Plate({x, y, entry.right, entry.bottom - 1}, kChosen.face, kChosen.frame);
      ink = kChosen.ink;
    }
    canvas_.Write({font_, Text(info.name), column_width - 2 * kEntryIndent}, x + kEntryIndent,
                  y + kEntryPadding, ink);
    // The index counts through the whole list and not the page, as Click looks it up there.
    canvas_.hits.push_back({entry, Control::kTemplateEntry, i});
  }
}

void Panel::Redraw() {
  // Built once and then copied for every redraw, until Init empties it.
  if (background_.empty()) background_ = Background(look_.dialog);
  canvas_.image = background_;
  canvas_.hits.clear();
  canvas_.labels.clear();
  // Without a font only the background shows, and with no hits left a click finds nothing.
  if (!look_.font) return;

  FormPainter painter(*this);
  painter.DrawForm();
  if (form_.rows() > 0) {
    // The number of rows may have dropped since the row was touched, so the card falls back to the
    // last one there is.
    card_player_ = std::min({card_player_, form_.rows() - 1, kMaxPlayers - 1});
    card_.DrawCard(canvas_, look_, form_, card_player_, kDivider.right, kW - kBorder);
  }
  // Comes last, because it covers what is drawn before it and drops those hits.
  if (templates_open_ && !form_.templates().empty()) painter.DrawTemplateList();
}

}  // namespace qv::random_map
