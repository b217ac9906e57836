#include "net/TCPPrimitives.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/memory/MemoryManager.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "core/threads/ThMutex.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ESystem.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include "net/Errands.h"
#include "net/NConn.h"
#include "net/ServiceLocator.h"
#include "text/strings/PString.h"
#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

static_assert(offsetof(TCPRecord, text) == 12 && offsetof(TCPLookupRecord, timer) == 12 && offsetof(TCPLookupRecord, port) == 36);
static_assert(offsetof(ListenRecord, service) == 16 && offsetof(UDPOpenRecord, timer) == 20 && offsetof(UDPOpenRecord, local) == 32);
static_assert(offsetof(TCPWaitRecord, wantsName) == 32 && offsetof(UDPMulticastRecord, group) == 80);
static_assert(offsetof(UDPReadRecord, clump) == 16 && offsetof(UDPWriteRecord, to) == 32 && offsetof(UDPWriteRecord, text) == 112);

static std::string_view TextOf(OrNull<LStrHandle> text) { return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}; }

// -- Waiting clumps

static void Wake(QElement** clump) { EnQRunQ(std::exchange(*clump, nullptr)); }

static MgErr Wake(WaitRecord* record, MgErr err)
{
    record->err = err;
    Wake(&record->clump);
    return err;
}

// Finishes an operation that didn't have to wait.
static MgErr Finish(WaitRecord* record, MgErr err)
{
    if (err != kInProgressErr)
        record->clump = nullptr;
    return err;
}

// Makes a call that may block the clump, and excludes its time from the profile. Once the clump is blocked, its record must not be
// touched.
template <class Call> static MgErr Unprofiled(QElement* clump, Call call)
{
    const bool isObserved = ExecObserverDispatcher::HasObservers();
    if (isObserved)
        ExecObserverDispatcher::GetInstance()->SuspendProfiling(clump);
    const MgErr err = call();
    if (isObserved && err != kInProgressErr)
        ExecObserverDispatcher::GetInstance()->ResumeProfiling(clump);
    return err;
}

static void EndStoppedWaits(void* conn) { (void)NCEndStoppedWaits(uint32_t(reinterpret_cast<uintptr_t>(conn))); }

// Returns the mark by which a wait at the connection can be stopped. Stopping the clump ends only its own wait, since other programs may
// wait there as well. The clump is then woken by the callback, as always, and by nothing else.
static const uint8_t* StoppableAt(uint32_t conn, OrNull<QElement*> clump)
{
    LeaveWakingToWait(clump);
    if (clump)
        (void)SetElementCleanup(clump, EndStoppedWaits, AsArgument(conn));
    return StopMarkOf(clump);
}

namespace {

// A clump that waits for a service locator, for the service behind it, or for a connection. Each can take for ever, so a stopped clump
// continues at once, and its record becomes invalid. Therefore this object holds all that is needed until the answer arrives, and is
// deleted then.
class ServiceWait {
public:
    explicit ServiceWait(WaitRecord* record) : m_record(record), m_clump(record->clump) {}

    // Call before the wait starts. Returns an error if the clump is already being stopped, or if memory is short.
    MgErr Begin(bool thoughStopped = false)
    {
        LeaveWakingToWait(m_clump);
        if (m_clump)
            EndFormerWait(StoppedFor(*m_clump));
        return m_clump && !thoughStopped ? SetElementCleanup(m_clump, Stop, this) : kNoErr;
    }
    bool IsWanted() const { return m_record; }
    static bool AskIfWanted(void* wait) { return static_cast<const ServiceWait*>(wait)->IsWanted(); }
    // Returns the record of the clump, which waits until it is woken; null if the clump has continued already. Works only once.
    WaitRecord* TakeRecord()
    {
        WaitRecord* const record = m_record.exchange(nullptr);
        if (record && m_clump)
            // A thread that is stopping the clump may use this object until the call returns.
            (void)SetElementCleanup(m_clump, nullptr, nullptr);
        return record;
    }

private:
    // A unit that others call may have left the clump behind in an earlier wait, which must not wake it any more.
    static void EndFormerWait(const QElement& clump)
    {
        const ThMutexHolder holder(clump.dataSpace->entry.rights);
        const ElementCleanup* const cleanups = clump.dataSpace->elementCleanups;
        if (cleanups && cleanups[clump.index - 1].proc == Stop)
            static_cast<ServiceWait*>(cleanups[clump.index - 1].argument)->m_record = nullptr;
    }
    static void Stop(void* stopped)
    {
        auto* const wait = static_cast<ServiceWait*>(stopped);
        QElement* const clump = wait->m_clump;
        WaitRecord* const record = wait->m_record.exchange(nullptr);  // from here on the object may be deleted
        (void)SetElementCleanup(clump, nullptr, nullptr);
        if (record)
            Wake(record, kStoppedErr);
    }

