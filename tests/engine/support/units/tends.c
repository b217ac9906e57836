/*
 * Checks a mixed set of runtime routines. Four groups of calls run straight through in Main; then
 * the clump puts itself back in the run queue, goes on in MovedOn and waits there for an
 * occurrence it has set itself. Heard frees the handler and ends the run. The next resumePoint is
 * set before each handover, because the clump may go on as soon as it is queued.
 */
#include "Checks.h"
#include "tends.h"

enum { kNothingToDo = 3, kOfNoClass = 1448, kNoProbe = 1035, kAcquire = 1, kNoController = -7, kNotFound = 7 };

static void UseReferences(void)
{
    unsigned control = 0, same = 0, reference = 0;
    DataValueStoreDSInit(gDataSpace);
    CHECK(!JQObjUIDGetImplicitControlRef(gDataSpace->unit, 1, 0, -1, 0, &control) && control);
    CHECK(!JQObjUIDGetImplicitControlRef(gDataSpace->unit, 1, 0, -1, 0, &same) && same == control);
    CHECK(!FlatVectorResize(4, 4, &numbers, SIZED(3)));
    CHECK(!NewDataValueReference(gDataSpace, &reference, &numbers, TypeOf_numbers) && reference);
    CHECK(DataValueReferenceCheckValidityOfDowncast(gDataSpace, &reference, TypeOf_numbers) == kOfNoClass);
    CHECK(!DeleteDataValueReference(gDataSpace, &reference, &numbers, TypeOf_numbers) && (*numbers)->size[0] == 3);
}

/* Calls the node of a plug-in that isn't installed. Only the node's first call shows that. */
static int CallPlugIn(void) { return PlugInDDOGenCodeCallBack(gDataSpace, 0, 0, 0, 0, 0, (char*)&names - (char*)gDataSpace, (char*)&state - (char*)gDataSpace, 0, 0); }
static void UsePlugIn(void)
{
    /* Cleared so that the next call counts as the node's first, which answers 7 where the second
       answers 0. */
    state.isKnown = 0;
    SetText(&names.library, "none.out");
    SetText(&names.routine, "FindNode");
    CHECK(CallPlugIn() == kNotFound && !CallPlugIn());
}

/* Most of these routines serve others: tools that watch the program, or callers, which this unit doesn't have. */
static void AskForNothing(void)
{
    CHECK(UnitAccess(0, gElement, kAcquire) == kNothingToDo && !InitAllocProfStats(gDataSpace->owner) && !GetSetJQInfo(7, 0));
    CHECK(GetToProbeString(gDataSpace->unit, MAP, TypeOf_numbers, &numbers, 1, &text) == kNoProbe && TextLength(text));
    CHECK(TimedLoopIOScanUpdate(0, &number) && number == kNoController);
    SignalFPActivity(gDataSpace);
    KillFPAsyncRef(0);
    DynEventAllocGUIDInfo();
    KQEnt();
    WIsAtRootLevel();
    StopHere("tends");
}

/* The words are stored for the thread, for outside code that is called on it. */
static void KeepWords(void)
{
    void* words[2] = {(void*)7, 0};
    void* const before = GetSetJQInfo(3, 0);
    GetSetJQInfo(2, words);
    /* Code 1 puts 8 into the first word and returns the old 7, code 0 reads the 8, and code 3
       gives the address one word after the one that code 2 stored. */
    CHECK(GetSetJQInfo(1, (void*)8) == (void*)7 && GetSetJQInfo(0, 0) == (void*)8 && GetSetJQInfo(3, 0) == &words[1]);
    /* The array ends with this function, so the earlier pointer is put back. Code 3 gave it one
       word on, hence the 1 taken off. */
    GetSetJQInfo(2, before ? (void**)before - 1 : 0);
}

static ResumePoint Heard(struct QElement* element)
{
    CHECK(IsStopped() || !HandlerTimedOut(ear));
    DeallocOccurHdlr(ear);
    DeallocOccur(beat);
    CHECK(!FlatVectorResize(8, 8, &lots, SIZED(10000)));
    FlagAnxiousDeallocVarProc(gDataSpace);  /* the run's end frees it */
    return ChecksAreDone();
}

static ResumePoint MovedOn(struct QElement* element)
{
    beat = AllocOccur();
    ear = AllocOccurHdlr(beat, EnQRunQ, gElement);
    CHECK(beat && ear);
    gElement->resumePoint = Heard;
    Occur(beat);
    return OnOccurrence(ear, 0) ? Heard : 0;
}

ResumePoint Main(struct QElement* element)
{
    UseReferences();
    UsePlugIn();
    AskForNothing();
    KeepWords();
    gElement->resumePoint = MovedOn;
    EnqPrRunQ(gDataSpace->systemIndex, gElement);
    /* The clump is in the queue already; returning a step here as well would run it twice. */
    return 0;
}
