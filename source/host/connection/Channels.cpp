#include "host/connection/Channels.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/RemoteKQObj.h"
#include "headless/interfaces/IDebugger.h"
#include "linker/graph/LinkTable.h"
#include "linker/units/KQLinkObj.h"
#include "panels/viewers/PanelControl.h"
#include "panels/viewers/PanelMode.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"

DownLoadableLinkObj* LinkObjOfDataSpace(DataSpace* dataSpace)
{
    Gexon* const unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    return unit ? static_cast<KQLinkObj*>(unit->m_linkObj) : nullptr;
}

// -- Look-ups

static DownLoadableLinkObj* Find(RTProtocol* protocol, uint32_t channel, ChanInfo** info)
{
    ChanInfo* found = nullptr;
    if (!protocol || !channel || !protocol->channels.IsValid() || protocol->channels.GetCookieInfo(channel, &found))
        found = nullptr;
    if (info)
        *info = found;
    return found ? found->linkObj : nullptr;
}

DownLoadableLinkObj* LookupChannel(RTProtocol* protocol, uint32_t channel, ChanInfo** info) { return Find(protocol, channel, info); }

DownLoadableLinkObj* ChannelLookupInContext(JQContext* context, uint32_t channel, ChanInfo** info)
{
    return Find(context ? context->GetRTProtocol() : nullptr, channel, info);
}

uint32_t LookupHostChannel(RTProtocol* protocol, DownLoadableLinkObj* linkObj, ChanInfo** info)
{
    const ThMutexHolder holder(gRTRights);  // the record stays meanwhile
    ChanInfo* found = nullptr;
    Find(protocol, linkObj ? linkObj->GetEjqChannel() : 0, &found);
    if (info)
        *info = found;
    return found ? found->hostChannel : 0;
}

DataSpace* GetKQDataSpaceOfChannel(JQContext* context, uint32_t channel, ChanInfo** info)
{
    DownLoadableLinkObj* const object = ChannelLookupInContext(context, channel, info);
    if (!IsDownloadedLinkObj(object))
        return nullptr;
    if (object->InheritsFrom(kAnyKQLinkObjType))
        return static_cast<KQLinkObj*>(object)->GetKQ()->m_execution.DataBlock();
    DBG_REPORT(kDWarn, "Expected KQLinkObj got " << DbgFmtQuadChar(object->GetType()) << " " << object->Identity());
    return nullptr;
}

bool IsDownloadedLinkObj(const void* linkObj)
{
    if (linkObj)
        for (LinkObjIterator objects(DownLoadableLinkObj::kType); objects.More(); objects.Next())
            if (objects.Current() == linkObj)
                return true;
    return false;
}

DownLoadableLinkObj* FindDownloadedLinkObj(const LinkIdentity& identity, QuadChar kind)
{
    return static_cast<DownLoadableLinkObj*>(LinkObjFindByName(identity, kind ? kind : DownLoadableLinkObj::kType));
}

DownLoadableLinkObj* FindDownloadedLinkObjByHostChannel(uint32_t hostChannel, JQContext* context)
{
    RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    CookieList cookies;
    if (!protocol || !hostChannel || protocol->channels.GetCookieList(cookies))
        return nullptr;
    for (int32_t i = 0; i < cookies.Count(); i++) {
        ChanInfo* info;
        DownLoadableLinkObj* const object = Find(protocol, cookies.At(i), &info);
        if (info && info->hostChannel == hostChannel && IsDownloadedLinkObj(object))
            return object;
    }
    return nullptr;
}

// -- Who has a host

bool GetActiveProtocolForLinkObj(DownLoadableLinkObj* linkObj, RTProtocol** protocol, RTConnection** connection)
{
    JQContext* const context = linkObj ? linkObj->Identity().GetContext() : nullptr;
    *protocol = context ? context->GetRTProtocol() : nullptr;
    const auto held = *protocol && (*protocol)->HasHost() ? HeldConnection(*protocol) : nullptr;
    *connection = held.get();
    return held != nullptr;
}

