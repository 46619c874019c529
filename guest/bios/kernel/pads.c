/* Reads both pads at every VBlank into the program's buffers. The same handler starts the memory cards'
   transfers, since pads and cards share the port. */
#include "hardware.h"
#include "kernel.h"

enum { PAD_ABSENT = 0xFF, PAD_BUFFER_BYTES = 0x22, ID_DIGITAL = 0x41, ID_NEGCON = 0x23 };

static struct pad {
    u8* buffer; /* status, ID, data */
    int bytes;
    const u8* output; /* two bytes for the rumble motors */
} pads[2];

u32 pad_enable; /* pad_patches.S gives games functions that set and clear it */
u8 cards_started;
static u8 leave_vblank; /* the program acknowledges it */
static u32* button_target;
static u8 hidden_buffers[2][PAD_BUFFER_BYTES];
static struct chain_element frame_element;

extern volatile u32 pad_acknowledge_words[]; /* a game that clears these serves VBlank itself */

static int receive_pad(struct pad* pad) {
    if (port_exchange(0x01) < 0) return PAD_ABSENT;
    int id = port_exchange(0x42);
    if (id < 0 || port_exchange(0) < 0) return PAD_ABSENT;
    if (pad->bytes > 1) pad->buffer[1] = id;
    int data_bytes = id & 15 ? 2 * (id & 15) : 32;
    for (int i = 0; i < data_bytes; i++) {
        int output = pad->output && i < 2 ? pad->output[i] : 0, reply;
        if (i == data_bytes - 1) {
            port_send(output);
            reply = port_receive();
        } else if ((reply = port_exchange(output)) < 0)
            return PAD_ABSENT;
        if (i + 2 < pad->bytes) pad->buffer[i + 2] = reply;
    }
    return 0;
}

static void read_pads(void) {
    for (int port = 0; port < 2; port++) {
        if (!pads[port].buffer || pads[port].bytes < 1) continue;
        port_select(port);
        int status = receive_pad(&pads[port]);
        port_release();
        pads[port].buffer[0] = status;
    }
    if (button_target) PAD_dr();
}

static int check_frame(void) {
    if (!interrupt_pending(IRQ_VBLANK)) return 0;
    if (pad_enable && !card_transfer_active()) read_pads();
    if (cards_started) serve_card_frame();
    if (!leave_vblank && pad_acknowledge_words[0]) {
        acknowledge_interrupt(IRQ_VBLANK);
        return_from_exception();
    }
    return 0;
}

static int start_frame_handler(u32 interrupts) {
    u32 status = disable_interrupts();
    install_element(2, &frame_element, check_frame, 0);
    acknowledge_interrupt(IRQ_VBLANK);
    I_MASK |= interrupts;
    restore_interrupts(status);
    return 1;
}

static int stop_frame_handler(void) {
    u32 status = disable_interrupts();
    SysDeqIntRP(2, &frame_element);
    restore_interrupts(status);
    return 1;
}

int InitPAD2(void* buffer1, int bytes1, void* buffer2, int bytes2) {
    pads[0] = (struct pad){.buffer = buffer1, .bytes = bytes1};
    pads[1] = (struct pad){.buffer = buffer2, .bytes = bytes2};
    bzero(buffer1, bytes1);
    bzero(buffer2, bytes2);
    button_target = 0;
    pad_enable = 1;
    return 1;
}

int StartPAD2(void) { return start_frame_handler(1u << IRQ_VBLANK); }
int StopPAD2(void) { return stop_frame_handler(); }

int PAD_init2(u32 type, u32* buttons, int unused1, int unused2) {
    if (type != 0x20000000 && type != 0x20000001) return 0;
    InitPAD2(hidden_buffers[0], PAD_BUFFER_BYTES, hidden_buffers[1], PAD_BUFFER_BYTES);
    button_target = buttons;
    StartPAD2();
    return 2;
}

static u32 buttons_of(const struct pad* pad) {
    const u8* buffer = pad->buffer;
    if (!buffer || buffer[0] || (buffer[1] != ID_DIGITAL && buffer[1] != ID_NEGCON)) return 0xFFFF;
    return buffer[2] << 8 | buffer[3];
}

u32 PAD_dr(void) {
    u32 buttons = buttons_of(&pads[0]) | buttons_of(&pads[1]) << 16;
    if (button_target) *button_target = buttons;
    return buttons;
}

int set_vblank_acknowledge(int flag) {
    int old = !leave_vblank;
    leave_vblank = !flag;
    return old;
}

/* Programs find this one by its distance from ChangeClearPAD. */
void set_pad_output(const u8* output1, int unused1, const u8* output2, int unused2) {
    pads[0].output = output1;
    pads[1].output = output2;
}

int InitCARD2(int enable_pads) {
    pad_enable = enable_pads != 0;
    cards_started = 0;
    return 1;
}

int StartCARD2(void) {
    cards_started = 1;
    return start_frame_handler(1u << IRQ_VBLANK | 1u << IRQ_SIO0);
}

int StopCARD2(void) {
    cards_started = 0;
    return pad_enable ? 1 : stop_frame_handler();
}
