/* printf, without floating point. */
#include "kernel.h"
#include <stdarg.h>

/* Formats text straight to putchar, without a buffer for the whole output. For each % printf
   starts a fresh conversion, which read_flags and read_size fill before the letter picks an
   argument. Numbers go through put_signed or put_unsigned to put_number, which builds the digits
   backwards; numbers, strings and characters all meet in put_field, which pads them. The functions
   that print return how many characters they put out, and printf adds these up for its result and
   for %n. */
struct conversion {
    char sign; /* '+' or ' ' in front of positive numbers, 0 for none */
    u8 left, zeros, alternate, half;
    int width;
    int digits; /* what stands behind the point; -1 when nothing does */
};

static int pad(int character, int count) {
    for (int i = 0; i < count; i++) putchar(character);
    /* Text wider than its field makes the count negative; returning 0 keeps that out of
       put_field's total. */
    return count > 0 ? count : 0;
}

/* Text of `length` characters behind `prefix`, both within the width. */
static int put_field(const struct conversion* format, const char* prefix, const char* text, int length,
                     int zeros) {
    int prefix_length = strlen(prefix), total = prefix_length + zeros + length, count = total;
    if (!format->left) count += pad(' ', format->width - total);
    for (int i = 0; i < prefix_length; i++) putchar(prefix[i]);
    pad('0', zeros);
    for (int i = 0; i < length; i++) putchar(text[i]);
    if (format->left) count += pad(' ', format->width - total);
    return count;
}

static int put_number(struct conversion* format, u32 value, int base, const char* digits,
                      const char* prefix) {
    /* 32 characters hold any 32-bit value even in base 2. There is no terminator, as the length is
       passed along. A value of 0 leaves the text empty, and its "0" comes from the zeros wanted
       below. */
    char text[32], *start = text + sizeof text;
    for (; value; value /= base) *--start = digits[value % base];
    int length = text + sizeof text - start;
    int wanted = format->digits >= 0 ? format->digits : 1;
    /* The sign counts towards the width: -42 with "%05d" wants 4 digits, has 2 and gets 2 zeros,
       which makes "-0042". */
    if (format->digits < 0 && format->zeros && !format->left) wanted = format->width - strlen(prefix);
    /* "%0d" has width 0 and would otherwise print nothing for the value 0. */
    if (wanted < 1 && format->digits < 0) wanted = 1;
    if (format->alternate && base == 8 && wanted <= length)
        wanted = length + 1; /* octal numbers start with 0 */
    return put_field(format, prefix, start, length, wanted > length ? wanted - length : 0);
}

static int put_signed(struct conversion* format, int value) {
    const char sign[2] = {value < 0 ? '-' : format->sign, 0};
    /* Negating as unsigned also works for the lowest int, whose positive counterpart doesn't fit
       an int. */
    return put_number(format, value < 0 ? -(u32)value : (u32)value, 10, "0123456789", sign);
}

static int put_unsigned(struct conversion* format, u32 value, int base, int capitals) {
    const char* prefix = !format->alternate || !value || base != 16 ? "" : capitals ? "0X" : "0x";
    if (format->half) value &= 0xFFFF;
    return put_number(format, value, base, capitals ? "0123456789ABCDEF" : "0123456789abcdef", prefix);
}

static const char* read_size(const char* at, va_list* arguments, int* size) {
    if (*at == '*') {
        *size = va_arg(*arguments, int);
        return at + 1;
    }
    for (*size = 0; *at >= '0' && *at <= '9'; at++) *size = *size * 10 + *at - '0';
    return at;
}

/* Flags and width come in any order: "%2-d" is a left-justified number. */
static const char* read_flags(const char* at, va_list* arguments, struct conversion* format) {
    for (;;) switch (*at) {
        case '-': format->left = 1, at++; break;
        case '+': format->sign = '+', at++; break;
        case ' ':
            if (!format->sign) format->sign = ' ';
            at++;
            break;
        case '#': format->alternate = 1, at++; break;
        case '0': format->zeros = 1, at++; break;
        default:
            /* A 0 counts as a flag only in front of a number, since read_size takes the digits
               that follow: "%010d" means zeros and width 10. */
            if (*at != '*' && (*at < '1' || *at > '9')) return at;
            at = read_size(at, arguments, &format->width);
        }
}

static int put_string(struct conversion* format, const char* text) {
    if (!text) text = "<NULL>";
    /* The limit is tested before the character, so text cut by a precision needs no terminator.
       The default of -1 never equals a length. */
    int length = 0;
    while (length != format->digits && text[length]) length++;
    return put_field(format, "", text, length, 0);
}

int printf(const char* at, ...) {
    int count = 0;
    va_list arguments;
    va_start(arguments, at);
    for (; at && *at; at++) {
        if (*at != '%') {
            putchar(*at);
            count++;
            continue;
        }
        struct conversion format = {.digits = -1};
        at = read_flags(at + 1, &arguments, &format);
        /* A negative width can come from `*` and means left-justified. */
        if (format.width < 0) {
            format.left = 1;
            format.width = -format.width;
        }
        /* A point without digits gives 0, while a negative number from `*` acts as if there were
           no point. */
        if (*at == '.') at = read_size(at + 1, &arguments, &format.digits);
        for (; *at == 'h' || *at == 'l'; at++) format.half = *at == 'h';
        switch (*at) {
        /* The step back lets the loop's own step land on the terminator instead of behind it. */
        case 0: at--; break;
        case 'd':
        case 'i':
        case 'D': {
            int value = va_arg(arguments, int);
            count += put_signed(&format, format.half ? (s16)value : value);
            break;
        }
        case 'u':
        case 'U': count += put_unsigned(&format, va_arg(arguments, u32), 10, 0); break;
        case 'o':
        case 'O': count += put_unsigned(&format, va_arg(arguments, u32), 8, 0); break;
        case 'x':
        case 'p':
        case 'X': count += put_unsigned(&format, va_arg(arguments, u32), 16, *at == 'X'); break;
        case 'c': {
            char character = va_arg(arguments, int);
            count += put_field(&format, "", &character, 1, 0);
            break;
        }
        case 's': count += put_string(&format, va_arg(arguments, const char*)); break;
        case 'n': *va_arg(arguments, int*) = count; break;
        /* This also prints the second character of "%%". */
        default: putchar(*at); count++;
        }
    }
    va_end(arguments);
    return count;
}
