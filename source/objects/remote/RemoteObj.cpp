#include "objects/remote/RemoteObj.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Surely.h"
#include "core/threads/Lock.h"
#include "text/streams/BinDataReader.h"
#include "text/streams/BinDataWriter.h"
#include <algorithm>
#include <thread>
#include <unordered_map>
#include <utility>

namespace fq::jq::remoteobject {

namespace {
// All remote objects, by their own numbers. Protocols look them up on their own threads.
struct ObjectList {
    Lock<"remote objects"> lock;
    std::unordered_map<uint32_t, RemoteObj*> objects;
};
}  // namespace

namespace {

// One message's way through the channels of an object. It lives on the sender's stack, so sending takes no memory.
struct Delivery {
    const RemoteObj* object;
    size_t end, place = 0;  // places among the object's channels; channels added meanwhile get nothing
    const RChannel* channel = nullptr;  // the channel that is sending now
    std::thread::id thread = std::this_thread::get_id();
    Delivery* next = nullptr;
};

// All messages that are being sent. The lock also guards the lists of channels of all objects, which are short and rarely used.
struct Deliveries {
    Lock<"RemoteObj deliveries"> lock;
    Condition ended;
    Delivery* running = nullptr;

    template <class Test> Delivery* Find(Test test)
    {
        Delivery* each = running;
        while (each && !test(*each))
            each = each->next;
        return each;
    }
    void Remove(Delivery* delivery)
    {
        Delivery** link = &running;
        while (*link != delivery)
            link = &(*link)->next;
        *link = delivery->next;
    }
};

}  // namespace

static Deliveries& GDeliveries()
{
    static Deliveries& deliveries = *new Deliveries;
    return deliveries;
}

static ObjectList& GAllObjList()
{
    static ObjectList& list = *new ObjectList;  // never destroyed, because the last objects still need it when the program ends
    return list;
}

RemoteObj::RemoteObj(RDomain rDomain, bool isServer)
    : m_rDomain(rDomain), m_isServer(isServer), m_serverRef(isServer ? GetSelfRef() : 0)
{
    ObjectList& all = GAllObjList();
    const std::lock_guard lock(all.lock);
    if (!GetSelfRef())
        throw std::bad_alloc();  // without a number the object can't be found
    all.objects.emplace(GetSelfRef(), this);
}

RemoteObj::~RemoteObj()
{
    ObjectList& all = GAllObjList();
    const std::lock_guard lock(all.lock);
    all.objects.erase(GetSelfRef());
}

int32_t RemoteObj::LiveCount()
{
    ObjectList& all = GAllObjList();
    const std::lock_guard lock(all.lock);
    return all.objects.size();
}

RemoteObj* RemoteObj::Find(uint32_t serverRef, RDomain rDomain)
{
    ObjectList& all = GAllObjList();
    const std::lock_guard lock(all.lock);
    const auto isMeant = [&](const auto& each) { return each.second->m_serverRef == serverRef && each.second->m_rDomain == rDomain; };
    auto found = all.objects.find(serverRef);
    if (found == all.objects.end() || !isMeant(*found))  // mirrors are found by the number that their original has on the server
        found = std::ranges::find_if(all.objects, isMeant);
    if (found == all.objects.end()) {
        DBG_REPORT(kDPrintf, "Fail to find serverRef = " << serverRef);
        return nullptr;
    }
    if (found->second->m_isServer && found->first != serverRef)
        DBG_REPORT(kDWarnInternal, "For RemoteObj m_ServerRef != GetSelfRef");
    return found->second;
}

void RemoteObj::ServerClientTransition(bool toServer)
{
    if (m_isServer == toServer)
        return;
    if (CountChannels() > 1)
        DBG_REPORT(kDWarnInternal, "client/server  <---> server/client with observers on board");
    SetServerRef(toServer ? GetSelfRef() : 0);
    m_isServer = toServer;
}

size_t RemoteObj::CountChannels() const
{
    const std::lock_guard lock(GDeliveries().lock);
    return m_channels.size();
}

bool RemoteObj::ObservedByRChannel(RChannel* channel) const
{
    const std::lock_guard lock(GDeliveries().lock);
    return Lists(channel);
}

bool RemoteObj::Lists(const RChannel* channel) const
{
    return std::find(m_channels.begin(), m_channels.end(), channel) != m_channels.end();
}

MgErr RemoteObj::AddRChannel(OrNull<RChannel*> channel)
{
    if (!m_isServer && CountChannels() >= 2)
        DBG_REPORT(kDWarn, "At present client obj is expected to have at the most one local and one remote observer");
    const std::lock_guard lock(GDeliveries().lock);
    if (!channel || Lists(channel))
        return kNoErr;
    return CodeOf([&] { return m_channels.push_back(channel), kNoErr; });
}

MgErr RemoteObj::RemoveRChannel(OrNull<RChannel*> channel)
{
    Deliveries& deliveries = GDeliveries();
    std::unique_lock lock(deliveries.lock);
    const auto found = std::find(m_channels.begin(), m_channels.end(), channel);
    const bool wasListed = found != m_channels.end();
    if (wasListed) {
        const auto place = size_t(found - m_channels.begin());
        m_channels.erase(found);
        for (Delivery* each = deliveries.running; each; each = each->next)
            if (each->object == this) {
                each->place -= place < each->place;
                each->end -= place < each->end;
            }
    }
    deliveries.ended.wait(lock, [&] {
        return !deliveries.Find([&](const Delivery& delivery) {
            return delivery.object == this && delivery.channel == channel && delivery.thread != std::this_thread::get_id();
        });
    });
    return wasListed ? kNoErr : kArgErr;
}

// Calls `send` for each channel. Sending may add or remove channels.
template <class Send> void RemoteObj::ForEachChannel(uint32_t exceptRefOrNone, Send send)
{
    Deliveries& deliveries = GDeliveries();
    std::unique_lock lock(deliveries.lock);
    Delivery delivery{this, m_channels.size()};
    delivery.next = std::exchange(deliveries.running, &delivery);
    while (delivery.place < delivery.end) {
        RChannel* const channel = m_channels[delivery.place++];
        if (exceptRefOrNone && channel->GetSelfRef() == exceptRefOrNone)
            continue;
        delivery.channel = channel;
        lock.unlock();
        if (const MgErr err = CodeOf([&] { return send(channel), kNoErr; })) {
            DBG_REPORT(kDWarnInternal, "a change could not be sent: " << err);
            channel->MissesChange(err);
        }
        lock.lock();
        delivery.channel = nullptr;
        deliveries.ended.notify_all();
    }
    deliveries.Remove(&delivery);
}

CallReturned RemoteObj::Commit(const RTransaction& transaction, uint32_t exceptRefOrNone)
{
    ForEachChannel(exceptRefOrNone, [&](RChannel* channel) { channel->SendCommit(transaction); });
    return nullptr;
}

CallReturned RemoteObj::Commit(const AsyncMethod& method, uint32_t exceptRefOrNone)
{
    if (!(method.Flags() & kServerOnly))
        ForEachChannel(exceptRefOrNone, [&](RChannel* channel) { channel->SendCommit(m_serverRef, method); });
    else if (m_isServer)
        method.Execute(this);
    return nullptr;
}

void RemoteObj::MirrorsMissChange(MgErr why)
{
    ForEachChannel(0, [=](RChannel* channel) { channel->MissesChange(why); });
}

CallReturned RemoteObj::CommitLocal(const AsyncMethod& method)
{
    if (m_isServer || !(method.Flags() & kServerOnly))
        method.Execute(this);
    return nullptr;
}

CallReturned RemoteObj::CommitLocal(const RTransaction& transaction)
{
    static const bool testStreams = ReadSetting("TestMethodSerialization");
    static const bool print = ReadSetting("PrintTx");
    if (print)
        transaction.Print("");
    if (testStreams) {
        ExecuteThroughStream(transaction);
        return nullptr;
    }
    for (RMethod* method : transaction.Methods())
        if (const auto async = dynamic_cast<AsyncMethod*>(method); async && !(method->Flags() & kNotExecutedLocally))
            Surely([&] { async->Execute(this); });  // continues after an error, because another client may wait for the next method
    return nullptr;
}

// Runs a transaction from its flattened form, so that authors of new methods see what a client would receive.
void RemoteObj::ExecuteThroughStream(const RTransaction& transaction)
{
    HandleOutputBuf flat(256);
    BinDataWriter writer(&flat, GetNonSwappingEndianizer());
    transaction.Flatten(writer, this, nullptr);
    const UHandle bytes = flat.GetHandle(false);
    if (writer.GetError() || !bytes) {
        DBG_REPORT(kDWarnInternal, " RTransaction::Flatten failed");
        return;
    }
    const uint32_t size = flat.GetBytesWritten();
    MemInputBuf again(*bytes, size);
    BinDataReader reader(&again, GetNonSwappingEndianizer());
    CountedPtr<RTransaction> copy;
    if (RTransaction::UnFlatten(m_rDomain, reader, &copy) || again.GetBytesRead() != size)
        DBG_REPORT(kDWarnInternal, " RTransaction::UnFlatten failed");
    else if (!(*copy == transaction))
        DBG_REPORT(kDWarnInternal, "Tx and TestTR are not the same");

    MemInputBuf input(*bytes, size);
    BinDataReader executing(&input, GetNonSwappingEndianizer());
    CallReturned result;
    if (CommitLocal(executing, &result) || input.GetBytesRead() != size)
        DBG_REPORT(kDWarnInternal, " (end - buf) != tRSize");
}

MgErr RemoteObj::CommitLocal(BinDataReader& reader, CallReturned* result)
{
    return RTransaction::ExecuteFlattened(m_rDomain, reader, this, result);
}

MgErr RChannel::ReceiveCommit(const RTransaction& transaction, uint32_t exceptRefOrNone)
{
    if (RemoteObj* const object = RemoteObj::Find(transaction.ServerRef(), transaction.Domain()))
        object->Commit(transaction, exceptRefOrNone);
    return kNoErr;
}

MgErr RChannel::ReceiveCommit(RDomain rDomain, BinDataReader& reader, uint32_t exceptRefOrNone)
{
    CountedPtr<RTransaction> transaction;
    if (const MgErr err = RTransaction::UnFlatten(rDomain, reader, &transaction))
        return err;
    return transaction->Methods().empty() ? kNoErr : ReceiveCommit(*transaction, exceptRefOrNone);
}

MgErr LocalChannel::SendCommit(const RTransaction& transaction)
{
    if (!transaction.Methods().empty())
        m_target->CommitLocal(transaction);
    return kNoErr;
}

MgErr LocalChannel::SendCommit(uint32_t, const AsyncMethod& method)
{
    m_target->CommitLocal(method);
    return kNoErr;
}

}  // namespace fq::jq::remoteobject
