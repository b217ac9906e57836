/*
 * One sender queues texts of one letter while two takers append them to a common text; letters
 * sent minus letters taken gives the loss. Send prepares the shared state before it starts the
 * takers. The sender ends first, and the last taker sets the result.
 */
#include "unitfile/Files.h"
#include "unitfile/Queues.h"
#include "reaps.h"

typedef ResumePoint (*Function)(struct QElement*);

static ResumePoint Sent(struct QElement* element);
static ResumePoint Again(struct QElement* element) { return Enqueue(queue, &word, kForEver, 0, Again, Sent); }
static ResumePoint Sent(struct QElement* element)
{
    sent++;
    SetText(&word, "x");
    return IsStopped() ? ClumpIsDone(&running) : Again(element);
}

static ResumePoint TakeNext(struct LStr*** heard, unsigned char* isLast, Function taken)
{
    *isLast = running <= 2;
    /* With `running` at 2 or less the sender has ended, as takers end only after seeing this.
       Nothing new can arrive then, so the queue is emptied without waiting. */
    return Dequeue(queue, heard, *isLast ? 0 : 500, 0, taken);
}
static ResumePoint End(void)
{
    if (__atomic_sub_fetch(&running, 1, __ATOMIC_SEQ_CST))
        return 0;
    Set_lost(sent - TextLength(text));
    return RunIsDone();
}
static ResumePoint Append(struct LStr*** heard, unsigned char* isLast, Function taken)
{
    if (QueueTimeIsUp(0))
        return *isLast ? End() : TakeNext(heard, isLast, taken);
    /* `isTaken` locks `text`. If the other taker holds it, returning `taken` runs this step again
       later, with the text still in *heard, instead of blocking. */
    if (__atomic_exchange_n(&isTaken, 1, __ATOMIC_ACQUIRE))
        return taken;
    AddText(&text, *heard);
    Set_taken(TextLength(text));
    __atomic_store_n(&isTaken, 0, __ATOMIC_RELEASE);
    return TakeNext(heard, isLast, taken);
}

static ResumePoint Mine(struct QElement* element) { return Append(&mine, &isMineLast, Mine); }
static ResumePoint Theirs(struct QElement* element) { return Append(&theirs, &isTheirsLast, Theirs); }
ResumePoint Take(struct QElement* element) { return TakeNext(&mine, &isMineLast, Mine); }
ResumePoint TakeToo(struct QElement* element) { return TakeNext(&theirs, &isTheirsLast, Theirs); }

ResumePoint Send(struct QElement* element)
{
    Set_lost(-1);
    SetText(&text, "");
    SetText(&word, "x");
    isTaken = sent = 0;
    running = 3;
    queue = NewQueue(TypeOf_word, 10);
    Start_Take();
    Start_TakeToo();
    return Again(element);
}
