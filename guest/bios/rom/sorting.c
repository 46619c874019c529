/* Sorting and searching arrays. */
#include "kernel.h"

/* Sorts and searches arrays of any element size with the caller's comparison. qsort first builds a
   heap with the largest element in front, then repeatedly swaps that to the end and lets sift_down
   repair the shorter heap. bsearch needs an array sorted by its comparison; lsearch takes any
   order and appends a missing key. */
typedef int (*comparison)(const void*, const void*);

static void swap(char* a, char* b, int bytes) {
    while (bytes--) {
        char held = a[bytes];
        a[bytes] = b[bytes];
        b[bytes] = held;
    }
}

static void sift_down(char* base, int root, int count, int bytes, comparison compare) {
    for (int child; (child = 2 * root + 1) < count; root = child) {
        if (child + 1 < count && compare(base + child * bytes, base + (child + 1) * bytes) < 0) child++;
        /* Stopping here relies on both subtrees being heaps already, which is why qsort builds
           from the last parent upwards. */
        if (compare(base + root * bytes, base + child * bytes) >= 0) return;
        swap(base + root * bytes, base + child * bytes, bytes);
    }
}

/* A heap sort: no recursion on the program's stack, no memory borrowed. */
void qsort(void* memory, int count, int bytes, comparison compare) {
    char* base = memory;
    if (!base || !compare) return;
    /* Elements from count / 2 on have no children: with 5 elements the roots are 1 and 0. */
    for (int root = count / 2 - 1; root >= 0; root--) sift_down(base, root, count, bytes, compare);
    for (int last = count - 1; last > 0; last--) {
        swap(base, base + last * bytes, bytes);
        sift_down(base, 0, last, bytes, compare);
    }
}

void* lsearch(const void* key, void* base, int* count, int bytes, comparison compare) {
    if (!key || !base || !count || !compare) return 0;
    char* element = base;
    for (int i = 0; i < *count; i++, element += bytes)
        if (!compare(key, element)) return element;
    /* The caller's array must have room for this further element. */
    ++*count;
    return memcpy(element, key, bytes);
}

void* bsearch(const void* key, const void* base, int count, int bytes, comparison compare) {
    if (!key || !base || !compare) return 0;
    /* `high` is exclusive, so a count of 0 finds nothing. */
    for (int low = 0, high = count; low < high;) {
        int middle = (low + high) / 2;
        const char* element = (const char*)base + middle * bytes;
        int order = compare(key, element);
        if (!order) return (void*)element;
        if (order < 0)
            high = middle;
        else
            low = middle + 1;
    }
    return 0;
}
