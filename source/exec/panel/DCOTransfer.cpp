/*
 * Moves values between a unit's code and its panel through a transfer value that the data space
 * keeps for each element. The element's status lock guards that value, and flags in the status
 * record say who has yet to fetch it: changedOnPanel for the code, hasTransferData for the panel.
 * General writes store under the lock and queue the panel's event after releasing it, and general
 * reads clear the flag of their reader. The functions for flat values and handles store directly
 * while no panel watches. Otherwise they give the lock back and go through the general write,
 * which takes it again.
 */
#include "exec/panel/DCOTransfer.h"
#include "components/IFeedlink.h"
#include "components/IFrontPanelExec.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/WholeCopy.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/StatusLock.h"
#include "exec/systems/ExecObserver.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/texts/TDSubString.h"
#include <algorithm>
#include <cstring>
#include <mutex>

namespace {

enum NoticeFlags : uint8_t { kQuietWhileShown = 1, kAlwaysTells = 4 };

// What all operations have in common: the element, its status record and its transfer value.
struct Transfer {
    // If the index has no element, both element and status stay null, so test the object before
    // using anything else in it.
    Transfer(DSHeader* dataSpace, int32_t index) : Transfer(dataSpace, DSFPElement(dataSpace, index)) {}
    Transfer(DSHeader* dataSpace, OrNull<FPDCOInfoTableEntry*> found) : header(dataSpace), element(found)
    {
        if (element)
            status = DSFPStatus(header, element);
    }
    explicit operator bool() const { return element; }
    uint8_t* Value() const { return DSData(header, element->transferOffset); }

    bool IsPanelOpen() const { return header->fpHeapStatus && header->windowOpen; }
    // Returns whether no panel is to be notified of the value. It is then kept until it is asked for. Check this under the
    // lock under which the value is stored: a panel that is being opened is marked first, and then fetches each value under
    // its lock, so it either finds the new value or is notified of it.
    bool IsUnwatched() const
    {
        // With an open panel, flags of 0 mean watched and 1 means unwatched. With 4 or 5 the value
        // is watched even if the panel is closed, since kAlwaysTells outweighs the other flag.
        return !(status->noticeFlags & kAlwaysTells) && (!IsPanelOpen() || status->noticeFlags & kQuietWhileShown);
    }
    // The value now waits for both the code and the panel. No event was queued for it, so
    // updatePending makes the next general write owe one.
    void MarkAll() const { status->changedOnPanel = status->hasTransferData = status->updatePending = 1; }

    DSHeader* header;
    FPDCOInfoTableEntry* element;
    FPDCOStatus* status = nullptr;
};

// Tells execution observers when an access to a global unit begins and ends.
class ObservedAccess {
public:
    ObservedAccess(OrNull<QElement*> clump, OrNull<GlobProfRec*> record) : m_clump(clump), m_record(record)
    {
        TellObservers(&IExecutionObserver::StartGlobalAccess, clump, record);
    }
    ObservedAccess(const Transfer& transfer, const void* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record)
        : m_clump(clump), m_record(record)
    {
        TellObservers(&IExecutionObserver::StartGlobalAccessWithData, clump, record, transfer.header,
                      static_cast<const uint8_t*>(source), transfer.element);
    }
    // Runs on every way out of the scope, so an access that fails also ends for the observers.
    ~ObservedAccess() { TellObservers(&IExecutionObserver::StopGlobalAccess, m_clump, m_record); }
    // A copy would report the end of the same access twice.
    ObservedAccess(const ObservedAccess&) = delete;
    ObservedAccess& operator=(const ObservedAccess&) = delete;

private:
    QElement* m_clump;
    GlobProfRec* m_record;
};

// -- Any value

// Returns the type of a view of such a value.
TDR TDRToSubType(const TDR& type)
{
    if (type.IsArrayInterface())
        DBG_REPORT(kDWarnInternal, "TDRToSubType : array interface not handled");
    else if (type.IsArrayOnly())
        return TDRSubArray(TDRArrayBase(type));
    else if (type.IsStringOnly())
        return TDRSubString(TDRString(type));
    // Types without a view form are returned unchanged, also an array interface after its report.
    // CopyConverted relies on this to recognise them.
    return type;
}

MgErr CopyConverted(const Transfer& transfer, const void* source)
{
    const TDR type = DCOValueType(transfer.header, transfer.element), view = TDRToSubType(type);
    const auto copyTo = [&](void* value) { return view.CopyDataConvert(type, source, value, 0); };
    if (view == type)
        return CopyWhole(type, source, transfer.Value(), copyTo);
    // An array whose elements pass this test goes through CopyAside. Strings and other arrays are
    // converted straight into the transfer value.
    const bool holdsHandles = type.IsArrayOnly() && TDRArrayBase(type).GetEltTD().DataShapeOne();
    return holdsHandles ? CopyAside(type, transfer.Value(), copyTo) : copyTo(transfer.Value());
}

// Serves a single write, since m_changed is never reset. WriteLocked decides under the lock what
// is owed, and Write acts on it once the lock is free. The Transfer is held by reference and must
// outlive this object.
class TransferWrite {
public:
    TransferWrite(const Transfer& transfer, TransferMode mode) : m_transfer(transfer), m_mode(mode) {}