    std::atomic<WaitRecord*> m_record;
    QElement* const m_clump;
};

}  // namespace

// Creates the wait for a look-up. Copies the service's name, because the clump that owns it may be stopped and removed before the locator
// is asked. Returns null if memory is short.
template <class Wait> static std::unique_ptr<Wait> WaitForPort(WaitRecord* record, OrNull<LStrHandle> service)
{
    std::unique_ptr<Wait> wait;
    (void)CodeOf([&] {
        auto made = std::make_unique<Wait>(record);
        made->service = TextOf(service);
        wait = std::move(made);
    });
    return wait;
}

// Starts the wait. Returns kInProgressErr while the clump waits; `ask` must pass the wait's object on to the callback, which deletes it.
template <class Wait, class Ask> static MgErr AwaitService(std::unique_ptr<Wait> wait, WaitRecord* record, Ask ask)
{
    if (const MgErr err = wait ? wait->Begin() : kMemErr)
        return Finish(record, err);
    ask(wait.release());
    return kInProgressErr;
}

// -- Clean-up at the end of the program

static void ActiveConnCleanup(void* conn) { NCClose(uint32_t(reinterpret_cast<uintptr_t>(conn))); }
static void CloseWithProgram(uint32_t conn) { RTSetCleanupProc(ActiveConnCleanup, AsArgument(conn), kCleanupOnIdle); }

static void CloseWithProgramOf(OrNull<const QElement*> clump, uint32_t conn)
{
    if (clump)
        RTSetCleanupProcForElement(clump, ActiveConnCleanup, AsArgument(conn), kCleanupOnIdle);
}

// -- Streams

namespace {

// Shows that a stopped clump still works, to those who ask HasTimedWait or HaveStoppedLastSteps.
class LastStep {
public:
    LastStep(QElement* clump, int32_t timeoutMs) : m_occurrence(AllocOccur()), m_timer(AllocOccurHdlr(m_occurrence, [](void*) {}, clump))
    {
        (void)OnOccurrenceWithTimeoutForExec(m_timer, false, timeoutMs, nullptr);
    }
    ~LastStep()
    {
        (void)DeallocOccurHdlr(m_timer);
        (void)DeallocOccur(m_occurrence);
    }
    LastStep(const LastStep&) = delete;
    LastStep& operator=(const LastStep&) = delete;

private:
    const uint32_t m_occurrence, m_timer;
};

struct StreamOpening : ServiceWait {
    StreamOpening(WaitRecord* record, uint32_t* where) : ServiceWait(record), conn(where) {}
    uint32_t* const conn;  // belongs to the clump, like the record
    std::optional<LastStep> lastStep;
};

}  // namespace

static void Opened(NCEvt* event, uint32_t conn)
{
    const std::unique_ptr<StreamOpening> opening(reinterpret_cast<StreamOpening*>(event->refcon));
    WaitRecord* const record = opening->TakeRecord();
    if (!record || event->err)
        (void)TCPCloseConCover(conn);
    if (!record)
        return;
    *opening->conn = record->conn = conn;
    if (!event->err)
        CloseWithProgramOf(record->clump, conn);
    Wake(record, event->err);
}

namespace {

struct AddressSearch {
    uint8_t host[256];
    NCAddr found;
    std::atomic<MgErr> err = kInProgressErr;
};

}  // namespace

