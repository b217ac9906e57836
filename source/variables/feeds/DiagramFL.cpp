/*
 * Runs the open, read, write and close operations of data feeds, which diagrams know by refnum.
 * Run starts an operation; if it can't finish in the call, it returns kInProgressErr, and End
 * later stores the result and wakes the waiting clump. What ends it is a report from the module, a
 * time-out or the release of the refnum. FeedLock guards the state but is given up around calls to
 * the module, so m_operation is compared afterwards to see whether the operation is still the
 * same. Posted work passes through LeaveToOthers to the feed's own queue, where the slow calls to
 * the module run.
 */
#include "variables/feeds/DiagramFL.h"
#include "components/BeingClosed.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/threads/ThThread.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ESystem.h"
#include "net/NetErrors.h"
#include "objects/IsARefnum.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

constinit FeedTimes gFeedTimes;
// A feed is live as long as its refnum is in this jar. The jar owns one reference, which TakeOut
// releases.
static constinit CookieJar<DiagramFL*> gFLCookieJar;

FeedRef::FeedRef(OrNull<DiagramFL*> feed) : m_feed(feed)
{
    if (m_feed)
        m_feed->AddRef();
}

FeedRef::~FeedRef()
{
    if (m_feed)
        m_feed->Release();
}

// -- Refnums

MgErr InitDiagramFL()
{
    // Each step runs only if those before it succeeded. After a failure UninitDiagramFL undoes
    // them, and it copes with a feed jar that was never created.
    MgErr err = InitFeedLock();
    err = err ? err : gFLCookieJar.Create();
    err = err ? err : gOccCookieJar.Create();
    err = err ? err : RegisterIsARefnumFunction(kRefFeedlink, IsFeedlinkRefNum);
    if (err)
        (void)UninitDiagramFL();
    return err;
}

// Returns whether threads of the module may still run. Only its own function ends them, which some modules lack.
static bool MayHaveThreads(const FeedModule& module) { return !module.terminateApp || !CallModuleElsewhere(EndFeedModule); }

// Returns false if threads of the module may still run. The jars, the lock and the module then
// stay, since such a thread could still call a feed.
bool UninitDiagramFL()
{
    // The refnums are copied first, because releasing a feed takes its cookie out of the jar.
    CookieList feeds;
    if (gFLCookieJar.IsValid())
        (void)gFLCookieJar.GetCookieList(feeds);
    for (int32_t i = 0; i < feeds.Count(); i++)
        DiagramFL::HandleReleaseRefNum(feeds.At(i));
    // The releases above have queued the disconnecting of the clients, so those calls have to
    // finish before the module is asked to end.
    if (!AwaitModuleCalls() || (gFeedModule.GetIfLoaded() && MayHaveThreads(*gFeedModule.GetIfLoaded())))
        return false;
    DiagramFL::DeleteDeafOnes();
    (void)gFLCookieJar.Dispose();
    (void)gOccCookieJar.Dispose();
    DisposeFeedLock();
    gFeedModule.Unload();
    return true;
}

int32_t IsFeedlinkRefNum(OrNull<JQContext*>, int32_t refnum, int32_t) { return gFLCookieJar.IsValid() && gFLCookieJar.IsACookie(uint32_t(refnum)); }

DiagramFL::DiagramFL() : m_calls(ModuleCalls::New(gFeedTurns)), m_buffer(CreateFeedlinkBuffer()) {}

DiagramFL::~DiagramFL()
{
    // End clears the block and the wait, so either warning means that a feed was deleted in the
    // middle of an operation.
    if (m_block)
        DBG_REPORT(kDWarn, "Destroying DiagramFL with parameter block reference\n");
    if (m_wait.IsUnderWay())
        DBG_REPORT(kDWarn, "m_occCookie is not reset\n");
}

uint32_t DiagramFL::Release()
{
    const uint32_t left = CountRelease();
    if (left)
        return left;
    // BecomeDeaf resets m_calls. This copy keeps the queue alive until Add has returned, even if
    // the queued call runs at once on another thread.
    const std::shared_ptr<ModuleCalls> calls = m_calls;
    // Without a client there is nothing to wait for. Otherwise the client is released in the
    // feed's queue, behind the calls that were added before.
    if (ConstructionError())
        BecomeDeaf();
    else
        calls->Add([this] { BecomeDeaf(); });
    return 0;
}

// Feeds whose client was released. Threads of some modules still call such a feed, so it is deleted only after 128 others have ended. Until
// then it reports that it isn't live. Guarded by FeedLock.
static constinit std::array<DiagramFL*, 128> gDeafFeeds = {};
// The place of the oldest entry, which is the next to be replaced. After 127 it goes back to 0.
static constinit size_t gNextDeafFeed = 0;

void DiagramFL::BecomeDeaf()
{
    // The client goes first, since it waits for reports that are still running, and those use the
    // buffer.
    ReleaseClient();
    m_buffer.reset();
    m_calls.reset();
    const DiagramFL* former = nullptr;
    {
        const FeedLock lock;
        // Until the array has been filled once, this yields null and nothing is deleted. The 129th
        // feed to end replaces the first.
        former = std::exchange(gDeafFeeds[gNextDeafFeed], this);
        gNextDeafFeed = (gNextDeafFeed + 1) % gDeafFeeds.size();
    }
    // Deleted after the lock was given up, so the destructor doesn't run under it.
    delete former;
}

