// Reads what a player asked of online play and says why it can't be.
#include "frontend/netplay.h"

#include "base/environment.h"
#include "disc/disc_identity.h"
#include "frontend/disc_gate.h"
#include "frontend/startup.h"

#include <cstdio>
#include <cstring>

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
    return refuse("netplay start failed (-1) — This build has no netplay: it was built without the netplay "
                  "library. (slot=" +
                  std::to_string(config.slot) + " bind=" + config.bind + " peer=" + config.peer + ")");
}
