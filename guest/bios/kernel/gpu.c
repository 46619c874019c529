/* Commands and pictures for the GPU, by the processor or by DMA. */
#include "hardware.h"
#include "kernel.h"

enum { TIMEOUT = 0x100000, READY_FOR_COMMAND = 1 << 28, READY_FOR_DMA = 1 << 26 };
enum { CONTROL_BLOCKS = 0x01000201, CONTROL_LIST = 0x01000401 };

u32 GetGPUStatus(void) { return GP1; }

/* Leaves v0 as it was: programs keep values there. */
void SendGP1Command(u32 word) { GP1 = word; }

void gpu_abort_dma(void) {
    DMA_CONTROL(DMA_GPU) = 0x00000401;
    GP1 = 0x04000000; /* DMA direction off */
    GP1 = 0x02000000; /* acknowledge interrupt */
    GP1 = 0x01000000; /* clear the command buffer */
}

static int wait_for_gpu(u32 ready) {
    for (int i = 0; i < TIMEOUT; i++)
        if (!(DMA_CONTROL(DMA_GPU) & DMA_BUSY) && GP1 & ready) return 0;
    gpu_abort_dma();
    return -1;
}

int gpu_sync(void) {
    if (wait_for_gpu(READY_FOR_COMMAND)) return -1;
    GP1 = 0x04000000;
    return 0;
}

int GPU_cw(u32 word) {
    int result = gpu_sync();
    GP0 = word;
    return result;
}

int GPU_cwp(const u32* source, int words) {
    gpu_sync();
    while (words-- > 0) GP0 = *source++;
    return 0;
}

static void begin_upload(int x, int y, int width, int height) {
    gpu_sync();
    GP0 = 0xA0000000;
    GP0 = y << 16 | (x & 0xFFFF);
    GP0 = height << 16 | (width & 0xFFFF);
}

int GPU_dw(int x, int y, int width, int height, const void* source) {
    const u32* words = source;
    begin_upload(x, y, width, height);
    for (int left = width * height / 2; left > 0; left--) GP0 = *words++;
    return 0;
}

static void start_dma(const void* source, u32 blocks, u32 control) {
    GP1 = 0x04000002; /* from memory to the GPU */
    DPCR |= 8u << 4 * DMA_GPU;
    DMA_ADDRESS(DMA_GPU) = (u32)source;
    DMA_BLOCKS(DMA_GPU) = blocks;
    DMA_CONTROL(DMA_GPU) = control;
}

int gpu_send_dma(int x, int y, int width, int height, const void* source) {
    begin_upload(x, y, width, height);
    start_dma(source, (width * height / 32) << 16 | 16, CONTROL_BLOCKS);
    return 0;
}

void send_gpu_linked_list(const void* source) {
    gpu_sync();
    start_dma(source, 0, CONTROL_LIST);
}
