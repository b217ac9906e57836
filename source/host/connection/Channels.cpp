#include "host/connection/Channels.h"
#include "core/DebugStream.h"
#include "core/Surely.h"
#include "debugger/KQDebugger.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/RemoteKQObj.h"
#include "linker/graph/LinkTable.h"
#include "panels/viewers/PanelControl.h"
#include "panels/viewers/PanelMode.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"

DownLoadableLinkObj* LinkObjOfDataSpace(OrNull<DataSpace*> dataSpace)
{
    Gexon* const unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    return unit ? static_cast<KQLinkObj*>(unit->m_linkObj) : nullptr;
}

// -- Look-ups

static DownLoadableLinkObj* Find(OrNull<RTProtocol*> protocol, uint32_t channel, OrNull<ChanInfo**> info)
{
    ChanInfo* found = nullptr;
    if (!protocol || !channel || !protocol->channels.IsValid() || protocol->channels.GetCookieInfo(channel, &found))
        found = nullptr;
    if (info)
        *info = found;
    return found ? found->linkObj.Get() : nullptr;
}

DownLoadableLinkObj* LookupChannel(OrNull<RTProtocol*> protocol, uint32_t channelOrNone, OrNull<ChanInfo**> info) { return Find(protocol, channelOrNone, info); }

DownLoadableLinkObj* ChannelLookupInContext(OrNull<JQContext*> context, uint32_t channelOrNone, OrNull<ChanInfo**> info)
{
    return Find(context ? context->GetRTProtocol() : nullptr, channelOrNone, info);
}

uint32_t LookupHostChannel(OrNull<RTProtocol*> protocol, OrNull<DownLoadableLinkObj*> linkObj, OrNull<ChanInfo**> info)
{
    const ThMutexHolder holder(gRTRights);  // keeps the record from being deleted meanwhile
    ChanInfo* found = nullptr;
    Find(protocol, linkObj ? linkObj->GetEjqChannel() : 0, &found);
    if (info)
        *info = found;
    return found ? found->hostChannel : 0;
}

DataSpace* GetKQDataSpaceOfChannel(OrNull<JQContext*> context, uint32_t channelOrNone, OrNull<ChanInfo**> info)
{
    DownLoadableLinkObj* const object = ChannelLookupInContext(context, channelOrNone, info);
    if (!object)
        return nullptr;
    if (object->InheritsFrom(kAnyKQLinkObjType))
        return static_cast<KQLinkObj*>(object)->GetKQ()->m_execution.DataBlock();
    DBG_REPORT(kDWarn, "Expected KQLinkObj got " << DbgFmtQuadChar(object->GetType()) << " " << object->Identity());
    return nullptr;
}

DownLoadableLinkObj* FindDownloadedLinkObj(const LinkIdentity& identity, KindCode kindOrDefault)
{
    return static_cast<DownLoadableLinkObj*>(LinkObjFindByName(identity, kindOrDefault ? kindOrDefault : DownLoadableLinkObj::kType));
}

DownLoadableLinkObj* FindDownloadedLinkObjByHostChannel(uint32_t hostChannelOrNone, OrNull<JQContext*> context)
{
    RTProtocol* const protocol = context ? context->GetRTProtocol() : nullptr;
    CookieList cookies;
    if (!protocol || !hostChannelOrNone || protocol->channels.GetCookieList(cookies))
        return nullptr;
    for (int32_t i = 0; i < cookies.Count(); i++) {
        ChanInfo* info;
        DownLoadableLinkObj* const object = Find(protocol, cookies.At(i), &info);
        if (object && info->hostChannel == hostChannelOrNone)
            return object;
    }
    return nullptr;
}

// -- Which host has an object

bool GetActiveProtocolForLinkObj(OrNull<DownLoadableLinkObj*> linkObj, RTProtocol** protocol, RTConnection** connection)
{
    JQContext* const context = linkObj ? linkObj->Identity().GetContext() : nullptr;
    *protocol = context ? context->GetRTProtocol() : nullptr;
    const auto held = *protocol && (*protocol)->HasHost() ? HeldConnection(*protocol) : nullptr;
    *connection = held.get();
    return held != nullptr;
}

bool GetActiveProtocolForDS(OrNull<DataSpace*> dataSpace, RTProtocol** protocol, RTConnection** connection)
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
    info->linkObj.Watch(linkObj);
    info->cookie = protocol->channels.NewCookie(info.get());
    if (!info->cookie) {
        DBG_REPORT(kDPrintf, "CreateChannel: can't get table space");
        return kMemErr;
    }
    ++protocol->ListedConnection()->channelCount;
    linkObj->SetEjqChannel(info->cookie);
    info->next = protocol->firstChannel;
    *out = protocol->firstChannel = info.release();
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

// Ends the display of the unit's panel on a host that has disconnected, and the host's control of it.
static void EndShowing(Gexon* unit)
{
    if (!unit->m_execution.dataBlock || KQIsProbe(unit))
        return;
    unit->m_execution.dataBlock->Header()->windowOpen = 0;
    Surely([&] { SetShownByHost(unit, false); });
    Surely([&] { (void)UpdatePanelStatus(unit); });  // can't fail here, since the remaining clients showed the panel before
    Surely([&] { HostGivesUpControl(unit); });
}

// Releases all that the host holds of the object. Each step is done even if another one fails, because a waiting program would never
// continue.
static void ForgetChannel(RTConnection& connection, DownLoadableLinkObj* linkObj)
{
    linkObj->SetEjqChannel(0);
    if (!linkObj->InheritsFrom(kAnyKQLinkObjType))
        return;
    Gexon* const unit = static_cast<KQLinkObj*>(linkObj)->GetKQ();
    fq::jq::remoteobject::RChannel* const host = connection.Protocol()->RemoteChannel();
    Surely([&] { (void)unit->m_execution.RemoveRChannel(host); });
    if (auto* const debugger = dynamic_cast<KQDebugger*>(unit->m_debugger.Get()))
        Surely([&] { debugger->ObserverHasGone(host); });  // a host can mark the unit, or suspend its calls, without attaching to it
    EndShowing(unit);
    Surely([&] { ResumeWaitingElements(connection, unit); });  // without the channel the host can't answer them
}

static void Close(RTConnection& connection, ChanInfo* info)
{
    if (DownLoadableLinkObj* const object = info->linkObj.Get())
        ForgetChannel(connection, object);
    RTProtocol& protocol = *connection.Protocol();
    const ThMutexHolder holder(gRTRights);  // with this lock held no other thread reads the record
    ChanInfo** link = &protocol.firstChannel;
    while (*link != info)
        link = &(*link)->next;
    *link = info->next;
    (void)protocol.channels.DisposeCookie(info->cookie);
    delete info;
    --connection.channelCount;
}

MgErr CloseChannel(RTConnection* connection, uint32_t channel)
{
    RTProtocol* const protocol = connection->Protocol();
    if (!channel || !protocol || !protocol->channels.IsValid())
        return kNoErr;
    ChanInfo* info = nullptr;
    if (MgErr err = protocol->channels.GetCookieInfo(channel, &info))
        return err;
    Close(*connection, info);
    return kNoErr;
}

void CloseAllConnChannels(RTConnection* connection)
{
    RTProtocol* const protocol = connection->Protocol();
    while (protocol && protocol->firstChannel)
        Close(*connection, protocol->firstChannel);
}
