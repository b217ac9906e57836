/*
 * Turns a recorded VxWorks event log into entries for the trace tool. Next decodes events until
 * one yields an entry. An event is a big-endian 16-bit id and a payload; the row for its id in
 * kEvents gives the payload's length and the method that decodes it. These methods share the
 * current task, interrupt, priority and time, which carry over from one event to the next, so the
 * log can only be read in order. Task ids become thread indices through gTaskInfo, which the
 * set-up events fill.
 */
#include "diagnostics/EventLogDecoder.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "platform/EventLog.h"
#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

// Ids of the entries that the trace tool reads. UserEvent computes further ones from kTraceUser,
// so the values of this list and the numbers of user events must stay in step.
enum TraceEvent : uint32_t {
    kTraceEnd = 0x80000003,
    kTraceSwitch = 0x80000006,
    kTraceCreated = 0x80000008,
    kTraceDestroyed = 0x8000000A,
    kTracePriority = 0x8000000C,
    kTraceThreads = 0x80000014,
    kTraceObjectGiven = 0x80000500,
    kTraceObjectTaken = 0x80000502,
    kTraceSleeps = 0x80000506,
    kTraceWakes = 0x80000508,
    kTraceUser = 0x80000000,
};
constexpr uint32_t kUserEvents = 40000;
// kNoPriority tells SwitchTo that the event carries no priority and the last one still applies.
constexpr int32_t kNoPriority = -1, kInterruptPriority = 15;

// The data that follows an event's id.
struct EventLogDecoder::Payload {
    const uint8_t* bytes;
    uint32_t size;

    // A word that isn't completely inside the data reads as 0, so decoding methods need no checks
    // of their own.
    uint32_t Word(uint32_t at) const { return at + 4 <= size ? ReadBE32(bytes + at) : 0; }
    int32_t Number(uint32_t at) const { return int32_t(Word(at)); }
    // `at` must not exceed `size`, or the unsigned subtraction wraps. Callers pass the fixed
    // length of their event, which DecodePayload has checked. The result points into the log.
    std::string_view Text(uint32_t at) const  // up to its zero byte, or to the end of the data
    {
        auto text = reinterpret_cast<const char*>(bytes + at);
        return {text, strnlen(text, size - at)};
    }
};

struct EventLogDecoder::EventKind {
    uint32_t first, last;  // ids
    // Fixed number of bytes after the id. Events that aren't shown need it too, since it is the
    // only way to find the next event.
    uint32_t length;
    int32_t countAt = -1;  // offset of the word with the number of additional bytes; -1 if there is none
    void (EventLogDecoder::*decode)(uint32_t id, const Payload& payload) = nullptr;  // null if the trace tool doesn't show the event
};