void DiagramFL::DeleteDeafOnes()
{
    for (DiagramFL*& feed : gDeafFeeds)
        delete std::exchange(feed, nullptr);
}

FeedRef DiagramFL::New()
{
    FeedRef feed;
    if (CodeOf([&] {
            auto* const made = new DiagramFL;  // begins with one reference, which belongs to the cookie jar
            feed = FeedRef(made);
        }))
        return {};
    const uint32_t refnum = gFLCookieJar.IsValid() ? gFLCookieJar.NewCookie(&*feed) : 0;
    // Releases the reference that the jar would have owned. The one in the local variable goes
    // when the function returns.
    if (!refnum) {
        feed->Release();
        return {};
    }
    const FeedLock lock;
    feed->m_refnum = refnum;
    return feed;
}

void DiagramFL::EndWithProgram() const
{
    // Outside of a running clump no program exists whose end could release the feed, so nothing is
    // registered. StopWatching removes the entry when the refnum goes earlier.
    if (GetCurrentQElement() && !RTSetCleanupProc(DiagramFLCleanup, AsArgument(m_refnum), kCleanupOnIdle))
        DBG_REPORT(kDWarn, "Initialize: could not setup DiagramFL:DiagramFLCleanup as the clean up proc");
}

// Becomes false as soon as TakeOut has run, although the object itself lasts longer. Reports from
// the module test this before they touch the feed's state.
bool DiagramFL::IsLive() const { return gFLCookieJar.IsValid() && gFLCookieJar.IsACookie(m_refnum); }

// Call with FeedLock held. Otherwise another thread could release the feed between the lookup and
// the moment when the new reference is counted.
FeedRef DiagramFL::Find(uint32_t refnum)
{
    DiagramFL* feed = nullptr;
    return FeedRef(gFLCookieJar.IsValid() && !gFLCookieJar.GetCookieInfo(refnum, &feed) ? feed : nullptr);
}

// Returns nothing if the feed has meanwhile begun or ended an operation, so work posted for an old
// one has no effect.
FeedRef DiagramFL::FindOperation(uint32_t refnum, uint32_t operation)
{
    FeedRef feed = Find(refnum);
    return feed && feed->m_operation == operation ? std::move(feed) : FeedRef();
}

// Call with FeedLock held. Of several releases of one refnum, the first gets the feed and the
// others get nothing.
FeedRef DiagramFL::TakeOut(uint32_t refnum)
{
    FeedRef feed = Find(refnum);
    if (feed) {
        (void)gFLCookieJar.DisposeCookie(refnum);
        feed->Release();  // releases the jar's reference; the caller still has its own
    }
    return feed;
}

// -- Operations

MgErr DiagramFL::Run(FeedLock& lock, Action action, DiagramFLParamBlock* block, OrNull<const std::string*> url)
{
    const uint32_t operation = ++m_operation;
    m_action = action;
    m_block = block;
    // Tells End that the clump is still executing this call. It then gets its result from the
    // return value and must not be woken.
    m_isInCall = true;
    const MgErr err = CodeOf([&] { return Start(lock, url); });
    // The operation has ended inside Start, through FinishRead or while the lock was given up. End
    // has then stored the result in the block and cleared m_block, so the result is read through
    // the parameter.
    if (m_operation != operation)
        return block->result;
    // From here on the clump waits, and whoever calls End has to wake it.
    if (err == kInProgressErr)
        m_isInCall = false;
    else
        End(lock, err);
    return err;
}

MgErr DiagramFL::Start(FeedLock& lock, OrNull<const std::string*> url)
{
    // Closing comes before the test for a client, because a feed without one must still give back
    // its refnum.
    if (m_action == kClose)
        return StartClose();
    if (ConstructionError())
        return kNoFeedModuleErr;
    if (m_action == kOpen) {
        m_access = m_block->access;
        ApplyURL(*url);
        return StartConnect(m_block->timeoutMs);
    }
    Status status;
    // A feed that is still connecting is no failure here: DoRead and DoWrite see it in the status
    // and wait for the connection. A new connection begun by PrepareConnection returns
    // kInProgressErr, which leaves at once.
    const MgErr err = PrepareConnection(lock, url, &status);
    if (err && err != kFeedIsConnectingErr)
        return err;
    return m_action == kRead ? DoRead(lock, status) : DoWrite(lock, status);
}

void DiagramFL::End(FeedLock& lock, MgErr result, bool timedOut)
{
    m_wait.End();
    // Makes the operation's number out of date, so posted work, and code that gave up the lock
    // during the operation, see that it is over.
    m_operation++;
    m_action = kIdle;
    m_waitingFor = kNothing;
    m_isSending = false;
    const bool isInCall = std::exchange(m_isInCall, false);
    // The block belongs to the caller and may vanish once the clump runs again. Taking it out
    // makes a second End for the same operation return below without writing to it.
    DiagramFLParamBlock* const block = std::exchange(m_block, nullptr);
    if (!block)
        return;
    block->result = result;
    if (block->timedOut)
        *block->timedOut = timedOut;
    QElement* const clump = std::exchange(block->clump, nullptr);
    if (!isInCall)
        lock.WakeAfterwards(clump);
}

