// Manifests with one fault each against the one message that the player gets. Every case is a sound manifest
// with one piece of text exchanged.
#include "mods/packages/package_manager.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <random>

using VantrelV4::ModPackage;
using VantrelV4::ModPackageManager;

// SHA-256 of "payload" and a line feed, as sha256sum prints it.
#define PAYLOAD_DIGEST "d4e4877bac978b7952f0d544fc52ebff5411d351d129f1f056fa43f11da9af2b"

static const std::string FEATURES = R"(format_version = 7
id = "sample.speed"
version = "1.2.0"
name = "Speed"
source_url = "https://example.org"
conflicts = ["other"]
author_link = [{name = "A", url = "http://a"}, {name = "B", url = "https://b"}]
[[target]]
game_id = "sample"
disc_sha256 = ")" PAYLOAD_DIGEST R"("
[[dependency]]
id = "base"
[[feature]]
id = "car"
name = "Car"
default_enabled = true
[[feature]]
id = "track"
name = "Track"
channel = "developer"
[[option]]
feature = "car"
id = "speed"
label = "Speed"
type = "integer"
min = 0
max = 200
step = 5
default = 100
[[option]]
feature = "car"
id = "boost"
label = "Boost"
type = "integer"
min = 100
max = 300
default = 150
[[option]]
feature = "car"
id = "turbo"
label = "Turbo"
type = "boolean"
default = "true"
[[option]]
feature = "track"
id = "speed"
label = "Course"
type = "choice"
default = "a"
disabled_by = ""
choice = [{value = "a", label = "A"}, {value = "b", label = "B"}]
[[resource]]
feature = "track"
id = "art"
label = "Artwork"
format = "folder"
[[constraint]]
feature = "car"
kind = "ordered_integer"
direction = "nondecreasing"
options = ["speed", "boost"]
[[constraint]]
feature = "track"
kind = "requires_feature"
requires_feature = "car"
requires_option = "speed"
requires_value = "50"
[[requirement]]
feature = "car"
package = "engine"
requires_feature = "v8"
[[patch]]
feature = "car"
target = "main_exe"
address = 0x80010000
expected = "0F80_043C 3412 8434"
replace_from = {option = "speed", encoding = "mips_lui_ori_u32"}
when = {turbo = "true", speed = "50"}
when_option = "speed"
when_value = "50"
[[patch]]
feature = "car"
target = "disc_user"
offset = 2040
expected = "0102030405060708"
replace = "0807060504030201"
when_integer = {option = "speed", op = "eq", value = 55}
[[patch]]
feature = "car"
target = "main_exe"
address = 0xFFFFFFF0
expected = "0F80043C 34128434 00000000 00000000"
fields = [{option = "speed", encoding = "mips_lui_ori_u32"}, {offset = 2, replace = "043C"}, {offset = 15, option = "speed", encoding = "u8", addend = 55}]
[[overlay]]
feature = "track"
target = "disc_raw"
offset = 2352
file = "data/../payload.bin"
sha256 = ")" PAYLOAD_DIGEST R"("
when_feature = {package = "engine", feature = "v8", enabled = false}
[[plugin]]
feature = "car"
id = "sample.plugin"
)";

static const std::string LEGACY = R"(format_version = 4
id = "old"
version = "1.0.0-rc.1"
name = "Old"
target = [{game_id = "sample"}]
[[option]]
feature = 3
id = "on"
label = "On"
type = "boolean"
default = true
[[derived_disc]]
patch = "payload.bin"
patch_sha256 = ")" PAYLOAD_DIGEST R"("
output_size = 1
output_sha256 = ")" PAYLOAD_DIGEST R"("
when = {on = "false"}
)";

struct Manifests : testing::Test {
    TempFolder folder;
    ModPackage package;

    void SetUp() override {
        folder.write("payload.bin", "payload\n");
        folder.write("empty.bin", "");
        std::filesystem::resize_file(folder.write("huge.bin", ""), (256 << 20) + 1);
    }

    // What read_manifest says after the path; empty when the manifest is sound.
    std::string fault(const std::string& text) {
        const auto path = folder.write("manifest.toml", text);
        std::string error;
        if (ModPackageManager::read_manifest(path, package, &error)) return error;
        EXPECT_EQ(error.find(path.string() + ": "), 0u) << error;
        return error.substr(path.string().size() + 2);
    }
};

static std::string exchanged(std::string text, const std::string& from, const std::string& to) {
    size_t at = text.find(from);
    EXPECT_NE(at, text.npos) << from;
    return at == text.npos ? text : text.replace(at, from.size(), to);
}

struct Case {
    const char *from, *to;
    const char* message; // its beginning; null: any; empty: the manifest is sound
};

