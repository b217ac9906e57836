// Clumps that wait for queues and notifiers. They belong to the main thread's system, whose queue doesn't run. So a test can see
// which clumps were woken.
#pragma once
#include "core/memory/MemoryManager.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "services/queues/Notifiers.h"
#include "services/queues/Queues.h"
#include "services/queues/QueuesAndNotifiersService.h"
#include "support/ClumpSpace.h"
#include "support/RunningExec.h"
#include "types/core/DSTM.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <string>

struct Text {
    explicit Text(const std::string& text = "") { EXPECT_EQ(SetLStrHandleText(&handle, text.data(), int32_t(text.size())), kNoErr); }
    ~Text() { DSDisposeHandle(handle); }
    Text(const Text&) = delete;
    std::string Get() const { return {reinterpret_cast<const char*>(LHStrBuf(handle)), size_t(LHStrLen(handle))}; }
    LStrHandle handle = nullptr;
};

// A waiting node with its clump.
struct Waiter {
    Waiter(QElement* clump, MgErr (*timedOut)(RelaunchData*), void* destination = nullptr, int32_t preview = 0) : clump(clump)
    {
        InitRelaunchData(&record, clump, 0, preview, timedOut, destination, 0, 0);
    }
    ~Waiter() { UninitRelaunchData(&record); }
    Waiter(const Waiter&) = delete;

    bool IsWoken() const { return __atomic_load_n(&clump->queuedLevel, __ATOMIC_ACQUIRE) != 0; }
    void WaitUntilWoken()
    {
        while (!IsWoken()) {
            ProcessThreadOccurrences();
            ThSleep(1);
        }
    }
    bool TakeOff() { return RemESystemRunQ(GetESystem(kUISystem), clump); }  // takes the clump off the run queue; returns whether it was woken

    QElement* clump;
    RelaunchData record;
};

class QueuesTest : public testing::Test {
protected:
    QueuesTest() { EXPECT_EQ(GetQueuesAndNotifiersService()->Init(), kNoErr); }
    ~QueuesTest() { EXPECT_EQ(GetQueuesAndNotifiersService()->Uninit(), kNoErr); }

    QElement* NewClump() { return &m_space.clumps[m_next++]; }

    RunningExec m_exec;
    ClumpSpace<int, 16> m_space{kUISystem};
    int32_t m_next = 0;
};