MgErr DiagramFL::WaitFor(WaitingFor what, int32_t timeoutMsOrNoLimit)
{
    // One wait serves the whole operation. Later steps only change what it waits for and its time.
    // Success is returned as kInProgressErr.
    if (!m_wait.IsUnderWay())
        if (const MgErr err = m_wait.Begin(m_refnum, m_block->clump))
            return err == kElementResetErr ? kNetTimeoutErr : err;
    m_waitingFor = what;
    m_wait.SetTime(timeoutMsOrNoLimit);
    return kInProgressErr;
}

// A block with 0 gets gFeedTimes.write, while one with 5000 keeps its 5000.
int32_t DiagramFL::TimeLimit() const { return m_block->timeoutMs ? m_block->timeoutMs : gFeedTimes.write; }

int32_t DiagramFL::AskModuleForStatus(FeedLock& lock, Status* status)
{
    // The module may call this feed back while it answers, and those reports need the lock.
    // Callers must expect the feed's state to have changed afterwards.
    lock.Give();
    const int32_t result = GetLastStatus(nullptr, &status->status, &status->code, nullptr);
    lock.Take();
    return result;
}

int32_t DiagramFL::LastStatus(FeedLock& lock, Status* status)
{
    // While the feed's queue is busy, for instance with connecting, the last report serves as the
    // answer, and the module isn't asked.
    if (!m_calls->AreUnderWay())
        return AskModuleForStatus(lock, status);
    *status = m_heard;
    return 0;
}

// Gets the status from `source`. A status that the module reported during the call is newer, and replaces the answer. Returns kCancelledErr
// if the feed's operation has changed meanwhile.
MgErr DiagramFL::AskStatus(FeedLock& lock, Status* status, StatusSource source)
{
    const uint32_t operation = m_operation, heard = m_timesHeard;
    const int32_t result = (this->*source)(lock, status);
    // The count, not the status, shows whether a report came, as a new report may equal the old
    // one.
    if (m_timesHeard != heard)
        *status = m_heard;
    return m_operation != operation ? kCancelledErr : result < 0 ? FeedlinkHResultToMgErr(result) : kNoErr;
}

// -- Connecting

void DiagramFL::ForgetValues()
{
    m_buffer->Reset(true);
    // A read that accepts old values then has none to return, and waits for the first value of the
    // new connection.
    m_hasReceived = false;
}

void DiagramFL::ApplyURL(const std::string& url)
{
    const FeedURL parsed = ParseFeedlinkURLOptions(url);
    // Made before any member changes. If memory runs out here, m_url still has the old text, and
    // the next operation with the new URL applies it again.
    auto stripped = std::make_shared<const std::string>(parsed.stripped);
    m_url = url;
    // Shared, so that Connect can go on using the text it started with while another URL is
    // applied.
    m_strippedURL = std::move(stripped);
    m_noBlock = parsed.noBlock;
    if (parsed.isBuffered)
        m_access |= kFLBuffered;
    m_buffer->ResetConstraints(parsed.maxBytes, parsed.maxPackets, parsed.diagnostics);
}

MgErr DiagramFL::StartConnect(int32_t timeoutMsOrNoLimit)
{
    ForgetValues();
    m_hasConnect = false;
    const MgErr err = WaitFor(kConnection, timeoutMsOrNoLimit);
    // The work is posted only once the wait is under way. If posting fails, its error replaces
    // kInProgressErr, and Run ends the operation.
    const MgErr postErr = err == kInProgressErr ? PostWork<HandleStartConnect>({}, m_refnum, m_operation) : err;
    return postErr ? postErr : err;
}

void DiagramFL::LeaveToOthers(ModuleCall call, uint32_t refnum, uint32_t operation)
{
    FeedRef feed;
    {
        const FeedLock lock;
        feed = FindOperation(refnum, operation);
    }
    if (!feed)
        return;
    // The feed is moved into the call below, so the queue needs a pointer of its own here.
    const std::shared_ptr<ModuleCalls> calls = feed->m_calls;
    calls->Add([feed = std::move(feed), call, operation] {
        FeedLock lock;
        // Tested a second time, because the operation may have ended while the call stood in the
        // queue.
        if (feed->IsLive() && feed->m_operation == operation)
            ((*feed).*call)(lock, operation);
    });
}

// Returns the code of a status. Modules may report an error without one.
static int32_t CodeWith(int32_t status, int32_t code) { return status == kFLError && !code ? MgErrToFeedlinkHResult(kConnClosedErr) : code; }

// URLs that a closing feed's client is still leaving. Connect waits for its own URL here, so a
// feed that is closed and opened again doesn't connect before the old client has left.
static constinit BeingClosed<std::string> gURLsBeingLeft;

void DiagramFL::HandleStartConnect(uint32_t refnum, uint32_t operation) { LeaveToOthers(&DiagramFL::Connect, refnum, operation); }

