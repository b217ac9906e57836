// What a running unit wants to show on its panel. Execution threads add requests, and the main loop processes them: it copies values to
// the panel's copy of the data, and notifies the viewers. A data space gets a queue when its panel is first shown.
#pragma once
#include "components/IFrontPanelExec.h"

UpdateQueue* NewUpdateQueue(int32_t capacity);  // null if there is no memory
void DisposeUpdateQueue(OrNull<UpdateQueue*> queue);

// Any thread may call it; compiled code finds the function by its number. If the data space has no queue, nothing is shown, and a clump
// continues at once. After kMemErr the request is lost, and a clump doesn't wait.
extern "C" MgErr QueueUpdate(DSHeader* header, int32_t element, int32_t clumpIndex, UpdateKind kind);

// Processes the queue of a unit's panel. Does nothing if the data space isn't the unit's. Main loop only.
void ProcessUpdateQueue(OrNull<DataSpace*> dataSpace, OrNull<Gexon*> unit, bool fromEvent);

constexpr int32_t kUpdateBatchTimer = 18;
void HandleUpdateQueueEvent(const uint32_t headerAndUnit[8]);
void FlushUpdateBatch();  // called by the timer
