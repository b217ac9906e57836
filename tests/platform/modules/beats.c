/* Its thread goes on after the library was released, as those of many drivers do, and calls the library that a test links to this one. */
#include <pthread.h>
#include <unistd.h>
int Count(void);
static int beats;
static void* Beat(void* unused)
{
    for (;; usleep(100))
        __atomic_store_n(&beats, Count(), __ATOMIC_SEQ_CST);
    return unused;
}
int StartBeats(void)
{
    pthread_t thread;
    return pthread_create(&thread, 0, Beat, 0) || pthread_detach(thread);
}
int Beats(void) { return __atomic_load_n(&beats, __ATOMIC_SEQ_CST); }
int nameOfCounter __asm__("counts.out");
