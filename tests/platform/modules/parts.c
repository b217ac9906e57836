/* Has a clean-up function, as libraries do that take back what they have asked of another one. A test links it to beats.out.
   Ignoring a signal doesn't keep it in memory. */
#include <signal.h>
static int* ends;
void CountEndIn(int* endsToCount)
{
    ends = endsToCount;
    signal(SIGPIPE, SIG_IGN);
}
__attribute__((destructor)) static void End(void) { ++*ends; }
int nameOfBeats __asm__("beats.out");