// Lets another thread ask the name server, which may be silent for long. Programs that ask for the same name meanwhile wait for the same answer:
// otherwise one that tries again and again would soon occupy all threads for names.
static std::shared_ptr<AddressSearch> SearchFor(ConstPStr host)
{
    static Lock<"address searches"> lock;
    static std::vector<std::weak_ptr<AddressSearch>> open;
    std::unique_lock hold(lock);
    std::erase_if(open, [](const auto& search) { return search.expired(); });
    for (const auto& each : open)
        if (const auto search = each.lock(); search && search->err == kInProgressErr && PStrEqual(search->host, host))
            return search;
    const auto search = std::make_shared<AddressSearch>();
    PStrCpy(search->host, host);
    open.push_back(search);
    hold.unlock();
    if (CodeOf([&] { SendOnErrand([=] { search->err = NCStrToAddr(search->host, &search->found); }, nullptr); }))
        search->err = kMemErr;
    return search;
}

// Looks up the address of a machine, and takes the time for that from the limit.
static MgErr Resolve(OrNull<LStrHandle> machine, int32_t* timeoutMs, NCAddr* remote, bool thoughStopped = false)
{
    uint8_t host[256];
    CToPStr(std::string(TextOf(machine)).c_str(), host);
    if (!NCHasToLookUp(host))
        return NCStrToAddr(host, remote);
    const ReplacedThread replaced(GetCurrentECTX());  // a look-up can take many seconds
    const SplitTimer timer{uint32_t(*timeoutMs)};
    const auto search = SearchFor(host);
    for (; search->err == kInProgressErr; ThSleep(1)) {
        if (!thoughStopped && IsCurrentClumpStopped())
            return kStoppedErr;
        if (!timer.HasTimeLeft())
            return kNetTimeoutErr;
    }
    if (*timeoutMs > 0)
        *timeoutMs = timer.TimeLeft();
    *remote = search->found;
    return search->err;
}

static MgErr Open(WaitRecord* record, int32_t timeoutMs, OrNull<const uint16_t*> localPort, uint16_t port, uint32_t* conn, OrNull<LStrHandle> address)
{
    NCAddr local{}, remote;
    const bool thoughStopped = timeoutMs <= kThoughStopped + kLongestThoughStopped;
    if (thoughStopped)
        timeoutMs -= kThoughStopped;
    if (MgErr err = Resolve(address, &timeoutMs, &remote, thoughStopped)) {
        record->conn = 0;
        return err;
    }
    remote.port = port;
    local.port = localPort ? *localPort : 0;
    auto opening = std::unique_ptr<StreamOpening>(new (std::nothrow) StreamOpening(record, conn));
    if (const MgErr err = opening ? opening->Begin(thoughStopped) : kMemErr)
        return err;
    if (thoughStopped)
        opening->lastStep.emplace(record->clump, timeoutMs);
    StreamOpening* const begun = opening.release();  // owned by the callback, which may run at once
    uint32_t opened = 0;
    const MgErr err = NCConnectLow(&local, &remote, Opened, uint32_t(begun), timeoutMs, &opened, 0, nullptr, true);
    if (err == kInProgressErr) {
        CloseWithProgram(opened);  // another clump may end the program before the connection is open
        if (!NCIsValidConnection(opened))  // the attempt has failed already
            (void)TCPCloseConCover(opened);
        return err;
    }
    if (!std::unique_ptr<StreamOpening>(begun)->TakeRecord()) {  // the clump was stopped, and has continued
        (void)NCClose(opened);
        return kInProgressErr;
    }
    *conn = opened;
    return err;
}

MgErr TCPOpenConCover(WaitRecord* record, int32_t timeoutMs, OrNull<const uint16_t*> localPortOrAny, uint32_t port, uint32_t* conn,
                      OrNull<LStrHandle> address)
{
    const MgErr err = Unprofiled(record->clump, [&] { return Open(record, timeoutMs, localPortOrAny, uint16_t(port), conn, address); });
    if (!err)
        CloseWithProgram(record->conn = *conn);
    return Finish(record, err);
}

