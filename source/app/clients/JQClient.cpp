/*
 * Keeps the set of live clients and takes each client from creation to deletion. InitJQClient
 * registers a client and posts its initialisation to the main thread, while threads that need the
 * client sleep on its event until BecomeReady signals it. Addresses from outside go through
 * FindJQClient, whose shared pointer keeps the client in existence while a thread uses it.
 * Registration works only between StartJQClients and StopJQClients; the latter also releases
 * threads that still wait.
 */
#include "app/clients/JQClient.h"
#include "app/clients/LibraryClient.h"
#include "app/events/EventLoop.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "app/start/StartUp.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "core/threads/ThThread.h"
#include "exec/outside/NestedCall.h"
#include "server/cinterface/MainCall.h"
#include <unordered_map>
#include <vector>

// -- One client

CJQClient::CJQClient(JQClientKind kind) : m_kind(kind) { OrThrow(ThEventCreate(&m_readyEvent, 0, 0)); }
CJQClient::~CJQClient() { ThEventDestroy(m_readyEvent); }

void CJQClient::TakeError(MgErr err)
{
    MgErr none = kNoErr;
    // The exchange succeeds only while m_error is kNoErr, so if two threads report errors at once,
    // one is kept and the other dropped. Passing kNoErr changes nothing.
    m_error.compare_exchange_strong(none, err);
}

void CJQClient::BecomeReady(MgErr err)
{
    if (m_isReady)
        return;
    // The error is stored before the flag, so a thread that sees m_isReady, even without waiting
    // for the event, also sees this error.
    TakeError(err);
    m_isReady = true;
    ThEventSignal(m_readyEvent);
}

MgErr CJQClient::WaitUntilReady()
{
    // The wait is cut into slices of 10 ms because the event doesn't tell of a stopped program or
    // an ending engine. Between slices the main thread pumps messages, without which work posted
    // to it would stand still.
    constexpr int32_t kLookAgainMs = 10;
    if (gAppInitializeErr)
        TakeError(gAppInitializeErr);
    if (m_isReady || m_error)
        return m_error;
    // Initialisation posted for the outermost loop can't run while the main thread is inside a
    // nested level, so waiting here would block the one thread that could end the wait.
    if (ThIsStartUpThread() && LoopPostType() == kOutermostLoop && !WIsAtRootLevel()) {
        DBG_REPORT(kDWarn, "Welcome to Deadlock. Population - you.");
        return kUnspecifiedErr;
    }
    const NestedCall standsInForRootLoop;
    while (!m_isReady) {
        if (IsCurrentClumpStopped() || (ThIsStartUpThread() && IsMainLoopEnding()))
            return kStoppedErr;
        if (ThIsStartUpThread())
            ThMsgPump(ShouldPumpOSMsgs());
        (void)ThEventWaitWithTimeout(m_readyEvent, kLookAgainMs);
    }
    ThEventSignal(m_readyEvent);  // wakes the next thread that waits
    return m_error;
}