static const Case FEATURE_CASES[] = {
    {"format_version = 7", "format_version = 0", "unsupported format_version"},
    {"format_version = 7", "format_version = 8", "unsupported format_version"},
    {"format_version = 7", "format_version = 4294967297", "unsupported format_version"},
    {"format_version = 7", "format_version = 7.0", nullptr},
    {"format_version = 7\nid = \"sample.speed\"", "format_version = 9\nid = \"UP\"",
     "unsupported format_version"},
    {"name = \"Speed\"", "", nullptr},
    {"name = \"Speed\"", "name = ''", "package name is empty"},
    {"sample.speed", ".a", "invalid package id"},
    {"sample.speed", "a/b", "invalid package id"},
    {"sample.speed", "..", "invalid package id"},
    {"sample.speed", "-a..b_", ""},
    {"1.2.0", "1.2", "invalid semantic version"},
    {"https://example", "HTTPS://example", "source URL must use http or https"},
    {"name = \"B\"", "name = \"A\"", "empty or duplicate author link name"},
    {"https://b", "ftp://b", "author link URL must use http or https"},
    {"conflicts", "resolver = 'x'\nconflicts", "resolver must be declarative or builtin:<id>"},
    {"conflicts", "resolver = 'builtin:'\nconflicts", ""},
    {"conflicts", "save_compatibility = 'x'\nconflicts", "save_compatibility must be shared or isolated"},
    {"conflicts", "channel = 'beta'\nconflicts", "channel must be stable, experimental or developer"},
    {"\"other\"", "\"Other\"", "invalid conflict id"},
    {"\"other\"", "3", nullptr},
    {"game_id = \"sample\"", "game_id = ''", "target game_id is empty"},
    {"id = \"base\"", "id = 'Base'", "invalid dependency id"},
    // Features and options
    {"id = \"track\"", "id = \"car\"", "invalid or duplicate feature id"},
    {"name = \"Track\"", "name = ''", "feature name is empty"},
    {"\"developer\"", "\"beta\"", "channel must be stable, experimental or developer"},
    {"id = \"boost\"", "id = \"speed\"", "invalid or duplicate option id"},
    {"feature = \"car\"\nid = \"speed\"", "feature = \"x\"\nid = \"speed\"",
     "option references unknown feature"},
    {"feature = \"car\"\nid = \"speed\"", "id = \"speed\"", nullptr},
    {"default = 100", "default = 101", "invalid integer bounds/default"},
    {"default = 100", "default = 205", "invalid integer bounds/default"},
    {"step = 5", "step = 0", "invalid integer bounds/default"},
    {"max = 200", "max = 99999999999999999999", "[error] toml::parse_dec_integer: too large integer"},
    {"default = \"true\"", "default = \"yes\"", "boolean default must be true or false"},
    {"type = \"boolean\"", "type = \"Boolean\"", "unknown option type"},
    {"default = \"a\"", "default = \"c\"", "choice default is not declared"},
    {"disabled_by = \"\"", "disabled_by = \"speed\"", "option disabled_by references itself"},
    {"disabled_by = \"\"", "disabled_by = \"turbo\"",
     "option disabled_by must name a boolean option in the same"},
    {"step = 5", "step = 5\ndisabled_by = \"turbo\"", ""},
    {"label = \"Artwork\"", "label = ''", "resource label is empty"},
    {"\"folder\"", "\"dir\"", "resource format must be file or directory"},
    // Constraints and requirements
    {"\"ordered_integer\"", "\"Ordered_Integer\"", "unknown constraint kind"},
    {"[\"speed\", \"boost\"]", "[\"none\"]", "ordered_integer requires at least two options"},
    {"[\"speed\", \"boost\"]", "[\"speed\", \"speed\"]", "ordered_integer contains a duplicate option"},
    {"[\"speed\", \"boost\"]", "[\"speed\", \"turbo\"]",
     "ordered_integer must reference same-feature integer"},
    {"nondecreasing", "nonincreasing",
     "constraint defaults are invalid: Speed must be greater than or equal to Boost"},
    {"[\"speed\", \"boost\"]", "[\"boost\", \"speed\"]",
     "constraint defaults are invalid: Boost must be less than or equal to Speed"},
    {"requires_value = \"50\"", "", "requires_feature option constraint requires both"},
    {"requires_value = \"50\"", "requires_value = \"51\"",
     "requires_feature references invalid option value"},
    {"requires_option = \"speed\"", "requires_option = \"art\"",
     "requires_feature references unknown option"},
    {"package = \"engine\"", "package = \"sample.speed\"", "requirement names its own package; use a"},
    {"package = \"engine\"", "package = \"engine\"\nversion = ''", "requirement version is empty"},
    {"package = \"engine\"", "package = \"engine\"\nzz = 1\naa = 1", "requirement has unknown field: aa"},
    {"package = \"engine\"", "package = \"engine\"\nwhen_option = 'speed'",
     "requirement condition requires both"},
    // Patches
    {"speed = \"50\"}", "speed = \"55\"}", "patch has conflicting conditions for speed"},
    {"speed = \"50\"}", "art = \"50\"}", "patch references unknown option"},
    {"when = {turbo = \"true\"", "when = {boost = \"0150\"", "patch condition has invalid option value"},
    {"when = {turbo = \"true\"", "when = {boost = \"+150\"", "patch condition has invalid option value"},
    {"target = \"main_exe\"", "target = \"MAIN_EXE\"",
     "patch target must be main_exe, disc_raw, or disc_user"},
    {"0x80010000", "-4", "patch address is negative"},
    {"0x80010000", "0x80010002", "typed MIPS LUI/ORI encoding requires one aligned complete"},
    {"3412 8434", "3412 8534", "typed MIPS encoding guard is not a linked LUI/ORI register pair"},
    {"3412 8434", "3412 843", "patch expected must be non-empty hex"},
    {"3412 8434", "3412", "replace_from value exceeds expected byte range"},
    {"\"mips_lui_ori_u32\"}", "\"u16\"}", "replace_from encoding is unsupported"},
    {"\"mips_lui_ori_u32\"}", "\"u8\", addend = 55}", ""},
    {"\"mips_lui_ori_u32\"}", "\"u8\", addend = 56}",
     "replace_from option range/addend does not fit encoding"},
    {"\"mips_lui_ori_u32\"}", "\"u8\", addend = -1}",
     "replace_from option range/addend does not fit encoding"},
    {"\"mips_lui_ori_u32\"}", "\"u16le\", offset = 7}", "replace_from value exceeds expected byte range"},
    {"\"mips_lui_ori_u32\"}", "\"u16le\", offset = 6}", ""},
    {"offset = 2040", "offset = 2041", "disc patch may not cross a sector boundary"},
    {"offset = 2040", "offset = 8796093022208", "disc patch LBA exceeds runtime index range"},
    {"replace = \"08", "fields = []\nreplace = \"08",
     "patch requires exactly one of replace, replace_from, or"},
    {"replace = \"08", "replace = \"", "patch expected/replace must be equal-length non-empty hex"},
    {"value = 55", "value = 56", "when_integer equality value is not selectable"},
    {"\"eq\", value = 55", "\"lt\", value = 56", ""},
    {"value = 55", "value = 205", "when_integer value is outside option bounds"},
    {"0xFFFFFFF0", "0xFFFFFFF4", "main_exe patch exceeds 32-bit guest address space"},
    {"{offset = 2, replace = \"043C\"}", "{offset = 4, replace = \"34\"}", "sparse patch fields overlap"},
    {"{offset = 2, replace = \"043C\"}", "{offset = 3, replace = \"3C34\"}", "sparse patch fields overlap"},
    {"{offset = 2, replace = \"043C\"}", "{offset = 15, replace = \"0000\"}",
     "sparse patch field exceeds expected"},
    {"{offset = 2, replace = \"043C\"}", "{addend = 1}", "sparse dynamic field requires option and encoding"},
    {"{offset = 2, replace = \"043C\"}", "{addend = 1, replace = '00'}",
     "sparse patch field requires exactly one"},
    // Overlays and plugins
    {"target = \"disc_raw\"", "target = \"disc\"", "overlay target must be disc_raw or disc_user"},
    {"offset = 2352", "offset = 10101815040000", "overlay LBA exceeds runtime index range"},
    {"data/../payload.bin", "data/../../payload.bin", "overlay file path is unsafe"},
    {"data/../payload.bin", "/payload.bin", "overlay file path is unsafe"},
    {"data/../payload.bin", "payload.bin/", "overlay file path is unsafe"},
    {"data/../payload.bin", "C:payload.bin", "overlay file path is unsafe"},
    {"data/../payload.bin", "pay\\u0000load", "overlay file path is unsafe"},
    {"data/../payload.bin", "none.bin", "cannot open "},
    {"data/../payload.bin", "folder", "cannot open "},
    {"data/../payload.bin", "empty.bin", "overlay payload is empty"},
    {"data/../payload.bin", "huge.bin", "archive is too large"},
    {"data/../payload.bin", "manifest.toml", "overlay payload checksum failed"},
    {"disc_sha256", "exe_sha256", "feature disc overlays require an exact disc_sha256 on every [[target]]"},
    {"enabled = false}", "version = 1}", "overlay when_feature has unknown field: version"},
    {", enabled = false}", "}", nullptr},
    {"sample.plugin", "Sample", "invalid plugin id"},
};

