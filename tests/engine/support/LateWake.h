// Holds up the thread that wakes a clump for the first time, until `isLateEnough` is set or a moment has passed.
#pragma once
#include "exec/dataspace/DataSpace.h"
#include "support/SilentObserver.h"
#include "units/Gexon.h"
#include <gtest/gtest.h>

struct LateWake : SilentObserver {
    LateWake(const Gexon* unit, uint32_t number) : clump(&unit->m_execution.dataBlock->Header()->clumps[number])
    {
        EXPECT_EQ(ExecObserverDispatcher::GetInstance()->AttachObserver(this), kNoErr);
    }
    ~LateWake() { EXPECT_EQ(ExecObserverDispatcher::GetInstance()->DetachObserver(this), kNoErr); }
    LateWake(const LateWake&) = delete;

    void EnqueuedElement(QElement* queued) override
    {
        if (queued != clump)
            return;
        if (!start)
            start = clump->resumePoint;
        if (clump->resumePoint == start || hasCome.exchange(true))
            return;
        for (int32_t tries = 0; !isLateEnough && tries < 200; tries++)
            ThSleep(1);
    }

    const QElement* const clump;
    std::atomic<void*> start = nullptr;  // where the clump begins; any other resume point is that of a wait or call
    std::atomic<bool> hasCome = false, isLateEnough = false;
};
