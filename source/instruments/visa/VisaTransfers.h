// Reads and writes data of instruments. A clump either waits for the end of a transfer, or starts it and polls until it is over.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "core/times/Clock.h"
#include <atomic>
#include <vector>

class DSTM;
struct QElement;
struct RefObject;

enum VisaIOMode : uint32_t { kVisaIOWaits, kVisaIOStarts, kVisaIOPolls, kVisaIOAborts };  // all other values do nothing

// Lies in the data space of compiled code. Also used for waiting for events.
struct VisaIOState {
    int32_t status;     // of the transfer
    VisaIOMode mode;    // what the caller wants
    uint32_t pending;   // 1: call again with kVisaIOPolls
    uint32_t deadline;  // on the MilliSecs clock; kVisaNoTimeout: no limit
};
static_assert(sizeof(VisaIOState) == 16);

// A transfer that runs while its clump does other work. The library reads and writes memory that belongs to the transfer, because the
// program's string may be deleted before it ends.
struct VisaTransfer : RefCounted<VisaTransfer> {
    enum Phase { kStarting, kRunning, kEnded, kAbandoned };  // kAbandoned: no program waits for it, but the library is still busy with it

    VisaTransfer(const VisaIOState* owner, OrNull<const QElement*> clump, bool isRead) : owner(owner), clump(clump), isRead(isRead) {}

    // `owner` and `clump` only identify the transfer's program. Don't dereference them: they may have been deleted.
    const VisaIOState* const owner;
    const QElement* const clump;     // null if it wasn't started by a clump
    const bool isRead;
    const uint32_t number = ++s_lastNumber;  // identifies the transfer for its program's cleanup
    AutoDSHandle<LStrHandle> data;
    uint32_t limit = 0;  // size of the memory, or number of bytes to write

    // Written with gRefObjMutex held; status and count before the phase becomes kEnded.
    std::atomic<uint32_t> job = 0;  // the library's number for it; 0: not known yet
    std::atomic<Phase> phase = kStarting;
    // The library has reported that it no longer uses the memory. While this is false, an end of the transfer is only assumed.
    std::atomic<bool> isOver = false;
    int32_t status = 0;
    uint32_t count = 0;  // bytes transferred

private:
    friend RefCounted;
    ~VisaTransfer() = default;
    static inline constinit std::atomic<uint32_t> s_lastNumber = 0;
};
using VisaTransferPtr = CountedPtr<VisaTransfer>;

// What the library reports when a transfer is over.
struct VisaTransferEnd {
    uint32_t job = 0;
    int32_t status = 0;
    uint32_t count = 0;
};

// The transfers of a session, in the order in which they were started. The memory of a transfer is freed when the transfer or the
// session has ended. Some libraries don't report which transfer has ended: then the memory is only freed when as many ends as transfers
// have been reported.
// Call with gRefObjMutex held; release the results without it.
class VisaTransfers {
public:
    using Dropped = std::vector<VisaTransferPtr>;

    void Add(const VisaTransferPtr& transfer) { m_all.push_back(transfer); }
    // Records an end. Returns false if it may belong to a transfer that is still starting, whose number isn't known yet.
    bool NoteEnd(const VisaTransferEnd& end);
    void LetGo(VisaTransfer* transfer) { transfer->phase = VisaTransfer::kAbandoned; }  // no program will ask for it any more
    [[nodiscard]] Dropped TakeDone();  // removes those that neither the library nor a program uses
    [[nodiscard]] VisaTransferPtr Remove(const VisaTransfer* transfer);  // for a transfer that the library never got

    size_t size() const { return m_all.size(); }
    bool empty() const { return m_all.empty(); }
    const VisaTransferPtr& front() const { return m_all.front(); }
    auto begin() const { return m_all.begin(); }
    auto end() const { return m_all.end(); }

private:
    VisaTransfer* FindByJob(uint32_t jobOrNone) const;
    void CountEnds(size_t unknownCount);

    std::vector<VisaTransferPtr> m_all;
    size_t m_endsOfUnknown = 0;  // ends reported without saying which transfer
};

// Converts a time-out to a deadline on the MilliSecs clock; an infinite one remains infinite. The result is never kVisaNoTimeout by
// accident, nor so far ahead that the clock would count it as passed.
uint32_t VisaDeadline(uint32_t timeoutMs);
bool VisaDeadlineHasPassed(ClockTime deadlineOrNever);

// Programs pass some arguments as a handle, and some as a pointer to a handle. Returns null if there is neither.
void* HandleOrItsPlace(OrNull<void*> handleOrPlace);

extern "C" {

// Returns errors of finding the session and of memory; the transfer's own result is in `state`. *count, which may be null, becomes the
// number of bytes.
int32_t VisaRead(RefObject* refnum, LStrHandle* data, uint32_t maxBytes, OrNull<uint32_t*> count, VisaIOState* state, OrNull<const DSTM*> map,
                 int32_t typeIndex);
// textOrPlace is a string's handle or a pointer to one, because programs pass either.
int32_t VisaWrite(RefObject* refnum, OrNull<void*> textOrPlace, OrNull<uint32_t*> count, VisaIOState* state, OrNull<const DSTM*> map,
                  int32_t typeIndex);

}

int32_t VisaReadWriteCore(RefObject* refnum, LStrHandle* data, uint32_t maxBytes, OrNull<uint32_t*> count, VisaIOState* state, bool isRead,
                          OrNull<const DSTM*> map, int32_t typeIndex);