static const Case LEGACY_CASES[] = {
    {"target = [{game_id = \"sample\"}]", "", "package has no [[target]] entries"},
    {"target =", "feature = []\ntarget =", "package has no [[feature]] entries"},
    {"target =", "overlay = []\ntarget =", "disc overlays require explicit [[feature]] ownership"},
    {"target =", "plugin = []\ntarget =", "plugins require explicit [[feature]] ownership"},
    {"target =", "requirement = []\ntarget =", "requirements require explicit [[feature]] ownership"},
    {"target =", "resource = 1\ntarget =", "resources require format_version 5"},
    {"patch = \"payload.bin\"", "patch = \"folder\"", "derived_disc patch asset is missing: folder"},
    {"patch = \"payload.bin\"", "kind = 'x'\npatch = \"payload.bin\"", "derived_disc kind must be vcdiff"},
    {"output_size = 1", "output_size = 0", "derived_disc output_size must be positive"},
};

TEST_F(Manifests, EachFaultHasItsOneMessage) {
    std::filesystem::create_directory(folder.path / "folder");
    auto check = [&](const std::string& seed, const Case& row) {
        const std::string found = fault(exchanged(seed, row.from, row.to));
        SCOPED_TRACE(std::string(row.from) + " -> " + row.to);
        if (!row.message)
            EXPECT_NE(found, "");
        else if (!*row.message)
            EXPECT_EQ(found, "");
        else
            EXPECT_EQ(found.substr(0, strlen(row.message)), row.message);
    };
    EXPECT_EQ(fault(FEATURES), "");
    EXPECT_EQ(fault(LEGACY), "");
    for (const Case& row : FEATURE_CASES) check(FEATURES, row);
    for (const Case& row : LEGACY_CASES) check(LEGACY, row);
}

