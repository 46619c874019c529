// disc_maker DESCRIPTION DISC.cue [--one-file]   writes the cue sheet and its .bin files
// disc_maker DESCRIPTION DISC.iso                writes the data track's 2048-byte sectors alone
//
// Each line of the description is one of these; a path is the rest of its line:
//   volume NAME
//   file NAME PATH        a file, NAME as FOLDER/NAME.EXT
//   stream NAME PATH      XA sound or a movie: sectors of 2336 bytes, each a subheader (8 bytes) and its data
//   audio GAP PATH        an audio track, .wav or bare samples (44100 Hz, stereo, 16 bits), after GAP silent
//   sectors
//
// xorriso lays the file system out, with zeros where streams belong; then every sector gets its codes.
#include "sector_coding.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>
#include <vector>

namespace fs = std::filesystem;

enum { SECTOR_BYTES = 2352, DATA_BYTES = 2048, STREAM_BYTES = 2336, END_OF_FILE = 0x89, DATA = 0x08 };

struct DiscFile {
    std::string name;
    fs::path path;
    bool stream;
};

struct AudioTrack {
    u32 gap;
    fs::path path;
};

struct Description {
    std::string volume = "DISC";
    std::vector<DiscFile> files;
    std::vector<AudioTrack> audio;
};

struct Extent {
    u32 lba;
    u32 sectors;
};

// For what xorriso reads and writes; gone when the program ends, however it ends.
static struct WorkFolder {
    fs::path path;
    ~WorkFolder() {
        std::error_code error;
        if (!path.empty()) fs::remove_all(path, error);
    }
} work;

[[noreturn]] static void fail(const std::string& text) {
    fprintf(stderr, "disc_maker: %s\n", text.c_str());
    exit(1);
}

static Description read_description(const char* path) {
    std::ifstream file(path);
    if (!file) fail(std::string("cannot read ") + path);
    Description description;
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string keyword, name, host_path;
        if (!(words >> keyword) || keyword[0] == '#') continue;
        words >> name >> std::ws;
        std::getline(words, host_path);
        if (keyword == "volume")
            description.volume = name;
        else if ((keyword == "file" || keyword == "stream") && !host_path.empty())
            description.files.push_back({name, host_path, keyword == "stream"});
        else if (keyword == "audio" && !host_path.empty())
            description.audio.push_back({(u32)atoi(name.c_str()), host_path});
        else
            fail("unknown line: " + line);
    }
    return description;
}

static std::string read_file(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) fail("cannot read " + path.string());
    return {std::istreambuf_iterator<char>(file), {}};
}

