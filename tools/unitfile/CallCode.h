/* What the code of a unit does for those who watch it: where it can be stopped, and how panels and the debugger take part in a
   call of it. UnitCode.h includes this. */
#pragma once

/* -- Nodes, where a clump can be stopped. The engine reads the first part: it is SStepArgs there. */
struct NodeStop {
    int reserved, goOn, abort;  /* places in the code */
    unsigned stage;
    int wire, wires, node, reservedToo[2], nodeToReport, call, callRecord;
    ResumePoint (*next)(struct QElement*);
};
enum { kStageOfNode = 20, kBeforeNode = 0, kAfterNode = 2, kMarksOfNode = 5, kStopsLater = 0x40 };

/* A clump that was held comes here when it is let go. */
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

/* Behind a node a break is only put off until the node begins again: so that it isn't missed, the clump stops now. */
static ResumePoint LeaveNode(struct QElement* element)
{
    struct NodeStop* stop = (struct NodeStop*)gElement->codeWord;
    const struct DSTable* nodes = gDataSpace->debugTable;
    return nodes && nodes->entries[stop->node][kMarksOfNode] & kStopsLater ? EnterNode(stop, kBeforeNode, stop->next) : stop->next;
}

/* Wire and callRecord may be 0: there is none. */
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

/* -- Calls that the unit makes: the debugger finds them by their nodes. */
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

/* -- Calls of the unit. Those of units with nodes or an open panel, and those that open it, tell the engine. */
enum { kBeginOfCall = 10, kPanelMayClose = 14, kShowOutputs = 16, kEndOfCall = 17, kTakeInputsOnly = 23 };
enum { kCallWaits, kCallGoesOn, kCallIsReset, kPanelIsClosed, kCallIsOver };

static ResumePoint StartRun(void);
static ResumePoint LeaveUnit(void);

/* Also where the call goes on after it has waited for a panel. */
static ResumePoint GoOnWithCall(struct QElement* element)
{
    struct QElement* callee = &gDataSpace->entry.callee;
    const unsigned stage = callee->stage;
    callee->resumePoint = GoOnWithCall;
    const unsigned status = (unsigned)gDataSpace->procs[kProcRun](gDataSpace, callee);
    if (status == kCallWaits)
        return 0;
    if (status == kCallGoesOn)
        return StartRun();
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
/* Where nobody has to wait for a panel. */
static inline unsigned AskEngine(unsigned stage)
{
    gDataSpace->entry.callee.stage = stage;
    return (unsigned)gDataSpace->procs[kProcRun](gDataSpace, &gDataSpace->entry.callee);
}
static inline int IsWatchedCall(void)
{
    const struct KQParamTable* call = gDataSpace->entry.caller->paramTable;
    const int isWatched = gDataSpace->needsDebugCheck | gDataSpace->hookFlags;  /* who was told that it begins hears of the end, too */
    return (gDataSpace->debugNodeCount || isWatched || call->flags >> 16) && !gDataSpace->isSubroutine;
}
