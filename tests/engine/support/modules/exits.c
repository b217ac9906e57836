/* An outside library that ends the process, as some do when they miss something. With EXITS_AT_ONCE it does so while it is loaded. */
#include <stdlib.h>
int exits_now(void) { exit(1); }
__attribute__((constructor)) static void Start(void)
{
    if (getenv("EXITS_AT_ONCE"))
        exits_now();
}
