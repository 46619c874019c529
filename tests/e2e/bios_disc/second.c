// The program that main.c hands over to.
#include "bios_calls.h"

int main(int count) {
    printf("second program, %d\nend\n", count);
    for (;;) {
    }
}
