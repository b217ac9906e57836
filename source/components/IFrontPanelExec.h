// The queue through which running units update their panels. Execution threads add requests, and the main loop
// processes them.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

struct UpdateQueue;

// A request of a running unit to its panel. Compiled code contains the numbers.
enum UpdateKind : int32_t {
    kUQNoop,
    kUQNewValue = 2,  // shows an element's new value
    kUQSynchronize,   // a clump waits until the panel shows all values
    kUQClearIndicators,
    kUQFeedlinkGoOn,  // this and the next two: for elements that are bound to data feeds
    kUQFeedlinkUpdate,
    kUQWSQGoOn,
};

class IFrontPanelExec {
public:
    virtual int32_t GetUserActionGlobal() { return 0; }  // not 0 while a person operates a panel
    virtual void SetUserActionGlobal(Bool32 isActing) {}
    virtual void SignalFPActivity(OrNull<DSHeader*> header) {}

    // Returns null if the data space needs no queue: nothing then waits for its panel.
    virtual UpdateQueue* NewUpdateQueue(int32_t capacity) { return nullptr; }
    virtual void DisposeUpdateQueue(OrNull<UpdateQueue*> queue) {}
    virtual MgErr QueueUpdate(DSHeader* header, int32_t element, int32_t clumpIndexOrNone, UpdateKind kind) { return 0; }
    virtual void ProcessUpdateQueue(OrNull<DataSpace*> dataSpace, OrNull<Gexon*> unit, Bool32 fromEvent) {}
    virtual void ProcessUpdateDCOVal(DSHeader* header, int32_t element, Bool32 notify) {}

    // Notify everything that shows the unit of a new value: TellOfExecValue after the unit's code has written it,
    // TellOfOperateValue after a program or client has set it. hasEnded: the unit's run has ended.
    virtual void TellOfExecValue(Gexon* unit, int32_t element, Bool32 hasEnded) {}
    virtual void TellOfOperateValue(Gexon* unit, int32_t element) {}
};
