#include "receives.h"
#include "Streams.h"

int RT_ROUTINE(1, 372)(int explicitOnly, const unsigned* stream, struct DSHeader*, int type, int skipTypeCheck, int readTimestamps, void* data, void* time,
                       unsigned char* timedOut, unsigned char* mustWait, unsigned* wait, int* isError);
int RT_ROUTINE(1, 374)(const unsigned* stream, unsigned* occurrence, unsigned char* notLinked, int* isError);

static ResumePoint TryAgain(struct QElement* element);

static ResumePoint Receive(struct QElement* element)
{
    const unsigned stream = end;
    while (at < Get_count() && !IsStopped()) {
        unsigned char isEmpty = 0, mustWait = 0;
        unsigned wait = 0;
        int isError = 0;
        const int error = RT_ROUTINE(1, 372)(1, &stream, gDataSpace, ElementType(), 0, 0, Element(), 0, &isEmpty, &mustWait, &wait, &isError);
        if (error)
            return CloseEnd(error);
        if (isEmpty) {
            news = news ? news : NewWaiter(wait);
            return WaitFor(news, 20, TryAgain);
        }
        if (!IsRight(at))
            Set_wrong(++mistakes);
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
    const int error = RT_ROUTINE(1, 374)(&stream, &occurrence, &notLinked, &isError);
    if (error || IsStopped())
        return CloseEnd(error);
    if (!notLinked)
        return Receive;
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
