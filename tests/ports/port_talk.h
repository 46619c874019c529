// Talks to the controller port as the console's own driver does: select, bytes out and in, deselect.
#pragma once

#include "ports/controller_port.h"

#include <string>
#include <vector>

enum { PORT_DATA = 0x1F801040, PORT_STAT = 0x1F801044, PORT_CTRL = 0x1F80104A };

struct PortTalk {
    explicit PortTalk(u32 port) { sio_write(PORT_CTRL, 0x1003 | port << 13); }
    ~PortTalk() { sio_write(PORT_CTRL, 0); }

    // The reply; `acknowledged` tells whether the device wants another byte.
    u8 send(u8 byte) {
        sio_write(PORT_DATA, byte);
        sio_advance_cycles(1088 + 170);
        acknowledged = sio_read(PORT_STAT) & 0x80;
        sio_write(PORT_CTRL, (sio_read(PORT_CTRL) | 0x10));
        return (u8)sio_read(PORT_DATA);
    }

    bool acknowledged = false;
};

// All replies to a transfer, in hexadecimal; a byte without acknowledge is followed by a full stop.
inline std::string transcript(u32 port, const std::vector<u8>& bytes) {
    PortTalk talk(port);
    std::string text;
    for (u8 byte : bytes) {
        char reply[8];
        snprintf(reply, sizeof reply, text.empty() ? "%02X" : " %02X", talk.send(byte));
        text += reply;
        if (!talk.acknowledged) text += '.';
    }
    return text;
}
