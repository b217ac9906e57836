/* An outside library whose threads open a unit again and again, whatever the engine is doing. */
#include <pthread.h>
#include <stdio.h>
#include <unistd.h>

struct Table {
    int version;
    void* functions[105];
};
extern const struct Table* GetCInterfaceFunctionTable(void);
typedef int (*OpenUnit)(unsigned app, const char* path, void* password, unsigned options, unsigned* unit, void** parameters, void** pane, char* text);

static void* Call(void* argument)
{
    const OpenUnit open = (OpenUnit)GetCInterfaceFunctionTable()->functions[5 - 1];
    for (unsigned round = 1;; round++) {
        char text[256];
        unsigned unit = 0;
        void *parameters, *pane;
        open(0, "/c/none.kq", 0, 0, &unit, &parameters, &pane, text);
        if (round == 200)
            puts("the library calls units"), fflush(stdout);
        usleep(500);
    }
    return argument;
}

__attribute__((constructor)) static void Start(void)
{
    pthread_t thread;
    for (int i = 0; i < 4; i++)
        pthread_create(&thread, 0, Call, 0);
}
