/*
 * Looks up, registers and removes names at a service locator by sending it text requests, and
 * passes each result to the caller's procedure through Complete. One global object remembers the
 * registered names and holds back registrations until names left by an earlier run have been
 * removed. The blocking functions wrap the asynchronous ones in Wait, which sleeps on an event
 * until the procedure is called. The service's Init must run before names are registered or
 * forgotten, because it creates the mutex, and its Uninit removes what is still remembered.
 */
#include "net/ServiceLocator.h"
#include "components/LaterWork.h"
#include "components/PostWork.h"
#include "config/Settings.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "net/LocatorRequest.h"
#include "net/NConn.h"
#include <algorithm>
#include <atomic>
#include <functional>
#include <utility>
#include <vector>

static void CallPosted(decltype(LocatorDone::proc) proc, MgErr err, void* data) { proc(err, data); }

// Calls `done` on the main loop. If it can't be posted, it is called on this thread, because the caller waits for it.
static void Complete(const LocatorDone& done, MgErr err)
{
    if (!done.proc)
        return;
    // On the start-up thread the procedure is called directly, so it can run before the function
    // that began the operation has returned.
    const bool mustPost = done.inUserThread && !ThIsStartUpThread();
    if (!mustPost || PostWork<CallPosted>({}, done.proc, err, done.data))
        done.proc(err, done.data);
}

// Removes one leading slash at most, so "/a" and "a" name the same service to the locator.
static std::string Normalized(std::string_view name) { return EscapeForURI(name.starts_with('/') ? name.substr(1) : name); }

namespace {

// Begins a request. If that fails for lack of memory, `done` is still called.
template <class Begin> void Begun(const LocatorDone& done, Begin begin)
{
    // An exception must leave `begin` only before `done` has been called or handed on, or `done`
    // would be called twice. Nested uses keep to this, because the inner one catches its own
    // failure.
    try {
        begin();
    } catch (const std::bad_alloc&) {
        Complete(done, kMemErr);
    }
}

struct RegisteredName {
    std::string name;
    bool isExplicit;  // outside code has added the name, and may leave its removal to the engine
};

// Between Start and Stop, m_listMutex guards the lists and the progress of the clean-up. It is
// never held while queued functions are called or requests are sent, because these may lead back
// to methods that lock it.
class ManageSLRegisteredJQServices {
public:
    // Starts the clean-up. Unless it is lazy, the main loop begins it later, so that the start-up application doesn't wait for the
    // locator.
    MgErr Start(bool lazily);
    void Stop();
    void BeginPostponed();  // begins a postponed clean-up at once, for callers that can't wait for the main loop
    // Calls `next` after the clean-up. An earlier run of the engine may have ended without removing its names from the locator. They must
    // be removed before a name is registered, or the new one would be removed with them. This function doesn't block, because it may run
    // on the thread that handles the locator's answers.
    void AfterCleanUp(std::function<void()> next);  // throws std::bad_alloc
    MgErr WaitForCleanUp();                         // throws std::bad_alloc
    void Remember(std::string_view name, bool isExplicit);  // throws std::bad_alloc
    MgErr Forget(std::string_view name);

private:
    // kGoesOn also covers a postponed clean-up that nobody has begun yet, so that registrations
    // queue up instead of beginning a second one.
    enum class CleanUp { kNotBegun, kGoesOn, kDone };

    void Begin();
    void CleanedUp();
    void UnregisterAllServices();

