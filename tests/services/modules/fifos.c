/* A simple library for FIFOs. Calls never wait: a timeout is only recorded. The status is 1 if nothing
   was moved. While one call moves data, no other can use the same FIFO. */
#include <sched.h>

/* Each FIFO has its own kRoom bytes, which its slots have to share. */
enum { kFifos = 8, kRoom = 4096 };
struct Time { unsigned words[4]; };
/* The elements form a ring: first is the place of the oldest, and the count following it are
   filled. Sizes and times are kept by place, next to the bytes. */
struct Fifo { char isTaken; unsigned depth, slot, first, count; int sizes[64], used, instances; struct Time times[64]; char bytes[kRoom]; };
static struct Fifo gFifos[kFifos];
int gLiveFifos, gMostLiveFifos, gLiveInstances, gTimeout;
void (*gMeanwhile)(void);  /* called once: by the next read or write, or while the next FIFO is deleted */

static void Pause(void)
{
    void (*const meanwhile)(void) = gMeanwhile;
    /* It is cleared before the call, so the function may itself read or write without being called
       again. */
    gMeanwhile = 0;
    if (meanwhile)
        meanwhile();
}

static void Copy(char* to, const char* from, int size)
{
    while (size-- > 0)
        *to++ = *from++;
}

static void Take(struct Fifo* fifo)
{
    /* Waits until the previous holder has cleared the flag, and lets other threads run meanwhile.
       Acquire here and release in GiveBack make that holder's changes visible. */
    while (__atomic_test_and_set(&fifo->isTaken, __ATOMIC_ACQUIRE))
        sched_yield();
}
static void GiveBack(struct Fifo* fifo) { __atomic_clear(&fifo->isTaken, __ATOMIC_RELEASE); }

/* Returns null if all FIFOs are used or the size doesn't fit. A depth of 64 with slots of 64 bytes
   just fills the 4096 bytes; slots of 65 are refused. */
struct Fifo* CreateCNBFIFO(unsigned depth, unsigned slot, unsigned option1, unsigned option2)
{
    for (int i = 0; i < kFifos; i++)
        if (!gFifos[i].used && depth <= 64 && depth * slot <= kRoom) {
            gFifos[i].used = 1;
            gFifos[i].depth = depth, gFifos[i].slot = slot, gFifos[i].first = gFifos[i].count = 0;
            if (++gLiveFifos > gMostLiveFifos)
                gMostLiveFifos = gLiveFifos;
            return &gFifos[i];
        }
    return 0;
}
void DestroyCNBFIFO(struct Fifo* fifo)
{
    /* This comes first so that the FIFO still counts as live while the other function runs. */
    Pause();
    fifo->used = 0, gLiveFifos--;
}
/* An instance is the FIFO itself; just the number of instances is tracked. */
struct Fifo* CreateCNBFIFOInstance(struct Fifo* fifo) { return gLiveInstances++, fifo; }
void DestroyCNBFIFOInstance(struct Fifo* fifo) { gLiveInstances--; }
void DestroyHintCNBFIFOInstance(struct Fifo* fifo) {}
void ResetCallbackCNBFIFO(void* argument) {}
void UnreserveCallbackCNBFIFO(void* argument) {}

static int Put(struct Fifo* fifo, const char* data, int size, const struct Time* time)
{
    if (fifo->count == fifo->depth)
        return 1;
    /* With a depth of 4, first at 3 and two elements, the new one goes to (3 + 2) % 4 = 1. The
       data must not be longer than a slot, or they would reach into the next one. */
    const unsigned place = (fifo->first + fifo->count++) % fifo->depth;
    fifo->sizes[place] = size;
    /* Without a time, zeros replace the one left by an earlier element. */
    fifo->times[place] = time ? *time : (struct Time){{0}};
    Copy(fifo->bytes + place * fifo->slot, data, size);
    return 0;
}
static int Get(struct Fifo* fifo, char* data, int* size, struct Time* time)
{
    if (!fifo->count)
        return 1;
    const unsigned place = fifo->first;
    fifo->first = (fifo->first + 1) % fifo->depth;
    fifo->count--;
    *size = fifo->sizes[place];
    /* ReadCNBFIFO passes null here, as its callers want no time. */
    if (time)
        *time = fifo->times[place];
    Copy(data, fifo->bytes + place * fifo->slot, *size);
    return 0;
}

int WriteCNBFIFOWithTimestamp(struct Fifo* fifo, const char* data, int size, int timeout, int* status, unsigned* a, void* b, const struct Time* time)
{
    gTimeout = timeout;
    /* The function has to run before the FIFO is taken: if it used the same one, Take would wait
       for itself forever. */
    Pause();
    Take(fifo);
    *status = Put(fifo, data, size, time);
    GiveBack(fifo);
    return 0;
}
int ReadCNBFIFOWithTimestamp(struct Fifo* fifo, char* data, int* size, int timeout, int* status, unsigned* a, void* b, struct Time* time)
{
    gTimeout = timeout;
    Pause();
    Take(fifo);
    *status = Get(fifo, data, size, time);
    GiveBack(fifo);
    return 0;
}
int ReadCNBFIFO(struct Fifo* fifo, char* data, int* size, int timeout, int* status, unsigned* a, void* b)
{
    return ReadCNBFIFOWithTimestamp(fifo, data, size, timeout, status, a, b, 0);
}
