/* An outside library whose start-up code waits for a thread that opens a unit. */
#include <pthread.h>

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

__attribute__((constructor)) static void Start(void)
{
    pthread_t thread;
    pthread_create(&thread, 0, Call, 0);
    pthread_join(thread, 0);
}
