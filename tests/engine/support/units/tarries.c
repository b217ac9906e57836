/*
 * Leads one clump through waits for UDP datagrams, an occurrence, a queue element and notifier
 * values, in that order. A step stores the next step in resumePoint before it starts a wait, then
 * returns 0 if the clump is parked, or the next step if the answer is there at once. The next step
 * asks IsStopped, because a stopped clump arrives there too, and checks what the wait left in the
 * shared variables. End releases the handles and reports.
 */
#include "Checks.h"
#include "Queues.h"
#include "tarries.h"

enum { kAnswersLater = 55, kTimeIsUp = 56, kMoment = 5, kLocalHost = 0x7F000001 };
enum { kAtDoor = 1, kForBeat, kForElement, kForBell, kForBells };

/* The time-out of a wait. The wait that is to last until the unit is stopped has none. */
static int Moment(int which)
{
    /* Told before the wait begins, so that it names the wait the clump is about to enter. With
       longest 3, the wait for an element gets -1 and the others 5. */
    Set_waiting(which);
    return Get_longest() == which ? -1 : kMoment;
}
static struct QueueWait* Wait(void) { return (struct QueueWait*)wait; }
static struct QueueWait* Listener(void) { return (struct QueueWait*)listener; }

static ResumePoint End(struct QElement* element)
{
    DisposeQueueWait(Wait());
    DisposeQueueWait(Listener());
    UninitSeqCountMap(&history);
    DeallocOccurHdlr(alarm);
    if (beat)
        DeallocOccur(beat);
    wait = listener = alarm = beat = 0;
    return ChecksAreDone();
}

/* -- Notifiers, each with its last value */

static ResumePoint HearSeveral(int milliseconds, ResumePoint (*next)(struct QElement*))
{
    /* A stop is to fire the listener's handler and so wake the clump. If this call answers with
       nonzero, the wait isn't begun and next runs at once. */
    if (RTSetCleanupProc(FireOccurHdlr, (void*)Listener()->waiter, kWhenClumpIsStopped))
        return next;
    gElement->resumePoint = next;
    const int answer = NotifierWaitManyWithHist(gElement, (unsigned*)(*keys)->items, 2, milliseconds, MAP, TypeOf_number, &heard, Listener(), 0, &history, &keys, &rang);
    /* A nonzero answer means that the wait is over already, and is kept in error, where the checks
       look for it. After 0 the clump may be running on another thread, so nothing more is touched. */
    return answer ? Listener()->error = answer, next : 0;
}
static void LeaveBells(void)
{
    NotifierSpecialTimeoutForMultiple(bell, Listener()->occurrence);
    NotifierSpecialTimeoutForMultiple(other, Listener()->occurrence);
}
static ResumePoint HeardNoneOfThem(struct QElement* element)
{
    LeaveBells();
    CHECK(IsStopped() || Listener()->unsatisfied);
    return End;
}
static ResumePoint HeardSeveral(struct QElement* element)
{
    if (IsStopped())
        return End;
    /* The history has bell's 7 as heard, so just the new 8 of other comes back: one value and one
       refnum, although two notifiers were asked. */
    CHECK(Listener()->error == kGoesOn && HAS(heard, 1, 8) && rang && (*rang)->size[0] == 1 && (*rang)->items[0] == (int)other);
    return HearSeveral(Moment(kForBells), HeardNoneOfThem);
}
static ResumePoint HeardAnew(struct QElement* element)
{
    if (IsStopped())
        return End;
    CHECK(Listener()->error == kGoesOn && number == 7);
    number = 8;
    CHECK(!NotifierSend(gElement, other, &number, MAP, TypeOf_number, 0));
    CHECK(!InitArray(MAP, TypeOf_number, &number, &keys, 1, (int[]){2}));
    (*keys)->items[0] = bell;
    (*keys)->items[1] = other;
    return HearSeveral(-1, HeardSeveral);
}
static ResumePoint Hear(int milliseconds, ResumePoint (*next)(struct QElement*))
{
    if (RTSetCleanupProc(FireOccurHdlr, (void*)Listener()->waiter, kWhenClumpIsStopped))
        return next;
    gElement->resumePoint = next;
    const int answer = NotifierWaitWithHist(gElement, bell, &number, milliseconds, Listener(), 1, 0, &history);
    return answer ? Listener()->error = answer, next : 0;
}
static ResumePoint RangAgain(struct QElement* element)
{
    if (IsStopped())
        return End;
    CHECK(Listener()->unsatisfied == 1);  /* the clump has had that value already, until its history is reset */
    number = 0;
    /* Setting bell's count back to 0 makes the old 7 count as new, so HeardAnew gets it without
       another send. */
    CHECK(!SetSeqNumIntoSeqCountMap(bell, 0, &history));
    return Hear(-1, HeardAnew);
}
static ResumePoint Rang(struct QElement* element)
{
    if (IsStopped())
        return End;
    CHECK(Listener()->error == kGoesOn && number == 7);
    return Hear(Moment(kForBell), RangAgain);
}
static ResumePoint WaitForBells(void)
{
    NotifierObtain(gElement, 0, MAP, TypeOf_number, 1, 0, &bell, 0);
    NotifierObtain(gElement, 0, MAP, TypeOf_number, 1, 0, &other, 0);
    listener = (unsigned)NewQueueWait(NotifierTimeout);
    history = 0;
    number = 7;
    /* Sent before the clump listens: the notifier keeps its last value, so the first wait finds
       the 7. */
    if (!CHECK(bell && other && listener && !NotifierSend(gElement, bell, &number, MAP, TypeOf_number, 0)))
        return End;
    number = 0;
    return Hear(-1, Rang);
}

