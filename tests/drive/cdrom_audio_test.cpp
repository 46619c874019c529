// Sound from the disc: XA sectors against ffmpeg's decoder, audio tracks against their samples.
#include "bus/frame_clock.h"
#include "sound/cd_audio_ring.h"
#include "sound/spu.h"
#include "support/drive_guest.h"

#include <algorithm>

enum Submode { XA_SOUND = 0x64, DATA = 0x08, XA_END = 0xE4 };

struct CdromAudio : DriveGuest {
    static std::string xa_sector(u32 lba, u8 channel, u8 submode, u8 coding) {
        std::string sector = noise_sector(lba, submode);
        for (int half : {16, 20}) {
            sector[half] = 1;
            sector[half + 1] = (char)channel;
            sector[half + 2] = (char)submode;
            sector[half + 3] = (char)coding;
        }
        for (int group = 0; group < 18; group++)
            for (int unit = 0; unit < 16;
                 unit++) // filter and range of each unit; noise in the top range only clips
                sector[24 + group * 128 + unit] =
                    (char)((sector[24 + group * 128 + unit] & 0x30) | (4 + unit % 8));
        return sector;
    }

    static void expect_heard(const std::vector<SpuFrame>& frames) {
        ASSERT_EQ(cd_audio_ring.fill, frames.size());
        for (u32 i = 0; i < frames.size(); i++) {
            const SpuFrame& heard = cd_audio_ring.frames[i];
            if (heard.left == frames[i].left && heard.right == frames[i].right) continue;
            FAIL() << "frame " << i << ": " << heard.left << " " << heard.right << " instead of "
                   << frames[i].left << " " << frames[i].right;
        }
    }
};

TEST_F(CdromAudio, XaSoundEqualsFfmpegs) {
    for (u8 coding : {0x00, 0x01, 0x04, 0x05}) {
        std::string disc, sound;
        for (u32 lba = 0; lba < 40; lba++) {
            const bool ours = lba % 4 == 0;
            disc += xa_sector(lba, ours ? 3 : 4, XA_SOUND, coding);
            if (ours) sound += disc.substr(disc.size() - SECTOR_BYTES);
        }
        folder.write("sound.str", sound);
        const std::string path = folder.path;
        ASSERT_EQ(
            system(
                ("ffmpeg -v quiet -y -f psxstr -i " + path + "/sound.str -f s16le " + path + "/pcm").c_str()),
            0);
        const std::string pcm = folder.read("pcm");

        cdrom_init(folder.write("disc.bin", disc).c_str());
        settle(0x0D, {1, 3});
        settle(0x0E, {0xC8});
        seek_to(0);
        settle(0x1B);
        psx_advance_cycles(451584 + 39 * 225792);
        run_due_events();
        EXPECT_EQ(flags(), 0) << "no sector of sound is data";

        // The decoded samples, each sector stretched to 44100 Hz by straight lines.
        const bool stereo = coding & 1;
        const i32 rate = coding & 4 ? 18900 : 37800, count = stereo ? 2016 : 4032;
        const i16* samples = (const i16*)pcm.data();
        ASSERT_EQ(pcm.size(), 10u * 2016 * 4);
        std::vector<SpuFrame> expected(10u * count * 44100 / rate);
        for (u32 i = 0; i < expected.size(); i++) {
            const u32 per_sector = (u32)expected.size() / 10, sector = i / per_sector;
            const i64 position = (i64)(i % per_sector) * rate;
            const i32 at = (i32)(position / 44100), next = std::min(at + 1, count - 1);
            auto between = [&](int side) {
                auto sample = [&](i32 frame) {
                    return samples[(sector * count + frame) * (stereo ? 2 : 1) + side * stereo];
                };
                return (i16)(sample(at) + (sample(next) - sample(at)) * (position % 44100) / 44100);
            };
            expected[i] = {between(0), between(1)};
        }
        expect_heard(expected);
    }
}

TEST_F(CdromAudio, TheLastSectorOfAStreamIsAnnounced) {
    std::string disc;
    for (u32 lba = 0; lba < 8; lba++) disc += xa_sector(lba, 3, lba == 4 ? XA_END : XA_SOUND, 1);
    cdrom_init(folder.write("disc.bin", disc).c_str());
    settle(0x0E, {0xC2}); // stops by itself
    seek_to(0);
    settle(0x1B);
    EXPECT_EQ(wait(), 4);
    acknowledge();
    EXPECT_EQ(cd_audio_ring.fill, 5u * 2352);
    EXPECT_EQ(wait(3000000), 0);
}

