/*
 * Creates, finds and removes stream end points by calling the entries of an outside module, and
 * turns the module's callbacks into occurrences that programs can wait for. Creation flattens the
 * element type, lets the module make the end point, and then stores its occurrences in occMap
 * under the module's refnum. An object later attaches by address and copies those occurrence
 * numbers, which its reads, writes and link checks hand to the caller. The module's threads use
 * occMap too, so occmap_cs guards it.
 */
#include "variables/streams/P2PStream.h"
#include "components/SlowCalls.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/ProcArguments.h"
#include "core/signals/Occurrence.h"
#include "core/threads/Lock.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/systems/ESystem.h"
#include "types/core/variants/FlexData.h"
#include "variables/objects/IObject.h"
#include "variables/streams/StreamLibrary.h"
#include <algorithm>
#include <map>

namespace fq::variable {

using dynamic::IObject;

// -- Calls into the module

// Returns the code, and sets *isError unless it is a warning. The engine's own codes are errors, also if its converters gave them to the
// module.
static MgErr P2PIsError(MgErr code, Bool32* isError)
{
    *isError = code && code < kStreamEmptyWarning;
    return code;
}

// Calls call(entries, &status), and returns the status.
template <class Call> static MgErr AskModule(Call call)
{
    MgErr err = kNoErr;
    const StreamEntries* const entries = GetStreamLibrary(&err);
    if (!entries)
        return err;
    int32_t status = 0;
    const MgErr thrown = CallModule([&]() -> MgErr { return call(*entries, &status), kNoErr; }, kFailureErr);
    // The callable returns kNoErr whatever the module reports in status, so a nonzero thrown comes
    // from CallModule itself. It wins, because status may then still hold its initial 0.
    return thrown ? thrown : status;
}

// The string is a temporary, so a c_str() taken from it is valid only until the call it is passed
// to returns.
static hyx::WString NameOf(const URL& url) { return URLUnescape(url.text()); }

static MgErr FindStream(const URL& url, uint32_t* refnum)
{
    *refnum = 0;
    return AskModule([&](const StreamEntries& module, int32_t* status) { module.getStreamRefnum(NameOf(url).c_str(), refnum, status); });
}

// -- Occurrences of the end points of this engine

static void RemoveUnopened(void* linkOccurrence);
// The cleanup is identified by the link occurrence and not by the refnum, since the module may
// give a refnum out again. Function and argument must be the same as in EndsWithProgram.
static void StopWatching(uint32_t linkOccurrence) { (void)RTSetCleanupProc(RemoveUnopened, AsArgument(linkOccurrence), kCleanupRemove); }

namespace {

// 0 means no occurrence. Register fills link and just one of read and write. Copies are plain
// numbers, so whoever takes an entry out of occMap must call Dispose, once.
struct EndPointOccurrences {
    uint32_t read = 0, write = 0, link = 0;

