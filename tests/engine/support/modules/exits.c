/* An outside library that ends the process, as some do when they miss something. */
#include <stdlib.h>
int exits_now(void) { exit(1); }
