/*
 * Implements the calls with which compiled programs open, read, write and close feeds, and get or
 * set their properties. The four operations first fill the caller's block with Prepare, then
 * settle which feed to use, and finally reach DiagramFL::Run through RunOperation, which holds the
 * feed lock. The refnum kept in the block lets a node with a URL find its feed again at the next
 * call. An operation that ends at once goes through Answer, while one that still runs keeps its
 * block until the engine ends it.
 */
#include "variables/feeds/FeedRoutines.h"
#include "exec/systems/ESystem.h"
#include "net/NetErrors.h"
#include "core/memory/AutoDeletor.h"
#include "core/JQExcept.h"
#include "objects/RefObject.h"
#include "variables/feeds/DiagramFL.h"

// Ends an operation at once. The null clump shows that nobody waits any more, and block and caller
// get the same error.
static MgErr Answer(DiagramFLParamBlock* block, MgErr err)
{
    block->clump = nullptr;
    return block->result = err;
}

static std::string TextOf(OrNull<LStrHandle> text) { return {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}; }

// Returns the feed's URL, or an empty text if the feed has no name.
static std::string URLOf(const void* name, FeedNameKind kind)
{
    if (kind == kFeedURL)
        return TextOf(static_cast<LStrHandle>(const_cast<void*>(name)));
    AutoDSHandle<LStrHandle> text;
    // A failure leaves by an exception. Both callers wrap this function in CodeOf, which gives
    // them an error code instead.
    OrThrow(CopyRsrcObjNameToStr(static_cast<const RefObject*>(name), text.Slot(), -1));
    const std::string item = TextOf(text);
    // An empty name gets no prefix, so that the callers' test for an empty URL still finds it.
    // While a queue element is current, "flow" becomes "wsq:\\localhost\Quormex\flow"; otherwise
    // it is just "wsq:flow".
    return item.empty() ? item : "wsq:" + (GetCurrentQElement() ? NormalizeWSQName(item) : item);
}

static uint32_t AccessOf(int32_t mode)
{
    // The mode is the index: 0 gives 0x3 and 4 gives 0xF. Modes such as -1 or 5 get 0x7, the same
    // as mode 2.
    constexpr uint32_t kAccess[] = {0x3, 0x45, 0x7, 0xB, 0xF};
    return mode >= 0 && mode < int32_t(std::size(kAccess)) ? kAccess[mode] : 0x7;
}

// Makes the feed for a URL. Called when the URL is first used.
static MgErr MakeFeed(DiagramFLParamBlock* block)
{
    const FeedRef made = DiagramFL::New();
    if (!made)
        return kMemErr;
    block->refnum = made->Refnum();
    made->EndWithProgram();
    return kNoErr;
}

// Returns true if there is a feed to use. A feed without its module is released, so that the next feed looks for the module again.
static bool HasFeed(const DiagramFLParamBlock* block)
{
    {
        // Declared before the lock and therefore destroyed after it. Dropping a reference may
        // release the module's client, which must not happen under the lock.
        FeedRef feed;
        const FeedLock lock;
        feed = DiagramFL::Find(block->refnum);
        // A feed that is being cleaned up counts as none, so Transfer makes a new one and
        // overwrites the refnum.
        if (!feed || feed->IsBeingCleanedUp())
            return false;
        if (!feed->ConstructionError())
            return true;
    }
    DiagramFL::HandleReleaseRefNum(block->refnum);
    return false;
}

// Clears what an earlier call with the same block left behind. The clump and the refnum stay,
// because the caller has set the one and the next call needs the other.
static void Prepare(DiagramFLParamBlock* block, int32_t timeoutMs, bool waitForNew)
{
    block->timeoutMs = timeoutMs;
    block->waitForNew = waitForNew;
    block->result = kNoErr;
    if (block->timedOut)
        *block->timedOut = 0;
}

// Finds the feed, asks refusal, and starts the action under one lock, so that the feed can't
// become busy between the check and the start. A null url means that the program gave a refnum,
// which refusal receives as byRefnum.
static MgErr RunOperation(uint32_t refnum, DiagramFL::Action action, DiagramFLParamBlock* block, OrNull<const std::string*> url,
                          MgErr (*refusal)(const DiagramFL& feed, bool byRefnum))
{
    FeedRef feed;
    FeedLock lock;
    feed = DiagramFL::Find(refnum);
    if (!feed)
        return Answer(block, kArgErr);
    if (const MgErr err = refusal(*feed, !url))
        return Answer(block, err);
    const MgErr err = feed->Run(lock, action, block, url);
    // While the operation is in progress the block belongs to the engine, and its clump must stay
    // set. Answer would mark it as finished.
    return err == kInProgressErr ? err : Answer(block, err);
}