// The first row that contains an id applies.
const EventLogDecoder::EventKind EventLogDecoder::kEvents[] = {
    {2, 2, 4, -1, &EventLogDecoder::Rollover},
    {3, 3, 28, 24, &EventLogDecoder::TaskInfo},
    {4, 4, 4, -1, &EventLogDecoder::Configuration},
    {52, 52, 12, -1, &EventLogDecoder::Switch},
    {54, 54, 12, -1, &EventLogDecoder::Switch},
    {56, 56, 4, -1, &EventLogDecoder::SwitchToIdle},
    {100, 101, 4, -1, &EventLogDecoder::InterruptExit},
    {102, 599, 4, -1, &EventLogDecoder::InterruptEntry},
    {10000, 10000, 24, -1, &EventLogDecoder::TaskCreated},
    {10001, 10001, 12, -1, &EventLogDecoder::TaskDestroyed},
    {10002, 10002, 8, -1, &EventLogDecoder::TaskSleeps},
    {10003, 10003, 16, -1, &EventLogDecoder::PriorityChanged},
    {10012, 10012, 16, -1, &EventLogDecoder::ObjectGiven},
    {10014, 10014, 16, -1, &EventLogDecoder::ObjectGiven},
    {10015, 10015, 16, -1, &EventLogDecoder::ObjectTaken},
    {10043, 10043, 8, -1, &EventLogDecoder::ObjectGivenTo},
    {10044, 10044, 12, -1, &EventLogDecoder::ObjectTakenBy},
    {10062, 10062, 24, -1, &EventLogDecoder::InterruptCreated},
    {10064, 10064, 8, -1, &EventLogDecoder::InterruptDestroyed},
    {10082, 10082, 8, 4, &EventLogDecoder::TwoParts},
    {40004, 40004, 12, 8, &EventLogDecoder::RecordingStopped},
    {40014, 40014, 20, 16, &EventLogDecoder::TaskRenamed},
    {40020, 40020, 12, 8, &EventLogDecoder::ThreadInfo},
    {40000, 65535, 12, 8, &EventLogDecoder::UserEvent},

    {48, 48, 0}, {607, 607, 0}, {615, 615, 0}, {635, 645, 0}, {10035, 10042, 0}, {10048, 10054, 0},

    {57, 59, 4}, {601, 603, 4}, {606, 606, 4}, {608, 614, 4}, {617, 632, 4}, {10028, 10028, 4}, {10080, 10081, 4},
    {10086, 10086, 4}, {10093, 10093, 4},

    {53, 53, 8}, {55, 55, 8}, {60, 60, 8}, {600, 600, 8}, {10004, 10004, 8}, {10016, 10017, 8}, {10019, 10019, 8},
    {10021, 10021, 8}, {10025, 10026, 8}, {10029, 10029, 8}, {10057, 10057, 8}, {10060, 10061, 8}, {10074, 10075, 8},
    {10079, 10079, 8}, {10085, 10085, 8}, {10095, 10095, 8}, {10100, 10101, 8}, {10106, 10107, 8},

    {604, 605, 12}, {10005, 10007, 12}, {10018, 10018, 12}, {10024, 10024, 12}, {10027, 10027, 12}, {10032, 10032, 12},
    {10034, 10034, 12}, {10058, 10059, 12}, {10076, 10077, 12}, {10083, 10083, 12}, {10087, 10087, 12}, {10090, 10090, 12},
    {10092, 10092, 12}, {10096, 10096, 12}, {10099, 10099, 12}, {10102, 10105, 12}, {10201, 10201, 12}, {10203, 10203, 12},

    {61, 61, 16}, {10008, 10009, 16}, {10013, 10013, 16}, {10031, 10031, 16}, {10084, 10084, 16}, {10088, 10089, 16},
    {10094, 10094, 16}, {10097, 10098, 16}, {10202, 10202, 16},

    {10010, 10011, 20}, {10020, 10020, 20}, {10022, 10022, 20}, {10030, 10030, 20}, {10078, 10078, 20}, {10091, 10091, 20},
    {10023, 10023, 24}, {10033, 10033, 24},

    {10065, 10065, 6}, {10066, 10066, 10}, {10067, 10067, 14}, {10068, 10068, 18}, {10069, 10069, 22}, {10070, 10070, 26},
    {10071, 10071, 30}, {10072, 10072, 34}, {10073, 10073, 38}, {10200, 10200, 28, 28},
};

// The parts of a configuration event.
const EventLogDecoder::EventKind EventLogDecoder::kConfiguration[] = {
    {0, 0, 16, 4},
    {3, 3, 28, 24, &EventLogDecoder::TaskName},
    {7, 7, 4, 0},
    {8, 8, 16},
    {9, 9, 12, 8, &EventLogDecoder::InterruptName},
    {16, 16, 16, 12},
};

template <class Kinds> static auto FindKind(const Kinds& kinds, uint32_t id)
{
    // Both ends of a range belong to it. The first match wins, so 40020 reaches ThreadInfo only
    // because its row stands before the one for 40000 to 65535.
    auto kind = std::find_if(std::begin(kinds), std::end(kinds), [id](auto& k) { return id >= k.first && id <= k.last; });
    return kind == std::end(kinds) ? nullptr : kind;
}

EventLogDecoder::EventLogDecoder(std::vector<uint8_t> log, uint32_t firstTimeHigh) : m_log(std::move(log)), m_highWord(firstTimeHigh)
{
    // The table is global. Threads left from an earlier log would otherwise mix with those of this
    // one.
    gTaskInfo.Clear();
}

std::optional<TraceEntry> EventLogDecoder::Next()
{
    // An event can yield two entries. The second waits here and must go out before anything else
    // is decoded, to keep the order.
    if (m_following)
        return std::exchange(m_following, {});
    // Many events only change the state or are skipped, so one call may consume several. At the
    // end of the log m_entry is still empty, and so is the result.
    while (!m_entry && DecodeEvent()) {
    }
    return std::exchange(m_entry, {});
}

static void ReportStop(uint32_t id)
{
    // Ids 7, 8, 9 and 16 are parts of a configuration event, which Configuration consumes. They
    // arrive here only if they stand outside one.
    if (id == 0)
        DBG_REPORT(kDWarn, "Tracetool Parser: Unexpected end of tracetool log encountered.");
    else if (id == 7 || id == 8 || id == 9 || id == 16)
        DBG_REPORT(kDWarn, "Tracetool parser: Assumption violated about control events.");
    else
        DBG_REPORT(kDWarn, "Tracetool log parser: Unknown event ID " << DbgFmtHex(id) << ".  Stopping trace.");
}

