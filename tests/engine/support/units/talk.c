/*
 * Holds a conversation with a VISA device in one clump while a second clump counts. A round goes
 * from Ask, which writes a question and starts a read, to Poll, which repeats the read until the
 * answer is in, to AwaitAlarm, which waits for a service request. After the last round or a failed
 * check, done is set and the counter ends at its next step. The clumps share running, so both have
 * to pass through End.
 */
#include "talk.h"
#include "Instruments.h"

#define TYPE gDataSpace->typeMap, TypeOf_device

static struct VisaIOState* Transfer(void) { return (struct VisaIOState*)transfer; }

/* The clump that ends last ends the run. */
static ResumePoint End(void) { return __atomic_sub_fetch(&running, 1, __ATOMIC_ACQ_REL) ? 0 : RunIsDone(); }
/* Keeps the line of the failed check as the fault. Setting done lets the counter end as well;
   otherwise running would stay above 0 and the run would go on. */
static ResumePoint Fail(int line)
{
    Set_fault(line);
    done = 1;
    return End();
}
#define CHECK(condition) if (!(condition)) return Fail(__LINE__)

static int Write(void* message)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned count;
    return VisaWrite((void*)device, message, &count, &state, TYPE) || state.status;
}
static int IsRight(const struct LStr* said) { return said->cnt == 6 && said->str[0] == 'S' && said->str[4] == '5'; }

static ResumePoint Ask(struct QElement* element);

static ResumePoint AwaitAlarm(struct QElement* element)
{
    unsigned type = 0, event = 0;
    unsigned short status = 0;
    if (IsStopped())
        return End();
    CHECK(VisaWaitOnEvent((void*)device, kServiceRequest, 10000, TYPE, &type, &event, Transfer()) >= 0);
    if (Transfer()->pending) {
        Transfer()->mode = kIOPolls;
        /* Comes back to this same step, now in polling mode, until the transfer is no longer
           pending. */
        return WaitFor(pause, 1, AwaitAlarm);
    }
    CHECK(type == kServiceRequest && !VisaClose((void*)event));
    CHECK(!VisaReadSTB((void*)device, &status, TYPE) && status == 0x40);
    CHECK(!VisaClose((void*)device));
    Set_answers(++got);
    if (got < Get_rounds())
        return Ask;
    done = 1;
    return End();
}

static ResumePoint Poll(struct QElement* element)
{
    unsigned count;
    if (IsStopped())
        return End();
    Transfer()->mode = kIOPolls;
    CHECK(!VisaRead((void*)device, &answer, 100, &count, Transfer(), TYPE));
    if (Transfer()->pending)
        return WaitFor(pause, 1, Poll);
    CHECK(!Transfer()->status && count == 6 && IsRight(*answer));
    /* Queuing is enabled before the alarm is written, so that the request it brings isn't missed. */
    CHECK(VisaEnableEvent((void*)device, kServiceRequest, kQueuesEvents, 0, TYPE) >= 0 && !Write(Get_alarm()));
    Transfer()->mode = kIOStarts;
    return AwaitAlarm;
}

static ResumePoint Ask(struct QElement* element)
{
    unsigned opened, count;
    if (IsStopped())
        return End();
    CHECK(!VisaOpen((void*)device, 0, 0, TYPE, &opened, 0) && opened == device);
    CHECK(!Write(Get_late()) && !Write(Get_question()));
    Transfer()->mode = kIOStarts;
    CHECK(!VisaRead((void*)device, &answer, 100, &count, Transfer(), TYPE) && Transfer()->pending);
    return WaitFor(pause, 1, Poll);
}

ResumePoint Main(struct QElement* element)
{
    got = ticks = 0;
    Set_answers(0);
    Set_counted(0);
    Set_fault(0);
    done = 0;
    /* Has to be 2 before Start_Count: End lowers it once for each clump, from 2 to 1 to 0. */
    running = 2;
    transfer = (unsigned)DSNewPClr(sizeof(struct VisaIOState));
    if (!transfer)
        return StopWith(kNoMemory, 0);
    RTSetCleanupProc(DSDisposePtr, (void*)transfer, kWhenRunEnds);
    pause = NewWaiter(0);
    Start_Count();
    unsigned refnum = 0;
    FindRefObj(NameIn(Get_resource()), &refnum, TYPE);
    device = refnum;
    return Ask;
}

static ResumePoint CountOn(struct QElement* element)
{
    if (done || IsStopped())
        return End();
    Set_counted(++ticks);
    return WaitFor(rest, 1, CountOn);
}

ResumePoint Count(struct QElement* element)
{
    rest = NewWaiter(0);
    return CountOn;
}
