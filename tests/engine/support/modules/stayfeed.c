/* Stands in for "fqfl.out", the module for data feeds, with a server that accepts connections and never ends them: disconnecting hangs. */
#include <stdio.h>
#include <unistd.h>

struct Object { int (*const* functions)(); };
static struct Object* gCallback;

static int Accept() { return 0; }
static int SetCallback(struct Object* client, int context, struct Object* callback)
{
    gCallback = callback;
    return 0;
}
static int Connect()
{
    enum { kOnStatus = 4, kConnected = 2 };
    return gCallback->functions[kOnStatus](gCallback, 0, kConnected, 0, 0);
}
static int Disconnect()
{
    puts("disconnects");
    fflush(stdout);
    while (pause()) {
    }
    return 0;
}
static int (*const kFunctions[32])() = {Accept, Accept, Accept, SetCallback, Connect, Disconnect, Accept, Accept, Accept, Accept, Accept, Accept, Accept, Accept,
                                        Accept, Accept, Accept};
static struct Object client = {kFunctions};

int FQSetJQClassCreator(void* make) { return 0; }
int FQFLTerminateApp(void) { return 0; }
int FQFLCreateInstance(void* outer, int magic, struct Object** made, int flags)
{
    *made = &client;
    return 0;
}
