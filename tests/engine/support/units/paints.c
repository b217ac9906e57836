#include "paints.h"
#include "Requests.h"

enum { kRead, kWrite, kCall };  /* what the first terminal says */
enum { kReadOrWrite = 4, kControlClass = 6, kColour = 0x6332000, kMethodOfControls = 0x6333000 };

/* The record belongs to the unit, because an answer may come after the unit was stopped. */
struct Work {
    struct Request request;
    struct {
        unsigned flags, id, descriptor, type, ownFlags[2];
        void* data;
        unsigned reserved;
    } colourEntry;
};
_Static_assert(sizeof(struct Work) == 26 * 4, "block lacks room");

static struct Work* WorkOf(void) { return (struct Work*)&block; }

static ResumePoint Answered(struct QElement* element)
{
    struct Request* const request = &WorkOf()->request;
    if (IsStopped() && request->reply)
        KillJQObjAsyncRef(request->reply);
    Set_error(request->error || Get_operation() == kCall ? request->error : (int)request->own[6]);
    Set_painted(block.a26);
    Set_reason((struct LStr**)request->errorText);
    request->errorText = 0;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    struct Work* const work = WorkOf();
    unsigned* const own = work->request.own;
    const int isCall = Get_operation() == kCall;
    work->request.reply = 0;
    block.a26 = Get_colour();
    work->colourEntry.flags = Get_operation() == kRead;
    work->colourEntry.id = kColour;
    work->colourEntry.type = Get_type();
    work->colourEntry.data = &block.a26;
    own[0] = kControlClass;
    own[1] = Get_ref();
    own[2] = (unsigned)gDataSpace->unit;
    own[3] = (unsigned)Get_control();
    own[4] = isCall ? kMethodOfControls : 1;
    own[5] = isCall ? 1 : (unsigned)&work->colourEntry;
    own[6] = isCall ? (unsigned)&work->colourEntry : 0;
    own[7] = own[8] = own[9] = 0;
    return Ask(&work->request, isCall ? kCallMethod : kReadOrWrite, Answered);
}
