// The launcher's entry in Steam's files: nothing else changes in them, and damaged ones are left alone.
#include "steam/shortcuts.h"
#include "steam/steam_files.h"
#include "steam/text_vdf.h"
#include "work/game_folders.h"

#include "support/sample_discs.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace cvf::hub;

// Builds a Steam folder inside a temporary home, writes binary and text VDF files into it, and
// compares what the launcher makes of them byte by byte. UpdateSteamShortcuts edits shortcuts.vdf,
// DisableSteamInput edits localconfig.vdf, and FindSteamUser picks the account from
// loginusers.vdf. An edit must leave the bytes around it as they were and put the old file into a
// backup, while a file that can't be understood must stay untouched. The tests with random damage
// use fixed seeds, so a failing round can be repeated.
static const char lists_unreadable[] =
    "Steam's list of non Steam games couldn't be read, so it was left as it is.";
static const char png[] = "\x89PNG\r\n\x1a\n";

// The order of the members matters: root is made from home, and config and install from root. HOME
// points into the temporary folder so that FindSteamUser searches there, and the quotes in
// APPIMAGE make sure that a path containing them is still recognised in the list.
struct Steam : testing::Test {
    TempFolder home;
    const std::filesystem::path root = home.path / ".steam/steam", config = root / "userdata/7/config";
    const SteamInstall install = {root, {"7"}};

    Steam() {
        SetHub(PindleDashmire(sample_discs));
        setenv("HOME", home.path.c_str(), 1);
        setenv("APPIMAGE", "/games/Race \"er\".AppImage", 1);
        setenv("APPDIR", LauncherDir().c_str(), 1);
        std::filesystem::create_directories(config);
    }
    ~Steam() override { unsetenv("APPIMAGE"); }

    std::string List() const { return read_file(config / "shortcuts.vdf"); }
    void SetList(const std::string& bytes) const { write_file(config / "shortcuts.vdf", bytes); }
    // The picture's name is only an ending, which gets the shortcut's id in front, as in
    // grid/4294967291_icon.png.
    SteamAddResult Add() const { return UpdateSteamShortcuts(install, {{"_icon.png", "", png}}); }
};

// The result ends in two \x08 bytes, one for the ShortCuts map and one for the top level. Tests
// that look at the end of the list rely on that.
static std::string Bytes(std::initializer_list<VdfNode> entries) {
    std::string bytes;
    WriteVdf({{.key = "ShortCuts", .children = entries}}, bytes);
    return bytes;
}

// The raw values contain zeros and \x08, the same bytes that end texts and maps elsewhere, so they
// survive only if they are read by their fixed length.
static const VdfNode other_game = {
    .key = "5",
    .children = {{.type = VdfString, .key = "Exe", .text = "/bin/other"},
                 {.type = VdfRaw4, .key = "a", .raw = std::string("\0\x08\0\x08", 4)},
                 {.type = VdfRaw8, .key = "b", .raw = std::string("\x08\0\0\0\0\0\0\0", 8)}}};

TEST_F(Steam, AnEntryIsAddedBehindTheOthersAndFoundAgain) {
    // The new key must be one above the highest usable number. "x" is no number and 99999999999 is
    // too large, so 5 counts and the entry becomes 6.
    const std::string before = Bytes({other_game, {.key = "x"}, {.key = "99999999999"}});
    SetList(before);
    EXPECT_FALSE(SteamShortcutExists(install));
    const SteamAddResult added = Add();
    EXPECT_TRUE(added.ok) << added.message;
    EXPECT_EQ(added.pictures, 1);
    EXPECT_TRUE(SteamShortcutExists(install));
    const std::string after = List();
    EXPECT_EQ(after.substr(0, before.size() - 2), before.substr(0, before.size() - 2));
    // The new map goes in front of the two closing bytes: a zero for its type, the key 6 and the
    // zero that ends the key. The escape \000 takes three digits so that the 6 isn't read as part
    // of it.
    EXPECT_EQ(after.substr(before.size() - 2, 3), std::string("\0006\0", 3));
    EXPECT_EQ(read_file(config / "shortcuts.vdf.pindle_dashmire-backup"), before);
    // Adding again finds the entry by itself and must not change a byte.
    EXPECT_TRUE(Add().ok);
    EXPECT_EQ(List(), after);
}

