/* Stands in for "fqfl.out", the module for data feeds, in a form that has no function to end it. Its thread reports the connection again and
   again until the process ends. */
#include <pthread.h>
#include <stdio.h>
#include <unistd.h>

struct Object { int (*const* functions)(); };
static struct Object* gCallback;

static int Accept() { return 0; }
static int SetCallback(struct Object* client, int context, struct Object* callback)
{
    gCallback = callback ? callback : gCallback;
    return 0;
}
static void* Report(void* unused)
{
    enum { kOnStatus = 4, kConnected = 2 };
    do {
        gCallback->functions[kOnStatus](gCallback, 0, kConnected, 0, 0);
        usleep(100);
    } while (gCallback);
    return 0;
}
static int Connect()
{
    pthread_t thread;
    puts("connects");
    fflush(stdout);
    return pthread_create(&thread, 0, Report, 0);
}
static int (*const kFunctions[32])() = {Accept, Accept, Accept, SetCallback, Connect, Accept, Accept, Accept, Accept, Accept, Accept, Accept, Accept, Accept,
                                        Accept, Accept, Accept};
static struct Object client = {kFunctions};

int FQSetJQClassCreator(void* make) { return 0; }
int FQFLCreateInstance(void* outer, int magic, struct Object** made, int flags)
{
    *made = &client;
    return 0;
}