    ThMutex m_listMutex = nullptr;
    CleanUp m_cleanUp = CleanUp::kNotBegun;
    // The main loop and blocking callers race to clear this flag, and the one that finds it set
    // begins the clean-up.
    std::atomic<bool> m_isPostponed = false;
    // What waits for the clean-up, called in the order of arrival.
    std::vector<std::function<void()>> m_next;
    std::vector<RegisteredName> m_names;
};

// Initialized at compile time, so it doesn't depend on the order in which other globals are
// constructed.
constinit ManageSLRegisteredJQServices gManageSLRegisteredJQServices;

// Shared by the thread that waits and the one that answers, because signalling the event ends only after the waiting thread has woken up.
struct BlockingCall {
    ~BlockingCall() { ThEventDestroy(event); }
    MgErr err = kFailureErr;
    ThEvent event = nullptr;
};

template <class Begin> MgErr Wait(Begin begin)
{
    // Otherwise a blocking registration could wait behind a clean-up that begins only when the
    // main loop gets to it.
    gManageSLRegisteredJQServices.BeginPostponed();
    const auto call = std::make_shared<BlockingCall>();
    if (MgErr err = ThEventCreate(&call->event, 0, 0))
        return err;
    // The procedure owns a heap copy of the shared pointer and frees it after signalling, so the
    // event lives until both sides have finished. inUserThread stays 0: the procedure runs on the
    // thread that finishes the operation and doesn't need the main loop, which may be blocked in
    // this very wait. The error is stored before the signal, as the waiting thread reads it right
    // after waking.
    begin(LocatorDone{[](MgErr err, void* data) {
                          const std::unique_ptr<std::shared_ptr<BlockingCall>> call(static_cast<std::shared_ptr<BlockingCall>*>(data));
                          (*call)->err = err;
                          ThEventSignal((*call)->event);
                      },
                      new std::shared_ptr<BlockingCall>(call)});
    ThMsgEventWaitAndPump(call->event, 0);
    return call->err;
}

MgErr ManageSLRegisteredJQServices::Start(bool lazily)
{
    const MgErr err = ThMutexCreate(&m_listMutex, "ManageSLRegisteredJQServices::m_listMutex");
    // A lazy start leaves the state at kNotBegun, and the first call of AfterCleanUp begins the
    // clean-up.
    if (err || lazily)
        return err;
    m_cleanUp = CleanUp::kGoesOn;
    // Set before the work is left to the main loop, which does nothing if it finds the flag
    // cleared.
    m_isPostponed = true;
    LeaveToMainLoop<[] { gManageSLRegisteredJQServices.BeginPostponed(); }>();
    return kNoErr;
}

void ManageSLRegisteredJQServices::BeginPostponed()
{
    if (m_isPostponed.exchange(false))
        Begin();
}

void ManageSLRegisteredJQServices::Begin()
{
    // The error is ignored: even a clean-up that failed counts as done, or the queued
    // registrations would wait forever.
    const LocatorDone done{[](MgErr, void*) { gManageSLRegisteredJQServices.CleanedUp(); }, nullptr};
    Begun(done, [&] { SvcLocUtil_RemoveServiceTree(SvcLocUtil_GetJQTreeName(), SvcLocUtil_GetServiceLocatorTimeout(), true, done); });
}

void ManageSLRegisteredJQServices::Stop()
{
    // If no clean-up was ever begun, no name was registered through the engine either, and the
    // locator needn't be asked.
    if (m_cleanUp != CleanUp::kNotBegun) {
        (void)WaitForCleanUp();
        UnregisterAllServices();
    }
    // Lets a later Start go through the whole sequence again.
    m_cleanUp = CleanUp::kNotBegun;
    ThMutexDestroy(std::exchange(m_listMutex, nullptr));
}

void ManageSLRegisteredJQServices::AfterCleanUp(std::function<void()> next)
{
    bool isFirst = false;
    {
        ThMutexHolder lock(m_listMutex);
        if (m_cleanUp != CleanUp::kDone) {
            // Queued before the state changes, so that running out of memory here leaves the state
            // as it was.
            m_next.push_back(std::move(next));
            // Only the caller that moves the state away from kNotBegun begins the clean-up; the
            // others just leave their function in the queue.
            isFirst = std::exchange(m_cleanUp, CleanUp::kGoesOn) == CleanUp::kNotBegun;
            // A moved-from std::function may still hold something, so it is emptied explicitly for
            // the test below.
            next = nullptr;
        }
    }
    if (next)
        next();
    // Begun without the lock, because a failure can call CleanedUp at once on this thread, and
    // that locks the mutex.
    if (isFirst)
        Begin();
}

MgErr ManageSLRegisteredJQServices::WaitForCleanUp()
{
    // Queues a function that only signals. When it is called, everything queued before it has been
    // called too, though requests begun there may still be under way. If the clean-up is already
    // done, the wait ends immediately.
    return Wait([&](LocatorDone done) { AfterCleanUp([done] { Complete(done, kNoErr); }); });
}

void ManageSLRegisteredJQServices::CleanedUp()
{
    std::vector<std::function<void()>> next;
    {
        ThMutexHolder lock(m_listMutex);
        // The state changes and the queue is emptied under one lock, so a function either is in
        // the queue taken here or finds kDone and is called directly by AfterCleanUp.
        m_cleanUp = CleanUp::kDone;
        next.swap(m_next);
    }
    for (const auto& one : next)
        one();
}

void ManageSLRegisteredJQServices::Remember(std::string_view name, bool isExplicit)
{
    ThMutexHolder lock(m_listMutex);
    // A known name keeps its first entry: one registered by the engine stays not explicit even if
    // outside code adds it again.
    if (std::ranges::find(m_names, name, &RegisteredName::name) == m_names.end())
        m_names.push_back({std::string(name), isExplicit});
}

MgErr ManageSLRegisteredJQServices::Forget(std::string_view name)
{
    ThMutexHolder lock(m_listMutex);
    const auto found = std::ranges::find(m_names, name, &RegisteredName::name);
    if (found == m_names.end())
        return kFailureErr;
    m_names.erase(found);
    return kNoErr;
}

void Remove(const char* what, std::string_view name, uint32_t timeoutMs, bool ignoreReply, RequestDone done)
{
    // For example, "delete?" and "/a" make the request "delete?a", always sent to this machine.
    SendLocatorRequest(kThisMachine, what + Normalized(name), timeoutMs, ignoreReply, std::move(done));
}

void ManageSLRegisteredJQServices::UnregisterAllServices()
{
    std::vector<RegisteredName> names;
    {
        // The list is taken out as a whole, so that the mutex is free during the blocking requests
        // below.
        ThMutexHolder lock(m_listMutex);
        names.swap(m_names);
    }
    (void)SvcLocUtil_RemoveServiceTreeBlocking(SvcLocUtil_GetJQTreeName(), SvcLocUtil_GetServiceLocatorTimeout(), true);
    // Names needn't lie in the engine's tree, so each is also deleted by itself. Failures are
    // ignored, and the loop goes on to the next name.
    for (const RegisteredName& one : names) {
        if (!one.name.empty())
            (void)Wait([&](LocatorDone done) {
                Remove("delete?", one.name, SvcLocUtil_GetServiceLocatorTimeout(), true, [done](MgErr err, std::string_view) { Complete(done, err); });
            });
        if (one.isExplicit)
            continue;
        DBG_REPORT(kDPrintf, "Service \"" << one.name.c_str() << "\" was unregistered from Service Locator during clean up. User should have explicitly called unregister.");
        DBG_REPORT(kDWarnInternal, "ManageSLRegisteredJQServices::UnregisterAllServices : Service was unregistered from Service Locator.");
    }
}

// Returns the text that the locator gives to clients that look up the name.
std::string Mapping(uint16_t port)
{
    // Content-Length counts the body with its line end: for port 5000 the body is "Port=5000" and
    // two more characters, 11 in all.
    const std::string body = "Port=" + std::to_string(port) + "\r\n";
    return "HTTP/1.0 200 OK\r\nServer: Service Locator\r\nPragma: no-cache\r\nConnection: Close\r\nContent-Length: " +
           std::to_string(body.size()) + "\r\nContent-Type: text/html\r\n\r\n" + body;
}

RequestIsWanted IsWanted(const LocatorDone& done)
{
    // Without a procedure to ask, an empty function is passed on instead of one that always
    // returns true.
    return done.isWanted ? RequestIsWanted([done] { return done.IsWanted(); }) : nullptr;
}

}  // namespace

