/* Connects a unit's code with the tools that watch it: nodes, where it can be stopped, and the part that
   panels and the debugger take in calls. UnitCode.h includes this file. */
#pragma once

/* -- Nodes, where a clump can be stopped. The engine reads the first members; it calls this record SStepArgs. */
struct NodeStop {
    int reserved, goOn, abort;  /* offsets in the code */
    unsigned stage;
    int wire, wires, node, reservedToo[2], nodeToReport, call, callRecord;
    ResumePoint (*next)(struct QElement*);
};
enum { kStageOfNode = 20, kBeforeNode = 0, kAfterNode = 2, kMarksOfNode = 5, kStopsLater = 0x40 };

/* Continues a clump that was stopped, when it is released. */
static ResumePoint EnterEngine(struct QElement* element) { return gDataSpace->procs[kProcRun](gDataSpace, gElement); }

static inline ResumePoint EnterNode(struct NodeStop* stop, unsigned when, ResumePoint (*next)(struct QElement*))
{
    stop->stage = when;
    stop->goOn = stop->abort = (char*)next - (char*)gDataSpace->codeBase;
    gElement->savedResumePoint = stop;
    gElement->resumePoint = EnterEngine;
    gElement->stage = kStageOfNode;
    return EnterEngine(gElement);
}

/* Runs after a node. A request to stop that arrives here only takes effect when the node begins again, and
   might never do so. Therefore the clump stops at once. */
static ResumePoint LeaveNode(struct QElement* element)
{
    struct NodeStop* stop = (struct NodeStop*)gElement->codeWord;
    const struct DSTable* nodes = gDataSpace->debugTable;
    return nodes && nodes->entries[stop->node][kMarksOfNode] & kStopsLater ? EnterNode(stop, kBeforeNode, stop->next) : stop->next;
}

/* wire and callRecord are 0 if there is none. */
static inline struct NodeStop* StopOf(int place, int node, int wire, int callRecord)
{
    struct NodeStop* stop = (struct NodeStop*)UNIT_AT(place);
    stop->node = stop->nodeToReport = node;
    stop->wire = wire;
    stop->wires = wire != 0;
    stop->call = callRecord ? node : 0;
    stop->callRecord = callRecord;
    return stop;
}
static inline ResumePoint StopAfter(struct NodeStop* stop, ResumePoint (*next)(struct QElement*))
{
    stop->next = next;
    gElement->codeWord = (unsigned)stop;
    return EnterNode(stop, kAfterNode, LeaveNode);
}

/* -- Calls that the unit makes. The debugger finds them by their node numbers. */
struct UnitCallSite { int record, node; unsigned options; };

static inline void LinkCalls(const struct UnitCallSite* site, int count)
{
    struct KQParamTable* last = gDataSpace->paramTable;
    if (!count || !last || last->next == (struct KQParamTable*)UNIT_AT(site->record))
        return;
    for (const struct UnitCallSite* end = site + count; site < end; site++) {
        struct KQParamTable* call = (struct KQParamTable*)UNIT_AT(site->record);
        call->callerNode = site->node;
        call->flags = site->options | kCallOptionsHold;
        call->next = 0;
        last = last->next = call;
    }
}

/* -- Calls of this unit. The engine is told about calls of units that have nodes or an open panel, and about
   calls that open the panel. */
enum { kBeginOfCall = 10, kPanelMayClose = 14, kShowOutputs = 16, kEndOfCall = 17, kTakeInputsOnly = 23 };
enum { kCallWaits, kCallGoesOn, kCallIsReset, kPanelIsClosed, kCallIsOver };

static ResumePoint StartUnitRun(void);
static ResumePoint LeaveUnit(void);

/* Tells the engine about the current stage of a call. Also runs when the call has waited for a panel. */
static ResumePoint GoOnWithCall(struct QElement* element)
{
    struct QElement* callee = &gDataSpace->entry.callee;
    const unsigned stage = callee->stage;
    callee->resumePoint = GoOnWithCall;
    const unsigned status = (unsigned)gDataSpace->procs[kProcRun](gDataSpace, callee);
    if (status == kCallWaits)
        return 0;
    if (status == kCallGoesOn)
        return StartUnitRun();
    if (status != kPanelIsClosed && stage != kPanelMayClose)
        return LeaveUnit();
    callee->stage = kEndOfCall;
    return GoOnWithCall(element);
}
static inline ResumePoint TellOfCall(unsigned stage)
{
    gDataSpace->entry.callee.stage = stage;
    return GoOnWithCall(gElement);
}
/* Asks the engine about a stage of a call in which it never has to wait for a panel. */
static inline unsigned AskEngine(unsigned stage)
{
    gDataSpace->entry.callee.stage = stage;
    return (unsigned)gDataSpace->procs[kProcRun](gDataSpace, &gDataSpace->entry.callee);
}
static inline int IsWatchedCall(void)
{
    const struct KQParamTable* call = gDataSpace->entry.caller->paramTable;
    /* tools that were told about the begin of a call are also told about its end */
    const int isWatched = gDataSpace->needsDebugCheck | gDataSpace->hookFlags;
    return !IsSubroutine() && (IsWritten(kTellsOfCalls) || gDataSpace->debugNodeCount || isWatched || call->flags >> 16);
}
