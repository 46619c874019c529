/* Moves single sectors of the memory cards. VBlank starts a transfer, the cards taking turns; then each byte
   that the card acknowledges brings the next one through interrupt 7. */
#include "hardware.h"
#include "kernel.h"

/* BUSY joins the three bits of a transfer. TIMED_OUT and FAILED have none of them (0x11 & 0x0E is
   0), so one test tells whether the slot is free. */
enum {
    READY = 0x01,
    READING = 0x02,
    WRITING = 0x04,
    PROBING = 0x08,
    BUSY = 0x0E,
    TIMED_OUT = 0x11,
    FAILED = 0x21
};
enum { SECTOR_BYTES = 128, LAST_SECTOR = 0x400 };
enum { FLAG_WRITE_FAILED = 0x04, FLAG_CHANGED = 0x08 };

/* Places in the exchange. */
enum { AT_FLAG = 1, AT_ID1, AT_ID2, AT_MSB, AT_LSB, AT_WRITE_DATA, AT_READ_DATA = 10 };
/* Position 0 is the address byte. A write has its data at 6 to 133, the checksum at 134 and the
   end byte at 137; a read has its data at 10 to 137, the checksum at 138 and the end byte at 139. */
enum {
    PROBE_LAST = AT_ID2,
    WRITE_LAST = AT_WRITE_DATA + SECTOR_BYTES + 3,
    READ_LAST = AT_READ_DATA + SECTOR_BYTES + 1
};

static struct card {
    u8 state;
    u8 port;
    u16 sector;
    u8* data;
    card_callback done;
} cards[2];

static struct card* active; /* the card that the port talks to */
static int position, frame_position, last_position;
static u8 flags, checksum, damaged;
static u8 ignore_change; /* set by _new_card for one access */
static u8 last_slot;
static struct chain_element card_element;

int card_transfer_active(void) { return active != 0; }

static void finish(enum card_result result) {
    /* In the order of enum card_result, which is the index. */
    static const u16 specs[] = {SPEC_DONE, SPEC_TIMEOUT, SPEC_NEW_DEVICE, SPEC_WRITE_FAILED, SPEC_ERROR};
    /* The slot is released before the event and the callback, so that `done` can start the next
       transfer on it. */
    struct card* card = active;
    active = 0;
    port_release();
    ignore_change = 0;
    last_slot = card - cards;
    card->state = result == CARD_DONE ? READY : result == CARD_ABSENT ? TIMED_OUT : FAILED;
    deliver_event(CLASS_CARD, specs[result]);
    if (card->done) card->done(last_slot, result);
}

static int byte_to_send(int at) {
    switch (at) {
    case AT_FLAG: return active->state == WRITING ? 'W' : 'R';
    case AT_MSB: return active->sector >> 8;
    case AT_LSB: return active->sector & 0xFF;
    }
    if (active->state != WRITING || at < AT_WRITE_DATA || at > AT_WRITE_DATA + SECTOR_BYTES) return 0;
    if (at == AT_WRITE_DATA + SECTOR_BYTES) return checksum;
    int byte = active->data ? active->data[at - AT_WRITE_DATA] : 0;
    checksum ^= byte;
    return byte;
}

static void take_reply(int at, int reply) {
    if (at == AT_FLAG) flags = reply;
    if ((at == AT_ID1 && reply != 0x5A) || (at == AT_ID2 && reply != 0x5D)) damaged = 1;
    if (active->state == WRITING || at < AT_READ_DATA) return;
    checksum ^= reply; /* the card's own checksum makes it 0 */
    if (at < AT_READ_DATA + SECTOR_BYTES) active->data[at - AT_READ_DATA] = reply;
}

static enum card_result result_of(int last_reply) {
    int moved = active->state != PROBING;
    /* A probe stops before the end byte, so only a read or write must finish with 'G'. */
    if (damaged || (moved && last_reply != 'G')) return CARD_ERROR;
    if (flags & FLAG_CHANGED && !ignore_change) return CARD_CHANGED;
    return flags & FLAG_WRITE_FAILED ? CARD_WRITE_FAILED : CARD_DONE;
}

