#include "unitfile/Queues.h"

#include "words.h"

static const char kWords[][8] = {"These", "words", "went", "through", "a", "queue"};
enum { kCount = sizeof kWords / sizeof kWords[0] };

static ResumePoint SendNext(struct QElement* element);
static ResumePoint Sent(struct QElement* element)
{
    sent++;
    return SendNext(element);
}
/* Also runs when the program has just been stopped, so it only sends: a next word would replace the one that is still here. */
static ResumePoint SendWord(struct QElement* element) { return Enqueue(queue, &word, kForEver, 0, SendWord, Sent); }
static ResumePoint SendNext(struct QElement* element)
{
    if (sent == kCount || IsStopped())
        return ClumpIsDone(&running);
    SetText(&word, kWords[sent]);
    return SendWord(element);
}

ResumePoint Send(struct QElement* element)
{
    queue = NewQueue(TypeOf_word, 2);
    sent = taken = 0;
    running = 2;
    Start_Take();
    return SendNext(element);
}

static ResumePoint Heard(struct QElement* element)
{
    if (QueueTimeIsUp(0))  /* nothing came, because the program is stopped */
        return ClumpIsDone(&running);
    Print("%H", heard);
    return ++taken < kCount ? Dequeue(queue, &heard, kForEver, 0, Heard) : ClumpIsDone(&running);
}

ResumePoint Take(struct QElement* element) { return Dequeue(queue, &heard, kForEver, 0, Heard); }
