// A data feed as programs hold it: by a refnum, with one operation at a time. All fields are guarded by the lock of all feeds.
//
// Operations wait for what the module reports from its threads: that a connection stands, that a value came, that it took one.
// What calls the module and isn't done by a clump itself is posted to the main loop, in the order of all programs. That has other
// threads make the calls.
#pragma once
#include "variables/feeds/FeedlinkBaseClass.h"
#include "variables/feeds/FeedlinkBuffer.h"
#include "variables/feeds/FeedURL.h"
#include "variables/feeds/FeedWaits.h"
#include "variables/feeds/ModuleCalls.h"

using FeedOperation = uint32_t;  // counts the operations of a feed: one that has another number by now is over

class DiagramFL;

// Keeps a feed. End it without the lock: the last one releases the module's client.
class FeedRef {
public:
    FeedRef() = default;
    explicit FeedRef(OrNull<DiagramFL*> feed);  // one more reference
    FeedRef(const FeedRef& other) : FeedRef(other.m_feed) {}
    FeedRef(FeedRef&& other) noexcept : m_feed(std::exchange(other.m_feed, nullptr)) {}
    FeedRef& operator=(FeedRef&& other) noexcept
    {
        std::swap(m_feed, other.m_feed);
        return *this;
    }
    ~FeedRef();

    DiagramFL* operator->() const { return m_feed; }
    DiagramFL& operator*() const { return *m_feed; }
    explicit operator bool() const { return m_feed; }

private:
    DiagramFL* m_feed = nullptr;
};

class DiagramFL final : public FeedlinkBaseClass {
public:
    enum Action { kIdle, kRead, kWrite, kOpen, kClose };
    enum WaitingFor { kNothing, kConnection = 2, kNewData, kDisconnect, kWriteAck, kWriteBegin, kWriteEnd };

    static FeedRef New();                  // without the lock; empty: no memory
    void EndWithProgram() const;           // the calling one. Without the lock
    static FeedRef Find(uint32_t refnum);  // under the lock; empty: no such feed

    // An operation, on the clump's thread and under the lock; nothing else may be in progress. kInProgressErr: the clump waits, and the
    // block isn't its own any more. A URL that isn't the feed's is connected to first; opening needs one.
    MgErr Run(FeedLock& lock, Action action, DiagramFLParamBlock* block, OrNull<const std::string*> url = nullptr);  // kOpen needs a URL

    // -- From the module
    uint32_t Release() override;
    int32_t OnDataUpdated(FeedContext context, OrNull<const IFlexData*> value) override;
    int32_t OnStatusUpdated(FeedContext context, FeedStatus status, FeedResult code, OrNull<const IFQStr*> message) override;
    virtual int32_t OnStatusUpdated2(FeedContext context, FeedStatus status, FeedResult code, OrNull<const char*> messageOrNone);

    // -- On the main loop, without the lock
    static void HandleStartConnect(uint32_t refnum, FeedOperation operation);
    static void HandleStartDisconnect(uint32_t refnum, FeedOperation operation);
    static void HandleReleaseRefNum(uint32_t refnum);
    static void HandleReleaseAndWakeup(uint32_t refnum, MgErr result);
    static void HandleReleaseAfterTimeOut(uint32_t refnum);
    static void HandleWriteAndWakeup(uint32_t refnum, FeedOperation operation);
    static void DiagramFLCleanup(void* refnum);  // the program that opened it has ended
    static void DeleteDeafOnes();                // the module has ended

    void TimeOut(FeedLock& lock, uint32_t cookie);

    uint32_t Refnum() const { return m_refnum; }
    uint32_t Access() const { return m_access; }
    Action CurrentAction() const { return m_action; }
    WaitingFor CurrentWait() const { return m_waitingFor; }
    bool IsBeingCleanedUp() const { return m_isBeingCleanedUp; }
    const std::string& URL() const { return m_url; }
    FeedlinkBuffer& Buffer() const { return *m_buffer; }
    MgErr PendingError() const { return m_pendingCode ? FeedlinkHResultToMgErr(m_pendingCode) : kNoErr; }

