#include "unitfile/Queues.h"
#include "funnels.h"

/* A stopped clump waits half a second for a value, and at least 0.8 s for room. */
enum { kSilence = 450, kJam = 750, kRoom = 2, kOffered = 5 };
static const char kName[] = "a parcel";

static void Fill(struct Parcel* parcel, int number)
{
    parcel->number = number;
    SetText(&parcel->name, kName);
    (*parcel->sides)->items[2] = number;
}
static void NoteSent(unsigned since)
{
    if (QueueTimeIsUp(0))
        early += MilliSecs() - since < kJam;
    else
        __atomic_add_fetch(&sent, 1, __ATOMIC_SEQ_CST);
}

static ResumePoint MineSent(struct QElement* element);
static ResumePoint SendMine(void)
{
    Fill(&mine, mine.number + 1);
    mineSince = MilliSecs();
    return Enqueue(queue, &mine, kForEver, 0, MineSent, MineSent);
}
static ResumePoint MineSent(struct QElement* element)
{
    NoteSent(mineSince);
    return IsStopped() ? ClumpIsDone(&running) : SendMine();
}

static ResumePoint TheirsSent(struct QElement* element)
{
    NoteSent(theirsSince);
    return IsStopped() ? ClumpIsDone(&running) : Send;
}
ResumePoint Send(struct QElement* element)
{
    Fill(&theirs, theirs.number - 1);
    theirsSince = MilliSecs();
    return Enqueue(queue, &theirs, kForEver, 0, 0, TheirsSent);
}

static ResumePoint Taken(struct QElement* element)
{
    if (QueueTimeIsUp(0) && isLast) {
        Set_lost(sent - got + 10000 * faults + 1000000 * early);
        return ClumpIsDone(&running);
    }
    if (QueueTimeIsUp(0)) {
        early += MilliSecs() - heardSince < kSilence;
        return Take;
    }
    const int number = heard.number, expected = number > 0 ? ++lastMine : number < 0 ? --lastTheirs : 0;
    faults += number != expected || LHStrCmp(heard.name, kName) || (*heard.sides)->items[2] != number;
    heardSince = MilliSecs();
    Set_taken(++got);
    return Take;
}
ResumePoint Take(struct QElement* element)
{
    isLast = running == 1;
    return Dequeue(queue, &heard, isLast ? 0 : kForEver, 0, Taken);
}

/* First offers more than there is room for, and gives up the rest. */
static ResumePoint Offered(struct QElement* element);
static ResumePoint Offer(void)
{
    Fill(&mine, 0);
    return Enqueue(queue, &mine, 5, 0, 0, Offered);
}
static ResumePoint Offered(struct QElement* element)
{
    sent += !QueueTimeIsUp(0);
    if (++offered < kOffered)
        return Offer();
    faults += sent != kRoom;
    Start_Send();
    Start_Take();
    return SendMine();
}
ResumePoint Main(struct QElement* element)
{
    Set_lost(-1);
    theirs.number = lastMine = lastTheirs = offered = sent = got = faults = early = 0;
    running = 3;
    queue = NewQueue(TypeOf_mine, kRoom);
    return Offer();
}
