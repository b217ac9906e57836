// Reading and writing data of instruments. A clump waits for the end, or starts the transfer and asks from time to time.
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

enum VisaIOMode : uint32_t { kVisaIOWaits, kVisaIOStarts, kVisaIOPolls, kVisaIOAborts };  // others do nothing

// Lies in the data space of compiled code. Waits for events have one, too.
struct VisaIOState {
    int32_t status;     // of the transfer
    VisaIOMode mode;    // VisaIOMode: what the caller wants
    uint32_t pending;   // 1: call again with kVisaIOPolls
    uint32_t deadline;  // on the MilliSecs clock; kVisaNoTimeout: none
};
static_assert(sizeof(VisaIOState) == 16);

// A transfer that goes on while its clump does other work. The library reads and writes memory of the transfer's own: the
// program's string may be gone before it ends.
struct VisaTransfer : RefCounted<VisaTransfer> {
    enum Phase { kStarting, kRunning, kEnded, kAbandoned };  // abandoned: nobody waits, and the library isn't done

    VisaTransfer(const VisaIOState* owner, OrNull<const QElement*> clump, bool isRead) : owner(owner), clump(clump), isRead(isRead) {}

    const VisaIOState* const owner;  // these two say whose it is. Never read: they may be gone
    const QElement* const clump;     // null: no clump's
    const bool isRead;
    const uint32_t number = ++s_lastNumber;  // its program's cleanup knows it by that
    AutoDSHandle<LStrHandle> data;
    uint32_t limit = 0;  // bytes that fit, or that are written

    // Written under gRefObjMutex; the last two before the phase becomes kEnded
    std::atomic<uint32_t> job = 0;  // the library's number; 0: not known yet
    std::atomic<Phase> phase = kStarting;
    std::atomic<bool> isOver = false;  // the library has done with its memory; else its end is a guess
    int32_t status = 0;
    uint32_t count = 0;  // bytes that went over

private:
    friend RefCounted;
    ~VisaTransfer() = default;
    static inline constinit std::atomic<uint32_t> s_lastNumber = 0;
};
using VisaTransferPtr = CountedPtr<VisaTransfer>;

// What the library says of a transfer that is over.
struct VisaTransferEnd {
    uint32_t job = 0;
    int32_t status = 0;
    uint32_t count = 0;
};

// Those of a session, in the order of their starts. One rule for their memory: it goes with the transfer's own end, or with the
// session. Some libraries don't tell whose end it is: then it goes when there have been as many ends as transfers.
// Under gRefObjMutex; what a function gives back is dropped without it.
class VisaTransfers {
public:
    using Dropped = std::vector<VisaTransferPtr>;

    void Add(const VisaTransferPtr& transfer) { m_all.push_back(transfer); }
    // False: it belongs to one that is starting, and doesn't know its number yet.
    bool NoteEnd(const VisaTransferEnd& end);
    void LetGo(VisaTransfer* transfer) { transfer->phase = VisaTransfer::kAbandoned; }  // nobody asks for it any more
    [[nodiscard]] Dropped TakeDone();  // of which neither the library nor anybody else knows
    [[nodiscard]] VisaTransferPtr Remove(const VisaTransfer* transfer);  // the library never had it

    size_t size() const { return m_all.size(); }
    bool empty() const { return m_all.empty(); }
    const VisaTransferPtr& front() const { return m_all.front(); }
    auto begin() const { return m_all.begin(); }
    auto end() const { return m_all.end(); }

private:
    VisaTransfer* FindByJob(uint32_t jobOrNone) const;
    void CountEnds(size_t unknownCount);

    std::vector<VisaTransferPtr> m_all;
    size_t m_endsOfUnknown = 0;  // each is of another one in the list that isn't over
};

// From now on; infinite stays so. Never kVisaNoTimeout by chance, and never so late that it counts as passed.
uint32_t VisaDeadline(uint32_t timeoutMs);
bool VisaDeadlineHasPassed(ClockTime deadlineOrNever);

// Programs give some arguments as a handle or as the place of one. Null: there is none
void* HandleOrItsPlace(OrNull<void*> handleOrPlace);

extern "C" {

// The result is that of finding the session, and of memory. *count, which may be null, becomes the number of bytes.
int32_t VisaRead(RefObject* refnum, LStrHandle* data, uint32_t maxBytes, OrNull<uint32_t*> count, VisaIOState* state, OrNull<const DSTM*> map,
                 int32_t typeIndex);
// textOrPlace is a string's handle, or the place of one: programs give either.
int32_t VisaWrite(RefObject* refnum, OrNull<void*> textOrPlace, OrNull<uint32_t*> count, VisaIOState* state, OrNull<const DSTM*> map,
                  int32_t typeIndex);

}

int32_t VisaReadWriteCore(RefObject* refnum, LStrHandle* data, uint32_t maxBytes, OrNull<uint32_t*> count, VisaIOState* state, bool isRead,
                          OrNull<const DSTM*> map, int32_t typeIndex);
