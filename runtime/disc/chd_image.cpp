// Lays a CHD's tracks out as runs of sectors, and keeps the hunks read last.
#include "disc/chd_image.h"

#include "disc/chd_checks.h"

#include <libchdr/chd.h>

#include <strings.h>

#include <algorithm>
#include <cstring>

static const ChdTrackType TRACK_TYPES[] = {
    {"MODE1", 0, 0, 0},       {"MODE1_RAW", 1, 16, 0},     {"MODE2", 0, 8, 0},      {"MODE2_FORM1", 0, 0, 0},
    {"MODE2_FORM2", 0, 0, 0}, {"MODE2_FORM_MIX", 0, 8, 0}, {"MODE2_RAW", 1, 24, 0}, {"AUDIO", 1, 24, 1},
};

struct TrackText {
    int number, frames, pregap, postgap;
    char type[64], pregap_type[64];
};

enum TextResult { TEXT_READ, TEXT_MISSING, TEXT_UNUSABLE };

static TextResult read_track_text(chd_file* chd, u32 index, TrackText* track) {
    char text[256] = {}, skipped[64];
    *track = {};
    if (chd_get_metadata(chd, CDROM_TRACK_METADATA2_TAG, index, text, sizeof text - 1, nullptr, nullptr,
                         nullptr) == CHDERR_NONE)
        return sscanf(text,
                      "TRACK:%d TYPE:%63s SUBTYPE:%63s FRAMES:%d PREGAP:%d PGTYPE:%63s PGSUB:%63s POSTGAP:%d",
                      &track->number, track->type, skipped, &track->frames, &track->pregap,
                      track->pregap_type, skipped, &track->postgap) == 8
                   ? TEXT_READ
                   : TEXT_UNUSABLE;
    const chd_error error = chd_get_metadata(chd, CDROM_TRACK_METADATA_TAG, index, text, sizeof text - 1,
                                             nullptr, nullptr, nullptr);
    if (error == CHDERR_METADATA_NOT_FOUND) return TEXT_MISSING;
    return error == CHDERR_NONE && sscanf(text, "TRACK:%d TYPE:%63s SUBTYPE:%63s FRAMES:%d", &track->number,
                                          track->type, skipped, &track->frames) == 4
               ? TEXT_READ
               : TEXT_UNUSABLE;
}

static const ChdTrackType* find_type(const char* name) {
    for (const ChdTrackType& type : TRACK_TYPES)
        if (!strcmp(type.name, name)) return &type;
    return nullptr;
}

static void append_run(ChdImage* image, u32 count, u64 frame, const ChdTrackType* type, u8 stored) {
    if (!count) return;
    image->tracks.push_back({image->total_frames, count, frame, type, stored});
    image->total_frames += count;
}

static int is_disc_length(int frames) { return frames >= 0 && frames <= DISC_FRAMES_MAX; }

static int read_track_list(ChdImage* image, u64 stored_frames, std::vector<DiscTrack>* tracks) {
    u64 frame = 0; // where the next track starts in the file
    for (u32 index = 0; index < 99; index++) {
        TrackText text;
        const TextResult result = read_track_text(image->handle, index, &text);
        if (result == TEXT_MISSING) break;
        const ChdTrackType* type = find_type(text.type);
        if (result == TEXT_UNUSABLE || text.number != (int)index + 1 || !type || text.frames < 1 ||
            frame + text.frames > stored_frames || !is_disc_length(text.pregap) ||
            !is_disc_length(text.postgap))
            return 0;

        const u32 pregap_lba = image->total_frames;
        // "V": the pregap's frames are the first of the track's own.
        const bool pregap_stored = text.pregap_type[0] == 'V' || text.pregap_type[0] == 'v';
        if (!pregap_stored) append_run(image, text.pregap, 0, type, 0);
        const u32 index1_lba = image->total_frames + (pregap_stored ? std::min(text.frames, text.pregap) : 0);
        tracks->push_back({(u32)text.number, type->audio, index1_lba, pregap_lba});
        append_run(image, text.frames, frame, type, 1);
        append_run(image, text.postgap, 0, type, 0);
        frame = (frame + text.frames + 3) & ~3ull; // tracks are padded to four frames
    }
    return !tracks->empty();
}