static MgErr BusyOrFree(const DiagramFL& feed, bool) { return feed.CurrentAction() == DiagramFL::kIdle ? kNoErr : kFeedIsBusyErr; }

static MgErr MayWrite(const DiagramFL& feed, bool byRefnum)
{
    // Being busy comes first: a busy feed that is also read-only gives kFeedIsBusyErr. Access
    // matters only for feeds that the program named by refnum.
    const MgErr err = BusyOrFree(feed, byRefnum);
    return !err && byRefnum && !feed.ConstructionError() && !(feed.Access() & kFLWrite) ? kFeedReadOnlyErr : err;
}

static MgErr MayRead(const DiagramFL& feed, bool byRefnum)
{
    if (!byRefnum || feed.ConstructionError())
        return BusyOrFree(feed, byRefnum);
    // Unlike in MayWrite, the access is checked before the feed's activity, and a wait in progress
    // gives a more exact error than kFeedIsBusyErr.
    if (!(feed.Access() & kFLRead))
        return kFeedWriteOnlyErr;
    switch (feed.CurrentWait()) {
    case DiagramFL::kNothing: return BusyOrFree(feed, byRefnum);
    case DiagramFL::kConnection: return kFeedIsConnectingErr;
    case DiagramFL::kNewData: return kFeedWaitsForDataErr;
    default: return kFeedIsWaitingErr;
    }
}

static MgErr Transfer(const void* nameOrRef, FeedNameKind kind, DiagramFL::Action action, DiagramFLParamBlock* block,
                      MgErr (*refusal)(const DiagramFL& feed, bool byRefnum))
{
    // The pointer's value is the refnum itself. No feed is made on this path, so an unknown refnum
    // ends with kArgErr.
    if (kind == kFeedRefnum)
        return RunOperation(uint32_t(uintptr_t(nameOrRef)), action, block, nullptr, refusal);
    if (kind != kFeedURL && kind != kFeedObject)
        return Answer(block, kArgErr);
    std::string url;
    MgErr err = CodeOf([&] { url = URLOf(nameOrRef, kind); });
    if (!err && url.empty())
        err = kBadAddressErr;
    // The feed of the last call is used again if it still exists. A new one is made only after the
    // name has proved usable, so a bad name leaves no feed behind.
    if (!err && !HasFeed(block))
        err = MakeFeed(block);
    return err ? Answer(block, err) : RunOperation(block->refnum, action, block, &url, refusal);
}

MgErr RTFeedlinkRefRead(const void* nameOrRef, FeedNameKind kind, int32_t timeoutMs, Bool32 waitForNew, DiagramFLParamBlock* block)
{
    if (!block)
        return kArgErr;
    Prepare(block, timeoutMs, waitForNew);
    return Transfer(nameOrRef, kind, DiagramFL::kRead, block, MayRead);
}

MgErr RTFeedlinkRefWrite(const void* nameOrRef, FeedNameKind kind, int32_t timeoutMsOrDefault, DiagramFLParamBlock* block)
{
    if (!block)
        return kArgErr;
    Prepare(block, timeoutMsOrDefault, 0);
    return Transfer(nameOrRef, kind, DiagramFL::kWrite, block, MayWrite);
}

MgErr RTFeedlinkRefOpen(OrNull<uint32_t*> refnum, const void* name, FeedNameKind kind, int32_t mode, int32_t timeoutMs,
                        DiagramFLParamBlock* block)
{
    if (!block)
        return kArgErr;
    Prepare(block, timeoutMs, 0);
    std::string url;
    MgErr err = CodeOf([&] { url = URLOf(name, kind); });
    if (!err && url.empty())
        err = kBadAddressErr;
    // Checked before MakeFeed, so that a refused call creates nothing. Negative values pass.
    if (!err && !timeoutMs)
        err = kNetTimeoutErr;
    // Makes a new feed at each call, even if the block still holds the refnum of another.
    if (!err)
        err = MakeFeed(block);
    if (err)
        return Answer(block, err);
    // Handed out before the operation starts, so the program has the refnum even if opening fails
    // or is still in progress.
    if (refnum)
        *refnum = block->refnum;
    block->access = AccessOf(mode);
    return RunOperation(block->refnum, DiagramFL::kOpen, block, &url, BusyOrFree);
}