namespace {

struct ServiceOpening : ServiceWait {
    using ServiceWait::ServiceWait;
    std::string service;
    SplitTimer timer{0};
    NCAddr local = {}, remote = {};
    uint16_t port = 0;
    uint32_t conn = 0;
};

}  // namespace

static void EndOpening(ServiceOpening* ended, MgErr err)
{
    const std::unique_ptr<ServiceOpening> opening(ended);
    auto* const record = reinterpret_cast<TCPLookupRecord*>(opening->TakeRecord());
    if (!record) {
        if (!err)
            NCClose(opening->conn);
        return;
    }
    record->port = opening->port;
    record->wait.conn = opening->conn;
    if (opening->conn)
        *record->conn = opening->conn;
    if (!err)
        CloseWithProgramOf(record->wait.clump, opening->conn);
    Wake(&record->wait, err);
}

static void FoundPort(MgErr err, void* data)
{
    auto* const opening = static_cast<ServiceOpening*>(data);
    if (!err && !opening->IsWanted())
        err = kStoppedErr;
    if (!err) {
        opening->remote.port = opening->port;
        const NCCallback opened = [](NCEvt* event, uint32_t) { EndOpening(reinterpret_cast<ServiceOpening*>(event->refcon), event->err); };
        err = NCConnectLow(&opening->local, &opening->remote, opened, uint32_t(opening), opening->timer.TimeLeft(), &opening->conn, 0, nullptr, true);
    }
    if (err != kInProgressErr)
        EndOpening(opening, err);
}

MgErr TCPOpenConCoverWithLookup(TCPLookupRecord* record, int32_t timeoutMs, OrNull<const uint16_t*> localPortOrAny, LStrHandle service,
                                uint32_t* conn, OrNull<LStrHandle> address)
{
    record->conn = conn;
    record->wait.conn = 0;
    NCAddr remote;
    if (const MgErr err = LHStrLen(service) ? Resolve(address, &timeoutMs, &remote) : kArgErr)
        return Finish(&record->wait, err);
    auto opening = WaitForPort<ServiceOpening>(&record->wait, service);
    if (opening) {
        opening->timer.Start(uint32_t(timeoutMs));
        opening->local.port = localPortOrAny ? *localPortOrAny : 0;
        opening->remote = remote;
    }
    return AwaitService(std::move(opening), &record->wait, [&](ServiceOpening* begun) {
        SvcLocUtil_GetServicePort(address ? remote.ip : kThisMachine, begun->service, &begun->port, uint32_t(timeoutMs),
                                  {FoundPort, begun, 0, ServiceWait::AskIfWanted});
    });
}

static MgErr SetLength(LStrHandle* text, int32_t length)
{
    const MgErr err = DSSetHandleSizeOrNewHandle(text, uint32_t(length) + sizeof(int32_t));
    if (!err)
        (**text)->cnt = length;
    return err;
}

static void Shorten(LStrHandle* text, int32_t length)
{
    if (LHStrLen(*text) == length)
        return;
    if (MgErr err = SetLength(text, length))
        DBG_REPORT(kDPrintf, "TCPReadCover:error (" << err << ") on resizing handle!!!");
}

static void HasRead(NCEvt* event, uint32_t)
{
    auto* record = reinterpret_cast<TCPRecord*>(event->refcon);
    Shorten(record->text, event->transfer.actCount);
    Wake(&record->wait, event->err);
}

MgErr TCPReadCover(uint32_t conn, int32_t size, int32_t timeoutMs, TCPRecord* record, TCPReadMode mode)
{
    if (size <= 0 || uint32_t(mode) > kReadSome) {  // higher modes are only for the engine itself
        DSDisposeHandle(std::exchange(*record->text, nullptr));
        return Finish(&record->wait, size ? kArgErr : kNoErr);
    }
    if (size > INT32_MAX - 4)
        return Finish(&record->wait, kMemErr);
    if (MgErr err = SetLength(record->text, size))
        return Finish(&record->wait, err);
    record->wait.conn = conn;
    int32_t count = size;
    const uint8_t* const stopMark = StoppableAt(conn, record->wait.clump);
    const MgErr err = Unprofiled(record->wait.clump, [&] {
        return NCReadTimed(conn, (**record->text)->str, &count, timeoutMs, HasRead, uint32_t(record), mode, stopMark);
    });
    if (err != kInProgressErr)
        Shorten(record->text, count);
    return Finish(&record->wait, err);
}