    MgErr Write(const void* source, bool convert);

private:
    MgErr WriteLocked(const void* source, bool convert);
    bool IsOldValue(const void* source) const;
    void Mark();
    void TellPanelActivity() const;
    bool IsWatched() const;

    const Transfer& m_transfer;
    TransferMode m_mode;
    bool m_owesNotice = false;
    bool m_changed = false;
};

// Stores the value, and notifies the panel only after the element's lock is released.
MgErr TransferWrite::Write(const void* source, bool convert)
{
    if (const MgErr err = WriteLocked(source, convert))
        return err;
    if (m_changed && m_mode == kTransferPanel)
        TellPanelActivity();
    if (!m_owesNotice || !IsWatched())
        return kNoErr;
    // Cleared before queueing, because the lock is no longer held: clearing it afterwards could
    // wipe out a mark that another thread has set in the meantime.
    m_transfer.status->updatePending = 0;
    const MgErr err = Component<IFrontPanelExec>::Get().QueueUpdate(m_transfer.header, m_transfer.element->dcoIdx, 0, kUQNewValue);
    if (err)
        m_transfer.status->updatePending = 1;  // without memory for the event the next value notifies the panel
    return err;
}

MgErr TransferWrite::WriteLocked(const void* source, bool convert)
{
    FPDCOStatus* const status = m_transfer.status;
    const StatusLock holder(status);
    // One event covers all values written until the panel fetches. The first write finds
    // hasTransferData 0 and owes an event; a second one finds it 1 and owes none, as the fetch
    // will get the newer value anyway. This must be worked out before Mark changes the flags.
    m_owesNotice = m_mode != kTransferPanel && (status->updatePending || !status->hasTransferData);
    if (convert && m_mode != kTransferPanel) {
        if (const MgErr err = CopyConverted(m_transfer, source))
            return err;
    } else if (IsOldValue(source)) {
        m_owesNotice = false;
        // The panel needs no event for an equal value, but in this mode the code must still find a
        // value waiting.
        if (m_mode == kTransferAlways)
            status->changedOnPanel = 1;
        return kNoErr;
    } else if (const MgErr err = CopyDCOValue(m_transfer.header, m_transfer.element, source, m_transfer.Value())) {
        return err;
    }
    Mark();
    return kNoErr;
}

// The comparison only serves to save an event, so it is skipped when none is owed. It needs a flat
// value, because equal handles say nothing about the data behind them. Bytes are compared, not
// numbers: 0.0 and -0.0 count as different. Panel clients are told of equal values too.
bool TransferWrite::IsOldValue(const void* source) const
{
    return m_owesNotice && m_transfer.element->isFlat && !m_transfer.status->isPanelClient &&
           std::memcmp(source, m_transfer.Value(), m_transfer.element->flatSize) == 0;
}

// A write by the panel leaves hasTransferData 0 and changedOnPanel 1, one by the code leaves 1 and
// 0, and kTransferAlways leaves 1 and 1. kTransferForced doesn't get here, as WriteDCOTransferData
// replaces it with kTransferCode.
void TransferWrite::Mark()
{
    m_changed = true;
    if (m_mode == kTransferPanel)
        m_transfer.status->updatePending = 0;
    m_transfer.status->hasTransferData = m_mode != kTransferPanel;
    m_transfer.status->changedOnPanel = m_mode != kTransferCode;
}

void TransferWrite::TellPanelActivity() const
{
    IFrontPanelExec& panel = Component<IFrontPanelExec>::Get();
    if (!panel.GetUserActionGlobal())
        return;
    panel.SignalFPActivity(m_transfer.header);
    // Reset after the signal, so one user action isn't signalled again by the next value that the
    // panel writes.
    panel.SetUserActionGlobal(0);
}

// Unlike IsUnwatched, this also counts remote clients and feedlinks, which can want the value
// while no panel is open.
bool TransferWrite::IsWatched() const
{
    const uint8_t display = m_transfer.element->displayFlags;
    return (m_transfer.header->fpHeapStatus && !m_transfer.IsUnwatched()) ||
           ExecUnits().KQHasRemoteClients(m_transfer.header->unit) ||
           Component<IFeedlink>::Get().HasFeedlinkPublishInterest(display) ||
           Component<IFeedlink>::Get().HasWSQWriteInterest(display);
}

// -- Handles of flat elements

// Returns in `bytes` how many bytes of the handle's data to copy. DCOTransfer.h explains `size`.
MgErr BytesToCopy(const FPDCOInfoTableEntry* element, OrNull<UHandle> handle, int32_t size, uint32_t* bytes)
{
    *bytes = 0;
    // The data starts with one int32_t per dimension. An element with 0 dimensions has a single
    // length, so it counts as 1. A handle too small for these sizes is treated as empty, unless
    // the caller gives the byte count itself.
    const uint32_t dimensions = element->nDims ? element->nDims : 1;
    if (!handle || (size >= -1 && DSGetHandleSize(handle) < dimensions * sizeof(int32_t)))
        return kNoErr;
    // The low 31 bits are the byte count: 0x80000010 stands for 16 bytes.
    if (size < -1)
        *bytes = size & 0x7FFFFFFF;
    else if (size == 0)
        *bytes = DSGetHandleSize(handle);
    else {
        int32_t overflow;
        const uint32_t count = NArrayElts(dimensions, reinterpret_cast<int32_t*>(*handle), &overflow);
        // Sizes of 3 and 4 with elements of 8 bytes and a header of 8 need 12 * 8 + 8 = 104 bytes.
        // The 64-bit product can't wrap around before it is compared with the limit.
        const uint64_t needed = uint64_t(count) * uint32_t(element->eltSize) + element->hdrSize;
        if (overflow || needed > INT32_MAX)
            return kMemErr;
        *bytes = uint32_t(needed);
    }
    // The count may come from the caller or from sizes within the data, so it is checked against
    // the real handle before anything is read.
    return *bytes <= DSGetHandleSize(handle) ? kNoErr : kArgErr;
}

// Makes room in the handle. The caller may have done so already, but the handle is checked all the same: if it is too
// small, other data would be overwritten.
MgErr MakeRoom(UHandle* handle, uint32_t bytes, bool exactly)
{
    const uint32_t room = *handle ? DSGetHandleSize(*handle) : 0;
    // A handle of 100 bytes is kept for a value of 40 unless the size must be exact, in which case
    // it is resized.
    const bool fits = *handle && (exactly ? room == bytes : room >= bytes);
    return fits ? kNoErr : DSSetHandleSizeOrNewHandle(handle, bytes);
}

// Makes the value empty. It keeps its handle, whose own sizes are set to 0.
MgErr MakeEmpty(const FPDCOInfoTableEntry* element, OrNull<UHandle> handle, int32_t size)
{
    // At least the 4 bytes of a single length are cleared. With two dimensions and a header of 8,
    // both sizes become 0.
    const uint32_t head = element->hdrSize > 4 ? element->hdrSize : 4;
    if (!handle)
        return kNoErr;
    // Only size 0 cuts the handle down to its head. Otherwise a larger handle keeps its room for
    // the next value.
    if (size == 0 || DSGetHandleSize(handle) < head)
        if (const MgErr err = DSSetHandleSize(handle, head))
            return err;
    ClearMem(*handle, head);
    return kNoErr;
}

}  // namespace

