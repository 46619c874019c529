#include "dash/sounds.h"

#include "work/programs.h"

#include <SDL.h>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <sys/prctl.h>
#include <thread>
#include <vector>

namespace cvf::hub {

static const char* const try_option = "--try-sound"; // followed by the driver
static const int sound_count = 8, voice_count = 8;
static const float rate = 48000;
static const double two_pi = 6.283185307179586;

// A tone glides from one frequency to another and dies away. Times in samples, decay per second.
struct Tone {
    UiSound sound;
    int start, length;
    float from, to, decay, level;
};

static const Tone tones[] = {
    {UiSound::Move, 0, 2160, 1350, 1100, 70, 0.10f},
    {UiSound::Accept, 0, 4320, 660, 660, 30, 0.13f},
    {UiSound::Accept, 2640, 6720, 990, 990, 24, 0.13f},
    {UiSound::Back, 0, 5760, 760, 470, 26, 0.12f},
    {UiSound::Tick, 0, 2400, 1050, 1050, 55, 0.11f},
    {UiSound::Error, 0, 8640, 240, 200, 14, 0.16f},
    {UiSound::Error, 0, 8640, 360, 300, 14, 0.06f},
    {UiSound::Arpeggio, 0, 33600, 1046.5f, 1046.5f, 6, 0.10f},
    {UiSound::Arpeggio, 4320, 33600, 1318.5f, 1318.5f, 6, 0.10f},
    {UiSound::Arpeggio, 8640, 38400, 1568, 1568, 5, 0.11f},
    {UiSound::GameStarted, 0, 13440, 420, 1250, 9, 0.12f},
    {UiSound::GameStarted, 5760, 14400, 840, 1680, 9, 0.06f},
};

struct Strike {
    int start;
    double frequency, decay, level; // decay in seconds
};

static const Strike strikes[] = {{0, 392.00, 0.30, 0.22},
                                 {960, 783.99, 0.40, 0.55},
                                 {6240, 1174.66, 0.55, 0.60},
                                 {6240, 1567.98, 0.30, 0.18}};
static const size_t chime_length = 76800, echo_delay = 8160;

struct Voice {
    const std::vector<float>* sound = nullptr; // null: free
    size_t position = 0;
    float volume = 1;
    Uint64 begin = 0;
};

static const Uint64 stale_ms = 300;  // a sound that comes later answers nobody
static const Uint64 pause_ms = 2000; // between two tries to open the device
static const auto patience = std::chrono::seconds(1);
static const auto rest_after = std::chrono::seconds(10); // without a sound

static std::vector<float> sounds[sound_count];
static std::atomic<bool> enabled = true;
static std::mutex voices_lock;
static Voice voices[voice_count];

// One thread has the device, since a sound server that doesn't answer lets SDL wait for it.
static std::mutex lock;
static std::condition_variable changed;
static bool running = false, wanted = false, asked = false; // under the lock
static SDL_AudioDeviceID device = 0;                        // the thread's own, as what follows
static bool rests = false;                                  // the device is closed until the next sound
static std::string driver;
static Uint64 next_try = 0;
static Uint64 child_patience_ms = 5000; // a server that was just starting when it was asked may never answer

static void AddTone(const Tone& tone) {
    std::vector<float>& sound = sounds[(int)tone.sound];
    sound.resize(std::max(sound.size(), (size_t)(tone.start + tone.length)));
    double phase = 0;
    for (int i = 0; i < tone.length; i++) {
        const float time = (float)i / rate;
        phase += (tone.from + (tone.to - tone.from) * i / (double)tone.length) * two_pi / rate;
        sound[(size_t)(tone.start + i)] += std::exp(-tone.decay * time) * std::min(time / 0.004f, 1.0f) *
                                           tone.level * (float)(std::sin(phase) + 0.25 * std::sin(2 * phase));
    }
}

// A bell whose overtones die away first.
static void AddStrike(std::vector<float>& sound, const Strike& strike) {
    for (size_t i = (size_t)strike.start; i < sound.size(); i++) {
        const double time = (double)(i - (size_t)strike.start) / rate,
                     turn = two_pi * strike.frequency * time;
        sound[i] += (float)(std::exp(-time / strike.decay) * std::min(time / 0.006, 1.0) * strike.level *
                            (std::sin(turn) + 0.45 * std::exp(-time / 0.15) * std::sin(2 * turn) +
                             0.18 * std::exp(-time / 0.08) * std::sin(3.01 * turn)));
    }
}

static void MakeChime(std::vector<float>& sound) {
    sound.assign(chime_length, 0);
    for (const Strike& strike : strikes) AddStrike(sound, strike);
    for (size_t i = chime_length - 1; i >= echo_delay; i--) sound[i] += 0.28f * sound[i - echo_delay];
    float peak = 0.000001f;
    for (float sample : sound) peak = std::max(peak, std::abs(sample));
    for (float& sample : sound) sample *= 0.7f / peak;
}

static void MixVoice(Voice& voice, float* out, int frames) {
    for (int i = 0; i < frames && voice.position < voice.sound->size(); i++) {
        const float sample = (*voice.sound)[voice.position++] * voice.volume;
        out[2 * i] += sample;
        out[2 * i + 1] += sample;
    }
    if (voice.position == voice.sound->size()) voice.sound = nullptr;
}

static void MixUiSounds(void*, Uint8* buffer, int bytes) {
    float* out = (float*)buffer;
    const int frames = bytes / 8;
    std::fill(out, out + 2 * frames, 0.0f);
    const std::lock_guard guard(voices_lock);
    const Uint64 now = SDL_GetTicks64();
    for (Voice& voice : voices) {
        if (!voice.position && now > voice.begin + stale_ms) voice.sound = nullptr;
        if (voice.sound) MixVoice(voice, out, frames);
    }
    for (int i = 0; i < 2 * frames; i++) out[i] = std::clamp(out[i], -1.0f, 1.0f);
}

static void CloseDevice() {
    if (device) SDL_CloseAudioDevice(device);
    device = 0;
    SDL_AudioQuit();
}

static bool StartDevice() {
    SDL_AudioSpec format = {}, obtained;
    format.freq = (int)rate;
    format.format = AUDIO_F32LSB;
    format.channels = 2;
    format.samples = 1024; // 21 ms; of half as many it runs out whenever the computer is busy
    format.callback = MixUiSounds;
    device = SDL_OpenAudioDevice(nullptr, 0, &format, &obtained, 0);
    SDL_PauseAudioDevice(device, 0);
    return device != 0;
}

// SDL's list of its parts in use isn't made for threads, so this one isn't in it.
static bool OpenDevice() {
    return SDL_AudioInit(driver.empty() ? nullptr : driver.c_str()) == 0 && StartDevice();
}

static bool has_children = false; // other programs, as tests are, don't know the option

void TrySoundForParent(int count, char** words) {
    has_children = true;
    if (count != 3 || std::strcmp(words[1], try_option) != 0) return;
    prctl(PR_SET_PDEATHSIG, SIGKILL); // a killed launcher leaves nobody who waits for the server
    driver = words[2];
    std::_Exit(!OpenDevice());
}

static bool IsWanted() {
    const std::lock_guard guard(lock);
    return wanted;
}

// SDL crashes where a sound server has no device, so a child process goes first. After the end of a server
// its driver alone is tried: another one could keep the server from the sound card.
static bool ChildOpensDevice() {
    const ProgramStart child = {.arguments = {"/proc/self/exe", try_option, driver}, .quiet = true};
    const auto ignore = [](std::string_view) {};
    const Uint64 last_moment = SDL_GetTicks64() + child_patience_ms;
    const auto cancelled = [&] { return !IsWanted() || SDL_GetTicks64() > last_moment; };
    const ProgramEnd end = RunProgram(child, ignore, cancelled);
    if (end.cancelled) child_patience_ms = std::min<Uint64>(2 * child_patience_ms, 60000);
    return end.status == 0;
}

static void TryToOpenDevice() {
    CloseDevice();
    const bool possible = !has_children || ChildOpensDevice();
    next_try = SDL_GetTicks64() + pause_ms;
    if (!possible || !OpenDevice()) return CloseDevice();
    driver = SDL_GetCurrentAudioDriver();
}

// An open device keeps launcher, server and sound card busy with silence. The server's connection stays, so
// that the next sound comes at once.
static void LetDeviceRest() {
    if (device) SDL_CloseAudioDevice(device);
    rests = device != 0;
    device = 0;
}

// Looks after the device whenever a sound is to be played: the server may have been started again, or only
// now.
static void KeepDevice() {
    if (sounds[0].empty()) {
        for (const Tone& tone : tones) AddTone(tone);
        MakeChime(sounds[(int)UiSound::Achievement]);
    }
    std::unique_lock guard(lock);
    while (wanted) {
        asked = false;
        guard.unlock();
        if (rests) StartDevice();
        rests = false;
        const bool open = device && SDL_GetAudioDeviceStatus(device) != SDL_AUDIO_STOPPED;
        if (!open && SDL_GetTicks64() >= next_try) TryToOpenDevice();
        guard.lock();
        const auto needed = [] { return asked || !wanted; };
        if (!changed.wait_for(guard, rest_after, needed)) {
            guard.unlock();
            LetDeviceRest();
            guard.lock();
            changed.wait(guard, needed);
        }
        if (wanted) continue;
        guard.unlock();
        CloseDevice();
        next_try = 0;
        guard.lock();
    }
    running = false;
    changed.notify_all();
}

void InitUiSounds() {
    const std::lock_guard guard(lock);
    wanted = true;
    if (running) return;
    try {
        std::thread(KeepDevice).detach();
        running = true;
    } catch (const std::system_error&) {
        // The launcher goes on in silence.
    }
}

bool ShutdownUiSounds() {
    std::unique_lock guard(lock);
    wanted = false;
    changed.notify_all();
    return changed.wait_for(guard, patience, [] { return !running; });
}

void SetUiSoundsEnabled(bool on) { enabled = on; }

void PlayUiSound(UiSound sound, float volume) {
    if (!enabled && sound != UiSound::Achievement) return;
    {
        const std::lock_guard guard(lock);
        if (!running) return;
        asked = true;
        changed.notify_all();
    }
    const std::lock_guard guard(voices_lock);
    // A free voice, or else the one that has played longest.
    Voice* voice = std::max_element(voices, voices + voice_count, [](const Voice& one, const Voice& other) {
        const auto rank = [](const Voice& each) { return each.sound ? each.position : SIZE_MAX; };
        return rank(one) < rank(other);
    });
    *voice = {&sounds[(int)sound], 0, volume, SDL_GetTicks64()};
}

} // namespace cvf::hub
