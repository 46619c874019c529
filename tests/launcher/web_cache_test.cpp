// Pictures and documents from servers that nobody vouches for.
#include "work/programs.h"
#include "work/web_cache.h"

#include "support/temp_folder.h"

#include <gtest/gtest.h>
#include <random>
#include <zlib.h>

using namespace cvf;
using namespace cvf::hub;

// Feeds made and damaged pictures and server answers to the functions that decode them. Output
// runs a program and returns what it prints, which lets ffmpeg draw the samples and Python compute
// a second opinion on the blurred backdrop. Other inputs are put together by hand, such as PNG
// files whose packed data is far larger than their header allows. Decoding has to give a picture
// of the promised size or say no.
static std::string Output(const std::vector<std::string>& arguments) {
    std::string output;
    const ProgramEnd end =
        RunProgram({.arguments = arguments}, [&](std::string_view piece) { output += piece; });
    EXPECT_EQ(end.status, 0) << arguments[0];
    return output;
}

// Averages the picture into cells, 96 in a row, and then blurs three times over 5 x 5 cells. Cells
// that get no pixel, as in a picture narrower than 96, stay black. At the edges near repeats the
// outermost cell, so index 0 reads 0, 0, 0, 1, 2.
static const char* const backdrop_in_python = R"(
import sys
w, h, bh = map(int, sys.argv[2:])
data = open(sys.argv[1], "rb").read()
cells = [[[] for _ in range(96)] for _ in range(bh)]
for y in range(h):
    for x in range(w):
        cells[bh * y // h][x * 96 // w].append(data[(y * w + x) * 4:][:3])
image = [[[sum(p[c] for p in cell) / max(len(cell), 1) for c in range(3)] for cell in row] for row in cells]
near = lambda i, n: [min(max(i + d, 0), n - 1) for d in range(-2, 3)]
for _ in range(3):
    image = [[[sum(image[j][i][c] for j in near(y, bh) for i in near(x, 96)) / 25 for c in range(3)]
              for x in range(96)] for y in range(bh)]
sys.stdout.buffer.write(bytes(v for row in image for cell in row for v in [*map(int, cell), 255]))
)";

TEST(WebCache, BackdropIsTheBlurredPicture) {
    const TempFolder folder;
    std::mt19937 random(1);
    // The rows keep the picture's shape at a width of 96, rounded down but at least 1: 96 * 10 /
    // 120 = 8, 96 * 2 / 300 gives 1 instead of 0, and 96 * 4 / 40 = 9.
    const struct { int width, height, rows; } cases[] = {{120, 10, 8}, {300, 2, 1}, {40, 4, 9}};
    for (const auto& each : cases) {
        Picture hero = {each.width, each.height, {}}, backdrop;
        for (int i = 0; i < each.width * each.height * 4; i++) hero.rgba.push_back((uint8_t)random());
        ASSERT_TRUE(MakeBackdrop(hero, &backdrop));
        ASSERT_EQ(backdrop.height, each.rows);
        const auto path = folder.write("hero", std::string(hero.rgba.begin(), hero.rgba.end()));
        const std::string expected =
            Output({"python3", "-c", backdrop_in_python, path.string(), std::to_string(each.width),
                    std::to_string(each.height), std::to_string(each.rows)});
        ASSERT_EQ(expected.size(), backdrop.rgba.size());
        for (size_t i = 0; i < expected.size(); i++)
            ASSERT_NEAR((uint8_t)expected[i], backdrop.rgba[i], 1) << i; // rounding
    }
    Picture backdrop;
    // A single column of 8192 pixels would need 96 * 8192 = 786432 rows, so it is refused.
    EXPECT_FALSE(MakeBackdrop({1, 8192, std::vector<uint8_t>(8192 * 4)}, &backdrop));
}

TEST(MakersArt, OfAnySizeIsShown) {
    const TempFolder folder;
    // Pictures wider than 3840 are shrunk in proportion, 300 * 3840 / 9000 = 128, and smaller ones
    // keep their size. The header stays at the top of the folder, while the others go into the
    // game's own and become PNG whatever they were.
    const struct {
        const char *file, *size, *made;
        int width, height;
    } cases[] = {{"header.png", "9000x300", "header.png", 3840, 128},
                 {"grid.jpg", "400x600", "pindle_dashmire/grid.png", 400, 600},
                 {"hero.png", "6000x4000", "pindle_dashmire/hero.png", 3840, 2560},
                 {"logo.png", "640x200", "pindle_dashmire/logo.png", 640, 200}};
    for (const auto& each : cases)
        Output({"ffmpeg", "-loglevel", "error", "-f", "lavfi", "-i",
                std::string("color=c=red:s=") + each.size, "-frames:v", "1",
                (folder.path / each.file).string()});
    const std::string game = folder.write("game.txt", "A game\nits.cue\n");
    Output({"python3", SOURCE_FOLDER "/launcher/pictures.py", "no runner", game, "no font", folder.path,
            folder.path / "made"});
    for (const auto& each : cases) {
        Picture picture;
        EXPECT_TRUE(DecodeImageRgba(folder.read(std::string("made/") + each.made), &picture.width,
                                    &picture.height, &picture.rgba))
            << each.made;
        EXPECT_EQ(picture.width, each.width) << each.made;
        EXPECT_EQ(picture.height, each.height) << each.made;
    }
}

