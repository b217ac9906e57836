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

static ResumePoint End(struct QElement* element)
{
    Set_error(((struct Lookup*)block)->error);
    DSDisposePtr((void*)block);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    struct Lookup* const lookup = DSNewPClr(sizeof *lookup);
    block = (unsigned)lookup;
    lookup->element = element;
    struct LStr **const service = Get_service(), **const machine = Get_machine();  /* read before the clump notes where it goes on */
    element->resumePoint = End;
    const int error = TCPOpenConCoverWithLookup(lookup, kWithoutLimit, 0, service, &lookup->result, machine);
    if (error == kInProgress)
        return 0;  /* another thread may run the clump already */
    lookup->error = error;
    return End;
}
