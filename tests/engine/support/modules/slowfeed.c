/* Stands in for "fqfl.out", the module for data feeds, when their server is slow: connecting takes two seconds. */
#include <stdio.h>
#include <time.h>

struct Client { int (*const* functions)(); };

static int Accept() { return 0; }
static int Connect()
{
    struct timespec left = {2, 0};
    puts("connects");
    fflush(stdout);
    while (nanosleep(&left, &left)) {}
    return 0;
}
static int (*const kFunctions[32])() = {Accept, Accept, Accept, Accept, Connect, Accept, Accept, Accept, Accept, Accept, Accept, Accept, Accept, Accept,
                                        Accept, Accept, Accept};
static struct Client client = {kFunctions};

int FQSetJQClassCreator(void* make) { return 0; }
int FQFLTerminateApp(void) { return 0; }
int FQFLCreateInstance(void* outer, int magic, struct Client** made, int flags)
{
    *made = &client;
    return 0;
}