static void HasWritten(NCEvt* event, uint32_t)
{
    auto* record = reinterpret_cast<TCPRecord*>(event->refcon);
    *record->count = event->transfer.actCount;
    Wake(&record->wait, event->err);
}

MgErr TCPWriteCover(uint32_t conn, OrNull<LStrHandle> text, int32_t timeoutMs, TCPRecord* record, TCPWriteMode mode)
{
    static const LStr empty{};
    const LStr* const string = text ? *text : &empty;
    const bool withLength = mode == kWriteLengthToo;
    const void* const from = withLength ? static_cast<const void*>(string) : string->str;
    *record->count = string->cnt + (withLength ? 4 : 0);
    record->wait.conn = conn;
    const uint8_t* const stopMark = StoppableAt(conn, record->wait.clump);
    return Finish(&record->wait, Unprofiled(record->wait.clump, [&] {
                      return NCWriteTimed(conn, from, record->count, timeoutMs, HasWritten, uint32_t(record), stopMark);
                  }));
}

// -- Services with a name

static void Withdraw(const std::string& service)
{
    SvcLocUtil_RemoveService(service, SvcLocUtil_GetServiceLocatorTimeout(), true, {});
}

static void ServiceCleanUp(uint32_t name) { Withdraw(*std::unique_ptr<std::string>(reinterpret_cast<std::string*>(name))); }

namespace {

struct ServicePublishing : ServiceWait {
    ServicePublishing(WaitRecord* record, std::unique_ptr<std::string> service) : ServiceWait(record), name(std::move(service)) {}
    std::unique_ptr<std::string> name;
};

}  // namespace

static void Published(MgErr err, void* data)
{
    const std::unique_ptr<ServicePublishing> publishing(static_cast<ServicePublishing*>(data));
    auto* const record = reinterpret_cast<ListenRecord*>(publishing->TakeRecord());
    if (!record)
        // The clump was stopped: its listener is being closed, so the name must be removed if the locator has it by now.
        return Withdraw(*publishing->name);
    if (!err)
        err = NCSetConnCleanUpCallBack(record->wait.conn, ServiceCleanUp, uint32_t(publishing->name.get()));
    if (!err)
        (void)publishing->name.release();
    record->service = nullptr;
    Wake(&record->wait, err);
}

static MgErr Publish(ListenRecord* record, LStrHandle service, uint32_t conn, uint16_t port, uint32_t timeoutMs)
{
    record->wait.conn = conn;
    std::unique_ptr<ServicePublishing> publishing;
    (void)CodeOf([&] { publishing = std::make_unique<ServicePublishing>(&record->wait, std::make_unique<std::string>(TextOf(service))); });
    record->service = service;
    const MgErr err = AwaitService(std::move(publishing), &record->wait, [=](ServicePublishing* begun) {
        SvcLocUtil_RegisterService(*begun->name, port, timeoutMs, {Published, begun, 0, ServiceWait::AskIfWanted});
    });
    if (err != kInProgressErr)
        record->service = nullptr;
    return err;
}

MgErr TCPCreateListenCover(ListenRecord* record, int32_t timeoutMs, uint32_t portOrAny, OrNull<LStrHandle> service, OrNull<const uint32_t*> ip,
                           OrNull<uint32_t*> listener, OrNull<uint16_t*> boundPort)
{
    if (!listener) {
        DBG_REPORT(kDWarn, "TCPCreateListenCover : listenerID was NULL in TCPCreateListenCover");
        return Finish(&record->wait, kNoErr);
    }
    NCAddr local{};
    local.ip = ip ? *ip : 0;
    local.port = uint16_t(portOrAny);
    uint16_t ownPort;
    uint16_t* const bound = boundPort ? boundPort : &ownPort;
    if (MgErr err = NCCreateListenerLow(&local, listener, true, bound))
        return Finish(&record->wait, err);
    CloseWithProgram(*listener);
    if (!LHStrLen(service))
        return Finish(&record->wait, kNoErr);
    return Publish(record, service, *listener, *bound, uint32_t(timeoutMs));
}

