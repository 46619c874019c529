/* What switches.c must print, worked out without threads. */
#include "random_work.h"
#include <stdio.h>

int main(void) {
    unsigned sums[THREADS] = {0};
    int current = 0;
    for (int switches = 0; switches < SWITCHES;) {
        sums[current] = mix(sums[current], random_number());
        int next = random_number() % THREADS;
        switches += next != current;
        current = next;
    }
    for (int i = 0; i < THREADS; i++) printf("thread %d: %08x\n", i, sums[i]);
    for (int i = 0; i < SLICES; i++) {
        unsigned sum = i;
        for (int step = 0; step < SLICE_STEPS; step++) sum = mix(sum, step);
        printf("slice %d: %08x\n", i, sum);
    }
    puts("end");
    return 0;
}
