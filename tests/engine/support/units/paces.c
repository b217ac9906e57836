#include "paces.h"

enum { kMillisecondSource = 1 };

/* What the loop has in its data space; the engine and the library know all of it. */
struct Node {
    unsigned words[20];
    struct LStr **sourceName, **name;
    unsigned times[12];
    struct Error error;
    struct LStr **primary, **secondary;
    unsigned more[11];
};
struct Loop {
    struct Node node;
    struct { unsigned words[2]; int reference; } alarm;
};

int RT_ROUTINE(1, 205)(struct Node*, int, int a, int b, int c, int d);
int RT_ROUTINE(1, 206)(const char* name, void* alarm, struct Error*, int, int number, int, const char* kind, int, int reserves, int);
int RT_ROUTINE(1, 207)(void* alarm, struct Node*, int mode, struct DSHeader** dataSpace, int keepsName);
int RT_ROUTINE(1, 208)(int, int);
void RT_ROUTINE(1, 367)(void);
void RT_ROUTINE(1, 368)(void);
void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 0)(void* handle);
int RT_ROUTINE(17, 1)(void* pointer);

static struct Loop* Own(void) { return (struct Loop*)block; }

static void Forget(struct LStr*** text)
{
    RT_ROUTINE(17, 0)(*text);
    *text = 0;
}

static int Reserve(int reserves)
{
    const char kind[] = {'0' + kMillisecondSource, 0}, name[] = {'L', 'o', 'o', 'p', 0};
    const int answer = RT_ROUTINE(1, 206)(name, &Own()->alarm, &failure, 0, 1, 0, kind, 0, reserves, 0);
    const int error = answer ? answer : failure.status ? failure.code : 0;
    Forget(&failure.source);
    return error;
}

static ResumePoint End(int error)
{
    RT_ROUTINE(1, 208)(0, 0);
    Reserve(0);
    RT_ROUTINE(1, 368)();
    Forget(&Own()->node.error.source);
    Forget(&Own()->node.primary);
    RT_ROUTINE(17, 1)((void*)block);
    Set_done(passed);
    Set_error(error);
    return RunIsDone();
}

static ResumePoint Turn(struct QElement* element)
{
    if (IsStopped() || passed == Get_turns())
        return End(0);
    const int error = RT_ROUTINE(1, 205)(&Own()->node, 0, 1, 0, 0, 0);
    if (error)
        return End(error);
    passed++;
    return WaitFor(pause, 1, Turn);
}

ResumePoint Main(struct QElement* element)
{
    struct DSHeader* own = gDataSpace;
    passed = 0;
    block = (unsigned)RT_ROUTINE(17, 3)(sizeof(struct Loop));
    if (!block)
        return StopWith(kNoMemory, 0);
    for (unsigned i = 0; i < sizeof(struct Loop) / 4; i++)
        ((unsigned*)block)[i] = 0;
    pause = NewWaiter(0);
    RT_ROUTINE(1, 367)();
    int error = Reserve(1);
    if (!error && !SetText(&Own()->node.primary, "1"))
        error = kNoMemory;
    if (!error)
        error = RT_ROUTINE(1, 207)(&Own()->alarm, &Own()->node, 0, &own, 0);
    return error ? End(error) : Turn(element);
}
