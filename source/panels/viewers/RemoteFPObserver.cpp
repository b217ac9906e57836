/*
 * Keeps a unit's remote viewers up to date as panel clients and debuggers come and go, and carries
 * changes of control status into the panels nested inside. Adding prepares the update queue and
 * the local observer before the remote one joins the unit; removal first unlinks the observer from
 * its outer panel and passes its control on. The connection is looked up by number at each use, so
 * one that has ended shows up as null.
 */
#include "panels/viewers/RemoteFPObserver.h"
#include "components/IRTProtocol.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/PanelData.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/viewers/PanelControl.h"
#include "panels/viewers/PanelMode.h"
#include "units/Gexon.h"
#include <algorithm>

// Returns a plain pointer: the connection lives as long as it is in the table, and is removed only on the main loop.
FPServerConnection* RemoteFPObserver::GetConnection() const { return HeldFPConnection(m_viewer.connection).get(); }
Connection* RemoteFPObserver::Peer() const { return GetConnection(); }
bool RemoteFPObserver::Answers() const
{
    const FPServerConnection* const connection = GetConnection();
    return HasControl() && connection && !connection->IsAsleep();
}

void RemoteFPObserver::SetFPObserverStatus(FPObserver::Status status)
{
    SetFPObserverStatusInternal(status);
    const FPServerConnection* const connection = GetConnection();
    // The loop runs over a copy, so that a change to m_subPanels during the calls can't invalidate
    // its iterators.
    for (const uint32_t ref : std::vector(m_subPanels))
        if (Gexon* const unit = UnitOfRefnum(ref))
            if (RemoteFPObserver* const inside = FindRemoteFPObserver(unit, connection))
                FollowOuterPanel(inside, unit, status);
}

MgErr RemoteFPObserver::GiveupControlRight()
{
    FPServerConnection* const connection = GetConnection();
    // Without a connection there is nobody to ask, which counts as success. The status below
    // changes even if sending fails.
    const MgErr err = connection ? connection->SendPacket(FPMsgInfo(kFPGiveUpControl, GetKQRefS(), GetKQRefC())) : kNoErr;
    SetFPObserverStatus(kIsToGiveUp);
    return err;
}

// -- Panels inside this one

MgErr RemoteFPObserver::AddSubPanelKQ(uint32_t serverRef)
{
    // A number that is already listed counts as success and gets no second entry.
    return std::ranges::count(m_subPanels, serverRef) ? kNoErr : CodeOf([&] { m_subPanels.push_back(serverRef); });
}

void RemoteFPObserver::RemoveSubPanelKQ(uint32_t serverRef) { std::erase(m_subPanels, serverRef); }

void RemoteFPObserver::SetSubPanelLocalStatus(FPObserver::Status status)
{
    // Skips numbers that no longer lead to a unit, and units that have a controlling observer.
    for (const uint32_t ref : m_subPanels)
        if (const Gexon* const unit = UnitOfRefnum(ref); unit && !FindControllingFPObserver(unit))
            if (FPObserver* const local = GetLocalFPObserver(unit))
                local->SetFPObserverStatus(status);
}

// -- Viewers that come and go

// Tells the development host whether others show the unit.
static void TellHost(Gexon* unit)
{
    Component<IRTProtocol>::Get().EJQUpdateFPObserverExistence(unit);
    if (unit->IsClone())
        Component<IRTProtocol>::Get().EJQUpdateFPObserverExistence(unit->GetOriginal());
}

MgErr AddRemoteFPObserver(Gexon* unit, FPServerConnection& connection, uint32_t clientRefOrNone, uint32_t serverRef, uint32_t ownerRefOrNone)
{
    // The update queue hangs on the data block, so a unit without one is refused before anything
    // changes.
    if (!unit->m_execution.dataBlock)
        return kArgErr;
    if (const MgErr err = EnsureUpdateQueue(unit->m_execution.dataBlock->Header()))
        return err;
    return CodeOf([&] {
        auto observer = std::make_unique<RemoteFPObserver>(PanelViewer{connection.Number(), clientRefOrNone, serverRef, connection.Debugs()});
        observer->owner = ownerRefOrNone;
        // If this throws, the unique_ptr still owns the new observer and frees it; release() below
        // hands it over.
        OrThrow(EnsureLocalFPObserver(unit, nullptr));
        AddFPObserver(unit, observer.release());
        TellHost(unit);
        return connection.Debugs() ? kNoErr : UpdatePanelStatus(unit);
    });
}

static void Remove(Gexon* unit, RemoteFPObserver* observer, const FPServerConnection& connection)
{
    // Otherwise the outer panel would go on passing its status to a unit that this client no
    // longer shows.
    if (const Gexon* const outer = observer->owner ? UnitOfRefnum(observer->owner) : nullptr)
        if (RemoteFPObserver* const outside = FindRemoteFPObserver(outer, &connection))
            outside->RemoveSubPanelKQ(observer->GetKQRefS());
    // Has to come before RemoveFPObserver, since the observer isn't to be used after that call.
    if (observer->HasControl())
        ReassignPanelControl(unit, false, kClientHasLeft);
    RemoveFPObserver(unit, observer);
    (void)UpdatePanelStatus(unit);  // can't fail here, since the remaining viewers were shown the panel before
    TellHost(unit);
}

void RemoveRemoteFPObserver(Gexon* unit, FPServerConnection& connection)
{
    if (RemoteFPObserver* const observer = FindRemoteFPObserver(unit, &connection))
        Remove(unit, observer, connection);
}
