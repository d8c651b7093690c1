#include "port/language/choose_language.h"

#include <SDL3/SDL_filesystem.h>
#include <gtest/gtest.h>

#include "base/scope_exit.h"
#include "https_server.h"
#include "platform/host_process.h"
#include "port/build_settings.h"
#include "port/language/language_in_use.h"
#include "port/language/languages.h"
#include "test_game.h"

namespace qv::test {
namespace {

namespace fs = std::filesystem;
using recomp::platform::SetVariable;
using recomp::test::HttpsServer;
using recomp::test::WaitUntil;
using Texts = std::vector<std::string>;
using namespace std::string_literals;

const std::string kDigest(64, 'a');

uint64_t SizeOf(const std::string& release) {
  std::error_code missing;
  const auto size = fs::file_size(PackOf(release), missing);
  // Codes without a test pack get a size other than 0, since a record with size 0 would be dropped
  // from the list.
  return missing ? 5 : size;
}

// `more` overrides members, as a later one of the same name does.
std::string Record(const std::string& code, const std::string& more = "") {
  return R"({"code":")" + code + R"(","name":"Name","url":"https://host/)" + code +
         R"(","sha256":")" + kDigest + R"(","size":)" + std::to_string(SizeOf(code)) +
         (more.empty() ? "" : ",") + more + "}";
}

// Its download is to be ru-baaaaaaaaaaa.qvp.
std::string NewerRussian() {
  // The file name of a pack is made from the code and the first 12 digits of its digest, so the
  // changed first digit gives this release a file of its own beside the old one.
  return Record("ru", R"("url":"https://host/ru-extended","sha256":"b)" + kDigest.substr(1) +
                          R"(","size":)" + std::to_string(SizeOf("ru-extended")));
}

std::string ListOf(const Texts& records) {
  std::string list;
  for (const std::string& record : records) list += (list.empty() ? "" : ",") + record;
  return R"({"languages":[)" + list + "]}";
}

std::string Codes() {
  std::string codes;
  for (const LanguageInfo& language : Languages()) codes += language.code + " ";
  return codes;
}

class GameLanguage : public testing::Test {
 protected:
  GameLanguage() {
    // Set for each test, because the settings are shared by the process and some tests change
    // them.
    Build().translations_url = "nowhere:";
    Build().packs = {{"ru", {"", SizeOf("ru")}}, {"uk", {"", SizeOf("uk")}}};
  }

  void Load(const std::string& list) {
    PutContents(player / "languages.json", list);
    LoadLanguages(player.path());
  }

  // One start of the program; gives the language in use.
  std::string Start(const std::string& for_this_run = "") {
    // Set even when empty: ChooseLanguage leaves its result in this variable, and the next start
    // would take that for a choice made for one run.
    SetVariable("QV_LANG", for_this_run);
    shown.clear();
    const auto download = [this](const std::string& title, const std::string& url, uint64_t,
                                 const std::string&, const std::string& target) {
      shown.push_back(title);
      if (download_error.empty()) {
        // The last part of the address names the test pack, so a record can point to another
        // pack's contents by its url alone.
        fs::copy(PackOf(fs::path(url).stem()), target, fs::copy_options::overwrite_existing);
      }
      return download_error;
    };
    later.clear();
    // Only noted, so the new release does not arrive until a test puts it there.
    const auto download_later = [this](const std::string& url, uint64_t, const std::string&,
                                       const std::string& target) { later[target] = url; };
    ChooseLanguage(game_dir, data, {download, download_later, [this](const std::string& text) {
                                      shown.push_back(text);
                                    }});
    EXPECT_EQ(recomp::platform::Variable("QV_LANG"), LanguageInUse().lang);
    return LanguageInUse().lang;
  }