TEST_F(CdromAudio, AudioTracksPlayWithReportsToTheirEnd) {
    std::string data, audio;
    for (u32 lba = 0; lba < 20; lba++) data += noise_sector(lba);
    for (u32 i = 0; i < 40 * SECTOR_BYTES; i++) audio += (char)(i * i >> 7);
    folder.write("data.bin", data);
    folder.write("audio.bin", audio);
    cdrom_init(folder
                   .write("disc.cue",
                          "FILE data.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n"
                          "FILE audio.bin BINARY\nTRACK 02 AUDIO\nINDEX 00 00:00:00\nINDEX 01 00:00:05\n")
                   .c_str());
    std::vector<SpuFrame> frames(35 * 588);
    memcpy(frames.data(), audio.data() + 5 * SECTOR_BYTES, 35 * SECTOR_BYTES);

    settle(0x0E, {0x04});
    settle(0x03, {2}); // track 2 starts at LBA 25, disc time 00:02:25
    Bytes times;
    for (u8 interrupt = wait(); interrupt == 1; interrupt = wait()) {
        const Bytes report = response();
        ASSERT_EQ(report.size(), 8u);
        EXPECT_EQ((Bytes{report[0], report[1], report[2]}), (Bytes{0x82, 2, 1}));
        times.insert(times.end(), report.begin() + 4, report.begin() + 6);
        acknowledge();
    }
    EXPECT_EQ(times, (Bytes{0x80, 0x05, 0x02, 0x40, 0x80, 0x25})) << "by turns in the track and on the disc";
    EXPECT_EQ(flags(), 4) << "the end of the disc";
    acknowledge();
    expect_heard(frames);

    write(2, 2, 0x40); // left to the left, half
    write(3, 2, 0x80); // left to the right as well
    write(1, 3, 0x00); // nothing of the right
    write(2, 3, 0x00);
    write(3, 3, 0x20);
    settle(0x0E, {0});
    settle(0x03, {2});
    EXPECT_EQ(wait(), 4);
    for (SpuFrame& frame : frames) frame = {(i16)(frame.left >> 1), frame.left};
    expect_heard(frames);
}

// Two songs behind a data track, one file each and no gaps between them. Every sample is its track's number.
struct Songs : CdromAudio {
    enum { FIRST = 100, SECOND = 260 }; // LBAs

    void SetUp() override {
        CdromAudio::SetUp();
        std::string data;
        for (u32 lba = 0; lba < FIRST; lba++) data += noise_sector(lba);
        folder.write("1.bin", data);
        std::string sheet = "FILE 1.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n";
        for (const std::string track : {"2", "3"}) {
            std::string sound;
            while (sound.size() < 160 * SECTOR_BYTES) sound += {(char)(track[0] - '0'), 0};
            folder.write(track + ".bin", sound);
            sheet += "FILE " + track + ".bin BINARY\nTRACK 0" + track + " AUDIO\nINDEX 01 00:00:00\n";
        }
        cdrom_init(folder.write("disc.cue", sheet).c_str());
    }
    static Bytes ask(u8 number, const Bytes& parameters = {}) {
        command(number, parameters);
        wait();
        const Bytes answer = response();
        acknowledge();
        return answer;
    }
    static Bytes place() { return ask(0x11); }
    static void settle_twice(u8 number) {
        settle(number);
        wait();
        acknowledge();
    }
    static i16 first_sample() { return cd_audio_ring.frames[cd_audio_ring.read_index].left; }
};

TEST_F(Songs, PausedMusicGoesOnWhereItStopped) {
    for (const bool by_number : {true, false}) {
        seek_to(by_number ? 0 : FIRST + 20);
        settle(0x03, by_number ? Bytes{2} : Bytes{});
        EXPECT_EQ(wait(50 * 451584), 0);
        settle_twice(0x09);
        const Bytes stopped = place();
        EXPECT_EQ(stopped[0], 2) << "the track";
        EXPECT_GE(stopped[4], by_number ? 0x45 : 0x65) << "the frame in it";

        Bytes block(cdrom_state_size());
        cdrom_save_state(block.data());
        cdrom_init(nullptr);
        ASSERT_TRUE(cdrom_load_state(block.data(), (u32)block.size()));
        settle(0x03);
        EXPECT_TRUE(cdrom_playing_audio());
        EXPECT_EQ(place(), stopped);
    }
}

TEST_F(Songs, AnotherPlaceOrAnotherUseOfTheDriveEndsThePause) {
    for (const u8 between : {0x02, 0x06, 0x08, 0x0A, 0x16}) {
        seek_to(SECOND);
        settle(0x03, {2});
        EXPECT_EQ(wait(10 * 451584), 0);
        settle_twice(0x09);
        between == 0x02 ? seek_to(SECOND) : settle_twice(between);
        settle(0x03);
        EXPECT_EQ(place(), (Bytes{3, 1, 0, 0, 0, 0, 5, 0x35})) << (int)between;
    }
}