// Each round damages a fresh copy in three places and cuts every fourth one short, possibly to
// nothing. A damaged picture may still be accepted, but then its buffer must fit its width and
// height, because whoever draws it relies on that.
TEST(WebCache, DamagedPicturesDoNoHarm) {
    std::mt19937 random(2);
    for (const char* kind : {"png", "mjpeg"}) {
        const std::string whole =
            Output({"ffmpeg", "-loglevel", "error", "-f", "lavfi", "-i", "testsrc=s=48x32", "-frames:v", "1",
                    "-c:v", kind, "-f", "image2pipe", "-"});
        Picture picture;
        ASSERT_TRUE(DecodeImageRgba(whole, &picture.width, &picture.height, &picture.rgba));
        EXPECT_EQ(picture.width, 48);
        for (int i = 0; i < 500; i++) {
            std::string damaged = whole;
            for (int j = 0; j < 3; j++) damaged[random() % damaged.size()] = (char)random();
            if (i % 4 == 0) damaged.resize(random() % damaged.size());
            if (!DecodeImageRgba(damaged, &picture.width, &picture.height, &picture.rgba)) continue;
            ASSERT_EQ(picture.rgba.size(), (size_t)picture.width * (size_t)picture.height * 4);
        }
    }
}

// A piece of a PNG file is the length of its data, its kind, the data and a checksum. The length
// leaves out the kind but the checksum includes it, and both numbers have their highest byte
// first.
static std::string PngPiece(const std::string& kind, const std::string& data) {
    const auto number = [](uLong value) {
        return std::string{(char)(value >> 24), (char)(value >> 16), (char)(value >> 8), (char)value};
    };
    const std::string sum = kind + data;
    return number(data.size()) + sum + number(crc32(0, (const Bytef*)sum.data(), (uInt)sum.size()));
}

TEST(WebCache, APictureThatUnpacksToGigabytesIsNone) {
    const std::string start = "\x89PNG\r\n\x1A\n", end = PngPiece("IEND", "");
    std::string zeros(140 << 20, '\0'), packed(1 << 20, '\0');
    uLongf size = packed.size();
    // size goes in as the room there is and comes back as the length used, to which packed is then
    // cut.
    ASSERT_EQ(compress2((Bytef*)packed.data(), &size, (const Bytef*)zeros.data(), zeros.size(), 1), Z_OK);
    packed.resize(size);
    // Width and height come first, four bytes each: 16 x 16, for which the 140 MiB are far too
    // much, and 8192 x 8192, which would take 256 MiB as RGBA.
    const std::string small("\0\0\0\x10\0\0\0\x10\x08\0\0\0\0", 13),
        large("\0\0\x20\0\0\0\x20\0\x08\0\0\0\0", 13);
    Picture picture;
    for (const std::string& header : {small, large}) {
        const std::string bytes = start + PngPiece("IHDR", header) + PngPiece("IDAT", packed) + end;
        EXPECT_FALSE(DecodeImageRgba(bytes, &picture.width, &picture.height, &picture.rgba));
    }
}

TEST(WebCache, ReadsWhatAServerSaysOfAProject) {
    // Only members of the project itself count, so the owner's description is ignored. An unknown
    // number of stars is -1, unlike a real 0, and a huge one ends at 1000000000. Month 13 or a
    // date that isn't a text gives no date.
    const struct {
        const char* members;
        const char* description;
        const char* updated;
        int stars;
    } cases[] = {
        {R"("description": "a\n\"b\" \u00e9", "stargazers_count": 0, "pushed_at": "2021-12-31T23:59:59Z")",
         "a \"b\" \u00e9", "31 Dec 2021", 0},
        {R"("owner": {"description": "x"}, "description": null, "stargazers_count": null, "pushed_at": "2021-13-01")",
         "", "", -1},
        {R"("stargazers_count": 1e300, "pushed_at": 5)", "", "", 1000000000},
    };
    // One object serves all cases, so values from the answer before must not remain when a member
    // is missing.
    ProjectFacts facts;
    for (const auto& each : cases) {
        ASSERT_TRUE(ParseProject(std::string(R"({"full_name": "a/b", )") + each.members + "}", &facts));
        EXPECT_EQ(facts.description, each.description);
        EXPECT_EQ(facts.updated, each.updated);
        EXPECT_EQ(facts.stars, each.stars);
    }
    // The name has to be a member of the answer; finding the word somewhere in the text isn't
    // enough.
    for (const char* other :
         {"", "<html>\"full_name\"</html>", R"({"message": "Not \"full_name\" found"})", "[]"})
        EXPECT_FALSE(ParseProject(other, &facts)) << other;
}