// Returns false at the end of the log.
bool EventLogDecoder::DecodeEvent()
{
    if (Room() < 2)
        return false;
    uint32_t id = uint16_t(ReadBE16(&m_log[m_at]));
    m_at += 2;
    if (const EventKind* kind = FindKind(kEvents, id))
        return DecodePayload(*kind, id);
    // Without a row the length of the event is unknown, so the start of the next one can't be
    // found.
    ReportStop(id);
    Stop();
    return true;
}

bool EventLogDecoder::DecodePayload(const EventKind& kind, uint32_t eventId)
{
    // The payload first extends to the end of the log, so that the count can be read before the
    // size is known.
    Payload payload{m_log.data() + m_at, uint32_t(Room())};
    // The sum needs 64 bits: with a count of 0xFFFFFFFF, a length of 12 would wrap to 11 in 32
    // bits and pass the check below.
    uint64_t size = kind.length + uint64_t(kind.countAt < 0 ? 0 : payload.Word(uint32_t(kind.countAt)));
    if (size > Room()) {
        End();
        return false;
    }
    payload.size = uint32_t(size);
    // Move on before decoding, because Configuration and TwoParts continue to read the log behind
    // this payload.
    m_at += payload.size;
    if (kind.decode)
        (this->*kind.decode)(eventId, payload);
    return true;
}

static std::vector<uint32_t> ToWords(const uint8_t* bytes, uint32_t size)
{
    // Rounds up, so 5 bytes give 2 words, the last one filled with zeros. The bytes are copied in
    // their order, without conversion from big-endian.
    std::vector<uint32_t> words((uint64_t(size) + 3) / 4);
    // An empty vector may have a null data pointer, which memcpy must not get.
    if (size)
        memcpy(words.data(), bytes, size);
    return words;
}

static std::vector<uint32_t> ThreadTable()
{
    std::vector<uint8_t> table = gTaskInfo.Serialize();
    return ToWords(table.data(), uint32_t(table.size()));
}

// Ends decoding. The trace tool still gets the threads and an end event.
void EventLogDecoder::Stop()
{
    // The table holds the threads known at this point. Both entries reuse the last time, since the
    // event that stopped decoding gives none.
    m_entry = TraceEntry{m_lastTime, CurrentThread(), kTraceThreads, ThreadTable()};
    m_following = TraceEntry{m_lastTime, CurrentThread(), kTraceEnd, {}};
    End();
}

int32_t EventLogDecoder::SwitchTo(int32_t taskId, TaskPriority priorityOrNone)
{
    // Priorities of 254 and above mean the idle task, whatever `taskId` says. As unsigned,
    // kNoPriority would also be above 254, hence the second condition.
    bool idle = uint32_t(priorityOrNone) >= 254 && priorityOrNone != kNoPriority;
    m_task = idle ? kIdleTask : taskId;
    if (priorityOrNone != kNoPriority)
        m_tracePriority = idle ? -15 : VxPriorityToTracePriority(priorityOrNone);
    return CurrentThread();
}

void EventLogDecoder::Emit(uint32_t time, uint32_t eventId, int32_t threadIndexOrNone, std::vector<uint32_t> data)
{
    // The log has only the lower 32 bits of the time, and Rollover counts the upper ones. With
    // m_highWord 1, a time of 5 becomes 0x100000005. Callers that set m_following use m_lastTime,
    // so they must call Emit first.
    m_lastTime = uint64_t(m_highWord) << 32 | time;
    m_entry = TraceEntry{m_lastTime, threadIndexOrNone, eventId, std::move(data)};
}

// -- Set-up and time

void EventLogDecoder::Rollover(uint32_t, const Payload&) { m_highWord++; }

void EventLogDecoder::TaskInfo(uint32_t, const Payload& payload)
{
    // Updates a task that is already listed instead of adding it twice. Set takes the task's id
    // first, Add takes it second.
    if (TraceTask* task = gTaskInfo.Find(payload.Number(12)))
        task->Set(payload.Number(12), payload.Number(4), payload.Text(28));
    else
        gTaskInfo.Add(payload.Number(4), payload.Number(12), payload.Text(28));
}