MgErr WriteDCOTransferData(DSHeader* header, int32_t element, const void* source, TransferMode mode, OrNull<QElement*> clump,
                           OrNull<GlobProfRec*> record, Bool32 sourceIsView)
{
    const Transfer transfer(header, element);
    // Only kTransferCode depends on the latch. A write dropped for this reason still returns
    // kNoErr, and observers don't hear of it.
    const bool forced = header->panelUpdateLatch || mode == kTransferPanel || mode == kTransferForced;
    if (!transfer || (!forced && mode != kTransferAlways))
        return kNoErr;
    const ObservedAccess access(transfer, source, clump, record);
    // kTransferForced has done its work in the test above. From here on it must set the same flags
    // as a write by the code.
    return CodeOf([&] { return TransferWrite(transfer, mode == kTransferForced ? kTransferCode : mode).Write(source, sourceIsView); });
}

// Returns the status byte that says whether the mode's reader has a value to fetch; null if that mode has none.
static uint8_t* WaitingValue(FPDCOStatus* status, TransferMode mode)
{
    switch (mode) {
    case kTransferCode: return &status->changedOnPanel;
    case kTransferPanel: return &status->hasTransferData;
    default: return nullptr;
    }
}

MgErr ReadDCOTransferData(DSHeader* header, int32_t element, void* destination, TransferMode mode, OrNull<QElement*> clump,
                          OrNull<GlobProfRec*> record)
{
    const Transfer transfer(header, element);
    if (!transfer)
        return kNoErr;
    // Declared before the lock, so the lock is released before observers hear that the access has
    // ended.
    const ObservedAccess access(clump, record);
    const StatusLock holder(transfer.status);
    uint8_t* const waiting = WaitingValue(transfer.status, mode);
    // kTransferAlways has no flag and copies each time. Any other mode without a flag copies
    // nothing.
    if (waiting ? !*waiting : mode != kTransferAlways)
        return kNoErr;
    const MgErr err = CodeOf([&] { return CopyDCOValue(header, transfer.element, transfer.Value(), destination); });
    if (waiting && !err)  // after an error the value can be fetched again
        *waiting = 0;
    return err;
}

