/* An outside library that handles the signals by which people end the engine, as some for message queues do. */
#include <signal.h>
static void Ignore(int number) { (void)number; }
__attribute__((constructor)) static void Start(void)
{
    signal(SIGINT, Ignore);
    signal(SIGTERM, Ignore);
    signal(SIGHUP, Ignore);
}
