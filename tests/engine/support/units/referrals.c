/*
 * Calls one opened unit three times: with an output terminal, without it, and by hand with records
 * built in memory. Control passes from Main through Opened, LeaveOut and CallAsNodesDo to Called,
 * each step continuing after the one before. After a stop the checks on `count` are waived, as a
 * call may not have run.
 */
#include "Checks.h"
#include "unitfile/References.h"
#include "referrals.h"

enum { kRecursion = 1042, kOutput = 0x20000000 };

/* What a node has in its data space: the record as it was compiled, the record of the present call, and the state of that call. */
struct Calls {
    struct { struct KQParamTable table; struct KQParam terminals[1]; } pristine, working;
    struct { unsigned reference, reserved; int error; } status;
};
/* The address is kept as an unsigned number, so it must fit into one. */
static struct Calls* Records(void) { return (struct Calls*)calls; }

static ResumePoint Called(struct QElement* element)
{
    /* The element still points into the records, so both links are cleared before the memory is
       freed. */
    METHOD_OF(gElement) = 0;
    gElement->paramTable = 0;
    CHECK(!KQRefFinishNativeCall(tool));
    CHECK(IsStopped() || count > 0);
    CloseUnit(&tool);
    DSDisposePtr(Records());
    return ChecksAreDone();
}

static ResumePoint CallAsNodesDo(struct QElement* element)
{
    CHECK(IsStopped() || !count);
    struct DSHeader** dataSpace = 0;
    if (IsStopped() || !CHECK(!ReferenceError() && !KQRefPrepNativeCall(tool, &dataSpace)))
        return ChecksAreDone();
    struct DSHeader* const callee = *dataSpace;
    struct Calls* const its = DSNewPClr(sizeof *its);
    calls = (unsigned)its;
    BeginTerminals(&its->pristine.table, 1);
    its->pristine.table.keepsHeldUnits = (unsigned)&its->status;
    its->pristine.terminals[0] = (struct KQParam){&count, kOutput | sizeof count};
    CHECK(!IsAdaptiveInplaceness(callee->owner, 0, 0, 0) && IsAdaptiveInplaceness(callee->owner, 0, 0, 1));
    /* This unit is running already, so preparing a call to its own data space must fail, both in
       the return value and in the status. */
    CHECK(CBRPrepareCall(0, gDataSpace->owner, gDataSpace, &its->working, &its->pristine, 0, 0, 0) == kRecursion && its->status.error == kRecursion);
    unsigned inputs = 1;
    /* Must clear the error left by the failed attempt and keep `inputs` at 1. */
    CHECK(!CBRHandleNonStomperCallingStomper(callee->owner, &its->working, &its->pristine, &inputs) && inputs == 1 && !its->status.error);
    /* Cleared so that the check after the next call proves that the address was copied from
       `pristine`. */
    its->working.terminals[0].value = 0;
    CHECK(!CBRPrepareCall(tool, callee->owner, gDataSpace, &its->working, &its->pristine, 0, &inputs, 0) && its->status.reference == tool);
    CHECK(its->working.terminals[0].value == &count);
    count = 0;
    /* The callee is given its terminals and its caller through the element, so both must be set
       before it is entered. */
    gElement->paramTable = &its->working.table;
    METHOD_OF(gElement) = (unsigned)callee;
    return EnterDataSpace(callee, Called);
}

/* An output that the call leaves out isn't written, also if the call before had it. */
static ResumePoint LeaveOut(struct QElement* element)
{
    CHECK(IsStopped() || count > 0);
    /* The next step expects this 0 to be unchanged. */
    count = 0;
    return CallUnit(tool, 0, 0, CallAsNodesDo);
}

static ResumePoint Opened(struct QElement* element) { return CallUnit(tool, TERMINALS(&count), LeaveOut); }

ResumePoint Main(struct QElement* element)
{
    SetPath(&place, "/c/tally.kq");
    return OpenUnit(place, tool, Opened);
}
