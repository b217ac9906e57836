/* Stands in for "fqfl.out", the module for data feeds, when their server is gone: connecting never ends. */
#include <stdio.h>
#include <unistd.h>

struct Client { int (*const* functions)(); };

static int Accept() { return 0; }
static int Connect()
{
    puts("connects");
    fflush(stdout);
    while (pause()) {
    }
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