TEST_F(Steam, WhatThePlayerChangedInTheEntryStays) {
    // This counts as the launcher's entry although its exe is unquoted and has a "/./" in it. The
    // name was chosen by the player and stays, whereas the empty StartDir and icon are filled in.
    const VdfNode ours = {
        .key = "0",
        .children = {{.type = VdfInteger, .key = "AppId", .number = -5},
                     {.type = VdfString, .key = "appname", .text = "My races"},
                     {.type = VdfString, .key = "exe", .text = "/games/./Race \"er\".AppImage"},
                     {.type = VdfString, .key = "StartDir", .text = "\"\""},
                     {.type = VdfString, .key = "icon", .text = ""}}};
    SetList(Bytes({ours}));
    EXPECT_TRUE(Add().ok);
    VdfNode expected = ours;
    expected.children[3].text = "\"/games\"";
    // The id is stored as a signed number but named as an unsigned one of 32 bits: 4294967296 - 5
    // = 4294967291.
    expected.children[4].text = config / "grid/4294967291_icon.png";
    EXPECT_EQ(List(), Bytes({expected}));
    EXPECT_EQ(read_file(expected.children[4].text), png);
}

TEST_F(Steam, OnlyAMissingListIsNew) {
    std::string deep;
    // Each pair of zeros opens a map with an empty key. The 101 end bytes used below close these
    // 100 maps and the top level, so the tree is complete and only its content is unacceptable.
    for (int i = 0; i < 100; i++) deep += std::string("\0\0", 2);
    const std::string good = Bytes({other_game});
    // An empty file is damaged too, as only a missing one may be started afresh. The others never
    // close their maps, have a byte too many or too few, hold an entry of type 5, or have a text
    // where the list should be.
    const std::string damaged[] = {"",
                                   std::string(65536, '\0'),
                                   deep + std::string(101, '\x08'),
                                   good + "x",
                                   good.substr(0, good.size() - 1),
                                   std::string("\x05k\0\x08", 4),
                                   std::string("\x01shortcuts\0text\0\x08", 17)};
    for (const std::string& bytes : damaged) {
        SetList(bytes);
        EXPECT_FALSE(SteamShortcutExists(install));
        EXPECT_EQ(Add().message, lists_unreadable);
        EXPECT_EQ(List(), bytes);
    }
    std::filesystem::remove(config / "shortcuts.vdf");
    // The link exists but its target doesn't. Taking this for a missing list would start a new one
    // in place of a list that may come back.
    std::filesystem::create_symlink("/nowhere/shortcuts.vdf",
                                    config / "shortcuts.vdf"); // a disk that is away
    EXPECT_EQ(Add().message, lists_unreadable);
    std::filesystem::remove(config / "shortcuts.vdf");
    EXPECT_TRUE(Add().ok);
    EXPECT_TRUE(SteamShortcutExists(install));
    EXPECT_FALSE(std::filesystem::exists(config / "shortcuts.vdf.pindle_dashmire-backup"));
}

TEST_F(Steam, MutatedListsAreReadOrLeftAlone) {
    std::mt19937 random(1);
    const std::string good = Bytes({other_game, {.key = "1", .children = {other_game}}});
    for (int round = 0; round < 20000; round++) {
        std::string bytes = good;
        // Values from 0 to 9 include those that begin and end entries, so the damage mostly hits
        // the structure instead of just changing letters.
        for (int i = 0; i < 3; i++) bytes[random() % bytes.size()] = (char)(random() % 10);
        bytes.resize(bytes.size() - random() % 3);
        std::vector<VdfNode> tree;
        size_t position = 0;
        if (!ReadVdf(bytes, position, tree)) continue;
        std::string again;
        WriteVdf(tree, again);
        // Whatever is accepted must be written back exactly, up to where reading stopped.
        // Otherwise an edit would alter entries of other games.
        ASSERT_EQ(again, bytes.substr(0, position));
    }
}