void DiagramFL::Connect(FeedLock& lock, uint32_t operation)
{
    const std::shared_ptr<const std::string> url = m_strippedURL;
    lock.Give();
    gURLsBeingLeft.Await(*url);
    lock.Take();
    // Waiting for the URL can take long, and the feed may have been closed or given something else
    // to do.
    if (!IsLive() || m_operation != operation)
        return;
    const CFQCStr text(url->c_str());
    const uint32_t access = m_access;
    const uint32_t heard = m_timesHeard;
    m_heard = {};
    // Set before the module is called, so that a close during the call knows there is something to
    // disconnect.
    m_hasConnect = true;
    // True if the client has been told a different URL before. Reports during the call may then
    // still be about that one, and HearWhileConnecting ignores them.
    m_changesURL = m_urlOfClient && *m_urlOfClient != *url;
    m_urlOfClient = url;
    m_tellsURL = ThThreadGetCurrent();
    lock.Give();
    const int32_t result = ConnectTo(&text, access, 0);
    lock.Take();
    // If m_timesHeard went from 5 to 7 during a change of URL, two reports came that were ignored,
    // perhaps including the only one about the new connection.
    const bool hasMissedReport = std::exchange(m_changesURL, false) && m_timesHeard != heard;
    const MgErr err = result < 0 ? FeedlinkHResultToMgErr(result) : kNoErr;
    // Success doesn't end the operation. It goes on waiting until the module reports the
    // connection or the time is up.
    if (!err || err == kInProgressErr) {
        if (hasMissedReport)
            CatchUpWhileConnecting(lock);
        return;
    }
    // A false value here means that StartConnect has run again meanwhile. Another attempt is on
    // its way, and this failure says nothing about it.
    if (!std::exchange(m_hasConnect, false))
        return;
    // The operation that began this may be over. If the next one waits for the same connection, it fails, too.
    if (m_operation == operation || m_waitingFor == kConnection)
        End(lock, err);
}

// Call if reports have come while the client was told another URL. They may have been about the previous one, so this asks for the status.
void DiagramFL::CatchUpWhileConnecting(FeedLock& lock)
{
    Status status = m_heard;
    (void)AskModuleForStatus(lock, &status);
    // The lock was given up for the question, so the feed may have stopped waiting for a
    // connection.
    if (m_waitingFor == kConnection)
        HearWhileConnecting(lock, status.status, CodeWith(status.status, status.code));
}

MgErr DiagramFL::PrepareConnection(FeedLock& lock, OrNull<const std::string*> url, Status* status)
{
    if (url && *url != m_url) {
        ApplyURL(*url);
        m_access |= m_block->access;
        return StartConnect(TimeLimit());
    }
    if (const MgErr err = AskStatus(lock, status, &DiagramFL::LastStatus))
        return err;
    // Cleared as it is read, so an error that came while the feed was idle fails one operation and
    // not those after it.
    const int32_t pending = std::exchange(m_pendingCode, 0);
    // Also reports an error that opening the feed has ignored.
    if (const int32_t code = status->code < 0 ? status->code : pending)
        return FeedlinkHResultToMgErr(code);
    // Connects again after an error that has no negative code, or if the current URL has not been
    // passed to the client yet.
    if (status->status == kFLError || (!m_hasConnect && m_strippedURL))
        return StartConnect(TimeLimit());
    // An idle connection has to be asked for an update before the operation goes on. The lock is
    // given up for that, hence the comparison afterwards.
    if (status->status == kFLIdle) {
        const uint32_t operation = m_operation, access = m_block->access;
        lock.Give();
        (void)Update(access);
        lock.Take();
        return m_operation == operation ? kNoErr : kCancelledErr;
    }
    return HasNoConnection(status->status) ? kFeedIsConnectingErr : kNoErr;
}

// -- Reading

MgErr DiagramFL::DoRead(FeedLock& lock, const Status& status)
{
    // A read that waits for a new value needs a fresh one in the buffer. Other reads are content
    // with any value received since the last ForgetValues.
    const bool hasValue = m_block->waitForNew ? m_buffer->FreshDataAvailable() : m_hasReceived;
    if (hasValue || (m_block->waitForNew && !m_block->timeoutMs)) {
        // With waitForNew and a time-out of 0 the read only looks: if nothing is fresh, it ends at
        // once and counts as timed out. FinishRead has ended the operation, so Run takes the
        // result from the block and not from the value returned here.
        FinishRead(lock, !hasValue);
        return kNoErr;
    }
    return WaitFor(HasNoConnection(status.status) ? kConnection : kNewData, m_block->timeoutMs);
}

static uint32_t NumberAttribute(const JqVariant& value, const char* name)
{
    uint32_t number = 0;
    return value.GetAttribute(name, &number, GetuL()) ? 0 : number;
}

// Returns the value's time. The attributes have its seconds and their fraction either as two floating-point numbers or as the integers of a
// time stamp.
static ATime128 TimeOf(const JqVariant& value)
{
    // The type of TimeHigh decides for both attributes. If either can't be read, the result is an
    // empty time and not half of one.
    if (const TDR type = value.GetAttributeType("TimeHigh"); type && type.IsFloat()) {
        double seconds = 0, fraction = 0;
        const MgErr err = value.GetAttribute("TimeHigh", &seconds, GetfD());
        return err || value.GetAttribute("TimeLow", &fraction, GetfD()) ? ATime128() : ATime128(seconds, fraction);
    }
    uint64_t seconds = 0, fraction = 0;
    const MgErr err = value.GetAttribute("TimeHigh", &seconds, GetuQ());
    return err || value.GetAttribute("TimeLow", &fraction, GetuQ()) ? ATime128() : ATime128::FromParts(int64_t(seconds), fraction);
}