    void Dispose() const
    {
        // The cleanup goes first, so that it can't later run with the number of a deleted
        // occurrence.
        StopWatching(link);
        for (const uint32_t occurrence : {link, write, read})
            if (occurrence)
                (void)DeallocOccur(occurrence);
    }
};

}  // namespace

// Guards occMap. The module's threads set occurrences under this lock, so that none is deleted meanwhile.
static Lock<"occmap_cs"> occmap_cs;
static std::map<uint32_t, EndPointOccurrences> occMap;

// Returns a copy, all zeros for an unknown refnum. The numbers may become stale once the lock is
// released.
static EndPointOccurrences OccurrencesOf(uint32_t refnum)
{
    const std::lock_guard hold(occmap_cs);
    const auto found = occMap.find(refnum);
    return found == occMap.end() ? EndPointOccurrences() : found->second;
}

// Deletes the occurrences of a closed end point. If the module has given its refnum to a new end point, that one's occurrences are kept.
static void Forget(uint32_t refnum, uint32_t linkOccurrence)
{
    EndPointOccurrences gone;
    {
        const std::lock_guard hold(occmap_cs);
        const auto found = occMap.find(refnum);
        // Say refnum 7 was closed with link occurrence 20, and Register has meanwhile stored a new
        // end point 7 with 31. The numbers differ, so nothing is deleted; Register has already
        // disposed of the former entry.
        if (found == occMap.end() || found->second.link != linkOccurrence)
            return;
        gone = found->second;
        occMap.erase(found);
    }
    gone.Dispose();
}

void P2PForgetEndPoints()
{
    std::map<uint32_t, EndPointOccurrences> gone;
    {
        const std::lock_guard hold(occmap_cs);
        gone.swap(occMap);
    }
    for (const auto& [refnum, occurrences] : gone)
        occurrences.Dispose();
}

// A callback for a refnum that isn't registered yet, or is already forgotten, finds no entry and
// is dropped.
static void Fire(uint32_t refnum, uint32_t EndPointOccurrences::* which)
{
    const std::lock_guard hold(occmap_cs);
    const auto found = occMap.find(refnum);
    if (found != occMap.end() && found->second.*which)
        (void)Occur(found->second.*which);
}

void FireLink(uint32_t refnum) { Fire(refnum, &EndPointOccurrences::link); }
void FireWrite(uint32_t refnum) { Fire(refnum, &EndPointOccurrences::write); }
void FireRead(uint32_t refnum) { Fire(refnum, &EndPointOccurrences::read); }

// Removes an end point that no program has opened, after the program that made it has ended. Without a refnum it couldn't be closed any
// more.
static void RemoveByLink(uint32_t link)
{
    uint32_t refnum = 0;
    {
        const std::lock_guard hold(occmap_cs);
        const auto found = std::ranges::find_if(occMap, [=](const auto& entry) { return entry.second.link == link; });
        if (found == occMap.end())
            return;
        refnum = found->first;
    }
    // The lock is released before the module is called, so that a module thread waiting in Fire
    // isn't held up during the removal.
    int32_t unused = 0;
    (void)P2PRemoveStream(refnum, &unused);
    Forget(refnum, link);
}
static void RemoveUnopened(void* linkOccurrence)
{
    MakeSlowCall([link = AsNumber(linkOccurrence)] { RemoveByLink(link); });
}

static bool EndsWithProgram(uint32_t linkOccurrence)
{
    // Without a current element there is no program whose end could be watched. That counts as
    // success, and the end point then stays until something closes it.
    return !GetCurrentQElement() || RTSetCleanupProc(RemoveUnopened, AsArgument(linkOccurrence), kCleanupOnIdle);
}

static MgErr Register(uint32_t refnum, bool isWriter)
{
    EndPointOccurrences made{.link = AllocOccur()};
    (isWriter ? made.write : made.read) = AllocOccur();
    if (!made.link || !(made.write | made.read) || !EndsWithProgram(made.link)) {
        made.Dispose();
        return kMemErr;
    }
    EndPointOccurrences former;  // left by an end point that the module has removed, but whose occurrences weren't deleted yet
    const MgErr err = CodeOf([&] {
        const std::lock_guard hold(occmap_cs);
        // If the insertion fails, former is still empty and made is deleted below. Otherwise the
        // map owns made, and former holds the replaced entry, or zeros if the refnum was new.
        former = std::exchange(occMap[refnum], made);
    });
    (err ? made : former).Dispose();
    return err;
}

// -- End points

static MgErr CreateEndPoint(const URL& url, const TDR& type, uint32_t parameter, uint32_t access)
{
    if (access != IObject::kReadAccess && access != IObject::kWriteAccess)
        return kArgErr;
    const bool isWriter = access == IObject::kWriteAccess;
    CFQLBlob flattened(nullptr);
    if (const MgErr err = JqVariantFlattenHelper(&flattened, type, nullptr, kFlexType | kFlexStream))
        return err;
    // bytes only points into flattened, which therefore has to live until the module call has
    // returned.
    const hyx::BufferWrapper bytes{static_cast<const uint8_t*>(flattened.GetReadPtr()), uint32_t(flattened.GetSize())};
    uint32_t refnum = 0;
    MgErr err = AskModule([&](const StreamEntries& module, int32_t* status) {
        const auto create = isWriter ? module.createRemoteWriterStream : module.createRemoteReaderStream;
        create(NameOf(url).c_str(), parameter, &bytes, isWriter ? FireWrite : FireRead, FireLink, &refnum, status);
    });
    if (err)
        return err;
    // The end point already exists in the module here. If its occurrences can't be registered it
    // is removed again, and the error of Register is returned, not that of the removal.
    err = Register(refnum, isWriter);
    int32_t unused;
    if (err)
        (void)P2PRemoveStream(refnum, &unused);
    return err;
}

MgErr P2PCreateNetworkEndPoint(const URL& url, const TDR& type, uint32_t bufferCount, uint32_t access, Bool32* isError)
{
    return P2PIsError(CreateEndPoint(url, type, bufferCount, access), isError);
}

MgErr P2PStreamExists(const URL& url, Bool32* isError)
{
    uint32_t refnum;
    return P2PIsError(FindStream(url, &refnum), isError);
}

// Cancels just the cleanup at the program's end. The entry stays in occMap, because attach and the
// callbacks still need it.
void P2PLeaveToObject(const URL& url)
{
    uint32_t refnum = 0;
    if (FindStream(url, &refnum) == kNoErr)
        StopWatching(OccurrencesOf(refnum).link);
}

// Removes the end point from the module alone. If it was registered, the caller must call Forget
// afterwards, or its occurrences stay in occMap.
MgErr P2PRemoveStream(uint32_t refnum, Bool32* isError)
{
    return P2PIsError(AskModule([&](const StreamEntries& module, int32_t* status) { module.removeStream(refnum, status); }), isError);
}

// -- An object's end point

P2PStream::P2PStream() { (void)GetStreamLibrary(&m_loadStatus); }

template <class Call> MgErr P2PStream::Ask(Bool32* isError, Call askModule) const
{
    return P2PIsError(m_loadStatus ? m_loadStatus : AskModule(askModule), isError);
}

// Overwrites the refnum of an earlier attach without closing that end point, so close comes first.
MgErr P2PStream::attach(const URL& url, Bool32* isError)
{
    const MgErr err = m_loadStatus ? m_loadStatus : FindStream(url, &m_refnum);
    if (!err) {
        const EndPointOccurrences found = OccurrencesOf(m_refnum);
        // Register refuses an entry without a link occurrence, so 0 means that there is no entry.
        // The object is still attached, with 0 for its occurrences.
        if (!found.link)
            DBG_REPORT(kDWarn, "Couldn't find occurrence.  Callbacks will always return immediately");
        m_readOccurrence = found.read;
        m_writeOccurrence = found.write;
        m_linkOccurrence = found.link;
    }
    return P2PIsError(err, isError);
}

MgErr P2PStream::getDataType(const URL& url, OrNull<TDR*> type, Bool32* isError) const
{
    uint32_t refnum = 0;
    hyx::BufferWrapper bytes{nullptr, 0};
    MgErr err = m_loadStatus ? m_loadStatus : FindStream(url, &refnum);
    if (!err)
        err = AskModule([&](const StreamEntries& module, int32_t* status) { module.getDataType(refnum, &bytes, status); });
    return P2PIsError(err ? err : ReadStreamType(bytes, type), isError);
}

MgErr P2PStream::getAllowedAccess(const URL& url, uint8_t* access, Bool32* isError) const
{
    uint32_t refnum = 0;
    const MgErr err = m_loadStatus ? m_loadStatus : FindStream(url, &refnum);
    if (err)
        return P2PIsError(err, isError);
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.getAllowedAccess(refnum, access, status); });
}