namespace {

class CGenJQClient : public CJQClient {
public:
    explicit CGenJQClient(JQClientKind kind = kGenericClient) : CJQClient(kind) {}
    // Since any loop may run the initialisation, the main thread can wait for such a client even
    // from a nested loop.
    LoopKind LoopPostType() const override { return kAnyLoop; }
};

class CUIThreadClient final : public CGenJQClient {
public:
    CUIThreadClient() : CGenJQClient(kUIThreadClient) {}
};

// -- All live clients. No client is called while the lock is held.

struct Clients {
    Lock<"JQClient"> lock;
    bool isOpen = false;
    // Keyed by plain address, so a stale or invented address can be looked up without being
    // dereferenced.
    std::unordered_map<const CJQClient*, JQClientPtr> live;
    std::vector<std::weak_ptr<CJQClient>> removed;  // removed clients that other threads may still use
    // Head of a list linked through m_nextEnded and guarded by lock. The pointers are plain
    // because no shared pointer owns these clients any more.
    CJQClient* firstEnded = nullptr;
};

Clients& TheClients()
{
    static Clients clients;
    return clients;
}

// Tests isOpen and inserts under one lock, so no client can slip in after StopJQClients has
// emptied the set.
bool Register(const JQClientPtr& client)
{
    Clients& clients = TheClients();
    const std::lock_guard hold(clients.lock);
    return clients.isOpen && clients.live.emplace(client.get(), client).second;
}

// Hands the reference to the caller, so that a last reference is dropped after the lock is
// released. The deleter may take the same lock or run the client's destructor.
JQClientPtr Unregister(const CJQClient* client)
{
    Clients& clients = TheClients();
    const std::lock_guard hold(clients.lock);
    const auto found = clients.live.extract(client);
    if (!found)
        return nullptr;
    // Expired entries are dropped at each removal, so the list doesn't grow with the number of
    // clients ever removed.
    std::erase_if(clients.removed, [](const std::weak_ptr<CJQClient>& old) { return old.expired(); });
    clients.removed.push_back(found.mapped());
    return std::move(found.mapped());
}

}  // namespace

JQClientPtr FindJQClient(const CJQClient* client)
{
    Clients& clients = TheClients();
    const std::lock_guard hold(clients.lock);
    const auto found = clients.live.find(client);
    return found == clients.live.end() ? nullptr : found->second;
}

// Returns a client that has ended and that the main thread has to close. If the engine ends first, it closes
// these clients then.
static CJQClient* TakeEnded()
{
    Clients& clients = TheClients();
    const std::lock_guard hold(clients.lock);
    CJQClient* const first = clients.firstEnded;
    if (first)
        clients.firstEnded = first->m_nextEnded;
    return first;
}

// Takes one client at a time, so each destructor runs without the lock. Clients that end meanwhile
// are picked up by the same loop, and a later posted call that finds the list empty does nothing.
static void DeleteEnded()
{
    while (CJQClient* const client = TakeEnded())
        delete client;
}

// Runs on whichever thread drops the last reference. Linking through the client itself needs no
// memory: if A is first and B ends, B points to A and becomes first.
static void DeleteOnMainThread(CJQClient* client)
{
    if (ThIsStartUpThread()) {
        delete client;
        return;
    }
    {
        Clients& clients = TheClients();
        const std::lock_guard hold(clients.lock);
        client->m_nextEnded = std::exchange(clients.firstEnded, client);
    }
    if (PostWork<DeleteEnded>({.disturbs = Disturbs::kCalls}))
        DBG_REPORT(kDWarn, "A client can't be deleted: the main loop has ended, or memory is short");
}

static JQClientPtr MakeClient(int32_t kind, const void* argument)
{
    CJQClient* client = nullptr;
    switch (kind) {
    case kLibraryClient: client = new CDLLClient(static_cast<const EntryPointList*>(argument)); break;
    case kGenericClient: client = new CGenJQClient; break;
    case kUIThreadClient: client = new CUIThreadClient; break;
    default: OrThrow(kMemErr);
    }
    // If the shared pointer can't allocate its count, it calls the deleter itself, so the client
    // isn't lost.
    return JQClientPtr(client, DeleteOnMainThread);
}

// -- Adding and removing clients

static void PostedInitJQClient(CJQClient* client)
{
    // The posted call carries only an address. Looking it up again skips a client that was removed
    // before the call ran.
    if (const JQClientPtr found = FindJQClient(client))
        found->Initialize();
}

// Libraries are opened after the engine has started. If the start has failed, they are told that too.
static bool IsStartingUp() { return gJQReady <= 1 && !gAppInitializeErr; }

