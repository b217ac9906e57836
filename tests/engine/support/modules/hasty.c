/* An outside library whose start-up code has a thread of its own call the engine, and waits for that. */
#include <pthread.h>

void* DSNewHClr(unsigned size);
int DSDisposeHandle(void* handle);
unsigned AllocOccur(void) __asm__("_Z10AllocOccurv");
int DeallocOccur(unsigned occurrence) __asm__("_Z12DeallocOccurj");
struct Table {
    int version;
    void* functions[105];
};
extern const struct Table* GetCInterfaceFunctionTable(void);

static int hasCalled;
int AnswerIfItHasCalled(int number) { return hasCalled ? number : 0; }

static void* CallTheEngine(void* argument)
{
    void* (*getEntryPoint)(void) = (void* (*)(void))GetCInterfaceFunctionTable()->functions[12 - 1];
    void (*releaseEntryPoint)(int) = (void (*)(int))GetCInterfaceFunctionTable()->functions[13 - 1];
    void* const handle = DSNewHClr(100);
    const unsigned occurrence = AllocOccur();
    hasCalled = handle && occurrence && getEntryPoint();
    releaseEntryPoint(1);
    DeallocOccur(occurrence);
    DSDisposeHandle(handle);
    return argument;
}

__attribute__((constructor)) static void Start(void)
{
    pthread_t thread;
    pthread_create(&thread, 0, CallTheEngine, 0);
    pthread_join(thread, 0);
}
