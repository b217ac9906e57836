/*
 * Checks what still works in a unit once it has been stopped, and what is refused. Main first
 * shows that direct calls and a call by reference succeed, then six more clumps are started and
 * ready is set. After the stop, the main chain writes a file, fills and empties a queue, and
 * expects its further calls and its opening of a reference to be refused. The clumps share
 * running, which End watches before it closes the checks.
 */
#include "Checks.h"
#include "unitfile/Queues.h"
#include "unitfile/References.h"
#include "bequeaths.h"

enum { kWasStopped = 1039, kSent = 3 };

/* Only one clump at a time can call each of these units, which run until they are stopped. */
static ResumePoint LongEnded(struct QElement* element)
{
    /* A count from Long shows that it ran, and then there must be no error; without a count the
       call must have been refused with 1039. */
    CHECK(CallError() == (Long_count ? 0 : kWasStopped));
    return ClumpIsDone(&running);
}
ResumePoint Near(struct QElement* element) { return Call_Long(LongEnded); }
ResumePoint Nearer(struct QElement* element) { return Call_Long(LongEnded); }

static ResumePoint FarEnded(struct QElement* element)
{
    CHECK(CallError() == (Far_ran ? 0 : kWasStopped));
    return ClumpIsDone(&running);
}
ResumePoint Away(struct QElement* element) { return Call_Far(FarEnded); }
ResumePoint Farther(struct QElement* element) { return Call_Far(FarEnded); }

/* Never asks whether it has been stopped, and goes on calling. */
static ResumePoint Worked(struct QElement* element)
{
    refused += CallError() == kWasStopped;
    /* Other errors are not counted: the third 1039 ends the clump, and until then there is a wait
       of 50 between calls. */
    return refused < 3 ? WaitFor(0, 50, Labour) : ClumpIsDone(&running);
}
ResumePoint Labour(struct QElement* element) { return Call_Work(Worked); }

/* Asks whether it has been stopped only behind a wait for room, and there is always room. Until it asks, its waits still take a moment. */
static ResumePoint Poured(struct QElement* element);
static ResumePoint PourAgain(struct QElement* element);
static ResumePoint Paused(struct QElement* element)
{
    /* The wait was to last for ever, so coming here at all is due to the stop; it must still have
       taken more than 5 ms since PourAgain. */
    CHECK(MilliSecs() - since > 5);
    return IsStopped() ? ClumpIsDone(&running) : Enqueue(stream, &poured, kForEver, 0, PourAgain, Poured);
}
static ResumePoint PourAgain(struct QElement* element)
{
    since = MilliSecs();
    return WaitFor(0, kForEver, Paused);
}
static ResumePoint PourNext(struct QElement* element) { return Enqueue(stream, &poured, kForEver, 0, PourAgain, Poured); }
static ResumePoint Poured(struct QElement* element) { return WaitFor(0, 50, PourNext); }
ResumePoint Pour(struct QElement* element)
{
    Start_Pour();
    stream = NewQueue(TypeOf_poured, -1);
    return PourNext(element);
}

/* Hands itself back as the next step until this clump is the last one left in running. */
static ResumePoint End(struct QElement* element) { return running > 1 ? End : ChecksAreDone(); }
static ResumePoint OpeningRefused(struct QElement* element)
{
    CHECK(ReferenceError() == kWasStopped && !tool);
    return End(element);
}
static ResumePoint ReferenceRefused(struct QElement* element)
{
    CHECK(ReferenceError() == kWasStopped);
    /* The old reference is closed first, so that tool can show in OpeningRefused that the refused
       opening gave none. */
    CloseUnit(&tool);
    return OpenUnit(place, tool, OpeningRefused);
}
static ResumePoint QuickRefused(struct QElement* element)
{
    CHECK(CallError() == kWasStopped);
    return CallUnit(tool, TERMINALS(&left, &left, &total, &number), ReferenceRefused);
}
static ResumePoint SumRefused(struct QElement* element)
{
    CHECK(CallError() == kWasStopped);
    return Call_Quick(1, 2, QuickRefused);
}

/* The queue has room for three numbers, and gives them all. */
static ResumePoint Taken(struct QElement* element)
{
    /* Time not being up means that number came from the queue. When the queue is empty, time is up
       in spite of kForEver, because the unit has been stopped. */
    if (!QueueTimeIsUp(0)) {
        total += number;
        return Dequeue(queue, &number, kForEver, 0, Taken);
    }
    CHECK(total == 1 + 2 + 3);
    return Call_Sum(1, 2, SumRefused);
}
static ResumePoint Full(struct QElement* element)
{
    /* Numbers 1, 2 and 3 find room and lead back to Send; 4 finds none, so it ends up here and
       does not get into the sum. */
    CHECK(QueueTimeIsUp(0) && number == kSent + 1);
    /* The call by reference left 6 here, which would make the sum 12. */
    total = 0;
    return Dequeue(queue, &number, kForEver, 0, Taken);
}
static ResumePoint Send(struct QElement* element)
{
    CHECK(++number <= kSent + 1);
    return Enqueue(queue, &number, kForEver, 0, Full, Send);
}

static ResumePoint Wait(struct QElement* element)
{
    if (!IsStopped())
        return WaitFor(0, 1000, Wait);
    SetText(&text, "the state");
    CHECK(!WriteText(file, text));
    /* Send counts up before it sends, so starting from 0 gives 1, 2, 3 and then 4. The call by
       reference has used number as a terminal. */
    number = 0;
    return Send(element);
}

static ResumePoint ReferenceCalled(struct QElement* element)
{
    CHECK(!ReferenceError() && total == 6);
    /* Six clumps are started below, and this one is the seventh. Both counters must be set before
       the first start, since the clumps use them. */
    running = 7;
    refused = 0;
    Start_Near();
    Start_Nearer();
    Start_Away();
    Start_Farther();
    Start_Pour();
    Start_Labour();
    /* Set only behind the starts, so that whoever waits for ready finds the clumps under way
       before stopping the unit. */
    Set_ready(1);
    return Wait(element);
}
static ResumePoint Opened(struct QElement* element)
{
    CHECK(!ReferenceError());
    return CallUnit(tool, TERMINALS(&left, &left, &total, &number), ReferenceCalled);
}
static ResumePoint QuickCalled(struct QElement* element)
{
    CHECK(!CallError() && Quick_total == 3);
    SetPath(&place, "/c/sum.kq");
    return OpenUnit(place, tool, Opened);
}
static ResumePoint SumCalled(struct QElement* element)
{
    CHECK(!CallError() && Sum_total == 3);
    return Call_Quick(1, 2, QuickCalled);
}

ResumePoint Main(struct QElement* element)
{
    SetPath(&file, "/c/state.txt");
    queue = NewQueue(TypeOf_number, kSent);
    Set_ready(0);
    return Call_Sum(1, 2, SumCalled);
}