static std::string run_xorriso(std::vector<std::string> arguments) {
    const fs::path output = work.path / "log";
    arguments.insert(arguments.begin(), "xorriso");
    std::vector<char*> argv;
    for (std::string& argument : arguments) argv.push_back(argument.data());
    argv.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_addopen(&actions, 1, output.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    posix_spawn_file_actions_adddup2(&actions, 1, 2);
    pid_t pid;
    int status;
    if (posix_spawnp(&pid, "xorriso", &actions, nullptr, argv.data(), environ)) fail("cannot start xorriso");
    waitpid(pid, &status, 0);
    posix_spawn_file_actions_destroy(&actions);
    if (status) fail("xorriso:\n" + read_file(output));
    return read_file(output);
}

// "=" separates a graft point's two sides.
static std::string escape_graft(const std::string& text) {
    std::string escaped;
    for (char c : text) escaped += c == '=' || c == '\\' ? std::string("\\") + c : std::string(1, c);
    return escaped;
}

static void make_file_system(const Description& description) {
    std::vector<std::string> arguments = {"-as",
                                          "mkisofs",
                                          "-iso-level",
                                          "1",
                                          "-relaxed-filenames", // hyphens
                                          "--norock",
                                          "-no-pad",
                                          "-sysid",
                                          "PLAYSTATION",
                                          "-V",
                                          description.volume,
                                          "--set_all_file_dates",
                                          "2000010100000000",
                                          "-o",
                                          work.path / "data.iso",
                                          "-graft-points"};
    for (const DiscFile& file : description.files) {
        fs::path source = fs::absolute(file.path);
        std::error_code error;
        const u64 size = fs::file_size(source, error);
        if (error) fail("cannot read " + source.string());
        if (file.stream) {
            if (size % STREAM_BYTES) fail(source.string() + " does not consist of 2336-byte sectors");
            source = work.path / ("stream" + std::to_string(arguments.size()));
            std::ofstream(source).close();
            fs::resize_file(source, size / STREAM_BYTES * DATA_BYTES);
        }
        arguments.push_back("/" + escape_graft(file.name) + "=" + escape_graft(source));
    }
    run_xorriso(arguments);
}

static std::map<std::string, Extent> find_extents() {
    std::istringstream report(run_xorriso(
        {"-indev", work.path / "data.iso", "-find", "/", "-type", "f", "-exec", "report_lba", "--"}));
    std::map<std::string, Extent> extents;
    for (std::string line; std::getline(report, line);) {
        Extent extent;
        int name;
        if (sscanf(line.c_str(), "File data lba: %*d , %u , %u , %*d , '/%n", &extent.lba, &extent.sectors,
                   &name) == 2)
            extents[line.substr(name, line.size() - name - 1)] = extent;
    }
    return extents;
}

// The data track as it lies on the disc.
static std::string make_data_track(const Description& description) {
    const std::string iso = read_file(work.path / "data.iso");
    const std::map<std::string, Extent> extents = find_extents();
    const u32 sectors = (u32)(iso.size() / DATA_BYTES);
    std::string track((size_t)sectors * SECTOR_BYTES, '\0');
    auto sector_at = [&](u32 lba) { return (u8*)&track[(size_t)lba * SECTOR_BYTES]; };
    for (u32 lba = 0; lba < sectors; lba++) {
        sector_at(lba)[18] = sector_at(lba)[22] = DATA;
        memcpy(sector_at(lba) + 24, &iso[(size_t)lba * DATA_BYTES], DATA_BYTES);
    }
    for (const DiscFile& file : description.files) {
        const auto found = extents.find(file.name);
        if (found == extents.end())
            fail("the file system names " + file.name + " differently: use 8.3, upper case");
        const Extent extent = found->second;
        if (file.stream) {
            const std::string stream = read_file(file.path);
            for (u32 i = 0; i < extent.sectors; i++)
                memcpy(sector_at(extent.lba + i) + 16, &stream[(size_t)i * STREAM_BYTES], STREAM_BYTES);
        } else if (extent.sectors) {
            u8* last = sector_at(extent.lba + extent.sectors - 1);
            last[18] = last[22] = END_OF_FILE;
        }
    }
    for (u32 lba = 0; lba < sectors; lba++) complete_mode2_sector(sector_at(lba), lba);
    return track;
}

static std::string make_audio_track(const AudioTrack& audio) {
    std::string samples = read_file(audio.path);
    if (samples.starts_with("RIFF")) {
        size_t at = 12; // chunks: name, length, bytes, padded to even
        u32 length = 0;
        const u8 format[16] = {1, 0, 2, 0, 0x44, 0xAC, 0, 0, 0x10, 0xB1, 2, 0, 4, 0, 16, 0};
        for (; at + 8 <= samples.size(); at += 8 + length + (length & 1)) {
            memcpy(&length, &samples[at + 4], 4);
            if (!samples.compare(at, 4, "data")) break;
            if (!samples.compare(at, 4, "fmt ") && samples.compare(at + 8, 16, (const char*)format, 16))
                fail(audio.path.string() + " is not 44100 Hz, stereo, 16 bits");
        }
        samples = at + 8 <= samples.size() ? samples.substr(at + 8, length) : std::string();
    }
    samples.insert(0, (size_t)audio.gap * SECTOR_BYTES, '\0');
    samples.resize((samples.size() + SECTOR_BYTES - 1) / SECTOR_BYTES * SECTOR_BYTES);
    return samples;
}

static std::string to_time(u32 sectors) {
    char text[16];
    snprintf(text, sizeof text, "%02u:%02u:%02u", sectors / 4500, sectors / 75 % 60, sectors % 75);
    return text;
}

static void write_file(const fs::path& path, const std::string& bytes, bool append) {
    std::ofstream file(path, std::ios::binary | (append ? std::ios::app : std::ios::trunc));
    if (!file.write(bytes.data(), (std::streamsize)bytes.size()).flush())
        fail("cannot write " + path.string());
}

static void write_disc(const Description& description, const fs::path& cue, bool one_file) {
    std::string sheet;
    u32 position = 0; // in the current file
    for (size_t track = 0; track <= description.audio.size(); track++) {
        const bool new_file = track == 0 || !one_file;
        fs::path bin = cue;
        bin.replace_extension(
            one_file || description.audio.empty() ? ".bin" : "." + std::to_string(track + 1) + ".bin");
        const std::string bytes =
            track ? make_audio_track(description.audio[track - 1]) : make_data_track(description);
        write_file(bin, bytes, !new_file);
        if (new_file) {
            sheet += "FILE \"" + bin.filename().string() + "\" BINARY\n";
            position = 0;
        }
        char line[64];
        snprintf(line, sizeof line, "  TRACK %02zu %s\n", track + 1, track ? "AUDIO" : "MODE2/2352");
        sheet += line;
        const u32 gap = track ? description.audio[track - 1].gap : 0;
        if (gap) sheet += "    INDEX 00 " + to_time(position) + "\n";
        sheet += "    INDEX 01 " + to_time(position + gap) + "\n";
        position += (u32)(bytes.size() / SECTOR_BYTES);
    }
    write_file(cue, sheet, false);
}

int main(int argc, char** argv) {
    const bool one_file = argc == 4 && !strcmp(argv[3], "--one-file");
    if (argc != 3 && !one_file) fail("usage: disc_maker DESCRIPTION DISC.cue|DISC.iso [--one-file]");
    setenv("SOURCE_DATE_EPOCH", "946684800", 1); // equal input makes an equal disc
    const Description description = read_description(argv[1]);
    const fs::path disc = argv[2];
    std::string folder = disc.string() + ".XXXXXX";
    if (!mkdtemp(folder.data())) fail("cannot write beside " + disc.string());
    work.path = folder;
    make_file_system(description);
    if (disc.extension() == ".iso")
        fs::rename(work.path / "data.iso", disc);
    else
        write_disc(description, disc, one_file);
}
