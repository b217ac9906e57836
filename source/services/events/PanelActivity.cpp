#include "services/events/PanelActivity.h"
#include "components/IEditor.h"
#include "components/IFrontPanelExec.h"
#include "components/IRemotePanel.h"
#include "context/IKQExecutionState.h"

void SignalFPActivity(OrNull<DSHeader*> header)
{
    if (!header)
        return;
    IRemotePanel& remote = Component<IRemotePanel>::Get();
    if (remote.RemoteController(header->unit))
        remote.FPPSendSignalFPActivity(header->unit);
    else if (IKQExecutionState* const state = DSExecutionState(header))
        state->SignalFPActivity();
}

// Returns true if the panel has to show the value again.
static bool GoBack(BoolLatch* latch, uint8_t* value, bool rest)
{
    const bool needsUpdate = !latch->isPending || latch->needsUpdate;
    *value = rest;
    latch->isRead = latch->isPending = 1;
    return needsUpdate;
}

MgErr LatchedBoolTxDataHasBeenRead(DSHeader* header, int32_t element, BoolLatch* latch, int32_t offset, int32_t innerOffset, int32_t uid,
                                   uint8_t* data, uint32_t modes, Bool32 mayBeTracked)
{
    const bool value = modes & 1, rest = modes & 2;
    if (value == rest)
        return kNoErr;
    if (!latch || !data)
        return kArgErr;
    // While a person holds the button down, its value returns only when the button is released.
    const bool isTracked = mayBeTracked && Component<IEditor>::Get().IsBoolTracking(header, uid);
    bool needsUpdate = false;
    {
        const ThMutexHolder lock(latch->lock);
        if (isTracked)
            latch->isRead = 1;
        else
            needsUpdate = GoBack(latch, data + offset + innerOffset, rest);
        SignalFPActivity(header);
        if (needsUpdate)
            latch->needsUpdate = 0;
    }
    return needsUpdate ? Component<IFrontPanelExec>::Get().QueueUpdate(header, element, 0, kUQNewValue) : kNoErr;
}
