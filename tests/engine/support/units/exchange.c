/*
 * Passes the numbers 1, 2, 3 and so on through a queue from one clump to another and checks that
 * they arrive in order. Main obtains the queue and both waits, starts the receiver and then goes
 * on as the sender. The clumps share the queue and the counters, and running holds how many of
 * them are still at work.
 */
#include "exchange.h"
#include "Queues.h"

static struct QueueWait* Sender(void) { return (struct QueueWait*)sender; }
static struct QueueWait* Receiver(void) { return (struct QueueWait*)receiver; }

static ResumePoint Send(struct QElement* element);

/* Sends a number again if there was no memory for it. */
static ResumePoint Sent(struct QElement* element)
{
    sent += !HadNoMemory(Sender());
    return Send;
}

static ResumePoint Send(struct QElement* element)
{
    if (sent == Get_count() || IsStopped()) {
        DisposeQueueWait(Sender());
        return ClumpIsDone(&running);
    }
    /* sent counts deliveries, so a retry after lack of memory sends the same number again. */
    number = sent + 1;
    return Enqueue(numbers, &number, -1, Sender(), Send, Sent);
}

ResumePoint Main(struct QElement* element)
{
    unsigned char isNew;
    unsigned queue;
    QueueObtain(gElement, 0, gDataSpace->typeMap, TypeOf_number, 1, &isNew, &queue, 3, 0);
    numbers = queue;
    Set_queue(queue);
    sent = taken = 0;
    /* The sender and the receiver. It is set before Start_Receive, since the receiver may finish
       first. */
    running = 2;
    Set_total(0);
    sender = (unsigned)NewQueueWait(QueueTimeoutWrite);
    receiver = (unsigned)NewQueueWait(QueueTimeoutRead);
    /* The receiver has not been started yet, so both waits can be disposed here. */
    if (!queue || !sender || !receiver) {
        DisposeQueueWait(Sender());
        DisposeQueueWait(Receiver());
        return StopWith(kNoMemory, 0);
    }
    Start_Receive();
    return Send;
}

static ResumePoint Released(struct QElement* element)
{
    if (HadNoMemory(Receiver()) && !IsStopped())
        return Dequeue(numbers, &received, -1, Receiver(), Released);
    Set_released(Receiver()->invalidated);
    DisposeQueueWait(Receiver());
    return ClumpIsDone(&running);
}

static ResumePoint TimedOut(struct QElement* element)
{
    if (HadNoMemory(Receiver()) && !IsStopped())
        return Dequeue(numbers, &received, 5, Receiver(), TimedOut);
    /* An unsatisfied wait counts as a timeout unless the queue was invalidated: 1 - 0 gives 1, 1 -
       1 gives 0. */
    Set_timeouts(Receiver()->unsatisfied - Receiver()->invalidated);
    if (Get_end() && !IsStopped()) {
        /* Counted before the clump starts, so that running can't reach zero while End is still to
           run. */
        __atomic_add_fetch(&running, 1, __ATOMIC_ACQ_REL);
        Start_End();
    }
    return Dequeue(numbers, &received, -1, Receiver(), Released);
}

static ResumePoint Received(struct QElement* element)
{
    if (HadNoMemory(Receiver()) && !IsStopped())
        return Dequeue(numbers, &received, -1, Receiver(), Received);
    /* taken goes up here and is then the number expected: after 1 and 2, a 4 fails against 3 and
       ends the receiver. */
    if (IsStopped() || Receiver()->unsatisfied || received != ++taken) {
        DisposeQueueWait(Receiver());
        return ClumpIsDone(&running);
    }
    Set_total(taken);
    /* With a count of 3, the numbers 1 and 2 lead to another wait without limit. After 3 nothing
       more is sent, so a wait of 5 runs out and leads to TimedOut. */
    return Dequeue(numbers, &received, taken < Get_count() ? kForEver : 5, Receiver(), taken < Get_count() ? Received : TimedOut);
}

ResumePoint Receive(struct QElement* element) { return Dequeue(numbers, &received, -1, Receiver(), Received); }

/* Deletes the queue as soon as the other clump waits for it. */
ResumePoint End(struct QElement* element)
{
    int readers = 0;
    QueueStatus(gElement, numbers, 0, &readers, 0, 0, 0, 0, -1, 0, 0, 0);
    /* Comes back here until a reader waits, so that the release meets a waiting Dequeue. */
    if (!readers && !IsStopped())
        return End;
    QueueRelease1(gElement, numbers, 0, 0, 0, -1, 0, 0);
    return ClumpIsDone(&running);
}
