// Update queues whose new values are shown by a timer: at the rate of the setting "FPUpdateRate", or else after the previous values
// have been visible for a moment. Any thread may call these functions, except the last two.
#pragma once
#include "components/Forward.h"

struct UpdateQueue;

struct BatchedQueue {
    UpdateQueue* queue;
    Gexon* unit;
};

uint32_t UpdateBatchRate();  // in milliseconds; 0: not set
[[nodiscard]] bool JoinUpdateBatch(const BatchedQueue& queue, uint32_t delayMs);  // false if there is no memory
void LeaveUpdateBatch(const UpdateQueue* queue);

[[nodiscard]] MgErr InitUpdateBatch();
void UninitUpdateBatch();
