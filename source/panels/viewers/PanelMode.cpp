#include "panels/viewers/PanelMode.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/PanelData.h"
#include "panels/updates/PanelUpdate.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "units/Gexon.h"
#include <algorithm>
#include <utility>

void SwitchModes(Gexon* unit)
{
    const KQExecState state = unit->m_execution.GetKQExecState();
    if (IsInUse(state) && unit->m_instrState & kKQEditing) {
        unit->m_instrState &= ~kKQEditing;
        DBG_REPORT(kDPrintf, "SwitchModes: (" << unit << ") Coerced instrState to ~editing");
    }
    if (state != kKQIdle || !(IsStandardFamily(unit->Kind()) || unit->Kind() == kGlobalKQ))
        return;
    const bool edits = bool(unit->m_instrState & kKQEditing);
    unit->m_instrState = (unit->m_instrState & ~(kKQEditing | kKQRunMode)) | (edits ? kKQRunMode : kKQEditing);
}

// -- For clients

// Applies the change to a clone and its original, because both share the mode.
template <class Change> static void ForUnitAndOriginal(Gexon* unit, Change change)
{
    change(unit);
    if (unit->IsClone())
        change(unit->GetOriginal());
}

void EnterRemotePanelMode(Gexon* unit)
{
    ForUnitAndOriginal(unit, [](Gexon* each) {
        if (each->m_remoteViewers)
            return;
        FPObserver* const local = NeedLocalFPObserver(each);
        if (!local)
            return;  // if memory is short the mode isn't entered, because it could never be left again
        if (!(each->m_instrState & kKQRunMode))
            local->wasEdited = true;
        each->m_instrState |= kKQRunMode;
        if (each->m_instrState & kKQEditing)
            SwitchModes(each);
    });
}

void LeaveRemotePanelMode(Gexon* unit)
{
    ForUnitAndOriginal(unit, [](Gexon* each) {
        FPObserver* const local = GetLocalFPObserver(each);
        if (each->m_remoteViewers || !local || !std::exchange(local->wasEdited, false) || each->m_instrState & kKQEditing)
            return;
        if (IsInUse(each->m_execution.GetKQExecState()))
            each->m_instrState &= ~kKQRunMode;
        else
            SwitchModes(each);
    });
}

// -- Values

MgErr UpdatePanelStatus(Gexon* unit)
{
    DataSpace* const dataSpace = unit->m_execution.dataBlock;
    if (!dataSpace)
        return kNoErr;
    const std::vector<FPObserver*> observers = FPObserversOf(unit);
    const bool isShown = std::ranges::any_of(observers, &FPObserver::showsPanel);
    const auto clients = std::ranges::count_if(observers, [](const FPObserver* each) { return each->showsPanel && each->IsRemotePanelObserver(); });
    if (const MgErr err = isShown ? EnsureUpdateQueue(dataSpace->Header()) : kNoErr)
        return err;
    // The first client marks the elements, the last one unmarks them.
    if (bool(dataSpace->Header()->fpHeapStatus) != isShown || clients <= 1)
        unit->m_execution.SetDSFPHeapStatus(isShown, Recording::kOff);
    if (isShown)
        // Fetches all values, since an element reports no new value until its last one has been fetched.
        RefreshFPDCOs(dataSpace, false, Refreshed::kAll);
    return kNoErr;
}

void SetShownByHost(Gexon* unit, bool isShown)
{
    if (FPObserver* const local = isShown ? NeedLocalFPObserver(unit) : GetLocalFPObserver(unit))
        local->showsPanel = isShown;
}

void HostShowsPanel(Gexon* unit, bool shows)
{
    SetShownByHost(unit, shows);
    if (shows)
        RefreshFPDCOs(unit->m_execution.dataBlock, true, Refreshed::kAll);
    else if (unit->m_remoteViewers)
        (void)UpdatePanelStatus(unit);  // the clients may show clones of the unit, or its diagram
}