/* -- Queues, whose elements aren't removed */

static ResumePoint Look(int milliseconds, ResumePoint (*next)(struct QElement*))
{
    if (RTSetCleanupProc(FireOccurHdlr, (void*)Wait()->waiter, kWhenClumpIsStopped))
        return next;
    gElement->resumePoint = next;
    const int answer = QueuePreview(gElement, queue, &number, milliseconds, Wait(), 1);
    return answer ? Wait()->error = answer, next : 0;
}
static ResumePoint SawElement(struct QElement* element)
{
    if (IsStopped())
        return End;
    CHECK(number == 5);
    /* Cleared so that the 5 has to come from this second look, whose time-out is 0. */
    number = 0;
    CHECK(QueuePreview(gElement, queue, &number, 0, Wait(), 1) == kGoesOn && number == 5);  /* the element is still there */
    return WaitForBells();
}
static ResumePoint SawNone(struct QElement* element)
{
    if (IsStopped())
        return End;
    CHECK(Wait()->unsatisfied == 1);
    number = 5;
    /* Starts at 7 so that the check shows that the call has written 0: the queue has room for 2
       and loses nothing. */
    unsigned char hasLost = 7;
    CHECK(!QueueLossyEnqueue(gElement, queue, &number, &hasLost, 0) && !hasLost);
    number = 0;
    return Look(-1, SawElement);
}
static ResumePoint WaitForElement(void)
{
    queue = NewQueue(TypeOf_number, 2);
    wait = (unsigned)NewQueueWait(QueueTimeoutRead);
    return CHECK(queue && wait) ? Look(Moment(kForElement), SawNone) : End;
}

/* -- An occurrence that is set at a given time, and a waiter that counts the occurrences */

