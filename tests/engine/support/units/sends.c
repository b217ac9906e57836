#include "sends.h"
#include "Streams.h"

static ResumePoint Rest(struct QElement* element) { return IsStopped() ? CloseEnd(0) : WaitFor(NewWaiter(0), -1, Rest); }

static ResumePoint Send(struct QElement* element)
{
    const unsigned stream = end;
    while (at < Get_count() && !IsStopped()) {
        unsigned char isFull = 0, mustWait = 0;
        unsigned wait = 0;
        int isError = 0;
        const int error = Fill(at) ? kNoMemory : SharedVariableDynamicWriteWithTimeoutCallback(1, &stream, gDataSpace, ElementType(), 0, Element(), &isFull, &mustWait, &wait, &isError);
        if (error)
            return CloseEnd(error);
        if (isFull) {
            room = room ? room : NewWaiter(wait);
            return WaitFor(room, -1, Send);
        }
        Set_sent(++at);
    }
    return Rest;
}

ResumePoint Main(struct QElement* element)
{
    int isError = 0;
    Set_sent(0);
    room = at = 0;
    int error = OpenEnd("fq.dex:/out", kWrites);
    if (!error) {
        const unsigned stream = end;
        error = PutText(&place, "/in");
        error = error ? error : LinkStreamCallback(&stream, gDataSpace, &place, &isError);
    }
    return error ? CloseEnd(error) : Send(element);
}