// Writes the next value to the outputs, or the last one again if there is no new one. If there is no memory for the value, it stays in the
// buffer for the next read.
MgErr DiagramFL::UpdateDataOutputTerminal()
{
    if (!(m_access & kFLRead))
        return kNoErr;
    JqVariant value;
    // The value is only looked at here. It leaves the buffer after the conversion, unless memory
    // was short.
    if (const MgErr err = m_buffer->Peek(&value))
        return err;
    MgErr err = kNoErr;
    if (m_block->data)
        err = JqVariantGetContentsAs(&value, m_block->data, m_block->typeMap->GetTME(m_block->typeIndex).GetTD());
    // A value of the wrong type is removed as well, since it would fail in the same way at the
    // next read and block those behind it.
    if (err != kMemErr)
        m_buffer->Dequeue();
    const JqVariant none;
    // If the value is a variant within a variant, its attributes are on the inner one. A null
    // inner variant is replaced by an empty one, which gives quality 0, status 0 and an empty
    // time.
    const JqVariant* const inner = value.GetType().IsJqVariant() ? *static_cast<JqVariant**>(value.GetData()) : &value;
    const JqVariant& noted = inner ? *inner : none;
    if (m_block->quality)
        *m_block->quality = NumberAttribute(noted, "Quality");
    if (m_block->timeStamp)
        *m_block->timeStamp = TimeOf(noted);
    if (m_block->status)
        *m_block->status = NumberAttribute(noted, "Status");
    return err == kMismatchedTypeErr ? kNoErr : err;  // the output then has its default value
}

void DiagramFL::FinishRead(FeedLock& lock, bool timedOut)
{
    // The outputs are written before End runs, because they are reached through m_block, which End
    // clears.
    End(lock, CodeOf([&] { return UpdateDataOutputTerminal(); }), timedOut);
}

// -- Writing

MgErr DiagramFL::DoWrite(FeedLock& lock, const Status& status)
{
    // A write that has to wait for the connection is taken up again by HearWhileConnecting, which
    // posts HandleWriteAndWakeup.
    return HasNoConnection(status.status) ? WaitFor(kConnection, TimeLimit()) : SendValue(lock);
}

MgErr DiagramFL::SendValue(FeedLock& lock)
{
    auto* const value = new JqVariant;
    if (const MgErr err = value->SetContents(m_block->data, m_block->typeMap->GetTME(m_block->typeIndex).GetTD())) {
        value->Release();
        return err;
    }
    if (m_wait.IsUnderWay())
        m_wait.SetTime(0);
    // Set before the value is handed over, because the acknowledgement may arrive while
    // SetFlexData is still running.
    m_waitingFor = kWriteAck;
    m_writeTimedOut = false;
    m_writeResult = kNoErr;
    // While this is set, WriteIsOver merely notes the result, and HearWhileWriting doesn't restart
    // the time. The lines after the call then decide how the write goes on.
    m_isSending = true;
    const uint32_t operation = m_operation;
    lock.Give();
    const int32_t result = SetFlexData(value);
    value->Release();
    lock.Take();
    if (m_operation != operation)
        return kCancelledErr;
    m_isSending = false;
    if (result < 0)
        return FeedlinkHResultToMgErr(result);
    // Reports during the call have already finished the write, and WriteIsOver left its result
    // here.
    if (m_waitingFor == kNothing)
        return m_writeResult;
    // No acknowledgement came during the call. That is an error for a caller with a time limit,
    // while a write with 0 counts as done.
    if (m_waitingFor == kWriteAck)
        return m_block->timeoutMs ? kFeedNotAcknowledgedErr : kNoErr;
    // The acknowledgement has come, and perhaps the beginning too. The clump now waits for the
    // next step.
    return WaitFor(m_waitingFor, TimeLimit());
}

void DiagramFL::HandleWriteAndWakeup(uint32_t refnum, uint32_t operation) { LeaveToOthers(&DiagramFL::WriteAtLast, refnum, operation); }

// Sends the value that waited for a connection. Call when there is one.
void DiagramFL::WriteAtLast(FeedLock& lock, uint32_t operation)
{
    // Several reports of a connection may each post this work. The flag is set only if the write
    // still waits, and a second call leaves because of it.
    if (m_waitingFor != kConnection || std::exchange(m_isSending, true))
        return;
    const MgErr err = CodeOf([&] {
        Status status;
        const MgErr statusErr = AskStatus(lock, &status, &DiagramFL::AskModuleForStatus);
        return statusErr ? statusErr : DoWrite(lock, status);
    });
    // End has already cleared the flag, and it may now belong to the next operation, so it stays
    // untouched.
    if (m_operation != operation)
        return;
    m_isSending = false;
    if (err != kInProgressErr)
        End(lock, err);
}