static ResumePoint AwaitBeat(int milliseconds, ResumePoint (*next)(struct QElement*))
{
    if (RTSetCleanupProc(FireOccurHdlr, (void*)alarm, kWhenClumpIsStopped))
        return next;
    gElement->resumePoint = next;
    begun = MilliSecs();
    /* A negative time schedules no occurrence, so one that is set already, or a stop, has to end
       the wait. Otherwise beat is due at begun + milliseconds. */
    return OnOccurrenceAndOccurAtTimeForExec(alarm, 0, milliseconds < 0 ? 0 : beat, begun + milliseconds, gElement) ? next : 0;
}
static ResumePoint HeardThird(struct QElement* element)
{
    if (IsStopped())
        return End;
    CHECK(!HandlerTimedOut(alarm) && MilliSecs() - begun >= kMoment);
    return WaitForElement();
}
static ResumePoint HeardSecond(struct QElement* element) { return IsStopped() ? End : AwaitBeat(Moment(kForBeat), HeardThird); }
static ResumePoint HeardFirst(struct QElement* element) { return IsStopped() ? End : AwaitBeat(-1, HeardSecond); }
static ResumePoint WaitForBeat(void)
{
    beat = AllocOccur();
    alarm = AllocOccurHdlrStrict(beat, EnQRunQ, gElement);
    /* Two occurrences before the first wait: the first two waits use up one each. A handler that
       kept just one would leave the second wait without an end. */
    if (!CHECK(beat && alarm && !Occur(beat) && !Occur(beat)))
        return End;
    return AwaitBeat(-1, HeardFirst);
}

/* -- Datagrams */

static int OpenDoor(unsigned* conn, unsigned short* at)
{
    struct { unsigned words[8], address[20]; } record = {{0}};
    return UDPOpenCover(&record, 1000, 0, 0, conn, at);
}
static ResumePoint Receive(int milliseconds, ResumePoint (*next)(struct QElement*))
{
    /* The record and the variables it points to live outside this function, because the read may
       fill them after it has returned. */
    letter = (struct Letter){(unsigned)&text, (unsigned)&host, (unsigned)&port, 0, (unsigned)gElement};
    gElement->resumePoint = next;
    const int answer = UDPReadCover(&letter, ear, 100, milliseconds);
    return answer == kAnswersLater ? 0 : next;
}
/* Asks for the name of a service in a place where there are no services. */
struct Lookup { struct QElement* clump; int error; unsigned words[30]; };
static ResumePoint FoundNoService(struct QElement* element)
{
    /* The record's address travels in lookup, since the local variable of Received is gone by this
       step. The error is read before the record is freed. */
    struct Lookup* const asked = (struct Lookup*)lookup;
    CHECK(IsStopped() || asked->error);
    DSDisposePtr(asked);
    CHECK(!NCClose(ear) && !NCClose(mouth));
    return IsStopped() ? End : WaitForBeat();
}
static ResumePoint Received(struct QElement* element)
{
    if (IsStopped())
        return End;
    CHECK(!letter.failure && IsText(text, "hello") && host == kLocalHost && port == mouthPort);
    struct Lookup* const asked = DSNewPClr(sizeof *asked);
    lookup = (unsigned)asked;
    /* The record has to name the clump, and the clump its next step, before the call, since the
       answer can come before the call returns. */
    asked->clump = gElement;
    gElement->resumePoint = FoundNoService;
    const int answer = UDPWriteCoverWithLookup(asked, 1000, text, mouth, kLocalHost, text);
    if (answer == kAnswersLater)
        return 0;  /* the clump may have gone on already on another thread, and the record may be freed */
    asked->error = answer;
    return FoundNoService;
}
static ResumePoint ReceivedNone(struct QElement* element)
{
    if (IsStopped())
        return End;
    struct { unsigned words[8], address[20], more[2]; } record = {{0}};
    CHECK(letter.failure == kTimeIsUp && !TextLength(text) && !host && !port);
    SetText(&text, "hello");
    CHECK(!UDPWriteCover(&record, 1000, text, mouth, kLocalHost, earPort));
    return Receive(-1, Received);
}

ResumePoint Main(struct QElement* element)
{
    CHECK(!OpenDoor(&ear, &earPort) && !OpenDoor(&mouth, &mouthPort) && earPort && earPort != mouthPort);
    return Receive(Moment(kAtDoor), ReceivedNone);
}
