#include "host/notices/EmbeddedFPObserver.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "host/connection/Channels.h"
#include "host/notices/Notifications.h"
#include "panels/connection/FPProtocolGlobals.h"
#include "units/Gexon.h"
#include "units/graph/DownLoadableLinkObj.h"
#include <new>

bool RJQEmbeddedFPObserver::IsPublishingDataToRemoteObserver() const
{
    const DataSpace* const dataSpace = m_unit->m_execution.dataBlock;
    return dataSpace && dataSpace->Header()->fpHeapStatus;
}

IPanelObserver* RJQEmbeddedFPObserver::AsksForObjects() { return gFP.asksHosts && Peer() ? this : nullptr; }

Connection* RJQEmbeddedFPObserver::Peer() const
{
    RTProtocol* protocol = nullptr;
    RTConnection* connection = nullptr;
    return GetActiveProtocolForLinkObj(static_cast<DownLoadableLinkObj*>(m_unit->m_linkObj), &protocol, &connection) ? connection : nullptr;
}

uint32_t RJQEmbeddedFPObserver::NumberAtPeer(const Gexon* unit) const
{
    RTProtocol* protocol = nullptr;
    RTConnection* connection = nullptr;
    auto* const object = static_cast<DownLoadableLinkObj*>(unit->m_linkObj);
    return GetActiveProtocolForLinkObj(object, &protocol, &connection) ? LookupHostChannel(protocol, object) : 0;
}

void RJQEmbeddedFPObserver::SetFPObserverStatus(FPObserver::Status status)
{
    const bool changes = status != GetStatus();
    SetFPObserverStatusInternal(status);
    if (changes)
        (void)UpdateFPObserverExistence(m_unit);  // a host that can't be told is disconnected soon
}

void ObservePanelForHost(Gexon* unit)
{
    auto* const observer = new (std::nothrow) RJQEmbeddedFPObserver(unit);
    if (!observer) {
        DBG_REPORT(kDWarnInternal, "RJQEmbeddedFPObserver creation failed");
        return;
    }
    const FPObserver* const before = GetLocalFPObserver(unit);
    observer->SetFPObserverStatusInternal(before                            ? before->GetStatus()
                                          : FindControllingFPObserver(unit) ? FPObserver::kWatches
                                                                            : FPObserver::kControls);
    observer->showsPanel = before && before->showsPanel;
    observer->wasEdited = before && before->wasEdited;
    SetLocalFPObserver(unit, observer);
    (void)UpdateFPObserverExistence(unit);
}