MgErr P2PStream::close(Bool32* isError)
{
    // m_loadStatus is 0 here if just the refnum is missing, so closing twice returns 0 and no
    // error.
    if (m_loadStatus || !m_refnum)
        return P2PIsError(m_loadStatus, isError);
    // The refnum is cleared before the removal, so the next close doesn't repeat a failed one.
    // Forget needs the old m_linkOccurrence, which is why the occurrences are zeroed last.
    const uint32_t refnum = std::exchange(m_refnum, 0);
    const MgErr err = P2PRemoveStream(refnum, isError);
    Forget(refnum, m_linkOccurrence);
    m_readOccurrence = m_writeOccurrence = m_linkOccurrence = 0;
    return err;
}

MgErr P2PStream::closeByName(const URL& url, Bool32* isError) const
{
    uint32_t refnum = 0;
    const MgErr err = m_loadStatus ? m_loadStatus : FindStream(url, &refnum);
    if (err)
        return P2PIsError(err, isError);
    // Must be read before the removal. Afterwards the module may reuse the refnum, and the entry
    // found could belong to a new end point, whose occurrences Forget would then delete.
    const uint32_t linkOccurrence = OccurrencesOf(refnum).link;
    const MgErr removed = P2PRemoveStream(refnum, isError);
    Forget(refnum, linkOccurrence);
    return removed;
}

// -- Elements. If the stream is empty or full, *timedOut says so, and there is no warning.

