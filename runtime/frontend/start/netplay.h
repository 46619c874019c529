// Online play is asked for by options and environment variables, but this program has no transport for it:
// the request is checked, explained and refused before the guest starts.
#pragma once

#include "base/types.h"

#include <string>

struct Startup;

struct NetplayConfig {
    bool enabled = false;
    i32 slot = 0;
    bool host_spectates = false;
    i32 slots = 2;
    i32 input_player = -1; // not given
    i32 delay = 2;         // frames
    i32 prediction = 4;    // frames
    bool force_turn = false;
    i32 transport = 0; // 0 default, 1 ICE, 2 LAN
    i32 mode = 0;      // 0 delay-based, 1 rollback
    bool guest_memcard = false;
    u32 session_id = 1;
    std::string bind = "0.0.0.0:7777";
    std::string peer;
};

constexpr size_t NETPLAY_ADDRESS_BYTES = 63; // longer addresses are cut

void netplay_config_from_env(NetplayConfig& config);

int refuse_netplay(Startup& startup);

// Why online play could not begin, as the library for it reports it.
struct NetplayFailure {
    i32 code;
    bool transport_present = true;
    i32 stage =
        -1; // of code -3: 1 opening the port, 2 its address, 3 the socket, 4 the other player's address
    i32 system_error = 0; // of any system's numbering
    std::string system_text = "";
};
std::string netplay_failure_text(const NetplayFailure& failure, const std::string& bind,
                                 const std::string& peer);
const char* netplay_end_reason_text(const std::string& reason); // how a match ended; null = nothing to say