static void FillOutputs(TCPWaitRecord* record, MgErr err, const NCAddr& peer, OrNull<ConstPStr> name = nullptr)
{
    if (record->conn)
        *record->conn = record->wait.conn;
    if (record->port)
        *record->port = err ? 0 : peer.port;
    if (!record->address)
        return;
    uint8_t number[256];
    if (!err && !name)
        err = NCAddrToStr(&peer, number, true);
    const ConstPStr text = name ? name : number;
    if (!err)
        err = SetLength(record->address, text[0]);
    if (err)
        DSDisposeHandle(std::exchange(*record->address, nullptr));
    else
        memcpy((**record->address)->str, text + 1, text[0]);
}

// Makes the clump wait for its client's name, if it wants that. Another thread asks the name server, which may be silent for long; a stopped
// clump doesn't wait for it. Returns false if the clump gets the client's address instead: also if it is being stopped, or if memory is short.
static bool AwaitsName(TCPWaitRecord* record, const NCAddr& peer)
{
    if (!record->wantsName || !record->address || !NCLooksUpNames())
        return false;
    CloseWithProgramOf(record->wait.clump, record->wait.conn);  // a stopped clump never learns of the connection
    std::shared_ptr<ServiceWait> wait;
    if (CodeOf([&] { wait = std::make_shared<ServiceWait>(&record->wait); }) || wait->Begin())
        return false;
    const auto findName = [=] {
        uint8_t name[256];
        const MgErr err = NCAddrToStr(&peer, name, false);
        if (!wait->TakeRecord())
            return;
        FillOutputs(record, kNoErr, peer, err ? nullptr : name);
        Wake(&record->wait, kNoErr);
    };
    return !CodeOf([&] { SendOnErrand(findName, nullptr); }) || !wait->TakeRecord();
}

static void HasAccepted(NCEvt* event, uint32_t)
{
    auto* record = reinterpret_cast<TCPWaitRecord*>(event->refcon);
    record->wait.conn = event->err ? 0 : event->peer.newConn;
    if (!event->err && AwaitsName(record, event->peer.addr))
        return;
    FillOutputs(record, event->err, event->peer.addr);
    Wake(&record->wait, event->err);
}

MgErr TCPWaitListenCover(TCPWaitRecord* record)
{
    NCAddr peer;
    uint32_t newConn;
    const int32_t timeoutMs = record->timeoutMs ? *record->timeoutMs : -1;
    const uint8_t* const stopMark = StoppableAt(record->listener, record->wait.clump);
    const MgErr err = Unprofiled(record->wait.clump, [&] {
        return NCWaitOnListen(record->listener, timeoutMs, HasAccepted, uint32_t(record), &newConn, &peer, stopMark);
    });
    if (err == kInProgressErr)
        return err;
    record->wait.err = err;
    record->wait.conn = newConn;
    if (!err && AwaitsName(record, peer))
        return kInProgressErr;
    FillOutputs(record, err, peer);
    if (!err)
        CloseWithProgram(newConn);
    return Finish(&record->wait, err);
}

MgErr TCPFinishWait(TCPWaitRecord* record)
{
    if (!record->wait.err)
        CloseWithProgram(record->wait.conn);
    return record->wait.err;
}

MgErr TCPCloseConCover(uint32_t conn)
{
    RTSetCleanupProc(ActiveConnCleanup, AsArgument(conn), kCleanupRemove);
    return NCClose(conn);
}

// -- Datagrams

