/*
 * Gives data spaces numbers, kept both in gSpaces and in their headers, and writes events that
 * carry them. The event functions read the number and the count of running clumps straight from
 * the header, without a lock, while the functions that add, remove, forget and list data spaces
 * hold gSpacesLock. Descriptions ties numbers to units; it is used when a data space goes and when
 * LogTracedSpaces lists those that remain. InitTracedSpaces has to come first, since it creates
 * both locks.
 */
#include "debugger/trace/TracedSpaces.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/Surely.h"
#include "core/threads/ThMutex.h"
#include "debugger/trace/TraceObserver.h"
#include "diagnostics/EventLogging.h"
#include "exec/dataspace/DataSpace.h"
#include "files/paths/PathRef.h"
#include "units/Gexon.h"
#include <map>
#include <string>
#include <utility>
#include <vector>

int32_t gLogKQEvents;

enum TraceEvent : uint32_t {
    kUnitExits = 256, kClumpSuspended, kUnitSuspended, kClumpResumed, kUnitResumed,
    kSpaceDisposed = 262, kSpaces = 264,
};

// Events are written only for numbers from 2. In a header or a list of callees, 1 stands for a
// data space without a number.
static constexpr int32_t kNoNumber = 1, kFirstNumber = 2;

static int32_t& NumberOf(DSHeader* header) { return reinterpret_cast<int32_t&>(header->reservedF[0]); }
static int32_t& RunningCount(DSHeader* header) { return reinterpret_cast<int32_t&>(header->reservedF[1]); }

static ThMutex gSpacesLock, gBufferLock;  // lock gSpacesLock first
static std::map<DSHeader*, int32_t> gSpaces;
static int32_t gNextNumber = kFirstNumber;

MgErr InitTracedSpaces()
{
    if (ThMutexCreate(&gSpacesLock, "TraceTool.DataSpaceInfo.Mutex")) {
        DBG_REPORT(kDPrintf, "DataSpaceInfo::Initialize: couldn't alloc m_mutex");
        return kMemErr;
    }
    return ThMutexCreate(&gBufferLock, "TraceToolBufferMutex");
}

void UninitTracedSpaces()
{
    gSpaces.clear();
    ThMutexDestroy(std::exchange(gBufferLock, nullptr));
    ThMutexDestroy(std::exchange(gSpacesLock, nullptr));
}

// -- Descriptions

static std::string FileNameOf(const Gexon* unit)
{
    const ConstPath path = unit->m_identity.GetPath();
    const std::string whole = path ? path->ToString(PathRef::kStringUnix) : unit->m_identity.GetName().GetLastPart();
    // Without a slash rfind gives npos, and npos + 1 wraps to 0, so the whole name is returned.
    return whole.substr(whole.rfind('/') + 1);
}

namespace {

// Collects descriptions of data spaces and writes them to the log, in several pieces if they are long. A description for which there is no
// memory is left out.
class Descriptions {
public:
    explicit Descriptions(TraceEvent event) : m_event(event) {}
    ~Descriptions()
    {
        if (!m_bytes.empty())
            EventLoggingLogUserBuffer(m_event, uint32_t(m_bytes.size()), m_bytes.data());
    }
    Descriptions(const Descriptions&) = delete;
    Descriptions& operator=(const Descriptions&) = delete;

    void Add(DSHeader* header)
    {
        constexpr size_t kMostBytes = 16363;
        const size_t before = m_bytes.size();
        // Describe can fail halfway. Cutting back to the old size drops the partial description
        // and leaves the earlier ones whole.
        if (CodeOf([&] { Describe(header); }))
            m_bytes.resize(before);
        // A description is not split. If 16000 bytes are waiting and the new one has 500, the sum
        // is over 16363, so the 16000 are written and the 500 stay. One that is too long by itself
        // goes out as a piece of its own.
        if (m_bytes.size() <= kMostBytes || !before)
            return;
        EventLoggingLogUserBuffer(m_event, uint32_t(before), m_bytes.data());
        m_bytes.erase(m_bytes.begin(), m_bytes.begin() + ptrdiff_t(before));
    }

private:
    void Put(uint32_t word)
    {
        m_bytes.resize(m_bytes.size() + sizeof word);
        WriteBE32(&m_bytes[m_bytes.size() - sizeof word], word);
    }

    // Writes the text in words of four characters, each with its last character first.
    void PutText(const std::string& text)
    {
        // Rounds up: abcde gives 2 words, written after the count as d c b a 0 0 0 e.
        const size_t words = (text.size() + 3) / 4;
        Put(uint32_t(words));
        for (size_t i = 0; i < words; i++)
            for (size_t character = 4; character-- > 0;)
                m_bytes.push_back(i * 4 + character < text.size() ? uint8_t(text[i * 4 + character]) : 0);
    }