// Call with the element's lock held; this gives it back.
[[gnu::noinline]] static MgErr WriteLockedFlat(DSHeader* header, FPDCOInfoTableEntry* element, const void* source, int32_t index) noexcept
{
    const Transfer transfer(header, element);
    // The guard takes over the lock that the caller holds and lives only as long as this if
    // statement. The lock is therefore free again when WriteDCOTransferData takes it.
    if (const std::lock_guard holder(PlainStatusLock(transfer.status), std::adopt_lock); transfer.IsUnwatched()) {
        std::memcpy(transfer.Value(), source, element->flatSize);
        transfer.MarkAll();
        return kNoErr;
    }
    return WriteDCOTransferData(header, index, source, kTransferAlways, nullptr, nullptr, 0);
}

[[gnu::noinline]] static MgErr WriteAnyFlat(DSHeader* header, FPDCOInfoTableEntry* element, const void* source, int32_t index) noexcept
{
    PlainStatusLock(DSFPStatus(header, element)).lock();
    return WriteLockedFlat(header, element, source, index);
}

// Most calls of units end with a number that no panel has to be told of. Storing that calls no function, and each other
// case ends by calling one, so this needs no stack frame, which would cost as much as all the rest.
template <size_t size, size_t... others>
static inline MgErr WriteNumber(DSHeader* header, FPDCOInfoTableEntry* element, const void* source, int32_t index)
{
    // The sizes are tried in turn at compile-time depth: with the list 4, 8, 1, 2, 16, a flatSize
    // of 8 fails the first test and passes the second. A size that isn't listed, such as 3, ends
    // in WriteAnyFlat.
    if (element->flatSize != int32_t(size)) {
        if constexpr (sizeof...(others) > 0)
            return WriteNumber<others...>(header, element, source, index);
        else
            return WriteAnyFlat(header, element, source, index);
    }
    const Transfer transfer(header, element);
    WordLock& lock = PlainStatusLock(transfer.status);
    // Never waits here. If another thread holds the lock, WriteAnyFlat does the waiting.
    if (!lock.try_lock())
        return WriteAnyFlat(header, element, source, index);
    // The lock is handed over while held, and WriteLockedFlat releases it.
    if (!transfer.IsUnwatched())
        return WriteLockedFlat(header, element, source, index);
    std::memcpy(transfer.Value(), source, size);
    transfer.MarkAll();
    // Released by hand, since a guard would also unlock at the returns above, where the lock is
    // not held or has been handed over.
    lock.unlock();
    return kNoErr;
}

