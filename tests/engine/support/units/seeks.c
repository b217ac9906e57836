#include "seeks.h"

enum { kInProgress = 55, kWithoutLimit = -1 };

struct Lookup {
    struct QElement* element;
    int error;
    unsigned conn, timer[3];
    const unsigned short* localPort;
    unsigned* opened;
    struct LStr** address;
    unsigned port;
    unsigned result;
};

void* RT_ROUTINE(17, 3)(unsigned size);
int RT_ROUTINE(17, 1)(void* pointer);
int RT_ROUTINE(11, 6)(struct Lookup*, int milliseconds, const unsigned short* localPort, struct LStr** service, unsigned* conn, struct LStr** address);

static ResumePoint End(struct QElement* element)
{
    Set_error(((struct Lookup*)block)->error);
    RT_ROUTINE(17, 1)((void*)block);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    struct Lookup* const lookup = RT_ROUTINE(17, 3)(sizeof *lookup);
    block = (unsigned)lookup;
    lookup->element = element;
    element->resumePoint = End;
    const int error = RT_ROUTINE(11, 6)(lookup, kWithoutLimit, 0, Get_service(), &lookup->result, 0);
    if (error == kInProgress)
        return 0;  /* it may go on already */
    lookup->error = error;
    return End;
}
