#include "unitfile/Queues.h"
#include "words.h"

static const char kWords[][8] = {"These", "words", "went", "through", "a", "queue"};
enum { kCount = sizeof kWords / sizeof kWords[0] };

static struct QueueWait* Sender(void) { return (struct QueueWait*)sender; }
static struct QueueWait* Taker(void) { return (struct QueueWait*)taker; }

/* Goes on with SendNext when there was no room, and has to try again. */
static ResumePoint SendNext(struct QElement* element);
static ResumePoint Sent(struct QElement* element)
{
    sent++;
    return SendNext(element);
}
static ResumePoint SendNext(struct QElement* element)
{
    if (sent == kCount || IsStopped()) {
        DisposeQueueWait(Sender());
        return ClumpIsDone(&running);
    }
    SetText(&word, kWords[sent]);
    return Enqueue(queue, &word, kForEver, Sender(), SendNext, Sent);
}

ResumePoint Send(struct QElement* element)
{
    queue = NewQueue(TypeOf_word, 2);
    sender = (unsigned)NewQueueWait(QueueWasFull);
    sent = taken = 0;
    running = 2;
    Start_Take();
    return SendNext(element);
}

static ResumePoint Heard(struct QElement* element)
{
    if (!IsStopped()) {
        Print("%H", heard);
        if (++taken < kCount)
            return Dequeue(queue, &heard, kForEver, Taker(), Heard);
    }
    DisposeQueueWait(Taker());
    return ClumpIsDone(&running);
}

ResumePoint Take(struct QElement* element)
{
    taker = (unsigned)NewQueueWait(QueueWasEmpty);
    return Dequeue(queue, &heard, kForEver, Taker(), Heard);
}
