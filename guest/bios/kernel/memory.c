/* Copying, filling and comparing memory. Null pointers are refused. */
#include "kernel.h"

struct __attribute__((packed)) unaligned_word {
    u32 value;
};

void* memcpy(void* target, const void* source, u32 bytes) {
    if (!target || !source || (s32)bytes <= 0) return target;
    u8* to = target;
    const u8* from = source;
    /* Programs fill memory by copying it a few bytes further, which needs the order of single bytes. */
    if (bytes >= 16 && (u32)to - (u32)from >= 16) {
        for (; (u32)to & 3; bytes--) *to++ = *from++;
        if ((u32)from & 3)
            for (; bytes >= 4; bytes -= 4, to += 4, from += 4)
                *(u32*)to = ((const struct unaligned_word*)from)->value;
        for (; bytes >= 16; bytes -= 16, to += 16, from += 16) {
            u32 a = ((u32*)from)[0], b = ((u32*)from)[1], c = ((u32*)from)[2], d = ((u32*)from)[3];
            ((u32*)to)[0] = a;
            ((u32*)to)[1] = b;
            ((u32*)to)[2] = c;
            ((u32*)to)[3] = d;
        }
    }
    while (bytes--) *to++ = *from++;
    return target;
}

void* memmove(void* target, const void* source, u32 bytes) {
    if ((u32)target - (u32)source >= bytes) return memcpy(target, source, bytes);
    u8* to = target;
    const u8* from = source;
    if (!target || !source || (s32)bytes <= 0) return target;
    while (bytes--) to[bytes] = from[bytes];
    return target;
}

void* memset(void* target, int value, u32 bytes) {
    if (!target || (s32)bytes <= 0) return 0;
    u8* to = target;
    if (bytes >= 16) {
        u32 word = (value & 0xFF) * 0x01010101u;
        for (; (u32)to & 3; bytes--) *to++ = value;
        for (; bytes >= 16; bytes -= 16, to += 16)
            ((u32*)to)[0] = ((u32*)to)[1] = ((u32*)to)[2] = ((u32*)to)[3] = word;
    }
    while (bytes--) *to++ = value;
    return target;
}

void* bcopy(const void* source, void* target, int bytes) {
    memmove(target, source, bytes < 0 ? 0 : bytes);
    return (void*)source;
}

void* bzero(void* target, int bytes) { return memset(target, 0, bytes); }

int memcmp(const void* a, const void* b, u32 bytes) {
    const u8 *left = a, *right = b;
    if (!a || !b) return 0;
    for (; (s32)bytes > 0; bytes--, left++, right++)
        if (*left != *right) return *left - *right;
    return 0;
}

int bcmp(const void* a, const void* b, int bytes) { return memcmp(a, b, bytes); }

void* memchr(const void* memory, int value, u32 bytes) {
    const u8* byte = memory;
    if (!memory) return 0;
    for (; (s32)bytes > 0; bytes--, byte++)
        if (*byte == (u8)value) return (void*)byte;
    return 0;
}