  const TestGame game;
  const TempFolder player;
  const std::string saved = player / "language";
  // Not const, so that a test can go on with another copy of the game or as another player.
  std::string game_dir = game.path(), data = player.path();
  std::string download_error;
  Texts shown;
  std::map<std::string, std::string> later;  // what the last start downloads beside the game
};

TEST_F(GameLanguage, TheBuiltInOnesStandInForAListThatCannotBeRead) {
  Build().packs = {};
  // Nothing, a list of the wrong shape, and one whose languages are no array. A sound list without
  // records is another matter: at the end of this test it leaves English alone.
  for (const char* list : {"", "[]", R"({"languages":{}})"}) {
    Load(list);
    EXPECT_EQ(Codes(), "en ru uk ");
  }
  EXPECT_EQ(FindLanguage("uk").url, "nowhere:/releases/download/0.2.6/uk.qvp");
  EXPECT_EQ(FindLanguage("pt").code, "en");
  EXPECT_EQ(PackDownloadNote("en", "en"), "");
  EXPECT_EQ(
      PackDownloadNote("ru", "en"),
      "Русский needs its language pack (175.7 MB): it is downloaded when the game starts again.");

  Build().packs["ru"] = {"0123456789abcdef", SizeOf("ru")};
  // The settings are taken over when a list is loaded, so the changed digest needs this call.
  Load("");
  EXPECT_EQ(PackDownloadSize("ru"), SizeOf("ru"));
  // Named with the first 12 digits of the digest set above, which is how the pack is found.
  PutContents(player / "packs/ru-0123456789ab.qvp", Contents(PackOf("ru")));
  EXPECT_EQ(PackDownloadSize("ru"), 0u);

  Load(ListOf({}));
  EXPECT_EQ(Codes(), "en ");
}

TEST_F(GameLanguage, AListLosesOnlyItsFaultyRecords) {
  // What survives marks the limits: a code of 12 characters is accepted and one of 13 is not,
  // letters and hyphens are fine but digits are not, and a size may be a number in quotes. English
  // is built in, so its record is dropped, and of two records with the same code the first one
  // counts.
  Load(ListOf({Record("EN"), Record("en"), Record(""), Record("abcdefghijklm"), Record("a_b"),
               Record("../a"), Record("a1"), Record("b", R"("name":"")"),
               Record("c", R"("url":"HTTPS://host")"), Record("d", R"("url":"ftp://host")"),
               Record("e", R"("sha256":")" + kDigest.substr(1) + "\""),
               Record("f", R"("sha256":"A)" + kDigest.substr(1) + "\""), Record("g", R"("size":0)"),
               "7", Record("pt-BRabcdefg", R"("size":"123","url":"http://host")"),
               Record("EN", R"("name":"Second")")}));
  EXPECT_EQ(Codes(), "en EN pt-BRabcdefg ");
  EXPECT_EQ(FindLanguage("EN").english, "Name");
  EXPECT_EQ(FindLanguage("pt-BRabcdefg").size, 123u);
}

TEST_F(GameLanguage, OnlyASoundListReplacesTheSavedOne) {
  const HttpsServer server;
  const std::string path = "/releases/latest/download/languages.json";
  const std::string old_list = ListOf({Record("cs")}), new_list = ListOf({Record("sk")});
  Build().translations_url = server.Url("");
  Load(old_list);

  const std::string log = player / "log";
  // Kept before freopen closes the old output, so that it can be put back when the test ends.
  const int terminal = ::dup(STDOUT_FILENO);
  const recomp::ScopeExit back([terminal] { ::dup2(terminal, STDOUT_FILENO); });
  // Opened for appending, so that after the file is emptied the next line lands at its start and
  // not behind a gap.
  ASSERT_TRUE(std::freopen(log.c_str(), "a", stdout));
  const auto refresh = [&](const std::string& body, const recomp::test::Answer& answer) {
    std::filesystem::resize_file(log, 0);
    server.Serve(path, body, answer);
    RefreshLanguages(player.path());
    // The refresh goes on after the call returns; its line in the log tells that it is done.
    WaitUntil([&] { return Contents(log).ends_with('\n'); });
    return Contents(log);
  };
  EXPECT_EQ(refresh(new_list, {.status = 404}), "qv: languages: no release list (404)\n");
  EXPECT_EQ(refresh("<html>", {}), "qv: languages: no release list (200)\n");
  EXPECT_EQ(refresh(new_list, {.cut_at = 9}), "qv: languages: no release list (network error)\n");
  // A good list with a bad status, a bad body and a good list cut short have all left the saved
  // one alone.
  EXPECT_EQ(Contents(player / "languages.json"), old_list);
  EXPECT_EQ(refresh(new_list, {}), "qv: languages: a new release: 1 translations\n");
  EXPECT_EQ(Contents(player / "languages.json"), new_list);
  // The new list is in use at once, without being loaded again.
  EXPECT_EQ(Codes(), "en sk ");
}

TEST_F(GameLanguage, IsEnglishUntilAnotherIsChosen) {
  EXPECT_EQ(Start(), "en");
  EXPECT_EQ(Contents(saved), "en");
  EXPECT_EQ(LanguageInUse().saved, saved);
  PutContents(saved, "pt");
  EXPECT_EQ(Start(), "en");
  // A code that is not in the list is replaced in the file too.
  EXPECT_EQ(Contents(saved), "en");

  PutContents(saved, "ru\r\n");
  EXPECT_EQ(Start(), "ru");
  EXPECT_EQ(shown, Texts{"Russian translation"});
  EXPECT_TRUE(game.Reads({"ru"}));
  EXPECT_EQ(Contents(player / "translation/readme.txt"), "ru readme");
  EXPECT_EQ(Start(), "ru");
  EXPECT_EQ(shown, Texts{});
}

TEST_F(GameLanguage, ForOneRunLeavesTheSavedChoiceAlone) {
  PutContents(saved, "ru");
  for (const std::string code : {"uk", "en", "ru", "pt"}) {
    const std::string expected = code == "pt" ? "en" : code;
    EXPECT_EQ(Start(code), expected);
    EXPECT_TRUE(game.Reads({expected}));
    // The loose files go away with the translation.
    EXPECT_EQ(fs::exists(player / "translation"), expected != "en");
    EXPECT_EQ(Contents(saved), "ru");
  }
}

TEST_F(GameLanguage, IsEnglishWhenThePackCannotBeHad) {
  const std::pair<const char*, Texts> kCases[] = {
      {"cancelled", {"Russian translation"}},
      {install::kBusy,
       {"Russian translation",
        "The Russian translation could not be downloaded (another Kestrune is downloading the same "
        "file). The game starts in English."}},
      {"network error",
       {"Russian translation",
        "The Russian translation could not be downloaded (network error). The game starts in "
        "English; choose Russian in the main menu to try again."}}};
  for (const auto& [error, dialogs] : kCases) {
    download_error = "";
    // Puts the game into Ukrainian first, so that the return to English is a real change.
    ASSERT_EQ(Start("uk"), "uk");
    PutContents(saved, "ru");
    download_error = error;
    EXPECT_EQ(Start(), "en");
    EXPECT_EQ(shown, dialogs);
    // When another process is already fetching the pack, the choice is kept for the next start.
    // After a cancelled or failed download it is set to English, or the player would be asked at
    // each start.
    EXPECT_EQ(Contents(saved), error == std::string(install::kBusy) ? "ru" : "en");
    EXPECT_TRUE(game.IsRestored());
  }
}

TEST_F(GameLanguage, KeepsItsPackUntilTheNewReleaseIsThere) {
  // The code begins with "ru-", as the file names of the Russian packs do, but its contents are
  // Ukrainian. Taking its pack for an older Russian one would show in the archives.
  const std::string other = Record("ru-RU", R"("url":"https://host/uk")");
  Load(ListOf({Record("ru"), other}));
  PutContents(saved, "ru");
  ASSERT_EQ(Start(), "ru");
  Load(ListOf({NewerRussian(), other}));
  // Takes the game out of Russian, so that the next start has to apply the old pack again.
  ASSERT_EQ(Start("ru-RU"), "ru-RU");
  const std::string newer = player / "packs/ru-baaaaaaaaaaa.qvp";
  for (int start = 0; start < 2; ++start) {
    EXPECT_EQ(Start(), "ru");
    EXPECT_EQ(shown, Texts{});
    // Asked for at both starts, since it has not arrived; meanwhile the old pack serves without a
    // dialog.
    EXPECT_EQ(later, (std::map<std::string, std::string>{{newer, "https://host/ru-extended"}}));
    EXPECT_TRUE(game.Reads({"ru"}));
    EXPECT_EQ(Contents(player / "translation/readme.txt"), "ru readme");
    EXPECT_EQ(Contents(saved), "ru");
    EXPECT_EQ(PackDownloadSize("ru"), 0u);
  }
  fs::copy(PackOf("ru-extended"), newer);
  EXPECT_EQ(Start(), "ru");
  EXPECT_TRUE(later.empty());
  EXPECT_TRUE(game.Reads({"ru-extended"}));
}

TEST_F(GameLanguage, IsDownloadedAgainWhenItsPackWasCutShort) {
  const std::string pack = player / "packs/ru-aaaaaaaaaaaa.qvp", whole = Contents(PackOf("ru"));
  Load(ListOf({Record("ru")}));
  PutContents(saved, "ru");
  // Cuts at nothing, at half, right before the mark QVPF and one byte before the end.
  for (const size_t size : {size_t{0}, whole.size() / 2, whole.find("QVPF"), whole.size() - 1}) {
    PutContents(pack, whole.substr(0, size));
    EXPECT_GT(PackDownloadSize("ru"), 0u);
    EXPECT_EQ(Start(), "ru");
    // The title uses the name in the list, which Record sets to "Name".
    EXPECT_EQ(shown, Texts{"Name translation"});
    EXPECT_EQ(Contents(pack), whole);
  }
}

TEST_F(GameLanguage, IsDownloadedOnceWhenItsLooseFilesAreRefused) {
  std::string pack = Contents(PackOf("ru"));
  pack.resize(pack.find("QVPF"));
  // The suffix makes this a string of full length; a plain literal would end at its first zero
  // byte.
  pack += "QVPF\1\0\0\0\3\0a\\b\0\0\0\0\0\0\0\0"s;
  // The record states the altered pack's size, so that it does not count as cut short.
  Load(ListOf({Record("ru", "\"size\":" + std::to_string(pack.size()))}));
  PutContents(saved, "ru");
  PutContents(player / "packs/ru-aaaaaaaaaaaa.qvp", pack);
  EXPECT_EQ(Start(), "ru");
  EXPECT_EQ(shown, Texts{});
  EXPECT_TRUE(later.empty());
  EXPECT_TRUE(game.Reads({"ru"}));
}

TEST_F(GameLanguage, IsKnownToEveryPlayerOfTheGame) {
  ASSERT_EQ(Start("ru"), "ru");
  const TestGame copy;
  // Copied while it is in Russian, so the copy has to bring along what is needed to restore it.
  fs::copy(game.path(), copy.path(),
           fs::copy_options::recursive | fs::copy_options::overwrite_existing);
  for (const TestGame* const played : {&game, &copy}) {
    const TempFolder other;
    game_dir = played->path();
    data = other.path();
    EXPECT_EQ(Start(), "en");
    // This player has no pack and did not translate the game, yet gets it back into English.
    EXPECT_TRUE(played->IsRestored());
    data = player.path();
    EXPECT_EQ(Start("ru"), "ru");
    // Another player's list names a newer release.
    data = other.path();
    // Written but not loaded here: ChooseLanguage reads the list from the player's folder itself.
    PutContents(other / "languages.json",
                ListOf({Record("ru", R"("url":"https://host/ru-long")")}));
    EXPECT_EQ(Start("ru"), "ru");
    EXPECT_TRUE(played->Reads({"ru-long"}));
  }
}

TEST_F(GameLanguage, StaysInAGameThatCannotBeWrittenAnyMore) {
  const std::string in_russian = ".qvr. The game starts in Russian.";
  PutContents(saved, "ru");
  ASSERT_EQ(Start(), "ru");
  // Made after the game is in Russian, and gone before the game's own folder is removed.
  const ReadOnlyFolder read_only(game.path());
  const std::pair<const char*, Texts> kCases[] = {
      {"", {}},
      {"en", {"The game cannot be set to English: cannot write Data/updates" + in_russian}},
      {"uk",
       {"Ukrainian translation",
        "The Ukrainian translation cannot be applied: cannot write Data/text" + in_russian}}};
  // Going on in Russian needs no writing and so brings no message. The other two name the language
  // that stays, and the loose files stay with it.
  for (const auto& [for_this_run, dialogs] : kCases) {
    EXPECT_EQ(Start(for_this_run), "ru");
    EXPECT_EQ(shown, dialogs);
    EXPECT_EQ(Contents(player / "translation/readme.txt"), "ru readme");
  }
  EXPECT_TRUE(game.Reads({"ru"}));

  const TempFolder other;  // who has chosen nothing yet
  data = other.path();
  for (int start = 0; start < 2; ++start) {
    // The game is Russian and cannot be changed, so even a player without a choice gets Russian,
    // and is not told of it at each start.
    EXPECT_EQ(Start(), "ru");
    EXPECT_EQ(shown, Texts{});
  }
  for (const char* error : {"network error", ""}) {
    download_error = error;
    // This player lacks the pack, so a download is tried; when it fails, the game is in the wanted
    // language all the same.
    EXPECT_EQ(Start("ru"), "ru");
    EXPECT_EQ(shown, Texts{"Russian translation"});  // and no word of English
  }
}

TEST_F(GameLanguage, IsEnglishWhenThePackDoesNotFit) {
  fs::remove(game / "Data/updates.qvr");
  PutContents(saved, "ru");
  EXPECT_EQ(Start(), "en");
  // The last text, as the title of the download comes before it.
  EXPECT_EQ(shown.back(),
            "The Russian translation cannot be applied: cannot open Data/updates.qvr. The game "
            "starts in English.");
  // Kept, unlike after a failed download.
  EXPECT_EQ(Contents(saved), "ru");
  EXPECT_FALSE(fs::exists(player / "translation"));
}

TEST_F(GameLanguage, IsEnglishInEveryArchiveWhenOneHasChanged) {
  PutContents(saved, "ru");
  ASSERT_EQ(Start(), "ru");
  PutContents(game / "Data/updates.qvr", Contents(game / "Data/updates.qvr") + "x");
  // The first start has to undo the translation in the other archives; the second one finds them
  // in English and must not begin to translate them.
  for (int start = 0; start < 2; ++start) {
    EXPECT_EQ(Start(), "en");
    EXPECT_EQ(shown,
              Texts{"The Russian translation cannot be applied: Data/updates.qvr is not the GOG "
                    "version the translation is for. The game starts in English."});
    EXPECT_TRUE(game.Reads({"en"}));
    EXPECT_EQ(Contents(saved), "ru");
  }
}

TEST_F(GameLanguage, ANewReleaseTakesTheOldOnesPlace) {
  Load(ListOf({Record("ru"), Record("uk")}));
  ASSERT_EQ(Start("uk"), "uk");
  ASSERT_EQ(Start("ru"), "ru");
  // Three leftovers: a pack outside the packs folder, an unfinished one of the release in the
  // list, and an unfinished one of a release that is neither the old nor the new.
  PutContents(player / "uk.qvp", Contents(PackOf("uk")));
  PutContents(player / "packs/uk-aaaaaaaaaaaa.qvp.part", "this release");
  PutContents(player / "packs/ru-cccccccccccc.qvp.part", "one in between");
  Load(ListOf({NewerRussian(), Record("uk")}));
  fs::copy(PackOf("ru-extended"), player / "packs/ru-baaaaaaaaaaa.qvp");

  EXPECT_EQ(Start("en"), "en");
  // Playing in English removes nothing; the old files go once the new Russian release is in use.
  EXPECT_TRUE(fs::exists(player / "packs/ru-aaaaaaaaaaaa.qvp") && fs::exists(player / "uk.qvp"));
  EXPECT_EQ(Start("ru"), "ru");
  EXPECT_TRUE(game.Reads({"ru-extended"}));
  EXPECT_FALSE(fs::exists(player / "packs/ru-aaaaaaaaaaaa.qvp") || fs::exists(player / "uk.qvp"));
  EXPECT_TRUE(fs::exists(player / "packs/uk-aaaaaaaaaaaa.qvp"));
  // The Ukrainian release has not changed, so its pack and its unfinished download stay.
  EXPECT_TRUE(fs::exists(player / "packs/uk-aaaaaaaaaaaa.qvp.part"));
  EXPECT_FALSE(fs::exists(player / "packs/ru-cccccccccccc.qvp.part"));
}

TEST_F(GameLanguage, APackBesideTheProgramNeedsNoDownload) {
  // Other tests run the same program at the same time, so the language is this one's own.
  std::string code = std::to_string(::getpid());
  // Turns digits into letters, because a code with digits is refused by the list: 4071 becomes
  // eahb.
  for (char& digit : code) digit = static_cast<char>(digit - '0' + 'a');
  const std::string pack = SDL_GetBasePath() + code + ".qvp";
  PutContents(pack, Contents(PackOf("uk")));
  const recomp::ScopeExit remove([&] { fs::remove(pack); });
  Load(ListOf({Record(code)}));
  EXPECT_EQ(PackDownloadSize(code), 0u);
  EXPECT_EQ(Start(code), code);
  EXPECT_EQ(shown, Texts{});
  EXPECT_TRUE(game.Reads({"uk"}));
}

TEST_F(GameLanguage, OfAGameSoldTranslatedIsFixed) {
  PutContents(saved, "ru");
  PutContents(game / "kestrune-language", "\n");
  // A file with nothing but a line break names no language, so the choice works as usual.
  ASSERT_EQ(Start(), "ru");
  PutContents(game / "kestrune-language", "de\n");
  // Taken while the archives are in Russian, to show below that they are not even restored once
  // the language is fixed.
  const auto archives = FilesIn(game.path());
  EXPECT_EQ(Start("uk"), "de");
  EXPECT_EQ(GogLanguageName(GogLanguage()), "Deutsch");
  // No file for the choice, since there is none to make; what the player had saved is left as it
  // is.
  EXPECT_EQ(LanguageInUse().saved, "");
  EXPECT_EQ(Contents(saved), "ru");
  EXPECT_FALSE(fs::exists(player / "translation"));
  EXPECT_TRUE(FilesIn(game.path()) == archives);
}

}  // namespace
}  // namespace qv::test
