// Queues whose new values wait for a timer: for as long as the setting "FPUpdateRate" says, else until their last ones have been
// shown for a moment. Any thread, but for the last two.
#pragma once
#include "components/Forward.h"

struct UpdateQueue;

struct BatchedQueue {
    UpdateQueue* queue;
    Gexon* unit;
};

uint32_t UpdateBatchRate();  // milliseconds; 0: there is none
[[nodiscard]] bool JoinUpdateBatch(const BatchedQueue& queue, uint32_t delayMs);  // false: no memory
void LeaveUpdateBatch(const UpdateQueue* queue);

[[nodiscard]] MgErr InitUpdateBatch();
void UninitUpdateBatch();