bool GetActiveProtocolForDS(DataSpace* dataSpace, RTProtocol** protocol, RTConnection** connection)
{
    return GetActiveProtocolForLinkObj(LinkObjOfDataSpace(dataSpace), protocol, connection);
}

// -- Opening and closing

static MgErr NewChannel(RTProtocol* protocol, DownLoadableLinkObj* linkObj, ChanInfo** out)
{
    std::unique_ptr<ChanInfo> info(new (std::nothrow) ChanInfo{});
    if (!info) {
        DBG_REPORT(kDPrintf, "CreateChannel: can't allocate new chanel ptr");
        return kMemErr;
    }
    info->linkObj = linkObj;
    info->cookie = protocol->channels.NewCookie(info.get());
    if (!info->cookie) {
        DBG_REPORT(kDPrintf, "CreateChannel: can't get table space");
        return kMemErr;
    }
    ++protocol->ListedConnection()->channelCount;
    linkObj->SetEjqChannel(info->cookie);
    *out = info.release();
    return kNoErr;
}

MgErr CreateChannel(DownLoadableLinkObj* linkObj, ChanInfo** info)
{
    *info = nullptr;
    JQContext* const context = linkObj->Identity().GetContext();
    RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    if (!protocol)
        return kNotConnectedErr;
    if (!protocol->ListedConnection() || !protocol->channels.IsValid())
        return kConnClosedErr;
    if (!linkObj->GetEjqChannel())
        return NewChannel(protocol, linkObj, info);
    if (Find(protocol, linkObj->GetEjqChannel(), info) == linkObj)
        return kNoErr;
    DBG_REPORT(kDWarn, "Allocate Channel - Channel is corrupted!");
    return kArgErr;
}

// The host that showed the unit's panel has gone, and operates it no more.
static void EndShowing(Gexon* unit)
{
    if (!unit->m_execution.dataBlock || KQIsProbe(unit))
        return;
    unit->m_execution.dataBlock->Header()->windowOpen = 0;
    SetShownByHost(unit, false);
    (void)UpdatePanelStatus(unit);  // what clients show they showed before
    HostGivesUpControl(unit);
}

static void ForgetChannel(RTConnection& connection, DownLoadableLinkObj* linkObj)
{
    linkObj->SetEjqChannel(0);
    if (!linkObj->InheritsFrom(kAnyKQLinkObjType))
        return;
    Gexon* const unit = static_cast<KQLinkObj*>(linkObj)->GetKQ();
    fq::jq::remoteobject::RChannel* const host = connection.Protocol()->RemoteChannel();
    (void)unit->m_execution.RemoveRChannel(host);
    if (IDebugger* const debugger = unit->m_debugger.Get()) {
        (void)debugger->AddObserver(host);  // it can have marked the unit, or suspended its calls, without attaching to it
        (void)debugger->RemoveObserver(host);
    }
    EndShowing(unit);
    ResumeWaitingElements(connection, unit);  // the host would answer by the channel
}

MgErr CloseChannel(RTConnection* connection, uint32_t channel)
{
    RTProtocol* const protocol = connection->Protocol();
    if (!channel || !protocol || !protocol->channels.IsValid())
        return kNoErr;
    ChanInfo* info = nullptr;
    if (MgErr err = protocol->channels.GetCookieInfo(channel, &info))
        return err;
    if (IsDownloadedLinkObj(info->linkObj))
        ForgetChannel(*connection, info->linkObj);
    const ThMutexHolder holder(gRTRights);  // nobody reads the record now
    (void)protocol->channels.DisposeCookie(channel);
    delete info;
    --connection->channelCount;
    return kNoErr;
}

void CloseAllConnChannels(RTConnection* connection)
{
    CookieList cookies;
    RTProtocol* const protocol = connection->Protocol();
    if (!protocol || !protocol->channels.IsValid())
        return;
    if (MgErr err = protocol->channels.GetCookieList(cookies))
        DBG_REPORT(kDPrintf, "CloseAllConnChannels: can't get channel list, err " << err);
    for (int32_t i = 0; i < cookies.Count(); i++)
        (void)CloseChannel(connection, cookies.At(i));
}
