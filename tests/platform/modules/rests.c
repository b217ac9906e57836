/* Ends its thread when it is unloaded, and counts that in a variable of the test. */
#include <pthread.h>
#include <unistd.h>
static int isOver, *ends;
static pthread_t thread;
static void* Beat(void* unused)
{
    while (!__atomic_load_n(&isOver, __ATOMIC_SEQ_CST))
        usleep(100);
    return unused;
}
int StartBeats(int* endsToCount)
{
    ends = endsToCount;
    return pthread_create(&thread, 0, Beat, 0);
}
__attribute__((destructor)) static void End(void)
{
    __atomic_store_n(&isOver, 1, __ATOMIC_SEQ_CST);
    *ends += !pthread_join(thread, 0);
}
