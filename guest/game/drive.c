/* The drive answers each command with an interrupt. It is kept from the BIOS here, and its flags are polled.
 */
#include "drive.h"

#include "drawing.h"
#include "hardware.h"

#define PAUSE 0x09

int drive_answer(void) {
    CD_INDEX = 1;
    return CD_REQUEST & 7;
}

void drive_forget_answer(void) {
    CD_INDEX = 1;
    CD_REQUEST = 0x1F;
    CD_INDEX = 0;
}

void drive_command(u8 code, int count, const u8* parameters) {
    const u32 give_up = frames_since_start() + 120;
    drive_forget_answer();
    for (int i = 0; i < count; i++) CD_PARAMETER = parameters[i];
    CD_COMMAND = code;
    while (!drive_answer() && (s32)(give_up - frames_since_start()) > 0) {
    }
    drive_forget_answer();
}

void drive_take(void) { I_MASK &= ~(1u << IRQ_CD); }

void drive_give_back(void) {
    drive_command(PAUSE, 0, 0);
    wait_frames(20); /* it answers once more when it has stopped */
    drive_forget_answer();
    acknowledge_interrupt(IRQ_CD);
    I_MASK |= 1u << IRQ_CD;
}
