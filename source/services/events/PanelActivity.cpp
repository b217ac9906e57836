#include "services/events/PanelActivity.h"
#include "components/IEditor.h"
#include "components/IFrontPanelExec.h"
#include "components/IRemotePanel.h"
#include "context/IKQExecutionState.h"
#include "exec/panel/StatusLock.h"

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

// Returns true if the panel has to be told of the value.
static bool GoBack(FPDCOStatus* switched, uint8_t* value, bool rest)
{
    const bool isNews = !switched->hasTransferData || switched->updatePending;
    *value = rest;
    switched->changedOnPanel = switched->hasTransferData = 1;
    switched->updatePending = 0;
    return isNews;
}

MgErr LatchedBoolTxDataHasBeenRead(DSHeader* header, int32_t element, OrNull<FPDCOStatus*> switched, int32_t offset, int32_t innerOffset, int32_t uid,
                                   OrNull<uint8_t*> data, uint32_t modes, Bool32 mayBeTracked)
{
    const bool value = modes & 1, rest = modes & 2;
    if (value == rest)
        return kNoErr;
    if (!switched || !data)
        return kArgErr;
    // While a person holds the button down, its value returns only when the button is released.
    const bool isTracked = mayBeTracked && Component<IEditor>::Get().IsBoolTracking(header, uid);
    bool isNews = false;
    {
        const StatusLock lock(switched);
        if (isTracked)
            switched->changedOnPanel = 1;
        else
            isNews = GoBack(switched, data + offset + innerOffset, rest);
    }
    SignalFPActivity(header);
    if (!isNews)
        return kNoErr;
    const MgErr err = Component<IFrontPanelExec>::Get().QueueUpdate(header, element, 0, kUQNewValue);
    if (err)
        switched->updatePending = 1;  // without memory for the event the next value notifies the panel
    return err;
}
