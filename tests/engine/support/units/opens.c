#include "opens.h"
#include "Variables.h"

int RT_ROUTINE(1, 334)(int flavor, const unsigned* session, struct DSHeader*, int type, int refnumType, const char* options, unsigned, unsigned* occurrence,
                       int* timeout, int* isError);
int RT_ROUTINE(1, 335)(const unsigned* session, struct DSHeader*, int type, int refnumType, unsigned access, int* isError);
int RT_ROUTINE(1, 333)(int explicitOnly, int id, const unsigned* session, struct DSHeader*, int type, int skipTypeCheck, const void* data,
                       unsigned* occurrence, int* timeout, int* isError);
int RT_ROUTINE(1, 332)(int explicitOnly, int id, const unsigned* session, struct DSHeader*, int type, int skipTypeCheck, int readTimestamps, void* data,
                       void* time, unsigned* occurrence, int* timeout, int* isError);

/* These give the first error. */
static int Open(unsigned* occurrence, int* timeout)
{
    unsigned refnum = 0, found = 0;
    int isError = 0;
    const char readAndWrite[] = {1, 1};
    AddClass(0, "Variable");
    AddClass(1, "FileVariable");
    AddClass(2, "IOVariable");
    AddClass(3, "NetworkVariable");
    AddClass(4, "WSQVariable");
    const int error = OpenAddress(classes.records, *Get_address(), TypeOf_opened, &refnum, &found);
    opened = reference = refnum;
    object = found;
    if (error)
        return error;
    return RT_ROUTINE(1, 334)(23779, &found, gDataSpace, TypeOf_moved, TypeOf_opened, readAndWrite, 0, occurrence, timeout, &isError);
}

static int Move(void)
{
    unsigned occurrence = 0;
    const unsigned variable = object;
    int timeout = 0, isError = 0, error;
    moved = Get_number();
    if ((error = RT_ROUTINE(1, 333)(0, 23782, &variable, gDataSpace, TypeOf_moved, 0, &moved, &occurrence, &timeout, &isError)))
        return error;
    moved = 0;
    error = RT_ROUTINE(1, 332)(0, 23781, &variable, gDataSpace, TypeOf_moved, 0, 0, &moved, 0, &occurrence, &timeout, &isError);
    Set_found(moved);
    return error;
}

static ResumePoint Close(int error)
{
    if (reference)
        RT_ROUTINE(1, 345)(reference);
    Set_failed(error);
    return RunIsDone();
}

/* Some variables take their time to open. */
static ResumePoint Finish(struct QElement* element)
{
    const unsigned variable = object;
    int isError = 0;
    const int error = RT_ROUTINE(1, 335)(&variable, gDataSpace, TypeOf_moved, TypeOf_opened, 3, &isError);
    return Close(error ? error : Move());
}

ResumePoint Main(struct QElement* element)
{
    unsigned occurrence = 0;
    int timeout = 0;
    Set_found(0);
    reference = object = 0;
    const int error = Open(&occurrence, &timeout);
    if (!error && occurrence)
        return WaitFor(NewWaiter(occurrence), timeout, Finish);
    return Close(error ? error : Move());
}