std::unique_ptr<ChdImage> chd_image_open(const std::filesystem::path& path, std::vector<DiscTrack>* tracks) {
    auto image = std::make_unique<ChdImage>();
    tracks->clear();
    if (!chd_file_is_sound(path) ||
        chd_open(path.c_str(), CHD_OPEN_READ, nullptr, &image->handle) != CHDERR_NONE) {
        image->handle = nullptr;
        return nullptr;
    }
    const chd_header* header = chd_get_header(image->handle);
    const bool map_unpacked = header && header->version == 5 && header->compression[0] != CHD_CODEC_NONE;
    if (!header || (map_unpacked && !chd_map_is_sound(header->rawmap, header->hunkcount))) return nullptr;
    image->hunk_bytes = header->hunkbytes;
    image->frames_per_hunk = header->hunkbytes / CHD_FRAME_BYTES;
    if (read_track_list(image.get(), (u64)header->totalhunks * image->frames_per_hunk, tracks)) return image;
    tracks->clear();
    return nullptr;
}

ChdImage::~ChdImage() {
    if (handle) chd_close(handle);
}

static const u8* read_hunk(ChdImage* image, u32 index) {
    ChdHunk* oldest = &image->hunks[0];
    for (ChdHunk& hunk : image->hunks) {
        if (hunk.index == index) {
            hunk.last_use = ++image->uses;
            return hunk.bytes.data();
        }
        if (hunk.last_use < oldest->last_use) oldest = &hunk;
    }
    oldest->bytes.resize(image->hunk_bytes);
    oldest->index = -1;
    if (chd_read(image->handle, index, oldest->bytes.data()) != CHDERR_NONE) return nullptr;
    oldest->index = index;
    oldest->last_use = ++image->uses;
    image->hunks_read++;
    return oldest->bytes.data();
}

static const ChdTrack* find_run(const ChdImage* image, u32 lba) {
    for (const ChdTrack& run : image->tracks)
        if (lba >= run.first_lba && lba - run.first_lba < run.count) return &run;
    return nullptr;
}

static const u8* read_frame(ChdImage* image, const ChdTrack& run, u32 lba) {
    static const u8 gap[SECTOR_BYTES] = {};
    if (!run.stored) return gap;
    const u64 frame = run.frame + (lba - run.first_lba);
    const u8* hunk = read_hunk(image, (u32)(frame / image->frames_per_hunk));
    return hunk ? hunk + frame % image->frames_per_hunk * CHD_FRAME_BYTES : nullptr;
}

static void copy_sample_bytes_swapped(u8* out, const u8* from, u32 length) {
    for (u32 i = 0; i < length; i += 2) {
        out[i] = from[i + 1];
        out[i + 1] = from[i];
    }
}

int chd_image_read_cooked(ChdImage* image, u32 lba, u8* out) {
    const ChdTrack* run = find_run(image, lba);
    const u8* frame = run ? read_frame(image, *run, lba) : nullptr;
    if (!frame) return 0;
    if (run->type->audio)
        copy_sample_bytes_swapped(out, frame + run->type->user_data_offset, USER_DATA_BYTES);
    else
        memcpy(out, frame + run->type->user_data_offset, USER_DATA_BYTES);
    return 1;
}

int chd_image_read_raw(ChdImage* image, u32 lba, u8* out) {
    const ChdTrack* run = find_run(image, lba);
    if (!run || (run->stored && !run->type->raw)) return 0;
    const u8* frame = read_frame(image, *run, lba);
    if (!frame) return 0;
    if (run->type->audio)
        copy_sample_bytes_swapped(out, frame, SECTOR_BYTES);
    else
        memcpy(out, frame, SECTOR_BYTES);
    return 1;
}