[[gnu::noinline]] static MgErr WriteFlatSeen(DSHeader* header, int32_t index, const void* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record) noexcept
{
    FPDCOInfoTableEntry* const element = DSFPElement(header, index);
    if (!element)
        return kNoErr;
    const ObservedAccess access(clump, record);
    return WriteAnyFlat(header, element, source, index);
}

MgErr WriteFlatTransferData(DSHeader* header, int32_t index, const void* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record) noexcept
{
    if (ExecObserverDispatcher::HasObservers()) [[unlikely]]
        return WriteFlatSeen(header, index, source, clump, record);
    // As an unsigned number, an index of -1 becomes 4294967295, so a single comparison rejects
    // negative indexes too.
    if (!header->fpElementTable || uint32_t(index) >= uint32_t(header->fpElementCount))
        return kNoErr;
    FPDCOInfoTableEntry* const element = DSFPElements(header) + index;
    return WriteNumber<4, 8, 1, 2, 16>(header, element, source, index);
}

// Copies whether or not a value is waiting and leaves the flags as they are, so the value still
// counts as not fetched for the general reads.
MgErr ReadFlatTransferData(DSHeader* header, int32_t element, void* destination, OrNull<QElement*> clump, OrNull<GlobProfRec*> record)
{
    const Transfer transfer(header, element);
    if (!transfer)
        return kNoErr;
    const ObservedAccess access(clump, record);
    const StatusLock holder(transfer.status);
    std::memcpy(destination, transfer.Value(), transfer.element->flatSize);
    return kNoErr;
}

// Call with the element's lock held. The flags are set only once the value is stored, so a failure
// doesn't announce a new one. A null source handle gives 0 bytes and empties the value.
static MgErr StoreFlatHandle(const Transfer& transfer, UHandle* source, int32_t size)
{
    UHandle* const value = reinterpret_cast<UHandle*>(transfer.Value());
    uint32_t bytes;
    MgErr err = BytesToCopy(transfer.element, *source, size, &bytes);
    if (!err)
        err = bytes ? MakeRoom(value, bytes, size == 0) : MakeEmpty(transfer.element, *value, size);
    if (err)
        return err;
    // The data pointer is read from the handle only now, because making room may have moved or
    // replaced the block.
    if (bytes)
        MoveBlock(**source, **value, bytes);
    transfer.MarkAll();
    return kNoErr;
}

MgErr WriteFlatHandleTransferData(DSHeader* header, int32_t element, UHandle* source, OrNull<QElement*> clump, OrNull<GlobProfRec*> record,
                                  int32_t size)
{
    const Transfer transfer(header, element);
    if (!transfer)
        return kNoErr;
    const ObservedAccess access(clump, record);
    // The lock ends with this if statement, before the general write takes it. That write copies
    // the whole value and makes no use of size.
    if (const StatusLock holder(transfer.status); transfer.IsUnwatched())
        return StoreFlatHandle(transfer, source, size);
    return WriteDCOTransferData(header, element, source, kTransferAlways, nullptr, nullptr, 0);
}

MgErr ReadFlatHandleTransferData(DSHeader* header, int32_t element, UHandle* destination, OrNull<QElement*> clump, OrNull<GlobProfRec*> record,
                                 int32_t size)
{
    const Transfer transfer(header, element);
    if (!transfer)
        return kNoErr;
    const ObservedAccess access(clump, record);
    const StatusLock holder(transfer.status);
    const UHandle value = *reinterpret_cast<UHandle*>(transfer.Value());
    uint32_t bytes;
    if (const MgErr err = BytesToCopy(transfer.element, value, size, &bytes))
        return err;
    // Without data the destination keeps its handle and is made empty. Only size 0 goes on to the
    // next step, which disposes of the handle and leaves null.
    if (bytes == 0 && size != 0)
        return MakeEmpty(transfer.element, *destination, size);
    if (const MgErr err = bytes ? MakeRoom(destination, bytes, size == 0) : DSDisposeHandleAndClear(destination))
        return err;
    if (bytes)
        MoveBlock(*value, **destination, bytes);
    return kNoErr;
}
