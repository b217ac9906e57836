#include "exec/running/PanelNotices.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/running/ExecEvents.h"
#include "exec/systems/ExecQ.h"

namespace {

// The event's arguments.
struct Notice {
    explicit Notice(const uint32_t args[8])
        : unit(reinterpret_cast<Gexon*>(args[0])), clump(reinterpret_cast<QElement*>(args[1])), header(reinterpret_cast<DSHeader*>(args[2])),
          call(args[3]), flags(args[4])
    {
    }

    bool IsOfLiveUnit() const { return ExecUnits().IsValidKQ(unit) && ExecUnits().GetDSHeader(unit) == header; }

    // Returns false if a reset or another run came first. Otherwise the clump counts as running from here on.
    bool TakeElement(QElementState waiting) const
    {
        if (!IsOfLiveUnit())
            return false;
        const ThMutexHolder holder(header->entry.rights);
        if (DSCallCounter(header) != call || clump->state != waiting)
            return false;
        clump->state = kQEBusy;
        return true;
    }

    Gexon* const unit;
    QElement* const clump;
    DSHeader* const header;
    const uint32_t call;
    const uint32_t flags;
};

// Asks the host or a client; the answer resumes the clump. If there is no memory to ask, the clump goes on at once.
template <class Ask> void AskOrGoOn(QElement* clump, Ask ask)
{
    const bool isReset = clump->isBeingStopped;
    bool isAsked = false;
    if (!isReset)
        (void)CodeOf([&] { isAsked = ask(); });
    if (!isAsked)
        EnQRunQ(clump);
}

}  // namespace

void PanelOpenEventProc(const uint32_t args[8])
{
    const Notice notice(args);
    if (!notice.TakeElement(kQESuspendedForPanel))
        return;
    const uint32_t logs = notice.flags & kPanelIsLogged;
    const bool isShown = notice.flags != kPanelIsLogged;  // a panel that is only logged concerns the host alone
    AskOrGoOn(notice.clump, [&] {
        return (isShown && Component<IRemotePanel>::Get().OpenSubPanel(notice.unit, notice.clump, logs)) ||
               Component<IRTProtocol>::Get().SendExecOpenFP(notice.header->owner, logs, notice.clump);
    });
}

// Asks the host to close the panel. If clients had the panel open, the host is only notified, and the call doesn't
// wait for its answer.
static bool AskToClose(const Notice& notice)
{
    const bool isAtClients = ExecUnits().KQHasRemoteClients(notice.unit);
    return Component<IRemotePanel>::Get().CloseSubPanel(notice.unit, notice.clump) ||
           (Component<IRTProtocol>::Get().SendExecCloseFP(notice.header->owner, isAtClients ? nullptr : notice.clump) && !isAtClients);
}

void PanelCloseEventProc(const uint32_t args[8])
{
    const Notice notice(args);
    if (notice.TakeElement(kQESuspendedForNotice))
        AskOrGoOn(notice.clump, [&] { return AskToClose(notice); });
}

void PanelLateCloseEventProc(const uint32_t args[8])
{
    const Notice notice(args);
    if (!notice.IsOfLiveUnit() || DSCallCounter(notice.header) - notice.call > 1)  // the call may have ended, but no later one begun
        return;
    (void)Component<IRTProtocol>::Get().SendExecCloseFP(notice.header->owner, nullptr);
    // This comes last, because without its last client the unit may be deleted.
    (void)Component<IRemotePanel>::Get().CloseSubPanel(notice.unit, nullptr);
}