/* Sends the next byte. The card acknowledges all but the last one, whose reply is awaited here. */
static void send_next(void) {
    port_send(byte_to_send(++position));
    if (position < last_position) return;
    int reply = port_receive();
    /* At this point the checksum covers the sector number, the data and the card's own checksum;
       take_reply would mix in the end byte. */
    if (active->state == READING && checksum) damaged = 1;
    take_reply(position, reply);
    finish(result_of(reply));
}

static int check_card(void) {
    /* 0 leaves the interrupt to other handlers; otherwise return_from_exception ends it here. */
    if (!active || !interrupt_pending(IRQ_SIO0)) return 0;
    int reply = port_receive();
    port_acknowledge();
    take_reply(position, reply);
    /* The file functions never write to a card that was changed behind their back. */
    if (position == AT_FLAG && active->state == WRITING && active->done && flags & FLAG_CHANGED &&
        !ignore_change)
        finish(CARD_CHANGED);
    else
        send_next();
    return_from_exception();
}

void enqueue_card_handler(int priority) { install_element(priority, &card_element, check_card, 0); }

static void begin(struct card* card) {
    active = card;
    position = frame_position = 0;
    last_position = card->state == WRITING ? WRITE_LAST : card->state == READING ? READ_LAST : PROBE_LAST;
    flags = damaged = 0;
    /* Both bytes of the sector number, cut to 8 bits: sector 0x123 gives 0x01 ^ 0x23 = 0x22. */
    checksum = card->sector >> 8 ^ card->sector;
    /* Port 0x12 is slot 1 and card address 0x83. */
    port_select(card->port >> 4);
    if (port_exchange(0x81 + (card->port & 3)) < 0)
        finish(CARD_ABSENT);
    else
        send_next();
}

void serve_card_frame(void) {
    if (active) {
        /* A transfer that hasn't moved since the last VBlank is given up. send_next has already
           brought a new one to position 1, so its first VBlank can't end it. */
        if (position == frame_position) finish(CARD_ABSENT); /* it stopped answering */
        frame_position = position;
        return;
    }
    /* The slot that wasn't served last goes first; the same one follows again only if the other
       has nothing to do. */
    int next = !last_slot;
    if (!(cards[next].state & BUSY)) next = last_slot;
    if (cards[next].state & BUSY) begin(&cards[next]);
}

static int start(int state, int port, int sector, void* data, card_callback done) {
    struct card* card = &cards[port >> 4 & 1];
    /* The cast also refuses negative sectors. */
    if (!cards_started || card->state & BUSY || (u32)sector > LAST_SECTOR) return 0;
    /* The VBlank interrupt must not see the card busy before all fields are filled. */
    u32 status = disable_interrupts();
    *card = (struct card){state, port, sector, data, done};
    restore_interrupts(status);
    return 1;
}

int start_card_read(int port, int sector, void* target, card_callback done) {
    return start(READING, port, sector, target, done);
}
int start_card_write(int port, int sector, const void* source, card_callback done) {
    return start(WRITING, port, sector, (void*)source, done);
}
int start_card_probe(int port, card_callback done) { return start(PROBING, port, 0, 0, done); }

/* ---- What programs call ---- */

int _card_read(int port, int sector, void* target) {
    /* take_reply stores without a check, so a null target is refused. */
    return target ? start_card_read(port, sector, target, 0) : 0;
}
int _card_write(int port, int sector, const void* source) {
    return start_card_write(port, sector, source, 0);
}
void _new_card(void) { ignore_change = 1; }
int _card_chan(void) { return last_slot; }

int _card_status(int slot) { return cards[slot & 1].state ? cards[slot & 1].state : READY; }

int _card_wait(int slot) {
    /* Volatile, because interrupts change the state during the loop. */
    while (*(volatile u8*)&cards[slot & 1].state & BUSY) {
    }
    return _card_status(slot);
}

/* The card forgets that it was changed once something was written to it. */
int card_write_test(int port) {
    /* 0x0E is the checksum of the sector: 'M' ^ 'C' = 0x4D ^ 0x43. */
    static const u8 sector[SECTOR_BYTES] = {[0] = 'M', [1] = 'C', [127] = 0x0E};
    /* Without this, a write to a changed card would go through, as it has no `done`, but end as
       CARD_CHANGED. */
    _new_card();
    return start_card_write(port, 0x3F, sector, 0);
}
