// Outside code that uses the running engine as a library. Each part of that code is a client. The main loop
// initialises and removes clients. Outside code holds the address of its CJQClient; functions refuse an
// address that isn't that of a live client.
#pragma once
#include "components/IJQMain.h"
#include "core/MgErr.h"
#include "core/threads/ThEvent.h"
#include <atomic>
#include <memory>

enum JQClientKind : int32_t { kLibraryClient = 1, kGenericClient = 2, kUIThreadClient = 4 };

// Deleted on the main thread once nothing refers to it any more.
class CJQClient {
public:
    explicit CJQClient(JQClientKind kind);  // throws JQExcept
    virtual ~CJQClient();
    CJQClient(const CJQClient&) = delete;
    CJQClient& operator=(const CJQClient&) = delete;

    virtual LoopKind LoopPostType() const = 0;         // the event loops that run calls posted for this client; see PostedCall::loopKind
    virtual bool ShouldPumpOSMsgs() const { return true; }
    virtual void Initialize() { BecomeReady(kNoErr); }  // called once, on the main thread
    virtual void StopCalls() {}                        // called on the main thread when the engine ends

    JQClientKind Kind() const { return m_kind; }
    bool IsReady() const { return m_isReady; }
    void BecomeReady(MgErr err);  // keeps the first error if called again
    // Waits until the client is ready, and returns its error. Any thread may call. On the main thread, event
    // loops continue to run during the wait. Returns kUnspecifiedErr if the main thread would wait for
    // itself. Returns kStoppedErr if the engine ends or the waiting program is stopped.
    MgErr WaitUntilReady();

    CJQClient* m_nextEnded = nullptr;  // next client that the main thread has to delete

protected:
    void TakeError(MgErr err);

private:
    const JQClientKind m_kind;
    std::atomic<MgErr> m_error = kNoErr;
    std::atomic<bool> m_isReady = false;
    ThEvent m_readyEvent = nullptr;
};
using JQClientPtr = std::shared_ptr<CJQClient>;

// Finds a live client by its address. Returns null if there is none. client may be any address. Any thread
// may call.
JQClientPtr FindJQClient(const CJQClient* client);

// Call both on the main thread. After StopJQClients no client can be found, and threads that wait for a
// client return with its error.
[[nodiscard]] MgErr StartJQClients();
void StopJQClients();

extern "C" {

constexpr uint32_t kCreateDefaultProjectWhichLoadsProviders = 0x01000000;  // only for generic clients; has no effect
// Creates a client. The low 24 bits of kindAndOptions are a JQClientKind; the only option is
// kCreateDefaultProjectWhichLoadsProviders. Does nothing if client is null. Returns kArgErr for an unknown
// option, and kMemErr for an unknown kind. entryPoints is the EntryPointList of a library client.
[[nodiscard]] MgErr InitJQClient(CJQClient** client, uint32_t kindAndOptions, OrNull<const void*> entryPoints);
MgErr WaitJQClientReady(CJQClient* client);
MgErr UninitJQClient(CJQClient* client);

}