// "<" and ">" enclose what is inserted; "#" stands for the shortcut's id.
TEST_F(Steam, TheControllerSettingIsSplicedIn) {
    const std::string line = "\t\t\t\"UseSteamControllerConfig\"\t\t\"0\"\n";
    const std::string app = "\t\t\"#\"\n\t\t{\n" + line + "\t\t}\n";
    const std::string apps = "\t\"apps\"\n\t{\n" + app + "\t}\n";
    const std::string store = "\"userLocalConfigStore\"\n{\n";
    // These cover braces inside a quoted text and a comment, names in another case, a text where a
    // block is expected, the setting in a deeper block that isn't ours, and a block that doesn't
    // end on a new line.
    const std::string shapes[] = {
        store + "\t\"a\"\t\t\"\\\"}\" // }\n<" + apps + ">}\n",
        store + "\t\"Apps\"\n\t{\n\t\t\"#\" \"text\"\n<" + app + ">\t}\n\t\"apps\" \"x\"\n}",
        store + "\"apps\" {\n\"#\"\n{ \"b\" { \"UseSteamControllerConfig\" \"1\" }\n<" + line + ">\t} } }",
        store + "\"apps\" { \"#\" { \"c\" \"d\"<\n" + line + ">} } }",
        "\"UserLocalConfigStore\" {<\n" + apps + ">}",
    };
    // Apart from the last, which has the setting already, each is empty, has another root or
    // breaks the grammar, such as a key without a value or a text that is never closed.
    const std::string untouched[] = {"",
                                     "\"Other\"\n{\n}\n",
                                     store,
                                     store + "}\n}",
                                     store + "word\n}",
                                     store + "\"key\"\n}",
                                     store + "\"open\n}",
                                     store + "/ \n}",
                                     store + "{ }\n}",
                                     store + "\"apps\" { \"#\" { \"usesteamcontrollerconfig\" \"0\" } }\n}"};
    const auto edit = [&](std::string text) {
        write_file(config / "localconfig.vdf", text);
        // 4000000000 doesn't fit into a signed number of 32 bits, so the id has to be written as
        // an unsigned one.
        DisableSteamInput(config, 4000000000);
        return read_file(config / "localconfig.vdf");
    };
    const auto fill = [](std::string text, const char* ends) {
        for (size_t at; (at = text.find('#')) != std::string::npos;) text.replace(at, 1, "4000000000");
        // The search goes on behind the inserted line end. Otherwise the \n of a new \r\n would be
        // found again and the loop would never finish.
        for (size_t at = 0; (at = text.find('\n', at)) != std::string::npos; at += strlen(ends))
            text.replace(at, 1, ends);
        return text;
    };
    for (const std::string& text : untouched) EXPECT_EQ(edit(fill(text, "\n")), fill(text, "\n"));
    EXPECT_FALSE(std::filesystem::exists(config / "localconfig.vdf.pindle_dashmire-backup"));
    for (const char* ends : {"\n", "\r\n"})
        for (const std::string& shape : shapes) {
            const size_t from = shape.find('<'), to = shape.find('>');
            const std::string before = shape.substr(0, from) + shape.substr(to + 1);
            const std::string after =
                shape.substr(0, from) + shape.substr(from + 1, to - from - 1) + shape.substr(to + 1);
            // The last shape has no line end before the edit, so nothing in it tells that \r\n is
            // wanted.
            if (before.find('\n') == std::string::npos && *ends == '\r') continue;
            EXPECT_EQ(edit(fill(before, ends)), fill(after, ends));
            EXPECT_EQ(read_file(config / "localconfig.vdf.pindle_dashmire-backup"), fill(before, ends));
        }
    // A setting that is on is changed in its place, with no line added.
    const std::string on = store + "\"apps\" { \"4000000000\" { \"UseSteamControllerConfig\" \"";
    EXPECT_EQ(edit(on + "1\" } }\n}"), on + "0\" } }\n}");
}