static MgErr CheckOptions(int32_t kind, uint32_t options)
{
    if (options & kCreateDefaultProjectWhichLoadsProviders) {
        options &= ~kCreateDefaultProjectWhichLoadsProviders;
        if (kind != kGenericClient) {
            DBG_REPORT(kDWarnInternal, "Passing kCreateDefaultProjectWhichLoadsProviders into InitJQClient on non-generic client kind.");
            return kArgErr;
        }
    }
    if (options) {
        DBG_REPORT(kDWarnInternal, "Passing unknown options=" << int32_t(options) << " in InitJQClient.");
        return kArgErr;
    }
    return kNoErr;
}

MgErr InitJQClient(CJQClient** out, uint32_t kindAndOptions, OrNull<const void*> entryPoints)
{
    constexpr uint32_t kKind = 0xFFFFFF;
    if (!out)
        return kNoErr;
    // For example, 0x01000002 splits into kind 2 and option 0x01000000, which is accepted.
    // 0x01000001 has the same option with kind 1 and gives kArgErr.
    const auto kind = int32_t(kindAndOptions & kKind);
    if (const MgErr err = CheckOptions(kind, kindAndOptions & ~kKind))
        return err;
    return CodeOf([&]() -> MgErr {
        const JQClientPtr client = MakeClient(kind, entryPoints);
        // Registration comes before posting, because PostedInitJQClient finds the client only
        // through the live set.
        if (!Register(client))
            return kUnspecifiedErr;
        const PostedCall how{.loopKind = client->LoopPostType()};
        const MgErr err = kind == kLibraryClient ? PostWork<PostedInitJQClient, IsStartingUp>(how, client.get()) : PostWork<PostedInitJQClient>(how, client.get());
        // Without a posted call nothing would initialise the client, so it leaves the set again
        // and the caller's pointer stays unchanged.
        if (err)
            (void)Unregister(client.get());
        else
            *out = client.get();
        return err;
    });
}

MgErr WaitJQClientReady(CJQClient* client)
{
    const JQClientPtr found = FindJQClient(client);
    return found ? found->WaitUntilReady() : kUnspecifiedErr;
}

MgErr UninitJQClient(CJQClient* client)
{
    const JQClientPtr found = FindJQClient(client);
    if (!found)
        return kNoErr;
    // If the initialisation was still queued, it will now never run, so waiting threads are
    // released here with an error. Otherwise the removal is posted to the main thread. The shared
    // pointer in found keeps the client usable after Unregister.
    if (PurgeWork<PostedInitJQClient>(client)) {
        (void)Unregister(client);
        found->BecomeReady(kUnspecifiedErr);
        return kNoErr;
    }
    gJQClientExiting = 1;
    if (PostWork<Unregister>({.disturbs = Disturbs::kCalls}, client))
        (void)Unregister(client);
    return kNoErr;
}

// -- Start and end with the engine

MgErr StartJQClients()
{
    gIsMainLoopEnding = [] { return MainLoop_Default::Inst()->WasStopped(); };
    Clients& clients = TheClients();
    const std::lock_guard hold(clients.lock);
    clients.isOpen = true;
    return kNoErr;
}

void StopJQClients()
{
    EndMainThreadWork(kMainLoopHasEnded);
    StopCallsFromOutside();
    std::vector<JQClientPtr> ending;
    {
        // Clients are only collected under the lock and called after it is released. Removed
        // clients that some thread still holds are included, since they may have waiting threads
        // or open units too.
        Clients& clients = TheClients();
        const std::lock_guard hold(clients.lock);
        clients.isOpen = false;
        for (const auto& [address, client] : std::exchange(clients.live, {}))
            ending.push_back(client);
        for (const std::weak_ptr<CJQClient>& old : std::exchange(clients.removed, {}))
            if (JQClientPtr client = old.lock())
                ending.push_back(std::move(client));
    }
    for (const JQClientPtr& client : ending) {
        PurgeWork<PostedInitJQClient>(client.get());
        // Has no effect on a client that is already ready; the others get the start error, or
        // kUnspecifiedErr if the start went well.
        client->BecomeReady(gAppInitializeErr ? gAppInitializeErr : kUnspecifiedErr);
        client->StopCalls();
    }
    DeleteEnded();
}