MgErr RTFeedlinkRefClose(uint32_t refnum, int32_t timeoutMs, DiagramFLParamBlock* block)
{
    if (!block)
        return kArgErr;
    Prepare(block, timeoutMs, 0);
    block->refnum = refnum;
    return RunOperation(refnum, DiagramFL::kClose, block, nullptr, BusyOrFree);
}

// -- Properties

enum FeedProperty : int32_t { kFeedStatus, kFeedItsURL, kFeedMaxBytes, kFeedMaxPackets, kFeedBytesUtil, kFeedPacketsUtil };

// Written straight into the program's memory as two int32_t, so the order and size of the fields
// must stay.
struct FeedStatusCluster {
    int32_t status;
    MgErr err;
};

static void GetStatus(uint32_t refnum, FeedStatusCluster* out)
{
    FeedRef feed;
    FeedLock lock;
    feed = DiagramFL::Find(refnum);
    *out = {0, feed ? feed->PendingError() : kArgErr};
    if (!feed)
        return;
    // These zeros remain if the module reports nothing, and then the pending error stands.
    DiagramFL::Status last{0, 0};
    (void)feed->LastStatus(lock, &last);
    out->status = last.status >= kFLUnconnected && last.status <= kFLReconnecting ? last.status : 0;
    // Only a negative code replaces the pending error.
    if (last.code < 0)
        out->err = FeedlinkHResultToMgErr(last.code);
}

MgErr FeedlinkGetProperty(uint32_t refnum, int32_t property, OrNull<void*> value)
{
    if (!value)
        return kNoErr;
    // Errors go into the cluster, so the call itself succeeds even for an unknown refnum.
    if (property == kFeedStatus)
        return GetStatus(refnum, static_cast<FeedStatusCluster*>(value)), kNoErr;
    FeedRef feed;
    FeedLock lock;
    feed = DiagramFL::Find(refnum);
    // Without a feed the numbers read as 0. The two limits then also return kArgErr, but the two
    // fractions return kNoErr.
    const FeedlinkBuffer* const buffer = feed ? &feed->Buffer() : nullptr;
    const MgErr unknown = feed ? kNoErr : kArgErr;
    switch (property) {
    case kFeedItsURL: {
        const std::string url = feed ? feed->URL() : std::string();
        return SetLStrHandleText(static_cast<LStrHandle*>(value), url.data(), int32_t(url.size()));
    }
    case kFeedMaxBytes: *static_cast<int32_t*>(value) = buffer ? buffer->GetMaxBytes() : 0; return unknown;
    case kFeedMaxPackets: *static_cast<int32_t*>(value) = buffer ? buffer->GetMaxSamples() : 0; return unknown;
    case kFeedBytesUtil: *static_cast<double*>(value) = buffer ? buffer->GetBytesUtil() : 0; return kNoErr;
    case kFeedPacketsUtil: *static_cast<double*>(value) = buffer ? buffer->GetSamplesUtil() : 0; return kNoErr;
    }
    return kArgErr;
}

MgErr FeedlinkSetProperty(uint32_t refnum, int32_t property, OrNull<const void*> value)
{
    if (!value)
        return kNoErr;
    // Any other property gets 0 and fails the check for at least 1 below, without a look at value.
    const int32_t limit = property == kFeedMaxBytes || property == kFeedMaxPackets ? *static_cast<const int32_t*>(value) : 0;
    FeedRef feed;
    FeedLock lock;
    feed = DiagramFL::Find(refnum);
    if (!feed || limit < 1)
        return kArgErr;
    FeedlinkBuffer& buffer = feed->Buffer();
    // Both limits are always set together, so the one that wasn't named keeps its present value.
    const int32_t bytes = property == kFeedMaxBytes ? limit : buffer.GetMaxBytes();
    const int32_t packets = property == kFeedMaxPackets ? limit : buffer.GetMaxSamples();
    buffer.ResetConstraints(bytes, packets, buffer.GetDiagsRequested());
    // The module has its own locks and calls back while it holds them, so it must not be called
    // under this lock. The reference in feed keeps the object meanwhile, and Take restores the
    // state that the destructor expects.
    lock.Give();
    const int32_t result = feed->SetBuffering(bytes, packets);
    lock.Take();
    return result < 0 && result != kNoClientResult ? FeedlinkHResultToMgErr(result) : result;
}