template <class Call> MgErr P2PStream::Move(int32_t harmlessCode, uint32_t itsOccurrence, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError,
                                            Call askModule) const
{
    uint8_t wouldBlock = 0;
    const MgErr err = Ask(isError, [&](const StreamEntries& module, int32_t* status) { askModule(module, status, &wouldBlock); });
    *timedOut = wouldBlock != 0;
    *occurrence = itsOccurrence;
    // If a read gets 314000, Ask leaves *isError at 0 and this returns 0. Another warning, such as
    // 314001 from a read, is returned as it is. *timedOut comes from the module's flag and not
    // from the code.
    return err == harmlessCode ? kNoErr : err;
}

MgErr P2PStream::read(void* data, ATime128*, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const
{
    return Move(kStreamEmptyWarning, m_readOccurrence, timedOut, occurrence, isError,
                [&](const StreamEntries& module, int32_t* status, uint8_t* wouldBlock) { module.readStream(m_refnum, data, status, wouldBlock); });
}

MgErr P2PStream::multiRead(void* valueArray, uint32_t countOrAll, void*, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const
{
    return Move(kStreamEmptyWarning, m_readOccurrence, timedOut, occurrence, isError, [&](const StreamEntries& module, int32_t* status, uint8_t* wouldBlock) {
        module.multiReadStream(m_refnum, countOrAll, valueArray, status, wouldBlock);
    });
}

MgErr P2PStream::write(const void* data, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const
{
    return Move(kStreamFullWarning, m_writeOccurrence, timedOut, occurrence, isError,
                [&](const StreamEntries& module, int32_t* status, uint8_t* wouldBlock) { module.writeStream(m_refnum, data, status, wouldBlock); });
}

MgErr P2PStream::multiWrite(const void* valueArray, uint8_t* timedOut, uint32_t* occurrence, Bool32* isError) const
{
    // valueArray points to an array handle, and the array begins with its length: for 5 elements
    // **array is 5. A null handle stands for an empty array and gives 0.
    const auto* const* const array = *static_cast<const uint32_t* const* const*>(valueArray);
    return Move(kStreamFullWarning, m_writeOccurrence, timedOut, occurrence, isError, [&](const StreamEntries& module, int32_t* status, uint8_t* wouldBlock) {
        module.multiWriteStream(m_refnum, array ? **array : 0, valueArray, status, wouldBlock);
    });
}

// -- The link

MgErr P2PStream::link(const URL& first, const URL& second, Bool32* isError) const
{
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.linkStream(NameOf(first).c_str(), NameOf(second).c_str(), status); });
}

MgErr P2PStream::waitUntilLinked(uint8_t* linked, uint32_t* occurrence, Bool32* isError) const
{
    // If the call fails *linked may be unset, which is why *isError is tested before it below.
    const MgErr err = Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.isStreamLinked(m_refnum, linked, status); });
    *occurrence = *isError || *linked ? 0 : m_linkOccurrence;
    return err;
}

MgErr P2PStream::linkTimedOut(Bool32* isError) const
{
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.linkTimedOutStream(m_refnum, status); });
}

MgErr P2PStream::activate(Bool32* isError) const
{
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.activateStream(m_refnum, status); });
}

MgErr P2PStream::setFlush(int8_t streamFlushMode, uint32_t* occurrence, Bool32* isError) const
{
    *occurrence = m_writeOccurrence;
    // The occurrence is set even if this call fails. It is 0 for a reader, which has no write
    // occurrence.
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.setFlushStream(m_refnum, streamFlushMode, status); });
}

// -- State

MgErr P2PStream::getBufferInfo(OrNull<uint32_t*> size, OrNull<uint32_t*> toRead, OrNull<uint32_t*> toSend, OrNull<uint32_t*> toWrite,
                               Bool32* isError) const
{
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.getBufferInfo(m_refnum, size, toRead, toSend, toWrite, status); });
}

MgErr P2PStream::getRemoteBufferInfo(uint32_t* first, uint32_t* second, Bool32* isError) const
{
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.getRemoteBufferInfo(m_refnum, first, second, status); });
}

MgErr P2PStream::getConnectionInfo(uint8_t* connected, uint32_t* disconnections, Bool32* isError) const
{
    return Ask(isError, [&](const StreamEntries& module, int32_t* status) { module.getConnectionInfo(m_refnum, connected, disconnections, status); });
}

}  // namespace fq::variable
