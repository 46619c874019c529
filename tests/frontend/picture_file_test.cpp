// Artwork that players download. ffmpeg makes the pictures.
#include "frontend/window/picture_file.h"
#include "support/temp_folder.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include <sys/stat.h>

TEST(PictureFile, IsReadUnlessItWouldDoHarm) {
    const TempFolder folder;
    for (const std::string name : {"picture.jpg", "picture.png"}) {
        const std::string path = folder.path / name;
        const std::string command = "ffmpeg -loglevel error -f lavfi -i color=red:size=40x32 -frames:v 1 ";
        ASSERT_EQ(system((command + path).c_str()), 0);
        const PictureFile picture = load_picture(path);
        ASSERT_EQ(picture.pixels.size(), 40u * 32u) << name;
        EXPECT_GT(picture.pixels[0] & 0xFF0000, 0xF00000u) << name;
    }

    // A table of 1020 codes, more than the decoder has room for; it gives way to the picture's own.
    std::string jpeg = folder.read("picture.jpg"), table(12, 0);
    table += std::string(4, (char)255) + std::string(4 * 255, 0);
    const size_t size = table.size() + 3;
    jpeg.insert(2, std::string{(char)0xFF, (char)0xC4, (char)(size >> 8), (char)size, 0} + table);
    EXPECT_EQ(load_picture(folder.write("large_table.jpg", jpeg)).width, 0);

    const std::string pipe = folder.path / "pipe.png";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(load_picture(pipe).width, 0) << "nobody writes to it";
}
