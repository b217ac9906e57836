/*
 * Gives the execution system access to the panels' updates through an interface. Apart from the
 * user action flag, which is stored here, calls go straight on to free functions of the same
 * names. One object, handed out by GetFrontPanelExec, serves all callers.
 */
#include "panels/updates/FrontPanelExec.h"
#include "panels/updates/MirrorNotices.h"
#include "panels/updates/PanelUpdate.h"
#include "panels/updates/UpdateQueue.h"
#include "services/events/PanelActivity.h"
#include <atomic>

namespace {

// The leading :: in the methods is essential: without it, a method would find its own name first
// and call itself without end.
class FrontPanelExec final : public IFrontPanelExec {
    int32_t GetUserActionGlobal() override { return m_userAction; }
    void SetUserActionGlobal(Bool32 isActing) override { m_userAction = isActing; }
    void SignalFPActivity(OrNull<DSHeader*> header) override { ::SignalFPActivity(header); }

    UpdateQueue* NewUpdateQueue(int32_t capacity) override { return ::NewUpdateQueue(capacity); }
    void DisposeUpdateQueue(OrNull<UpdateQueue*> queue) override { ::DisposeUpdateQueue(queue); }
    MgErr QueueUpdate(DSHeader* header, int32_t element, int32_t clumpIndexOrNone, UpdateKind kind) override
    {
        return ::QueueUpdate(header, element, clumpIndexOrNone, kind);
    }
    void ProcessUpdateQueue(OrNull<DataSpace*> dataSpace, OrNull<Gexon*> unit, Bool32 fromEvent) override { ::ProcessUpdateQueue(dataSpace,
        unit, fromEvent); }
    void ProcessUpdateDCOVal(DSHeader* header, int32_t element, Bool32 notify) override { ::ProcessUpdateDCOVal(header, element, notify); }
    void TellOfExecValue(Gexon* unit, int32_t element, Bool32 hasEnded) override { ::TellOfExecValue(unit, element, hasEnded); }
    void TellOfOperateValue(Gexon* unit, int32_t element) override { ::TellOfOperateValue(unit, element); }

    // Atomic, so that it can be set and read on different threads without a lock.
    std::atomic<int32_t> m_userAction = 0;
};

}  // namespace

IFrontPanelExec* GetFrontPanelExec()
{
    // Initialized at compile time, so it can be used even while other static objects are being
    // constructed. Callers must not delete it.
    static constinit FrontPanelExec panels;
    return &panels;
}
