// Reads what a player asked of online play and says why it can't be.
#include "frontend/start/netplay.h"

#include "base/environment.h"
#include "disc/disc_identity.h"
#include "frontend/start/disc_gate.h"
#include "frontend/start/startup.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include <fmt/format.h>

void netplay_config_from_env(NetplayConfig& config) {
    config.enabled |= env_flag("PSX_NETPLAY", 0);
    config.slot = env_decimal("PSX_NET_SLOT", config.slot);
    config.slots = env_decimal("PSX_NET_SLOTS", config.slots);
    config.input_player = env_decimal("PSX_NET_INPUT_PLAYER", config.input_player);
    config.delay = env_decimal("PSX_NET_DELAY", config.delay);
    config.prediction = env_decimal("PSX_NET_PREDICTION", config.prediction);
    if (const char* text = env_text("PSX_NET_SESSION_ID"))
        config.session_id = (u32)strtoul(text, nullptr, 10);
    if (const char* text = env_text("PSX_NET_BIND"))
        config.bind.assign(text, strnlen(text, NETPLAY_ADDRESS_BYTES));
    if (const char* text = env_text("PSX_NET_PEER"))
        config.peer.assign(text, strnlen(text, NETPLAY_ADDRESS_BYTES));
    const std::string transport = env_text("PSX_NET_TRANSPORT") ?: "", mode = env_text("PSX_NET_MODE") ?: "";
    if (transport == "ice" || transport == "ICE") config.transport = 1;
    if (transport == "lan" || transport == "LAN") config.transport = 2;
    if (mode == "rollback" || mode == "rb") config.mode = 1;
    if (mode == "delay" || mode == "delay-sync") config.mode = 0;
    config.force_turn |= env_flag("PSX_NET_FORCE_TURN", 0);
    config.guest_memcard = env_flag("PSX_NET_GUEST_MEMCARD", config.guest_memcard);
    config.host_spectates = env_flag("PSX_NET_HOST_SPECTATES", config.host_spectates);
}

// What the library said it was, when that can be shown.
static std::string system_error_text(const NetplayFailure& failure) {
    const std::string& text = failure.system_text;
    const bool readable = !text.empty() && text.size() <= 80 && std::ranges::all_of(text, [](char letter) {
        return letter >= ' ' && letter <= '~';
    });
    return fmt::format("(system error {}{})", failure.system_error, readable ? ": " + text : "");
}

static std::string port_failure_text(const NetplayFailure& failure, const std::string& bind) {
    const size_t colon = bind.rfind(':');
    const bool split = colon != std::string::npos && colon <= NETPLAY_ADDRESS_BYTES;
    const std::string host = !split ? "" : colon ? bind.substr(0, std::min<size_t>(colon, 15)) : "0.0.0.0";
    const i32 error = failure.system_error;
    // The numbers of one error on the systems that players have.
    const auto is = [=](std::initializer_list<i32> numbers) {
        return std::ranges::find(numbers, error) != numbers.end();
    };
    if (is({49, 99, 10049}))
        return fmt::format(
            "Netplay could not listen on {} (system error {}). That address is not one of this computer's addresses. Check the listen address and start again.",
            host, error);
    const std::string opening = fmt::format("Netplay could not open UDP port {} on {} ",
                                            split ? bind.substr(colon + 1, 5) : "", host);
    if (is({13, 10013}))
        return opening +
               fmt::format(
                   "(system error {}). The operating system does not allow this port. Choose another port and start again.",
                   error);
    if (is({48, 98, 10048}))
        return opening +
               fmt::format(
                   "(system error {}). Another program or the operating system holds that port. Choose another port and start again.",
                   error);
    return opening + system_error_text(failure) + ".";
}

std::string netplay_failure_text(const NetplayFailure& failure, const std::string& bind,
                                 const std::string& peer) {
    if (!failure.transport_present)
        return "This build has no netplay: it was built without the netplay library.";
    if (failure.code == -4) return "Netplay could not start the online connection.";
    if (failure.code != -3) return fmt::format("Netplay could not start (code {}).", failure.code);
    switch (failure.stage) {
    case 1: return port_failure_text(failure, bind);
    case 2:
        return fmt::format("Netplay could not start: \"{}\" is not an address and a port to listen on.",
                           bind.substr(0, 60));
    case 3: return fmt::format("Netplay could not open a network socket {}.", system_error_text(failure));
    case 4:
        return fmt::format("Netplay could not start: the other player's address \"{}\" could not be used.",
                           peer.substr(0, 60));
    default: return fmt::format("Netplay could not start its connection on {}.", bind.substr(0, 60));
    }
}

const char* netplay_end_reason_text(const std::string& reason) {
    static const struct {
        const char *reason, *text;
    } sentences[] = {
        {"netplay_boot_mismatch",
         "The match ended: the players' consoles started differently (different BIOS image or boot settings)."},
        {"netplay_peer_disconnect", "The match ended: the other player left or stopped responding."},
        {"netplay_load_failed", "The match ended: a player could not load the shared save state."},
        {"netplay_load_stall", "The match ended: loading the shared save state timed out."},
        {"netplay_link_stall", "The match ended: could not connect to the other player in time."},
        {"netplay_admit_stall", "The match ended: the players' games stopped running in step."},
    };
    for (const auto& sentence : sentences)
        if (reason == sentence.reason) return sentence.text;
    return nullptr;
}

// Both players must hold the same dump; empty when this disc is one.
static std::string disc_refusal(const Startup& startup) {
    const GameConfig& game = startup.game;
    const NetplayDiscRequirement required = {game.require_cue, game.required_tracks,
                                             game.has_required_leadout_lba, game.required_leadout_lba,
                                             required_toc_fingerprint(game, startup.disc)};
    const DiscInspection disc = disc_inspect(startup.disc, expected_disc_serial(game, startup.disc),
                                             game.disc_crc, game.has_disc_crc, 0, &required);
    if (disc.netplay_ok && !required.toc_fingerprint.empty()) return {};
    return disc.netplay_message.empty() ? "TOC fingerprint missing or policy failed" : disc.netplay_message;
}

int refuse_netplay(Startup& startup) {
    const NetplayConfig& config = startup.netplay;
    if (!config.enabled) return GO_ON;
    const std::string refusal = startup.disc.empty() ? "" : disc_refusal(startup);
    if (startup.disc.empty())
        return refuse("netplay refused — no verified disc TOC fingerprint (mount the supported .cue dump)");
    if (!refusal.empty())
        return refuse("netplay refused — disc mount not valid for online (" + refusal + ")");
    if (config.bind.empty())
        return refuse("netplay refused — empty bind (bind='' peer='" + config.peer +
                      "' session=" + std::to_string(config.session_id) + ")");
    const NetplayFailure failure = {.code = -1, .transport_present = false};
    return refuse(fmt::format("netplay start failed ({}) — {} (slot={} bind={} peer={})", failure.code,
                              netplay_failure_text(failure, config.bind, config.peer), config.slot,
                              config.bind, config.peer));
}
