// The queue through which running units update their panels: execution threads put requests in, the main loop
// works them off.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"

struct UpdateQueue;

class IFrontPanelExec {
public:
    virtual int32_t GetUserActionGlobal() { return 0; }  // not 0 while a person operates a panel
    virtual void SetUserActionGlobal(Bool32 isActing) {}
    virtual void SignalFPActivity(OrNull<DSHeader*> header) {}

    // Null: the data space does without, and nothing waits for its panel.
    virtual UpdateQueue* NewUpdateQueue(int32_t capacity) { return nullptr; }
    virtual void DisposeUpdateQueue(OrNull<UpdateQueue*> queue) {}
    // Kinds: 2 new value, 3 go on with the clump once the panel has caught up, 4 clear indicators.
    // updateKind: what is wanted of the panel. 2: it shows an element's new value. 3: a clump goes on once the panel has caught up. 4: its indicators are cleared. 5 to 7: the same for elements that are bound to data feeds.
    virtual MgErr QueueUpdate(DSHeader* header, int32_t element, int32_t clumpIndexOrNone, int32_t updateKind) { return 0; }
    virtual void ProcessUpdateQueue(OrNull<DataSpace*> dataSpace, OrNull<Gexon*> unit, Bool32 fromEvent) {}
    virtual void ProcessUpdateDCOVal(DSHeader* header, int32_t element, Bool32 notify) {}

    // All who show the unit hear of a value that its code has written, or that a program or a client has set. Flag: the run has ended.
    virtual void TellOfExecValue(Gexon* unit, int32_t element, Bool32 hasEnded) {}
    virtual void TellOfOperateValue(Gexon* unit, int32_t element) {}
};