void DiagramFL::WriteIsOver(FeedLock& lock, MgErr result)
{
    // Outside of a call to the module nobody else will finish the write. During one, ending here
    // would take the block away from SendValue, so the result is only noted.
    if (!m_isSending)
        return End(lock, result);
    m_waitingFor = kNothing;
    m_writeResult = result;
}

// -- Closing

MgErr DiagramFL::StartClose()
{
    if (ConstructionError()) {  // there is nothing to disconnect, but the refnum is released all the same
        const MgErr postErr = PostWork<HandleReleaseRefNum>({}, m_refnum);
        return postErr ? postErr : kNoFeedModuleErr;
    }
    const bool waits = m_block->timeoutMs && m_hasConnect;  // without a connection, the module doesn't report its end
    MgErr err = waits ? WaitFor(kDisconnect, m_block->timeoutMs) : kNoErr;
    if (err == kInProgressErr)
        if (const MgErr postErr = PostWork<HandleStartDisconnect>({}, m_refnum, m_operation))
            err = postErr;
    // If the feed can't wait for the disconnection, it is released without waiting, and the result
    // then tells whether that could be posted.
    return err == kInProgressErr ? err : PostWork<HandleReleaseRefNum>({}, m_refnum);
}

void DiagramFL::HandleStartDisconnect(uint32_t refnum, uint32_t operation) { LeaveToOthers(&DiagramFL::AskToLeave, refnum, operation); }

void DiagramFL::AskToLeave(FeedLock& lock, uint32_t operation)
{
    // LeaveClient then doesn't disconnect a second time but only takes the callback away.
    m_wasAskedToLeave = true;
    lock.Give();
    const int32_t result = AskToDisconnect();
    lock.Take();
    const MgErr err = result < 0 ? FeedlinkHResultToMgErr(result) : kNoErr;
    // After success the module's report or the time-out ends the operation. A refusal brings
    // neither, so it ends here.
    if (err && err != kInProgressErr && m_operation == operation)
        EndDisconnect(lock, err, false);
}

// Releases the feed's refnum before the waiting clump continues.
void DiagramFL::EndDisconnect(FeedLock& lock, MgErr result, bool timedOut)
{
    // Posted, because the release takes FeedLock itself and the caller already holds it. After a
    // time-out the result becomes kNoErr, and only the timedOut output shows what happened.
    const MgErr err = timedOut ? PostWork<HandleReleaseAfterTimeOut>({}, m_refnum) : PostWork<HandleReleaseAndWakeup>({}, m_refnum, result);
    if (err)
        End(lock, err);
}

static void StopWatching(uint32_t refnum) { (void)RTSetCleanupProc(DiagramFL::DiagramFLCleanup, AsArgument(refnum), kCleanupRemove); }

void DiagramFL::HandleReleaseRefNum(uint32_t refnum)
{
    FeedRef feed;
    {
        FeedLock lock;
        feed = TakeOut(refnum);
        if (!feed)
            return;
        // Wakes a clump that still waits for the feed in another operation, with kArgErr, as its
        // refnum is no longer valid.
        feed->End(lock, kArgErr);
    }
    StopWatching(refnum);
    LeaveClient(std::move(feed));
}

// Disconnects the client of a feed that has no refnum any more. The feed ends after the client was told.
void DiagramFL::LeaveClient(FeedRef feed)
{
    if (feed->ConstructionError())
        return;
    // The mark goes into the queued call and lasts until that call is destroyed. Until then
    // Connect of another feed waits for the same URL.
    BeingClosed<std::string>::Mark url;
    (void)CodeOf([&] {  // without memory for the mark, other feeds don't wait until this one has left the URL
        const FeedLock lock;
        if (feed->m_hasConnect)
            url = gURLsBeingLeft.Begin(*feed->m_strippedURL);
    });
    const std::shared_ptr<ModuleCalls> calls = feed->m_calls;
    calls->Add([url = std::move(url), feed = std::move(feed)]() mutable {
        // The module has already been asked to disconnect, so here it is just told to stop
        // reporting.
        if (feed->m_wasAskedToLeave)
            (void)feed->SetCallback(0, nullptr);
        else
            (void)feed->Disconnect();
        // Gives up the reference in the queue, after the client was told. If it is the last,
        // Release adds BecomeDeaf behind this call.
        feed = {};
    });
}

void DiagramFL::ReleaseAndWakeup(uint32_t refnum, MgErr result, bool timedOut)
{
    FeedRef feed;
    {
        FeedLock lock;
        feed = TakeOut(refnum);
        if (!feed)
            return;
        // The feed can no longer be found by its refnum, so it is out of reach for others while
        // the lock is given up. The clean-up entry goes before End wakes the clump, whose program
        // may finish right afterwards.
        lock.Give();
        StopWatching(refnum);
        lock.Take();
        feed->End(lock, result, timedOut);
    }
    LeaveClient(std::move(feed));
}

void DiagramFL::HandleReleaseAndWakeup(uint32_t refnum, MgErr result) { ReleaseAndWakeup(refnum, result, false); }
void DiagramFL::HandleReleaseAfterTimeOut(uint32_t refnum) { ReleaseAndWakeup(refnum, kNoErr, true); }

