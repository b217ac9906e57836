/*
 * Keeps the newest reports in one queue that all callers share under a lock, and hands out copies
 * of it. RtLog_listLog numbers and appends an entry; RtLog_listCopy copies those after a given
 * number into an RtLogList. The other list functions read that copy without the lock, since it
 * belongs to its caller. Passing the number from one copy to the next call continues where the
 * first ended. Texts and messages point into the copy, so they are valid until RtLog_listDelete.
 */
#include "platform/RtLog.h"
#include "platform/Clock.h"
#include "platform/WordLocks.h"
#include <algorithm>
#include <deque>
#include <mutex>
#include <new>
#include <string>

namespace {
struct Entry {
    RtLogMessage message;
    std::string info, context;
};
struct Log {
    WordLock lock;
    std::deque<Entry> entries;
    uint32_t newest = 0;
};
}  // namespace

struct RtLogList {
    std::deque<Entry> entries;
};

// Never destroyed: other threads may report until the process ends.
static Log& TheLog()
{
    static Log& log = *new Log;
    return log;
}

int32_t RtLog_listLog(uint32_t severity, int32_t code, uint32_t moduleNumber, OrNull<const char*> info, OrNull<const char*> context)
try {
    target::TimeSpec now = {};
    (void)target::clock_gettime(target::kRealTimeClock, &now);
    // Converts nanoseconds to units of 1/2^32 second: 500,000,000 becomes 2,147,483,648. The
    // shifted value needs 64 bits.
    const auto fraction = uint32_t((uint64_t(now.nanoseconds) << 32) / 1'000'000'000);
    Entry entry = {{sizeof(RtLogMessage), 0, severity, code, moduleNumber, {0, now.seconds, fraction, 0}}, info ? info : "", context ? context : ""};
    Log& log = TheLog();
    const std::lock_guard lock(log.lock);
    entry.message.number = log.newest + 1;
    log.entries.push_back(std::move(entry));
    // Counted only after push_back, so a report that fails for lack of memory uses up no number.
    log.newest++;
    if (log.entries.size() > kMostRtLogMessages)
        log.entries.pop_front();
    return 0;
} catch (const std::bad_alloc&) {
    return -1;
}

int32_t RtLog_countAfter(uint32_t entryNumberOrNone)
{
    Log& log = TheLog();
    const std::lock_guard lock(log.lock);
    return int32_t(std::min<size_t>(log.newest - entryNumberOrNone, log.entries.size()));
}

RtLogList* RtLog_listCopy(uint32_t* afterInOut)
{
    RtLogList* list = nullptr;
    try {
        list = new RtLogList;
        Log& log = TheLog();
        const std::lock_guard lock(log.lock);
        // The signed difference stays right when the numbers wrap: 2 after 4,294,967,295 gives 3.
        // *afterInOut changes only once all copies are made, so a failed call can be repeated with
        // the same number.
        for (const Entry& entry : log.entries)
            if (int32_t(entry.message.number - *afterInOut) > 0)
                list->entries.push_back(entry);
        *afterInOut = log.newest;
        return list;
    } catch (const std::bad_alloc&) {
        delete list;
        return nullptr;
    }
}

void RtLog_listDelete(OrNull<RtLogList*> list) { delete list; }
int32_t RtLog_listMessageCount(const RtLogList* list) { return int32_t(list->entries.size()); }

uint32_t RtLog_listStringCount(const RtLogList* list)
{
    size_t count = 0;
    // Terminating zeros aren't counted: the texts "disk" and "" give 4.
    for (const Entry& entry : list->entries)
        count += entry.info.size() + entry.context.size();
    return uint32_t(count);
}

static const Entry* At(const RtLogList* list, int32_t index)
{
    return index >= 0 && size_t(index) < list->entries.size() ? &list->entries[size_t(index)] : nullptr;
}

const RtLogMessage* RtLog_listMessage(const RtLogList* list, int32_t index)
{
    const Entry* const entry = At(list, index);
    return entry ? &entry->message : nullptr;
}

const char* RtLog_listMessageInfo(const RtLogList* list, int32_t index)
{
    const Entry* const entry = At(list, index);
    return entry ? entry->info.c_str() : nullptr;
}

const char* RtLog_listMessageContext(const RtLogList* list, int32_t index)
{
    const Entry* const entry = At(list, index);
    return entry ? entry->context.c_str() : nullptr;
}
