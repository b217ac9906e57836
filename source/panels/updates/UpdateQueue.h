// What a running unit wants shown on its panel. Execution threads put requests in, the main loop works them off: it copies values to
// the panel's side, and tells who shows them. A data space has a queue from the moment when somebody shows its panel.
#pragma once
#include "components/Forward.h"

struct UpdateQueue;

enum UpdateKind : int32_t {
    kUQNoop,
    kUQNewValue = 2,
    kUQSynchronize,      // a clump goes on once the panel has caught up
    kUQClearIndicators,
    kUQFeedlinkGoOn,     // these three are for elements that are bound to data feeds
    kUQFeedlinkUpdate,
    kUQWSQGoOn,
};

UpdateQueue* NewUpdateQueue(int32_t capacity);  // null: no memory
void DisposeUpdateQueue(OrNull<UpdateQueue*> queue);

// Any thread; compiled code knows the routine by its number. Without a queue nobody is told, and a clump goes on at once. kMemErr:
// the request is lost, and a clump doesn't wait.
extern "C" MgErr QueueUpdate(DSHeader* header, int32_t element, int32_t clumpIndex, UpdateKind kind);

// What waits for the unit's panel. Nothing for a data space that isn't the unit's. Main loop
void ProcessUpdateQueue(OrNull<DataSpace*> dataSpace, OrNull<Gexon*> unit, bool fromEvent);

constexpr int32_t kUpdateBatchTimer = 18;
void HandleUpdateQueueEvent(const uint32_t headerAndUnit[8]);
void FlushUpdateBatch();  // by the timer