void SvcLocUtil_GetServicePort(uint32_t ip, std::string_view name, uint16_t* portWhenDone, uint32_t timeoutMs, LocatorDone done)
{
    Begun(done, [&] {
        SendLocatorRequest(ip, Normalized(name) + "?", timeoutMs, false, [portWhenDone, done](MgErr err, std::string_view body) {
            Complete(done, err ? err : PortInBody(body, portWhenDone));
        }, IsWanted(done));
    });
}

// Has its own Begun, because it may be called from CleanedUp, long after the one in
// SvcLocUtil_RegisterService has returned.
static void Publish(const std::string& name, uint16_t port, uint32_t timeoutMs, LocatorDone done)
{
    Begun(done, [&] {
        // The whole HTTP answer is part of the request, so its spaces and line breaks must be
        // escaped.
        SendLocatorRequest(kThisMachine, "publish?" + Normalized(name) + "=" + EscapeForURI(Mapping(port)), timeoutMs, false,
                           [name, done](MgErr err, std::string_view) {
                               // The name is remembered only once the locator has accepted it. If
                               // memory runs out then, the caller gets an error although the
                               // service is published.
                               Complete(done, err ? err : CodeOf([&] { gManageSLRegisteredJQServices.Remember(name, false); }));
                           }, IsWanted(done));
    });
}