    void Describe(DSHeader* header)
    {
        Put(uint32_t(NumberOf(header)));
        Put(header->lookupPriority);
        Put(uint32_t(int32_t(header->prefEClass)));
        Put(header->systemIndex);
        Put(header->priority);
        const Gexon* const unit = header->unit;
        PutText(unit ? FileNameOf(unit) : std::string());
        Put(unit ? uint32_t(unit->m_callees.Count()) : 0);
        // A callee without a data block, or whose number field is still 0, is listed as 1, so that
        // the list is as long as the count before it.
        if (unit)
            for (const Gexon* callee : unit->m_callees)
                Put(uint32_t(callee->m_execution.dataBlock ? std::max(NumberOf(callee->m_execution.dataBlock->Header()), kNoNumber) : kNoNumber));
    }

    const TraceEvent m_event;
    std::vector<uint8_t> m_bytes;
};

}  // namespace

// -- Numbers

void AddTracedSpace(DSHeader* header)
{
    const int32_t kind = DSUnitKind(header);
    const bool comesAndGoes = kind == kProbeKQ || kind == kPxCallerKQ;
    if (comesAndGoes || !header->initialized)  // the end of such data spaces isn't reported
        return;
    const ThMutexHolder lock(gSpacesLock);
    // Stays false if the data space is already in the map or tracing is off; then its number and
    // count are left alone and no number is used up.
    bool isNew = false;
    if (gKQTracingEnabled)  // without tracing the data space's end wouldn't be reported either
        Surely([&] { isNew = gSpaces.try_emplace(header, gNextNumber).second; });
    if (!isNew)
        return;
    NumberOf(header) = gNextNumber++;
    RunningCount(header) = 0;
}

void RemoveTracedSpace(DSHeader* header)
{
    const ThMutexHolder lock(gSpacesLock);
    if (!gSpaces.erase(header))
        return;
    if (gLogKQEvents) {
        const ThMutexHolder bufferLock(gBufferLock);
        Descriptions(kSpaceDisposed).Add(header);
    }
    // This comes after the description, which has to carry the old number. From here on IsTraced
    // is false for the clumps of this data space.
    NumberOf(header) = kNoNumber;
}

void ForgetTracedSpaces()
{
    const ThMutexHolder lock(gSpacesLock);
    for (const auto& [header, number] : gSpaces)
        NumberOf(header) = kNoNumber;
    gSpaces.clear();
    gNextNumber = kFirstNumber;
}

void LogTracedSpaces()
{
    const ThMutexHolder lock(gSpacesLock), bufferLock(gBufferLock);
    // Declared after the locks, so its destructor writes the last piece while both are still held.
    Descriptions all(kSpaces);
    for (const auto& [header, number] : gSpaces)
        if (header->tag == kDSHeaderTag)
            all.Add(header);
        else
            DBG_REPORT(kDWarn, "KQTracingEnumerateDataSpaces: Invalid DSHeader in gDataSpaceInfo.m_map, skipping it");
}

// -- Events

// Counts down the clumps that run in the data space. The count never gets below 0, as clumps that ran before the trace began aren't in it.
static int32_t CountDown(DSHeader* header)
{
    int32_t* const count = &RunningCount(header);
    int32_t now = __atomic_load_n(count, __ATOMIC_RELAXED);
    // A failed exchange puts the present value into now, and the test runs again. A count of 2
    // becomes 1 and gives 1, a count of 1 gives 0, and a count of 0 stays and gives 0.
    while (now > 0 && !__atomic_compare_exchange_n(count, &now, now - 1, true, __ATOMIC_RELAXED, __ATOMIC_RELAXED)) {
    }
    return now > 0 ? now - 1 : 0;
}

static bool IsTraced(OrNull<const QElement*> clump)
{
    return gLogKQEvents && clump && clump->dataSpace && NumberOf(clump->dataSpace) >= kFirstNumber;
}

static void Log(uint32_t unitEvent, uint32_t clumpEvent, bool isUnit, const QElement* clump)
{
    if (isUnit)
        EventLoggingLogUserEvent(unitEvent, 1, NumberOf(clump->dataSpace));
    else
        EventLoggingLogUserEvent(clumpEvent, 2, NumberOf(clump->dataSpace), clump->index);
}

void TraceSuspension(const QElement* clump)
{
    // The last clump to stop is logged as the suspension of the unit, the others as that of a
    // clump: with 2 running, the first gives event 257 and the second 258.
    if (IsTraced(clump))
        Log(kUnitSuspended, kClumpSuspended, CountDown(clump->dataSpace) == 0, clump);
}

void TraceResumption(const QElement* clump)
{
    // Only the step from 0 to 1 is logged as the unit resuming.
    if (IsTraced(clump))
        Log(kUnitResumed, kClumpResumed, __atomic_add_fetch(&RunningCount(clump->dataSpace), 1, __ATOMIC_RELAXED) == 1, clump);
}

void TraceExit(const QElement* callee)
{
    if (!IsTraced(callee))
        return;
    (void)CountDown(callee->dataSpace);
    EventLoggingLogUserEvent(kUnitExits, 1, NumberOf(callee->dataSpace));
}
