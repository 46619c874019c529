/* The work of the threads in switches.c, shared with the program that says what must come out. */
#define THREADS 4
#define SWITCHES 10000
#define SLICES 3 /* threads that a timer interrupts */
#define SLICE_STEPS 60000

static unsigned random_state;

static inline unsigned random_number(void) {
    random_state = random_state * 1103515245u + 12345u;
    return random_state >> 16;
}

static unsigned mix(unsigned sum, unsigned value) {
    sum = (sum ^ value) * 2654435761u;
    return sum ^ sum >> 15;
}