    struct Status {
        int32_t status = kFLUnconnected, code = 0;
    };
    // As the module says; while it is in a call for the feed that may last, such as a connect, as it has said before. The module's result.
    int32_t LastStatus(FeedLock& lock, Status* status);

private:
    DiagramFL();
    ~DiagramFL() override;
    void BecomeDeaf();
    static FeedRef FindOperation(uint32_t refnum, FeedOperation operation);
    static FeedRef TakeOut(uint32_t refnum);
    static void ReleaseAndWakeup(uint32_t refnum, MgErr result, bool timedOut);
    static void LeaveClient(FeedRef feed);

    // Calls of the module, made by another thread unless the operation is over by then.
    using ModuleCall = void (DiagramFL::*)(FeedLock& lock, uint32_t operation);
    static void LeaveToOthers(ModuleCall call, uint32_t refnum, FeedOperation operation);
    void Connect(FeedLock& lock, FeedOperation operation);
    void AskToLeave(FeedLock& lock, FeedOperation operation);
    void WriteAtLast(FeedLock& lock, FeedOperation operation);

    bool IsLive() const;
    // The operation may have ended whenever the lock was given up: its number tells.
    MgErr Start(FeedLock& lock, OrNull<const std::string*> url);
    MgErr StartClose();
    void End(FeedLock& lock, MgErr result, bool timedOut = false);
    MgErr WaitFor(WaitingFor what, int32_t timeoutMsOrNoLimit);
    int32_t TimeLimit() const;

    using StatusSource = int32_t (DiagramFL::*)(FeedLock& lock, Status* status);
    MgErr AskStatus(FeedLock& lock, Status* status, StatusSource source);
    int32_t AskModuleForStatus(FeedLock& lock, Status* status);
    void ApplyURL(const std::string& url);
    void ForgetValues();
    MgErr StartConnect(int32_t timeoutMsOrNoLimit);
    MgErr PrepareConnection(FeedLock& lock, OrNull<const std::string*> url, Status* status);
    MgErr DoRead(FeedLock& lock, const Status& status);
    MgErr DoWrite(FeedLock& lock, const Status& status);
    MgErr SendValue(FeedLock& lock);
    MgErr UpdateDataOutputTerminal();
    void FinishRead(FeedLock& lock, bool timedOut);
    void EndDisconnect(FeedLock& lock, MgErr result, bool timedOut);

    void HearWhileConnecting(FeedLock& lock, FeedStatus status, FeedResult code);
    void HearWhileReading(FeedLock& lock, FeedStatus status);
    void HearWhileWriting(FeedLock& lock, FeedStatus status, FeedResult code, const char* messageOrNone);
    void WriteIsOver(FeedLock& lock, MgErr result);
    void WriteTimeOut(FeedLock& lock);

    uint32_t m_refnum = 0;
    Action m_action = kIdle;
    WaitingFor m_waitingFor = kNothing;
    uint32_t m_operation = 0;  // its number
    bool m_isInCall = false;   // its clump hasn't begun to wait, and gets the result as the answer
    DiagramFLParamBlock* m_block = nullptr;
    FeedWait m_wait;

    std::shared_ptr<ModuleCalls> m_calls;  // as long as it has a client
    std::string m_url;
    std::shared_ptr<const std::string> m_strippedURL, m_urlOfClient;  // the second: what the client was last told to connect to
    bool m_hasConnect = false;  // the client has been told to connect, and didn't refuse
    bool m_wasAskedToLeave = false;
    uint32_t m_access = 0;
    bool m_noBlock = false;
    bool m_isBeingCleanedUp = false;
    bool m_hasReceived = false;
    std::unique_ptr<FeedlinkBuffer> m_buffer;
    int32_t m_pendingCode = 0;  // of an error that came while nobody asked
    Status m_heard;
    uint32_t m_timesHeard = 0;

    bool m_isSending = false;  // the module has the value in its hands
    bool m_writeTimedOut = false;
    uint32_t m_writeId = 0;
    MgErr m_writeResult = kNoErr;
};

// A program's time-outs, from the settings.
struct FeedTimes {
    int32_t write = 25000, writeBegin = 10000;
};
extern constinit FeedTimes gFeedTimes;
[[nodiscard]] MgErr InitDiagramFL();  // nothing stays after a failure
// Ends all feeds. False: the module doesn't return from some call, and needs the rest of the engine until the process ends.
bool UninitDiagramFL();
int32_t IsFeedlinkRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
