/*
 * Checks the translations of our own screens: the tables, the lookup of a phrase, the filling of
 * placeholders, the player's choice of language and the bytes that the game's fonts get. The
 * choice is held for the whole process and also kept in a file, and it overrides the language that
 * a caller of TrIn passes. The fixture therefore loads it from an empty folder before each test
 * and clears it afterwards.
 */
#include "port/texts/ui_text.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "file_contents.h"
#include "port/texts/locale.h"
#include "temp_folder.h"

namespace qv {
namespace {

using Texts = std::vector<std::string>;

class UiText : public testing::Test {
 protected:
  UiText() { LoadUiLanguageChoice(player.path()); }
  // Otherwise the choice of one test would carry over into the next. The folder still exists here,
  // as members go after this body.
  ~UiText() override { SetUiLanguageChoice(""); }

  const recomp::test::TempFolder player;
  const std::string file = player / "ui_language";
};

TEST_F(UiText, HasSevenWholeTables) {
  Texts names;
  for (const std::string& code : UiLanguages()) {
    EXPECT_GE(UiWords(code)->size(), 278u) << code;
    names.push_back(UiLanguageName(code));
  }
  EXPECT_EQ(names, (Texts{"Deutsch", "Español", "Français", "Italiano", "Polski", "Русский",
                          "Українська"}));
  EXPECT_EQ(UiLanguageChoices(), (Texts{"", "en", "de", "es", "fr", "it", "pl", "ru", "uk"}));
  // Region and case don't matter, and the same table is returned, not a copy.
  for (const char* code : {"de_DE", "de-AT", "DE"}) EXPECT_EQ(UiWords(code), UiWords("de"));
  // English has no table, as the phrases are themselves English; it gives null just like an
  // unknown language.
  for (const char* code : {"en", "", "pt"}) EXPECT_EQ(UiWords(code), nullptr);
  EXPECT_EQ(UiLanguageName("EN-us"), "English");
  EXPECT_EQ(UiLanguageName("PT"), "PT");
}

TEST_F(UiText, FallsBackToEnglishWithoutTheNote) {
  // What follows the "|" tells apart uses of the same English word. It is part of the key but is
  // never shown, not even when the English stands in.
  EXPECT_STREQ(TrIn("de", "None|water"), "Keines");
  EXPECT_STREQ(TrIn("en", "None|water"), "None");
  EXPECT_EQ(TrIn("en", "None|water"), TrIn("pt", "None|water"));
  const char* const unknown = "No such phrase";
  // This compares pointers: a phrase without a translation or a note comes back as the very string
  // that was passed.
  EXPECT_EQ(TrIn("de", unknown), unknown);
}

TEST_F(UiText, FillsPlaceholdersInTheirOrder) {
  EXPECT_EQ(TrIn("de", "Kestrune {1} (you have {2})", {"2", "1"}), "Kestrune 2 (du hast 1)");
  // An inserted "{1}" is not filled again, and "{2}" stays as it is because it has no value.
  EXPECT_EQ(TrIn("en", "{1} {2} {1}", {"{1}"}), "{1} {2} {1}");
  // The numbers are filled one after the other. First both "{1}" become "<{2}>", and then every
  // "{2}", the inserted ones too, becomes empty.
  EXPECT_EQ(TrIn("en", "{1}{1} {2}", {"<{2}>", "", "unused"}), "<><> ");
}

TEST_F(UiText, FollowsThePlayersChoiceAndSavesIt) {
  EXPECT_EQ(UiLanguageChoiceName("", "de"), "Wie das Spiel (Deutsch)");
  SetUiLanguageChoice("en");
  // The label is in the chosen language, English, but names the game's language, Russian, in its
  // own words.
  EXPECT_EQ(UiLanguageChoiceName("", "ru"), "As the game (Русский)");
  SetUiLanguageChoice("fr");
  EXPECT_STREQ(TrIn("de", "Cancel"), "Annuler");
  EXPECT_EQ(recomp::test::Contents(file), "fr");
  // An empty choice follows the game again and is saved by removing the file.
  SetUiLanguageChoice("");
  EXPECT_STREQ(TrIn("de", "Cancel"), "Abbrechen");
  EXPECT_FALSE(std::filesystem::exists(file));
}

TEST_F(UiText, LoadsOnlyAChoiceThatItKnows) {
  // Reading stops at a blank or a line end, so a leading blank leaves nothing, and after 15
  // characters at the latest. Unlike in UiWords, "EN" in capitals is not accepted.
  const std::pair<const char*, const char*> kCases[] = {
      {"de\r\nfr", "de"},
      {"en", "en"},
      {"de-AT x", "de-AT"},
      {"EN", ""},
      {"pt", ""},
      {" de", ""},
      {"de-45678901234567890", "de-456789012345"}};
  for (const auto& [contents, choice] : kCases) {
    recomp::test::PutContents(file, contents);
    LoadUiLanguageChoice(player.path());
    EXPECT_EQ(UiLanguageChoice(), choice);
    // Loading leaves the file alone, even when it turns the choice down.
    EXPECT_EQ(recomp::test::Contents(file), contents);
  }
}

TEST_F(UiText, ALocaleSpeaksTheChosenLanguageWhereTheGamesFontsCan) {
  // The choice counts only where the fonts of the game's language can show it: "ru" chosen in an
  // English game leaves "Cancel", and "fr" in a Polish one gives the Polish word. A letter that
  // has no byte there becomes "?", so "Остров 2" in a German game is six of them and " 2". Text
  // that isn't valid UTF-8, like "caf\xE9", passes unchanged.
  const struct {
    const char *code, *choice, *english, *bytes;
  } kCases[] = {{"ru", "", "Cancel", "\xCE\xF2\xEC\xE5\xED\xE0"},
                {"pl", "", "Might", "Si\xB3\x61"},
                {"pl-PL", "", "Might", "Si?a"},
                {"", "", "None|water", "None"},
                {"ru", "", "caf\xE9", "caf\xE9"},
                {"en", "de", "Cancel", "Abbrechen"},
                {"pl", "de", "Cancel", "Abbrechen"},
                {"ru", "en", "Cancel", "Cancel"},
                {"uk", "ru", "Cancel", "\xCE\xF2\xEC\xE5\xED\xE0"},
                {"en", "ru", "Cancel", "Cancel"},
                {"pl", "fr", "Might", "Si\xB3\x61"},
                {"", "", "Café", "Caf\xE9"},
                {"pl", "", "Wyspa Żab", "Wyspa \xAF\x61\x62"},
                {"uk", "", "Дві вежі", "\xC4\xE2\xB3 \xE2\xE5\xE6\xB3"},
                {"uk", "", "\xC4\xE2\xB3 \xE2", "\xC4\xE2\xB3 \xE2"},
                {"de", "", "Остров 2", "?????? 2"}};
  // One locale serves all the cases, so Set must leave nothing of the previous language behind.
  random_map::Locale locale;
  for (const auto& c : kCases) {
    locale.Set(c.code, c.choice);
    EXPECT_EQ(locale.Text(c.english).bytes, c.bytes);
  }
}

}  // namespace
}  // namespace qv
