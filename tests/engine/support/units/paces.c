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

static struct Loop* Own(void) { return (struct Loop*)block; }

static void Forget(struct LStr*** text)
{
    DSDisposeHandle(*text);
    *text = 0;
}

static int Reserve(int reserves)
{
    const char kind[] = {'0' + kMillisecondSource, 0}, name[] = {'L', 'o', 'o', 'p', 0};
    const int answer = TimedLoopReserveUnreserveProc(name, &Own()->alarm, &failure, 0, 1, 0, kind, 0, reserves, 0);
    const int error = answer ? answer : failure.status ? failure.code : 0;
    Forget(&failure.source);
    return error;
}

/* A loop that ends early takes back its alarm. Its node keeps the state that the last turn has left. */
static void TakeBack(void)
{
    struct Node* const copy = DSNewPClr(sizeof *copy);
    if (copy)
        DataNodeSpecialCopy(&Own()->node, copy, 1);
    if (copy)
        Forget(&copy->error.source);
    DSDisposePtr(copy);
    TimedLoopAbortAlarm(0, 0, 0, 0, 0, 0);
}

static ResumePoint End(int error)
{
    if (IsStopped())
        TakeBack();
    TimedLoopDeActivateAlarm(0, 0);
    Reserve(0);
    TimedLoopUnloadLibrary();
    Forget(&Own()->node.error.source);
    Forget(&Own()->node.primary);
    DSDisposePtr((void*)block);
    Set_done(passed);
    Set_error(error);
    return RunIsDone();
}

static ResumePoint Turn(struct QElement* element)
{
    if (IsStopped() || passed == Get_turns())
        return End(0);
    const int error = ScheduleWait(&Own()->node, 0, 1, 0, 0, 0);
    if (error)
        return End(error);
    passed++;
    return WaitFor(pause, 1, Turn);
}

ResumePoint Main(struct QElement* element)
{
    struct DSHeader* own = gDataSpace;
    passed = 0;
    block = (unsigned)DSNewPClr(sizeof(struct Loop));
    if (!block)
        return StopWith(kNoMemory, 0);
    for (unsigned i = 0; i < sizeof(struct Loop) / 4; i++)
        ((unsigned*)block)[i] = 0;
    pause = NewWaiter(0);
    TimedLoopLoadLibrary();
    int error = Reserve(1);
    if (!error && !SetText(&Own()->node.primary, "1"))
        error = kNoMemory;
    if (!error)
        error = TimedLoopActivateAlarm(&Own()->alarm, &Own()->node, 0, &own, 0);
    return error ? End(error) : Turn(element);
}