void SvcLocUtil_RegisterService(std::string_view name, uint16_t port, uint32_t timeoutMs, LocatorDone done)
{
    Begun(done, [&] {
        // The name is copied, since the caller's view may be gone when the clean-up ends.
        gManageSLRegisteredJQServices.AfterCleanUp([name = std::string(name), port, timeoutMs, done] { Publish(name, port, timeoutMs, done); });
    });
}

void SvcLocUtil_RemoveService(std::string_view name, uint32_t timeoutMs, bool ignoreReply, LocatorDone done)
{
    Begun(done, [&] {
        Remove("delete?", name, timeoutMs, ignoreReply, [name = std::string(name), done](MgErr err, std::string_view) {
            // The name is forgotten only if the request succeeded. A name that was never
            // remembered gives kFailureErr even though the locator has answered without error.
            Complete(done, err ? err : gManageSLRegisteredJQServices.Forget(name));
        });
    });
}

void SvcLocUtil_RemoveServiceTree(std::string_view name, uint32_t timeoutMs, bool ignoreReply, LocatorDone done)
{
    // Affects only the locator; names remembered here stay in the list.
    Begun(done, [&] { Remove("deletetree?", name, timeoutMs, ignoreReply, [done](MgErr err, std::string_view) { Complete(done, err); }); });
}

MgErr SvcLocUtil_RegisterServiceBlocking(std::string_view name, uint16_t port, uint32_t timeoutMs)
{
    return Wait([&](LocatorDone done) { SvcLocUtil_RegisterService(name, port, timeoutMs, done); });
}

MgErr SvcLocUtil_RemoveServiceBlocking(std::string_view name, uint32_t timeoutMs, bool ignoreReply)
{
    return Wait([&](LocatorDone done) { SvcLocUtil_RemoveService(name, timeoutMs, ignoreReply, done); });
}

MgErr SvcLocUtil_RemoveServiceTreeBlocking(std::string_view name, uint32_t timeoutMs, bool ignoreReply)
{
    return Wait([&](LocatorDone done) { SvcLocUtil_RemoveServiceTree(name, timeoutMs, ignoreReply, done); });
}

uint32_t SvcLocUtil_GetServiceLocatorTimeout()
{
    // A negative setting becomes 0; converted directly, -1 would be a timeout of about 49 days.
    return uint32_t(std::max(ReadSetting("serviceLocatorTimeout"), 0));
}

const std::string& SvcLocUtil_GetJQTreeName()
{
    // Built at the first call, so gMGApp must exist by then.
    static const std::string name = std::string("Tarsenic/Quormex/Quormex/") + gMGApp->GetJQEditorVersionSimpleStr();
    return name;
}

MgErr ServLocRememberRegisteredServiceName(const char* name)
{
    if (!name)
        return kArgErr;
    return CodeOf([&] {
        gManageSLRegisteredJQServices.Remember(name, true);
        return gManageSLRegisteredJQServices.WaitForCleanUp();  // otherwise the clean-up would remove what the caller registers next
    });
}

MgErr ServLocForgetRegisteredServiceName(const char* name) { return name ? gManageSLRegisteredJQServices.Forget(name) : kArgErr; }

namespace {
struct ServLocInterfaceService : BasicService {
    ServLocInterfaceService() : BasicService("ServLocInterface", {}) {}
    MgErr Init() override
    {
        // Any setting other than 0 makes the start lazy.
        return gManageSLRegisteredJQServices.Start(ReadSetting("ServiceLocator.LazyInit"));
    }
    MgErr Uninit() override { return gManageSLRegisteredJQServices.Stop(), kNoErr; }
};
}  // namespace

BasicService* GetServLocInterfaceService()
{
    static ServLocInterfaceService service;
    return &service;
}