void EventLogDecoder::Configuration(uint32_t, const Payload&)
{
    // Nothing tells the number of parts. They end at the first id without a row in kConfiguration,
    // which stays unread and becomes the next event.
    while (Room() >= 2) {
        uint32_t id = uint16_t(ReadBE16(&m_log[m_at]));
        const EventKind* part = FindKind(kConfiguration, id);
        if (!part)
            break;
        m_at += 2;
        DecodePayload(*part, id);
    }
    // TaskName leaves out priorities above 253, so the idle task gets its only entry from here,
    // with a fixed name.
    gTaskInfo.Add(255, kIdleTask, "VxWorks Null Thread");
}

void EventLogDecoder::TaskName(uint32_t, const Payload& payload)
{
    // 254 and 255 are the priorities that SwitchTo takes for idle.
    if (payload.Word(4) <= 253)
        gTaskInfo.Add(payload.Number(4), payload.Number(12), payload.Text(28));
}

static int32_t IsrIdToIntNumber(int32_t isr)
{
    IsrInfo info;
    // Asks the system, not the log; -1 means that it doesn't know the interrupt. The limit of 497
    // is the highest number that InterruptEntry can produce, 599 - 102.
    return isrInfoGet(isr, &info) ? -1 : int32_t(std::min<uint32_t>(info.words[2], 497));
}

// Lists an interrupt as a task with the interrupt's number.
void EventLogDecoder::InterruptName(uint32_t, const Payload& payload)
{
    int32_t number = IsrIdToIntNumber(payload.Number(0));
    if (number < 0)
        return;
    std::string name(payload.Text(12));
    // The addition has at most 10 characters, as in " (Int 497)", so names that get one stay
    // within 63.
    if (name.starts_with("isr") && payload.Word(8) <= 53)
        name += " (Int " + std::to_string(number) + ")";
    gTaskInfo.Add(0, number, name);
}

// -- Tasks

void EventLogDecoder::Switch(uint32_t, const Payload& payload)
{
    // Switch first, so that the entry names the thread that now runs, not the one that stopped.
    int32_t thread = SwitchTo(payload.Number(4), payload.Number(8));
    Emit(payload.Word(0), kTraceSwitch, thread);
    TraceTask* task = gTaskInfo.Find(m_task);
    // The log has no event for waking up that is decoded here. A task that TaskSleeps has marked
    // wakes when it next runs, and clearing the mark makes this happen once per sleep.
    if (task && std::exchange(task->sleeping, false))
        m_following = TraceEntry{m_lastTime, thread, kTraceWakes, {}};
}

void EventLogDecoder::SwitchToIdle(uint32_t, const Payload& payload)
{
    // The event has only a time. Priority 255 makes SwitchTo choose the idle task and its trace
    // priority of -15.
    Emit(payload.Word(0), kTraceSwitch, SwitchTo(kIdleTask, 255));
}

void EventLogDecoder::TaskCreated(uint32_t, const Payload& payload)
{
    // The entry belongs to the running thread. Its data are the index of the new task, -1 in place
    // of an earlier priority, and the priority it starts with.
    Emit(payload.Word(0), kTraceCreated, CurrentThread(),
         {uint32_t(gTaskInfo.IndexOf(payload.Number(20))), uint32_t(-1),
          uint32_t(VxPriorityToTracePriority(payload.Number(16)))});
}

void EventLogDecoder::TaskDestroyed(uint32_t, const Payload& payload)
{
    Emit(payload.Word(0), kTraceDestroyed, CurrentThread(),
         {uint32_t(gTaskInfo.IndexOf(payload.Number(8))), uint32_t(m_tracePriority), uint32_t(-1)});
}

void EventLogDecoder::TaskSleeps(uint32_t, const Payload& payload)
{
    Emit(payload.Word(0), kTraceSleeps, CurrentThread());
    TraceTask* task = gTaskInfo.Find(m_task);
    // Marks the running task until Switch finds it again. A second sleep without a switch is only
    // reported, and its entry remains.
    if (task && std::exchange(task->sleeping, true))
        DBG_REPORT(kDWarnInternal, "Sleeping thread cannot go to sleep again!");
}

void EventLogDecoder::PriorityChanged(uint32_t, const Payload& payload)
{
    Emit(payload.Word(0), kTracePriority, CurrentThread(),
         {uint32_t(gTaskInfo.IndexOf(payload.Number(12))), uint32_t(VxPriorityToTracePriority(payload.Number(4))),
          uint32_t(VxPriorityToTracePriority(payload.Number(8)))});
}

