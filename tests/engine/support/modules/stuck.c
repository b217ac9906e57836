/* An outside library that hangs at the place that the environment names, until a file is there. */
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static void HangIn(const char* place)
{
    while (!strcmp(getenv("STUCK_IN"), place) && access(getenv("STUCK_UNTIL"), F_OK))
        usleep(1000);
}

__attribute__((constructor)) static void Start(void) { HangIn("start"); }
void stuck_take(void** instance) { HangIn(*instance ? "" : "take"); }
int stuck_turn(int degrees) { return 2 * degrees; }