// The answer is the file itself or one that is longer by lines of ours and still whole.
TEST_F(Steam, MutatedSettingsStayWhole) {
    std::mt19937 random(1);
    const std::string good =
        "\"UserLocalConfigStore\"\n{\n\t\"a\" \"\\\"b\" // c\n\t\"apps\"\n\t{\n\t\t\"7\"\n\t\t{ \"d\" \"e\" }\n\t}\n}\n";
    int edited = 0;
    for (int round = 0; round < 400; round++) {
        std::string bytes = good;
        // The ten characters are mostly those that have a meaning in the format, so a single one
        // can open or close a text, a block or a comment.
        bytes[random() % bytes.size()] = "\"{}/\\ \n\r\ta"[random() % 10];
        write_file(config / "localconfig.vdf", bytes);
        DisableSteamInput(config, 7);
        const std::string after = read_file(config / "localconfig.vdf");
        if (after == bytes) continue;
        edited++;
        const size_t same =
            (size_t)(std::mismatch(bytes.begin(), bytes.end(), after.begin()).first - bytes.begin());
        // What follows the first difference must be the end of the new file, which proves that
        // text was inserted in one place and nothing removed.
        ASSERT_TRUE(after.ends_with(bytes.substr(same))) << after;
        std::vector<TextToken> tokens;
        ASSERT_TRUE(SplitTextVdf(after, tokens)) << after;
        DisableSteamInput(config, 7);
        ASSERT_EQ(read_file(config / "localconfig.vdf"), after); // the setting is found where it was put
    }
    // Without this the test would also pass if every damaged file were simply left alone.
    EXPECT_GT(edited, 20);
}

TEST_F(Steam, TheAccountThatSignedInLastIsThePlayers) {
    const auto person = [](int account, const std::string& more) {
        return "\"" + std::to_string(76561197960265728 + account) + "\"\n{\n" + more + "\n}\n";
    };
    // The fixture has made folder 7 already. The names 0 and x must not be taken for accounts.
    for (const char* name : {"0", "8", "9", "x"})
        std::filesystem::create_directories(root / "userdata" / name);
    const std::vector<std::string> all = {"7", "8", "9"};
    // All accounts are returned if the file names none that has a folder or can't be read.
    // Otherwise MostRecent beats a later Timestamp, a number too large to hold still counts as
    // later than 9, and of two equal times the first in the file wins.
    const std::tuple<std::string, std::vector<std::string>> cases[] = {
        {"", all},
        {person(5, "\"MostRecent\" \"1\""), all},
        {person(7, "") + "\"open", all},
        {person(7, "\"Timestamp\" \"9\"") + person(8, "\"mostrecent\" \"1\""), {"8"}},
        {person(7, "\"Timestamp\" \"9\"") + person(8, "\"Timestamp\" \"99999999999999999999999\""), {"8"}},
        {person(9, "\"Timestamp\" \"9\"") + person(8, "\"Timestamp\" \"9\""), {"9"}},
        {person(9, "\"Name\" \"" + std::string(50000, '}') + "\""), {"9"}},
    };
    for (const auto& [people, users] : cases) {
        write_file(root / "config/loginusers.vdf", "\"users\"\n{\n" + people + "}\n");
        std::optional<SteamInstall> found = FindSteamUser();
        ASSERT_TRUE(found);
        // Folders are listed in no certain order.
        std::sort(found->users.begin(), found->users.end());
        EXPECT_EQ(found->users, users) << people.substr(0, 200);
    }
    std::filesystem::remove_all(root / "userdata");
    EXPECT_FALSE(FindSteamUser());
}
