/* Strings and characters. Null pointers are refused. */
#include "kernel.h"

int strlen(const char* text) {
    const char* end = text;
    while (text && *end) end++;
    return end - text;
}

int strncmp(const char* a, const char* b, int count) {
    if (!a || !b) return a == b ? 0 : a ? 1 : -1;
    for (; count > 0; count--, a++, b++) {
        if (*a != *b) return (u8)*a - (u8)*b;
        if (!*a) break;
    }
    return 0;
}

int strcmp(const char* a, const char* b) { return strncmp(a, b, 0x7FFFFFFF); }

char* strcpy(char* target, const char* source) {
    if (!target || !source) return 0;
    for (char* to = target; (*to++ = *source++);) {
    }
    return target;
}

char* strncpy(char* target, const char* source, int count) {
    if (!target || !source) return 0;
    for (char* to = target; count > 0; count--) {
        *to++ = *source;
        if (*source) source++;
    }
    return target;
}

char* strncat(char* target, const char* source, int count) {
    if (!target || !source) return 0;
    char* to = target + strlen(target);
    while (count-- > 0 && *source) *to++ = *source++;
    *to = 0;
    return target;
}

char* strcat(char* target, const char* source) { return strncat(target, source, 0x7FFFFFFF); }

char* index(const char* text, int character) {
    if (!text) return 0;
    for (;; text++) {
        if (*text == (char)character) return (char*)text;
        if (!*text) return 0;
    }
}

char* rindex(const char* text, int character) {
    if (!text) return 0;
    for (const char* at = text + strlen(text); at >= text; at--)
        if (*at == (char)character) return (char*)at;
    return 0;
}

char* strchr(const char* text, int character) { return index(text, character); }
char* strrchr(const char* text, int character) { return rindex(text, character); }

/* How many characters at the start are in the set, or are not. */
static int span(const char* text, const char* set, int wanted) {
    int length = 0;
    if (!text || !set) return 0;
    while (text[length] && (index(set, text[length]) != 0) == wanted) length++;
    return length;
}

int strspn(const char* text, const char* set) { return span(text, set, 1); }
int strcspn(const char* text, const char* set) { return span(text, set, 0); }

char* strpbrk(const char* text, const char* set) {
    if (!text || !set) return 0;
    text += strcspn(text, set);
    return *text ? (char*)text : 0;
}

/* Works on a copy, so that the program's text stays as it is. */
char* strtok(char* text, const char* separators) {
    static char copy[256];
    static char* next;
    if (text) {
        strncpy(copy, text, sizeof copy - 1);
        next = copy;
    }
    if (!next || !separators) return 0;
    char* token = next + strspn(next, separators);
    if (!*token) return next = 0;
    next = token + strcspn(token, separators);
    if (*next) *next++ = 0;
    return token;
}

char* strstr(const char* text, const char* part) {
    if (!text || !part) return 0;
    int length = strlen(part);
    for (;; text++) {
        if (!strncmp(text, part, length)) return (char*)text;
        if (!*text) return 0;
    }
}

int toupper(int character) {
    return character >= 'a' && character <= 'z' ? character - 'a' + 'A' : character;
}
int tolower(int character) {
    return character >= 'A' && character <= 'Z' ? character - 'A' + 'a' : character;
}