// Runs when the program ends. Clumps of other programs may still wait for the feed: their operation ends with kArgErr.
void DiagramFL::DiagramFLCleanup(void* argument)
{
    const uint32_t refnum = AsNumber(argument);
    {
        // Declared before the lock, so it is destroyed after it. Releasing the last reference may
        // lead to BecomeDeaf, which takes the lock itself.
        FeedRef feed;
        FeedLock lock;
        feed = Find(refnum);
        if (!feed)
            return;
        feed->m_isBeingCleanedUp = true;
        feed->End(lock, kArgErr);
    }
    // If the work can't be posted, the feed is released right here, because no later event would
    // do it.
    if (PostWork<HandleReleaseRefNum>({}, refnum))
        HandleReleaseRefNum(refnum);
}

// -- Reports from the module. The module's client makes these calls, and waits for them before it ends. So they need no reference to the
// feed.

int32_t DiagramFL::OnDataUpdated(int32_t, OrNull<const IFlexData*> value)
{
    if (!IsLive())  // the module may still run while the engine ends
        return 0;
    // The module is asked before the lock is taken, so this thread never waits for the module
    // while it holds it.
    int32_t status = kFLUnconnected;
    (void)GetLastStatus(nullptr, &status, nullptr, nullptr);
    FeedLock lock;
    // Drops a value that may stem from the previous URL, that comes without a connection, or that
    // the feed has no access to read. The feed is tested again, since it may have been released
    // before the lock was free.
    if (!value || !IsLive() || MayBeOfPreviousURL() || status == kFLUnconnected || status == kFLError || !(m_access & kFLRead))
        return 0;
    m_buffer->Enqueue(*value);
    // If the buffer has nothing fresh even now, a waiting read goes on waiting.
    if (!m_buffer->FreshDataAvailable())
        return 0;
    m_hasReceived = true;
    if (m_waitingFor == kNewData)
        FinishRead(lock, false);
    return 0;
}

int32_t DiagramFL::OnStatusUpdated(int32_t context, int32_t status, int32_t code, OrNull<const IFQStr*> message)
{
    std::string text;
    if (message && message->GetSize() > 0)
        // Without memory for the message, only the status is reported.
        (void)CodeOf([&] { text.assign(message->GetReadPtr(), size_t(message->GetSize())); });
    return OnStatusUpdated2(context, status, code, text.c_str());
}

int32_t DiagramFL::OnStatusUpdated2(int32_t, int32_t status, int32_t code, OrNull<const char*> messageOrNone)
{
    if (!IsLive())
        return 0;
    FeedLock lock;
    // The first test avoids the lock for feeds that are gone. This one counts, as a release may
    // have come while the thread waited for the lock.
    if (!IsLive())
        return 0;
    code = CodeWith(status, code);
    m_heard = {status, code};
    m_timesHeard++;
    const bool isOver = status == kFLUnconnected || status == kFLError;
    switch (m_waitingFor) {
    // No operation is there to receive the error, so it is kept for the next one, where
    // PrepareConnection returns it.
    case kNothing: m_pendingCode = status == kFLError ? code : m_pendingCode; break;
    case kConnection: HearWhileConnecting(lock, status, code); break;
    case kNewData: HearWhileReading(lock, status); break;
    case kDisconnect:
        if (isOver)
            EndDisconnect(lock, code < 0 ? FeedlinkHResultToMgErr(code) : kNoErr, false);
        break;
    // The three steps of a write. They need the message, since it names the step and the write's
    // number.
    default: HearWhileWriting(lock, status, code, messageOrNone ? messageOrNone : ""); break;
    }
    return 0;
}

void DiagramFL::HearWhileConnecting(FeedLock& lock, int32_t status, int32_t code)
{
    if (ClientHasPreviousURL() || m_changesURL)
        return;
    const bool isOver = status == kFLIdle || status == kFLError;
    // Without a negative code, an unconnected status only means that the feed isn't connected yet,
    // and it keeps waiting. A connected status with such a code ends a write but not a read or an
    // opening.
    const bool isRefused = code < 0 && (status == kFLUnconnected || (status == kFLConnected && m_action == kWrite));
    if (isOver || isRefused)
        return End(lock, FeedlinkHResultToMgErr(code));
    if (status != kFLConnected)
        return;
    if (m_action == kWrite) {
        // The value is sent later from the feed's queue, not from within the module's own call.
        if (const MgErr err = PostWork<HandleWriteAndWakeup>({}, m_refnum, m_operation))
            End(lock, err);
        return;
    }
    if (m_action == kOpen)
        return End(lock, kNoErr);
    const bool isFresh = m_buffer->FreshDataAvailable();
    if (isFresh || (m_block->waitForNew && !m_block->timeoutMs))
        return FinishRead(lock, !isFresh);
    // The connection is there but no value yet, so the read goes on with its full time again.
    m_waitingFor = kNewData;
    m_wait.SetTime(m_block->timeoutMs);
}

