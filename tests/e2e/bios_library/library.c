// Calls the BIOS's C library and prints what comes back. Built for the console and for the host, whose own
// library says what the text must be.
#ifdef __mips__
#include "bios_calls.h"
#else
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#endif

static unsigned seed = 12345;
static unsigned next_random(unsigned limit) {
    seed = seed * 1103515245 + 12345;
    return (seed >> 8) % limit;
}

// Few letters, so that searches find something.
static void random_text(char* text, int longest) {
    int length = next_random(longest + 1);
    for (int i = 0; i < length; i++) text[i] = 'a' + next_random(3);
    text[length] = 0;
}

static int sign(int value) { return (value > 0) - (value < 0); }
static int place(const char* at, const char* text) { return at ? (int)(at - text) : -1; }

static void print_numbers(void) {
    static const char* const flags[] = {"", "-", "0", "+", " ", "#", "-0", "+0", "#0", "-#", "+-", " 0"};
    static const char* const sizes[] = {"", "1", "8", ".0", ".3", "8.3", "2.7", "12.0"};
    static const int values[] = {0, 1, -1, 42, -12345, 0x7FFFFFFF, -0x7FFFFFFF - 1};
    for (unsigned f = 0; f < sizeof flags / sizeof *flags; f++)
        for (unsigned s = 0; s < sizeof sizes / sizeof *sizes; s++)
            for (const char* kind = "dxXou"; *kind; kind++) {
                char format[32] = "<%";
                strcat(strcat(format, flags[f]), sizes[s]);
                int length = strlen(format);
                format[length] = *kind;
                strcpy(format + length + 1, "> ");
                printf("%s", format + 1);
                int total = 0;
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
                for (unsigned v = 0; v < sizeof values / sizeof *values; v++)
                    total += printf(format, values[v]);
#pragma GCC diagnostic pop
                printf("%d\n", total);
            }
}

static void print_texts(void) {
    int written = 0;
    printf("<%s> <%8s> <%-8s> <%.2s> <%5.1s> <%c> <%3c> <%-3c> <%%>\n", "abc", "abc", "abc", "abc", "abc",
           'x', 'y', 'z');
    printf("<%*d> <%-*d> <%.*d> <%hd> <%hu> <%ld> <%lx>%n", 6, 42, 6, 42, 4, 42, (short)-5,
           (unsigned short)65535, -7L, 0xBEEFL, &written);
    printf(" %d\n", written);
}

static void search_texts(void) {
    for (int i = 0; i < 300; i++) {
        char a[40], b[8], c[80];
        random_text(a, 30);
        random_text(b, 3);
        int count = next_random(10), letter = 'a' + next_random(4);
        printf("%s/%s %d %d %d %d %d %d %d %d %d", a, b, (int)strlen(a), sign(strcmp(a, b)),
               sign(strncmp(a, b, count)), place(strchr(a, letter), a), place(strrchr(a, letter), a),
               place(strstr(a, b), a), place(strpbrk(a, b), a), (int)strspn(a, b), (int)strcspn(a, b));
        memset(c, '.', sizeof c);
        strncpy(c, a, count);
        c[79] = 0;
        printf(" %.12s", c);
        strcpy(c, a);
        printf(" %s", strncat(c, b, count));
        for (char* token = strtok(c, b); token; token = strtok(0, b)) printf(" [%s]", token);
        printf(" %d\n", sign(memcmp(a, b, strlen(b) + 1)));
    }
}

// Every distance between source and target, whole words or not, overlapping or not.
static void move_memory(void) {
    for (int i = 0; i < 300; i++) {
        unsigned char memory[128];
        unsigned sum = 0;
        for (int at = 0; at < 128; at++) memory[at] = at * 7 + i;
        int from = next_random(64), to = next_random(64), bytes = next_random(60) + 1;
        if (i % 3 == 0)
            memmove(memory + to, memory + from, bytes);
        else if (i % 3 == 1)
            memset(memory + to, from, bytes);
        else if (to + bytes <= from || from + bytes <= to)
            memcpy(memory + to, memory + from, bytes);
        for (int at = 0; at < 128; at++) sum = sum * 31 + memory[at];
        printf("%08x %d\n", sum, place(memchr(memory, i & 255, 128), (char*)memory));
    }
}

static void read_numbers(void) {
    static const char* const texts[] = {"0",   "123", "-77abc", "  42", "0x1F",       "0xg",
                                        "777", "z",   "",       "-",    "2147483647", "7fff"};
    for (unsigned i = 0; i < sizeof texts / sizeof *texts; i++)
        for (int base = 8; base <= 36; base += base < 16 ? 2 : 20) {
            char* end;
            if (strstr(texts[i], "0x") && base != 16) continue; // the BIOS lets the prefix win
            long value = strtol(texts[i], &end, base);
            printf("%s %d: %d %d\n", texts[i], base, (int)value, place(end, texts[i]));
        }
    printf("%d %d %d\n", atoi("-15x"), atoi("0"), abs(-3));
}

static int compare(const void* a, const void* b) { return sign(*(const int*)a - *(const int*)b); }

static void sort_numbers(void) {
    for (int count = 0; count < 40; count++) {
        int numbers[40], key = next_random(100);
        for (int i = 0; i < count; i++) numbers[i] = next_random(100);
        qsort(numbers, count, sizeof *numbers, compare);
        for (int i = 0; i < count; i++) printf("%d ", numbers[i]);
        const int* found = bsearch(&key, numbers, count, sizeof *numbers, compare);
        printf("%d %d\n", key, found ? *found : -1);
    }
}

int main(void) {
    print_numbers();
    print_texts();
    search_texts();
    move_memory();
    read_numbers();
    sort_numbers();
    printf("end\n");
    return 0;
}
