#include "opens.h"
#include "Variables.h"

/* These functions return the first error. */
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
    return SharedVariableDynamicOpenCallback(23779, &found, gDataSpace, TypeOf_moved, TypeOf_opened, readAndWrite, 0, occurrence, timeout, &isError);
}

static int Move(void)
{
    unsigned occurrence = 0;
    const unsigned variable = object;
    int timeout = 0, isError = 0, error;
    moved = Get_number();
    if ((error = SharedVariableDynamicWriteCallback(0, 23782, &variable, gDataSpace, TypeOf_moved, 0, &moved, &occurrence, &timeout, &isError)))
        return error;
    moved = 0;
    error = SharedVariableDynamicReadCallback(0, 23781, &variable, gDataSpace, TypeOf_moved, 0, 0, &moved, 0, &occurrence, &timeout, &isError);
    Set_found(moved);
    return error;
}

static ResumePoint Close(int error)
{
    if (reference)
        GMCloseSesn((void*)reference);
    Set_failed(error);
    return RunIsDone();
}

/* Some variables take their time to open. */
static ResumePoint Finish(struct QElement* element)
{
    const unsigned variable = object;
    int isError = 0;
    const int error = SharedVariableDynamicFinishSyncOpenCallback(&variable, gDataSpace, TypeOf_moved, TypeOf_opened, 3, &isError);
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
        return WaitFor(NewWaiter(occurrence), timeout < 0 ? kForEver : timeout, Finish);
    return Close(error ? error : Move());
}