MgErr UDPOpenCover(UDPOpenRecord* record, int32_t timeoutMs, OrNull<LStrHandle> service, uint32_t portOrAny, uint32_t* conn, OrNull<uint16_t*> boundPort)
{
    record->local.kind = kIPAddr;
    record->local.port = uint16_t(portOrAny);
    uint16_t ownPort;
    uint16_t* const bound = boundPort ? boundPort : &ownPort;
    if (MgErr err = NCConnectLow(&record->local, nullptr, nullptr, 0, 0, conn, 0, bound, true))
        return Finish(&record->listen.wait, err);
    CloseWithProgram(*conn);
    if (!LHStrLen(service))
        return Finish(&record->listen.wait, kNoErr);
    return Publish(&record->listen, service, *conn, *bound, uint32_t(timeoutMs));
}

MgErr UDPMOpenCover(UDPMulticastRecord* record, uint32_t* conn)
{
    const MgErr err = NCMulticastConnect(&record->local, record->group, record->ttl, conn, true);
    if (!err)
        CloseWithProgram(*conn);
    return err;
}

static MgErr Received(UDPReadRecord* record, MgErr err, const NCAddr& from, int32_t count)
{
    if (record->ip)
        *record->ip = err ? 0 : from.ip;
    if (record->port)
        *record->port = err ? 0 : from.port;
    Shorten(record->text, err ? 0 : count);
    return record->err = err;
}

static void HasReceived(NCEvt* event, uint32_t)
{
    auto* record = reinterpret_cast<UDPReadRecord*>(event->refcon);
    Received(record, event->err, event->peer.addr, event->peer.actCount);
    Wake(&record->clump);
}

MgErr UDPReadCover(UDPReadRecord* record, uint32_t conn, int32_t size, int32_t timeoutMs)
{
    NCAddr from{};
    int32_t count = size;
    MgErr err = size < 0 || size > INT32_MAX - 4 ? kArgErr : SetLength(record->text, size);
    if (!err) {
        record->err = kInProgressErr;
        const int32_t limit = record->clump ? timeoutMs : 0;  // without a clump, nothing could wait
        err = NCReadFrom(conn, (**record->text)->str, &count, limit, HasReceived, uint32_t(record), &from, StoppableAt(conn, record->clump));
    }
    if (err == kInProgressErr)
        return err;
    record->clump = nullptr;
    return Received(record, err, from, count);
}

MgErr UDPWriteCover(UDPWriteRecord* record, int32_t timeoutMs, OrNull<LStrHandle> text, uint32_t conn, uint32_t ip, uint32_t port)
{
    NCAddr to{};
    to.ip = ip;
    to.port = uint16_t(port);
    record->to = to;
    const MgErr err = NCWriteTo(conn, LHStrBuf(text), LHStrLen(text), timeoutMs, nullptr, 0, &to);
    // The system has no room now; if this were reported as in progress, the clump would wait for a callback that never comes.
    return err == kInProgressErr ? kNetTimeoutErr : err;
}

namespace {

struct ServiceWriting : ServiceWait {
    using ServiceWait::ServiceWait;
    std::string service;
    uint16_t port = 0;
};

}  // namespace

static void FoundPortToWriteTo(MgErr err, void* data)
{
    const std::unique_ptr<ServiceWriting> writing(static_cast<ServiceWriting*>(data));
    auto* const record = reinterpret_cast<UDPWriteRecord*>(writing->TakeRecord());
    if (!record)
        return;
    record->port = writing->port;
    Wake(&record->wait, err ? err : UDPWriteCover(record, 0, record->text, record->wait.conn, record->host, record->port));
}

MgErr UDPWriteCoverWithLookup(UDPWriteRecord* record, int32_t timeoutMs, OrNull<LStrHandle> text, uint32_t conn, uint32_t ip,
                              LStrHandle service)
{
    if (!LHStrLen(service))
        return Finish(&record->wait, kArgErr);
    record->wait.conn = conn;
    record->host = ip;
    record->text = text;
    auto writing = WaitForPort<ServiceWriting>(&record->wait, service);
    return AwaitService(std::move(writing), &record->wait, [&](ServiceWriting* begun) {
        SvcLocUtil_GetServicePort(ip, begun->service, &begun->port, uint32_t(timeoutMs), {FoundPortToWriteTo, begun, 0, ServiceWait::AskIfWanted});
    });
}
