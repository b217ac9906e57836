/*
 * Waits until its stream end is linked, then reads elements and checks each by its index. Receive
 * leaves whenever the stream is empty and comes back through TryAgain, so its counters must live
 * outside it. The expected count, an error or a stop closes the end.
 */
#include "receives.h"
#include "Streams.h"

static ResumePoint TryAgain(struct QElement* element);

static ResumePoint Receive(struct QElement* element)
{
    const unsigned stream = end;
    while (at < Get_count() && !IsStopped()) {
        unsigned char isEmpty = 0, mustWait = 0;
        unsigned wait = 0;
        int isError = 0;
        const int error = SharedVariableDynamicReadWithTimeoutCallback(1, &stream, gDataSpace, ElementType(), 0, 0, Element(), 0, &isEmpty, &mustWait, &wait, &isError);
        if (error)
            return CloseEnd(error);
        if (isEmpty) {
            /* One waiter, made at the first empty read, serves for all later ones in this run. */
            news = news ? news : NewWaiter(wait);
            return WaitFor(news, 20, TryAgain);
        }
        if (!IsRight(at))
            Set_wrong(++mistakes);
        /* `vain` counts the waits since the last element, not those of the whole run. */
        Set_timeouts(vain = 0);
        Set_received(++at);
    }
    return CloseEnd(0);
}

static ResumePoint TryAgain(struct QElement* element)
{
    Set_timeouts(++vain);
    return Receive;
}

static ResumePoint Link(struct QElement* element)
{
    const unsigned stream = end;
    unsigned occurrence = 0;
    unsigned char notLinked = 0;
    int isError = 0;
    const int error = WaitUntilLinkedStreamCallback(&stream, &occurrence, &notLinked, &isError);
    if (error || IsStopped())
        return CloseEnd(error);
    if (!notLinked)
        return Receive;
    /* The waiter is made before readiness is announced, so that somebody is listening when the
       other side acts on it. */
    linked = linked ? linked : NewWaiter(occurrence);
    Set_ready(1);
    return WaitFor(linked, -1, Link);
}

ResumePoint Main(struct QElement* element)
{
    Set_received(0);
    Set_wrong(0);
    Set_timeouts(0);
    Set_ready(0);
    linked = news = at = vain = mistakes = 0;
    const int error = OpenEnd("fq.dex:/in", kReads);
    return error ? CloseEnd(error) : Link(element);
}
