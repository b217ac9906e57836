// Outside code that uses the running engine as a library. Each of its parts is a client, which the main loop readies and removes;
// what outside code holds is its address. Addresses that name no live client are refused.
#pragma once
#include "components/IJQMain.h"
#include "core/MgErr.h"
#include "core/threads/ThEvent.h"
#include <atomic>
#include <memory>

enum JQClientKind : int32_t { kLibraryClient = 1, kGenericClient = 2, kUIThreadClient = 4 };

// Ends on the main thread, when its last user has gone.
class CJQClient {
public:
    explicit CJQClient(JQClientKind kind);  // throws JQExcept
    virtual ~CJQClient();
    CJQClient(const CJQClient&) = delete;
    CJQClient& operator=(const CJQClient&) = delete;

    virtual LoopKind LoopPostType() const = 0;         // which event loops work for it: PostedCall::loopKind
    virtual bool ShouldPumpOSMsgs() const { return true; }
    virtual void Initialize() { BecomeReady(kNoErr); }  // main thread, once
    virtual void StopCalls() {}                        // main thread, when the engine ends

    JQClientKind Kind() const { return m_kind; }
    bool IsReady() const { return m_isReady; }
    void BecomeReady(MgErr err);  // the first error stays
    // Until it is ready, on any thread. On the main thread the event loops go on; kUnspecifiedErr: they would wait for each other.
    // kStoppedErr: the engine ends, or the program that waits is stopped.
    MgErr WaitUntilReady();

    CJQClient* m_nextEnded = nullptr;  // that the main thread has to delete

protected:
    void TakeError(MgErr err);

private:
    const JQClientKind m_kind;
    std::atomic<MgErr> m_error = kNoErr;
    std::atomic<bool> m_isReady = false;
    ThEvent m_readyEvent = nullptr;
};
using JQClientPtr = std::shared_ptr<CJQClient>;

// Any thread. Null: no live client.
JQClientPtr FindJQClient(const CJQClient* client);  // of any address; null: that is no live client

// Main thread. From the end on nobody finds a client any more, and whoever waits for one goes on with its error.
[[nodiscard]] MgErr StartJQClients();
void StopJQClients();

extern "C" {

constexpr uint32_t kCreateDefaultProjectWhichLoadsProviders = 0x01000000;  // for generic clients, and without effect
// The kind has 24 bits, options those above. kArgErr: an option that is none; kMemErr: no such kind. A null place: no client is made.
// kindAndOptions: a JQClientKind, to which kCreateDefaultProjectWhichLoadsProviders may be added.
[[nodiscard]] MgErr InitJQClient(CJQClient** client, uint32_t kindAndOptions, OrNull<const void*> entryPoints);  // of a library client: its EntryPointList
MgErr WaitJQClientReady(CJQClient* client);
MgErr UninitJQClient(CJQClient* client);

}
