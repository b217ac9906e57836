/* An outside library that waits for a thread which opens a unit: while it is loaded, or, if the environment says so, while it is unloaded. */
#include <pthread.h>
#include <stdlib.h>

struct Table {
    int version;
    void* functions[105];
};
extern const struct Table* GetCInterfaceFunctionTable(void);
typedef int (*OpenUnit)(unsigned app, const char* path, void* password, unsigned options, unsigned* unit, void** parameters, void** pane, char* text);

static void* Call(void* argument)
{
    char text[256];
    unsigned unit = 0;
    void *parameters, *pane;
    ((OpenUnit)GetCInterfaceFunctionTable()->functions[5 - 1])(0, "/c/none.kq", 0, 0, &unit, &parameters, &pane, text);
    return argument;
}

static void WaitForCall(void)
{
    pthread_t thread;
    pthread_create(&thread, 0, Call, 0);
    pthread_join(thread, 0);
}

__attribute__((constructor)) static void Start(void)
{
    if (!getenv("AWAITS_AT_END"))
        WaitForCall();
}
__attribute__((destructor)) static void End(void)
{
    if (getenv("AWAITS_AT_END"))
        WaitForCall();
}
