// A data feed as programs use it: identified by a refnum, with one operation at a time. The lock of
// all feeds guards all members.
//
// Operations wait for reports that the module sends from its own threads: that a connection was
// made, that a value has arrived, that it has accepted a value. Calls of the module that a clump
// doesn't make itself are posted to the main loop, in the order in which the programs asked for
// them. The main loop has other threads make the calls.
#pragma once
#include "core/threads/ThThread.h"
#include "variables/feeds/FeedlinkBaseClass.h"
#include "variables/feeds/FeedlinkBuffer.h"
#include "variables/feeds/FeedURL.h"
#include "variables/feeds/FeedWaits.h"
#include "variables/feeds/ModuleCalls.h"

class DiagramFL;

// Keeps a feed alive. Destroy it without holding the lock, because the last reference releases the
// module's client.
class FeedRef {
public:
    FeedRef() = default;
    explicit FeedRef(OrNull<DiagramFL*> feed);  // adds a reference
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

    static FeedRef New();                  // call without the lock; empty if there is no memory
    void EndWithProgram() const;           // has the feed closed when the calling program ends. Call without the lock
    static FeedRef Find(uint32_t refnum);  // call under the lock; empty if there is no such feed

    // Starts an operation. Call on the clump's thread and under the lock, while no other operation
    // is in progress. Returns kInProgressErr if the clump has to wait; the block then belongs to
    // the engine. If url isn't the URL of the feed, the feed first connects to it.
    MgErr Run(FeedLock& lock, Action action, DiagramFLParamBlock* block, OrNull<const std::string*> url = nullptr);  // kOpen needs a URL

    // -- The module calls these
    uint32_t Release() override;
    int32_t OnDataUpdated(int32_t context, OrNull<const IFlexData*> value) override;
    int32_t OnStatusUpdated(int32_t context, int32_t status, int32_t code, OrNull<const IFQStr*> message) override;
    virtual int32_t OnStatusUpdated2(int32_t context, int32_t status, int32_t code, OrNull<const char*> messageOrNone);

    // -- The main loop calls these, without the lock. `operation` is the number of an operation of the feed; if the feed
    // has another number by now, the operation has ended.
    static void HandleStartConnect(uint32_t refnum, uint32_t operation);
    static void HandleStartDisconnect(uint32_t refnum, uint32_t operation);
    static void HandleReleaseRefNum(uint32_t refnum);
    static void HandleReleaseAndWakeup(uint32_t refnum, MgErr result);
    static void HandleReleaseAfterTimeOut(uint32_t refnum);
    static void HandleWriteAndWakeup(uint32_t refnum, uint32_t operation);
    static void DiagramFLCleanup(void* refnum);  // called when the program that opened the feed has ended
    static void DeleteDeafOnes();                // call when the module has ended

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
    // Returns the feed's status as the module gives it. While the module is in a call for the feed
    // that may take long, such as a connect, it is the last status that the module has reported.
    // The result is the module's.
    int32_t LastStatus(FeedLock& lock, Status* status);

private:
    DiagramFL();
    ~DiagramFL() override;
    void BecomeDeaf();
    static FeedRef FindOperation(uint32_t refnum, uint32_t operation);
    static FeedRef TakeOut(uint32_t refnum);
    static void ReleaseAndWakeup(uint32_t refnum, MgErr result, bool timedOut);
    static void LeaveClient(FeedRef feed);

    // Calls of the module, which another thread makes unless the operation has ended by then.
    using ModuleCall = void (DiagramFL::*)(FeedLock& lock, uint32_t operation);
    static void LeaveToOthers(ModuleCall call, uint32_t refnum, uint32_t operation);
    void Connect(FeedLock& lock, uint32_t operation);
    void AskToLeave(FeedLock& lock, uint32_t operation);
    void WriteAtLast(FeedLock& lock, uint32_t operation);

    bool IsLive() const;
    // An operation may end whenever the lock is released. Compare its number afterwards.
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
    void CatchUpWhileConnecting(FeedLock& lock);
    // Returns true until the client has been told the feed's present URL. What the module reports is then about the previous one.
    bool ClientHasPreviousURL() const { return m_urlOfClient != m_strippedURL; }
    // Whether a value that comes now may be of the previous URL. While the client is told another one, it reports its new connection first,
    // or brings the value within that call.
    bool MayBeOfPreviousURL() const
    {
        return ClientHasPreviousURL() || (m_changesURL && m_heard.status != kFLConnected && m_tellsURL != ThThreadGetCurrent());
    }
    MgErr PrepareConnection(FeedLock& lock, OrNull<const std::string*> url, Status* status);
    MgErr DoRead(FeedLock& lock, const Status& status);
    MgErr DoWrite(FeedLock& lock, const Status& status);
    MgErr SendValue(FeedLock& lock);
    MgErr UpdateDataOutputTerminal();
    void FinishRead(FeedLock& lock, bool timedOut);
    void EndDisconnect(FeedLock& lock, MgErr result, bool timedOut);

    void HearWhileConnecting(FeedLock& lock, int32_t status, int32_t code);
    void HearWhileReading(FeedLock& lock, int32_t status);
    void HearWhileWriting(FeedLock& lock, int32_t status, int32_t code, const char* messageOrNone);
    void WriteIsOver(FeedLock& lock, MgErr result);
    void WriteTimeOut(FeedLock& lock);

    uint32_t m_refnum = 0;
    Action m_action = kIdle;
    WaitingFor m_waitingFor = kNothing;
    uint32_t m_operation = 0;  // number of the present operation
    bool m_isInCall = false;   // the clump hasn't begun to wait, and gets the result as return value
    DiagramFLParamBlock* m_block = nullptr;
    FeedWait m_wait;

    std::shared_ptr<ModuleCalls> m_calls;  // set while the feed has a client
    std::string m_url;
    std::shared_ptr<const std::string> m_strippedURL, m_urlOfClient;  // m_urlOfClient: the last URL to which the client was told to connect
    bool m_changesURL = false;  // the client is being told another URL, and may still report about the previous one
    ThThread m_tellsURL = nullptr;  // the thread that last told the client a URL
    bool m_hasConnect = false;  // the client was told to connect, and has accepted that
    bool m_wasAskedToLeave = false;
    uint32_t m_access = 0;
    bool m_noBlock = false;
    bool m_isBeingCleanedUp = false;
    bool m_hasReceived = false;
    std::unique_ptr<FeedlinkBuffer> m_buffer;
    int32_t m_pendingCode = 0;  // of an error that was reported while no operation was waiting
    Status m_heard;
    uint32_t m_timesHeard = 0;

    bool m_isSending = false;  // the module is using the value
    bool m_writeTimedOut = false;
    uint32_t m_writeId = 0;
    MgErr m_writeResult = kNoErr;
};

// The time limits of a program's operations in ms, from the settings.
struct FeedTimes {
    int32_t write = 25000, writeBegin = 10000;
};
extern constinit FeedTimes gFeedTimes;
[[nodiscard]] MgErr InitDiagramFL();  // after a failure nothing remains to be freed
// Ends all feeds. Returns false if the module doesn't return from a call, or can't be ended. The
// module may then use other parts of the engine until the process ends.
bool UninitDiagramFL();
int32_t IsFeedlinkRefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