void DiagramFL::HearWhileReading(FeedLock& lock, int32_t status)
{
    if (status == kFLReconnecting) {
        // Values from before the interruption no longer count. The read waits for the connection,
        // and then for a value that comes after it.
        ForgetValues();
        m_waitingFor = kConnection;
        m_wait.SetTime(m_block->timeoutMs);
    } else if (status != kFLConnected) {
        // The connection is lost, so no new value will come. The read ends as timed out, with the
        // last value if the buffer has one.
        FinishRead(lock, true);
    }
}

// Reads the number behind a label: "Write ack: 17" with the label "Write ack: " gives 17. Text
// behind the digits doesn't matter. A missing label, no digits or a number beyond 32 bits gives
// false.
static bool FindNumber(const char* message, const char* before, uint32_t* number)
{
    const char* const found = std::strstr(message, before);
    const char* const digits = found ? found + std::strlen(before) : nullptr;
    return digits && std::from_chars(digits, digits + std::strlen(digits), *number).ec == std::errc();
}

void DiagramFL::HearWhileWriting(FeedLock& lock, int32_t status, int32_t code, const char* messageOrNone)
{
    static constexpr const char* kSteps[] = {"Write ack: ", "Write begin: ", "Write end: "};  // in the order of the states
    // An unconnected status is ignored while the acknowledgement is awaited, but ends the write in
    // the later steps. An error ends it in each step.
    if (status == kFLError || (status == kFLUnconnected && m_waitingFor != kWriteAck))
        return WriteIsOver(lock, code < 0 ? FeedlinkHResultToMgErr(code) : kConnClosedErr);
    uint32_t number = 0;
    if (status != kFLConnected || !FindNumber(messageOrNone, kSteps[m_waitingFor - kWriteAck], &number))
        return;
    // The acknowledgement gives the write its number, and later steps must carry the same one.
    // After "Write ack: 17", a "Write begin: 16" is about another write and is ignored.
    if (m_waitingFor == kWriteAck)
        m_writeId = number;
    else if (number != m_writeId)
        return;
    const bool isAsynchronous = !m_block->timeoutMs, isLate = !m_isSending && m_writeTimedOut;
    // How far a write waits depends on the caller: to the acknowledgement with m_noBlock, to the
    // beginning with a time-out of 0 or when it is already late, and otherwise to the end.
    if (m_waitingFor == kWriteEnd || (m_waitingFor == kWriteAck && m_noBlock) || (m_waitingFor == kWriteBegin && (isAsynchronous || isLate)))
        return WriteIsOver(lock, kNoErr);
    // Relies on the three states following each other in the enumeration, as the index into kSteps
    // does.
    m_waitingFor = WaitingFor(m_waitingFor + 1);
    if (!m_isSending)
        m_wait.SetTime(TimeLimit());
}

// -- Time-outs

void OccCallback(void* argument)
{
    const uint32_t cookie = AsNumber(argument);
    // Declared before the lock so that the reference is released after it.
    FeedRef feed;
    FeedLock lock;
    uint32_t refnum = 0;
    // The argument is the cookie of a wait and not a pointer, so a time-out that comes after the
    // feed has gone finds nothing.
    if (gOccCookieJar.IsValid() && !gOccCookieJar.GetCookieInfo(cookie, &refnum))
        feed = DiagramFL::Find(refnum);
    if (feed)
        feed->TimeOut(lock, cookie);
}

void DiagramFL::TimeOut(FeedLock& lock, uint32_t cookie)
{
    // Ignores the time-out of an earlier wait, and one that was overtaken by a new time for the
    // same wait.
    if (!m_wait.IsOf(cookie) || m_wait.GoesOn())
        return;
    const bool isStopped = m_wait.IsStopped();
    switch (m_waitingFor) {
    // Only a missing connection makes a time-out an error. The other cases end with kNoErr and set
    // the timedOut output.
    case kConnection: return End(lock, kNetTimeoutErr, true);
    case kNewData: return FinishRead(lock, true);
    case kDisconnect:
        if (!isStopped)
            return EndDisconnect(lock, kNoErr, true);
        // The stopped clump is let go at once instead of waiting for the posted release. The feed
        // outlives End here because OccCallback holds a reference.
        End(lock, kNoErr, true);
        (void)PostWork<HandleReleaseRefNum>({}, m_refnum);  // if this can't be posted, the refnum is released at the end of the program
        return;
    case kWriteBegin:
        if (!isStopped)
            return WriteTimeOut(lock);
        break;
    default: break;
    }
    End(lock, kNoErr, true);
}

// Ends a write that has taken too long. The other end may have begun it all the same, so the write first gets more time, up to
// gFeedTimes.writeBegin in all.
void DiagramFL::WriteTimeOut(FeedLock& lock)
{
    const int32_t limit = m_block->timeoutMs;
    // With a limit of 2000 and a writeBegin of 5000, the first time-out grants 3000 more. The flag
    // makes the second one final, and lets a beginning reported in between end the write
    // successfully.
    if (limit && !m_writeTimedOut && limit < gFeedTimes.writeBegin) {
        m_writeTimedOut = true;
        m_wait.SetTime(gFeedTimes.writeBegin - limit);
        if (m_wait.GoesOn())
            return;
    }
    // A caller that gave 0 set no limit, so for it the write doesn't count as timed out.
    End(lock, kNoErr, limit != 0);
}
