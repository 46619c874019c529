// The program entry.
#include <cstdio>

int main() {
    setvbuf(stdout, nullptr, _IOLBF, 0);
    setvbuf(stderr, nullptr, _IOLBF, 0);
    fprintf(stderr, "vantrel: main() entered\n");
    return 1;
}
