/*
 * Shows a two-button dialog with the question and, once it is answered, stores the answer and
 * frees the request.
 */
#include "asks.h"
#include "Requests.h"

enum { kTwoButtonDialog = 2 };

static ResumePoint Answered(struct QElement* element)
{
    struct Request* const request = (struct Request*)block;
    Set_answer(*(unsigned char*)&request->own[1]);
    DSDisposePtr(request);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    struct Request* const request = DSNewPClr(sizeof *request);
    block = (unsigned)request;
    request->reserved = (unsigned)Get_question();  /* the buttons have their usual labels */
    /* The answer is written inside the request itself, so it must live until Answered has read it. */
    request->own[0] = (unsigned)&request->own[1];
    return Ask(request, kTwoButtonDialog, Answered);
}