void EventLogDecoder::TaskRenamed(uint32_t, const Payload& payload)
{
    // Makes no entry. Unlike TaskInfo, it doesn't add an unknown task, because the event is only
    // about the name.
    if (TraceTask* task = gTaskInfo.Find(payload.Number(12)))
        task->Rename(payload.Text(20));
    else
        DBG_REPORT(kDWarn, "Cannot rename a thread that is not already in gTaskList");
}

// -- Interrupts

void EventLogDecoder::InterruptExit(uint32_t, const Payload& payload)
{
    // -1 means that no interrupt is running. InterruptEntry leaves m_task alone, so the entry
    // names the task that was interrupted.
    m_interrupt = -1;
    Emit(payload.Word(0), kTraceSwitch, CurrentThread());
}

void EventLogDecoder::InterruptEntry(uint32_t eventId, const Payload& payload)
{
    // The number of the interrupt is part of the id: 102 is interrupt 0, and 599 is 497.
    m_interrupt = int32_t(eventId - 102);
    Emit(payload.Word(0), kTraceSwitch, ThreadOrInterrupt());
}

void EventLogDecoder::InterruptCreated(uint32_t, const Payload& payload)
{
    // The event gives the number of the interrupt itself, so no lookup in gTaskInfo is needed, and
    // the priority is the same for all interrupts.
    Emit(payload.Word(0), kTraceCreated, CurrentThread(), {payload.Word(8), uint32_t(-1), kInterruptPriority});
}

void EventLogDecoder::InterruptDestroyed(uint32_t, const Payload& payload)
{
    DBG_REPORT(kDWarnInternal, "VxWorksGetNextEntry: ISR Destroy Events are ignored.");
    // The entry is made in addition to the report. If the system no longer knows the interrupt,
    // its number is -1, stored as 0xFFFFFFFF.
    Emit(payload.Word(0), kTraceDestroyed, CurrentThread(),
         {uint32_t(IsrIdToIntNumber(payload.Number(4))), uint32_t(m_tracePriority), uint32_t(-1)});
}

// -- Objects

void EventLogDecoder::ObjectGiven(uint32_t, const Payload& payload)
{
    // These events don't say who acted, so the entry goes to whatever is running, which may be an
    // interrupt.
    Emit(payload.Word(0), kTraceObjectGiven, ThreadOrInterrupt());
}

void EventLogDecoder::ObjectTaken(uint32_t, const Payload& payload)
{
    Emit(payload.Word(0), kTraceObjectTaken, ThreadOrInterrupt());
}

void EventLogDecoder::ObjectGivenTo(uint32_t, const Payload& payload)
{
    // Here the event names the task by its id, so the current thread doesn't matter. ObjectTakenBy
    // has the id at another offset.
    Emit(payload.Word(0), kTraceObjectGiven, gTaskInfo.IndexOf(payload.Number(4)));
}

void EventLogDecoder::ObjectTakenBy(uint32_t, const Payload& payload)
{
    Emit(payload.Word(0), kTraceObjectTaken, gTaskInfo.IndexOf(payload.Number(8)));
}

// The second part follows without an id of its own. The row made for it has no decoding method, so
// the part is skipped and this method isn't called again.
void EventLogDecoder::TwoParts(uint32_t eventId, const Payload&) { DecodePayload({eventId, eventId, 12, 8}, eventId); }

// -- The engine's own events

void EventLogDecoder::UserEvent(uint32_t eventId, const Payload& payload)
{
    // Task 0 stands for the current one. Any other becomes the current task for later events too,
    // with the priority unchanged.
    int32_t task = payload.Number(4);
    if (!task && m_task == kIdleTask)
        DBG_REPORT(kDWarn, "VxWorksGetNextEntry: User event reported in the idle task.");
    // 40020 becomes 0x80000014, which is kTraceThreads. The data begin after the 12 fixed bytes.
    Emit(payload.Word(0), kTraceUser + eventId - kUserEvents, SwitchTo(task ? task : m_task, kNoPriority),
         ToWords(payload.bytes + 12, payload.size - 12));
}

void EventLogDecoder::ThreadInfo(uint32_t eventId, const Payload& payload)
{
    UserEvent(eventId, payload);
    // UserEvent must run first, since it creates the entry. The event's own data give way to the
    // threads that the decoder knows.
    m_entry->data = ThreadTable();
}

void EventLogDecoder::RecordingStopped(uint32_t eventId, const Payload& payload)
{
    UserEvent(eventId, payload);
    // The entry just made is still delivered, but nothing behind it is decoded. Stop would replace
    // it with the thread table.
    End();
}