// What a format doesn't know yet is refused, the section that is read first being the first to say so.
TEST_F(Manifests, OlderFormatsRefuseWhatCameLater) {
    const char* constraints = "constraints require format_version 3";
    const char* requirements = "requirements require format_version 7";
    const char* messages[] = {
        constraints,  constraints,  "requires_feature constraints require format_version 4",
        requirements, requirements, requirements};
    std::string text = exchanged(FEATURES, "channel = \"developer\"\n", "");
    text.erase(text.find("[[resource]]"), text.find("[[constraint]]") - text.find("[[resource]]"));
    for (int version = 1; version <= 6; version++)
        EXPECT_EQ(fault(exchanged(text, "= 7", "= " + std::to_string(version))), messages[version - 1]);
    EXPECT_EQ(fault(exchanged(FEATURES, "= 7", "= 5")), "per-feature channel requires format_version 6");
}

TEST_F(Manifests, FillsTheRecord) {
    ASSERT_EQ(fault(FEATURES), "");
    EXPECT_EQ(package.source_name, "Project page");
    EXPECT_EQ(package.directory, folder.path);
    EXPECT_EQ(package.dependencies[0].version, "*");
    EXPECT_EQ(package.features[1].channel, ModChannel::developer);
    ASSERT_EQ(package.patches.size(), 3u);
    EXPECT_EQ(package.patches[0].conditions, (ModConditions{{"speed", "50"}, {"turbo", "true"}}));
    EXPECT_EQ(package.patches[0].when_option, "speed");
    EXPECT_EQ(package.patches[0].expected, (std::vector<u8>{0x0F, 0x80, 4, 0x3C, 0x34, 0x12, 0x84, 0x34}));
    EXPECT_EQ(package.patches[2].order, 2);
    EXPECT_EQ(package.overlays[0].payload_size, 8u);

    ASSERT_EQ(fault(LEGACY), "");
    ASSERT_EQ(package.features.size(), 1u);
    EXPECT_TRUE(package.features[0].legacy);
    EXPECT_EQ(package.features[0].name, "Old");
    EXPECT_EQ(package.options[0].default_value, "false"); // a text is asked for, not a TOML boolean
    EXPECT_EQ(package.derived_discs[0].kind, "vcdiff");
}

// Damaged manifests either read or fail with a message.
TEST_F(Manifests, DamageNeverCrashesTheReader) {
    std::filesystem::remove(folder.path / "huge.bin");
    const char letters[] = "[]{}'\"=.,#\n\\ -09aF_\x80";
    std::mt19937 random(35);
    u32 sound = 0;
    for (u32 round = 0; round < 800; round++) {
        std::string text = round % 4 ? FEATURES : LEGACY;
        for (u32 change = 0; change <= round % 3; change++) {
            size_t at = random() % text.size();
            switch (random() % 3) {
            case 0: text[at] = letters[random() % (sizeof letters - 1)]; break;
            case 1: text.erase(at, random() % 12); break;
            case 2: text.insert(at, text.substr(random() % text.size(), random() % 60)); break;
            }
        }
        sound += fault(text).empty();
    }
    EXPECT_GT(sound, 10u);
}
