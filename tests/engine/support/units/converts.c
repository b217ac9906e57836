/*
 * Sends a single request whose fields come from the inputs, and outputs what its errorText field
 * holds afterwards.
 */
#include "converts.h"
#include "Requests.h"

enum { kKnownDialog = 8 };

static ResumePoint Answered(struct QElement* element)
{
    struct Request* const request = (struct Request*)block;
    Set_answer((int)request->errorText);
    DSDisposePtr(request);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    struct Request* const request = DSNewPClr(sizeof *request);
    block = (unsigned)request;
    request->reserved = Get_records();
    request->error = Get_question();
    /* A mark and not an address: the answer is 7 if nothing writes to the field. */
    request->errorText = (void*)7;
    return Ask(request, kKnownDialog, Answered);
}