// The table of contents gives minutes and seconds: up to 74 sectors before the music.
TEST_F(Songs, TracksAreFoundByTheTableOfContents) {
    settle(0x0E, {0x02}); // stops at a track's end
    for (const u8 track : {2, 3}) {
        const Bytes start = ask(0x14, {track});
        settle(0x02, {start[1], start[2], 0});
        settle(0x03);
        EXPECT_EQ(wait(100 * 451584), 0) << "it plays on";
        EXPECT_EQ(place()[0], track);
        EXPECT_EQ(first_sample(), track);
    }
    seek_to(SECOND - 30);
    settle(0x03);
    EXPECT_EQ(place()[0], 2) << "the last second of a song is still that song's";
}

// What a player hears of a steady sound from the disc: the host asks for it once a video frame.
struct SteadySound : CdromAudio {
    static inline std::vector<SpuFrame> heard;

    static void listen() {
        const size_t before = heard.size(), due = spu_samples_due();
        heard.resize(before + due);
        spu_render(&heard[before], (u32)due);
    }
    void SetUp() override {
        CdromAudio::SetUp();
        spu_init();
        for (const auto& [offset, value] :
             {std::pair{0x180, 0x3FFF}, {0x182, 0x3FFF}, {0x1B0, 0x7FFF}, {0x1B2, 0x7FFF}, {0x1AA, 0xC001}})
            spu_write(0x1F801C00 + offset, value);
    }
    static void play(u8 command, const Bytes& parameters = {}) {
        heard.clear();
        spu_samples_restart();
        set_spu_sample_callback(listen);
        settle(command, parameters);
        for (int i = 0; i < 20000; i++) {
            psx_advance_cycles(5645);
            run_due_events();
            if (flags()) acknowledge();
        }
        set_spu_sample_callback(nullptr);
        const auto sounds = [](const SpuFrame& frame) { return frame.left != 0; };
        const auto first = std::find_if(heard.begin(), heard.end(), sounds),
                   gap = std::find_if_not(first, heard.end(), sounds);
        EXPECT_GT(heard.end() - first, 2 * 44100);
        EXPECT_EQ(gap, heard.end()) << gap - first << " samples after its begin";
    }
};

TEST_F(SteadySound, AnAudioTrackHasNoGaps) {
    std::string data, audio;
    for (u32 lba = 0; lba < 20; lba++) data += noise_sector(lba);
    for (u32 i = 0; i < 800 * SECTOR_BYTES / 2; i++) audio += std::string("\0\x10", 2);
    folder.write("data.bin", data);
    folder.write("audio.bin", audio);
    cdrom_init(folder
                   .write("disc.cue", "FILE data.bin BINARY\nTRACK 01 MODE2/2352\nINDEX 01 00:00:00\n"
                                      "FILE audio.bin BINARY\nTRACK 02 AUDIO\nINDEX 01 00:00:00\n")
                   .c_str());
    play(0x03, {2});
    settle(0x09); // the player pauses the game, and goes on
    wait();
    acknowledge();
    seek_to(300);
    play(0x03);
}

TEST_F(SteadySound, XaSoundHasNoGaps) {
    for (const u32 every : {4, 8}) {
        std::string disc;
        for (u32 lba = 0; lba < 700; lba++) {
            std::string sector = xa_sector(lba, lba % every ? 4 : 3, XA_SOUND, 1);
            for (int group = 0; group < 18; group++)
                sector.replace(24 + 128 * group, 128, std::string(16, 4) + std::string(112, 0x33));
            disc += sector;
        }
        cdrom_init(folder.write("xa.bin", disc).c_str());
        settle(0x0D, {1, 3});
        settle(0x0E, {0xC8});
        seek_to(0);
        play(0x1B);
    }
}

TEST_F(CdromAudio, TheRingKeepsTheNewestEightSeconds) {
    cdrom_audio_ring_clear();
    std::vector<SpuFrame> frames(CD_AUDIO_FRAMES + 1);
    frames[1].left = 1;
    frames.back().right = 2;
    cdrom_audio_ring_push(frames.data(), (u32)frames.size());
    EXPECT_EQ(cd_audio_ring.fill, (u32)CD_AUDIO_FRAMES);
    EXPECT_EQ(cd_audio_ring.dropped, 1u);
    EXPECT_EQ(cd_audio_ring.frames[cd_audio_ring.read_index].left, 1);
    cdrom_audio_ring_push(frames.data(), 3);
    EXPECT_EQ(cd_audio_ring.dropped, 4u);
    EXPECT_EQ(cd_audio_ring.frames[(cd_audio_ring.read_index + CD_AUDIO_FRAMES - 4) % CD_AUDIO_FRAMES].right,
              2);
}
