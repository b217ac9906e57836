// Decodes a recorded log and converts its events to those of the trace tool.
#pragma once
#include "diagnostics/TraceTasks.h"
#include "platform/Tasks.h"
#include <optional>

struct TraceEntry {
    uint64_t time;
    int32_t threadIndex;  // -1 if the task isn't known
    uint32_t eventId;
    std::vector<uint32_t> data;
};

// Fills gTaskInfo. The task numbers in the events are indexes in that table.
class EventLogDecoder {
public:
    // The log ends after its last event, or where only zeros follow. firstTimeHigh is the high word of its
    // first time stamps.
    EventLogDecoder(std::vector<uint8_t> log, uint32_t firstTimeHigh);
    std::optional<TraceEntry> Next();  // throws std::bad_alloc

private:
    struct Payload;
    struct EventKind;
    static const EventKind kEvents[];
    static const EventKind kConfiguration[];

    uint64_t Room() const { return m_log.size() - m_at; }
    void End() { m_at = m_log.size(); }
    bool DecodeEvent();
    bool DecodePayload(const EventKind& kind, uint32_t eventId);
    void Stop();

    int32_t CurrentThread() const { return gTaskInfo.IndexOf(m_task); }
    int32_t ThreadOrInterrupt() const { return gTaskInfo.IndexOf(m_interrupt < 0 ? m_task : m_interrupt); }
    int32_t SwitchTo(int32_t taskId, TaskPriority priorityOrNone);
    void Emit(uint32_t time, uint32_t eventId, int32_t threadIndexOrNone, std::vector<uint32_t> data = {});

    // Each of these decodes one kind of event.
    void Rollover(uint32_t eventId, const Payload& payload);
    void TaskInfo(uint32_t eventId, const Payload& payload);
    void Configuration(uint32_t eventId, const Payload& payload);
    void TaskName(uint32_t eventId, const Payload& payload);
    void InterruptName(uint32_t eventId, const Payload& payload);
    void Switch(uint32_t eventId, const Payload& payload);
    void SwitchToIdle(uint32_t eventId, const Payload& payload);
    void InterruptExit(uint32_t eventId, const Payload& payload);
    void InterruptEntry(uint32_t eventId, const Payload& payload);
    void TaskCreated(uint32_t eventId, const Payload& payload);
    void TaskDestroyed(uint32_t eventId, const Payload& payload);
    void TaskSleeps(uint32_t eventId, const Payload& payload);
    void PriorityChanged(uint32_t eventId, const Payload& payload);
    void ObjectGiven(uint32_t eventId, const Payload& payload);
    void ObjectTaken(uint32_t eventId, const Payload& payload);
    void ObjectGivenTo(uint32_t eventId, const Payload& payload);
    void ObjectTakenBy(uint32_t eventId, const Payload& payload);
    void InterruptCreated(uint32_t eventId, const Payload& payload);
    void InterruptDestroyed(uint32_t eventId, const Payload& payload);
    void TwoParts(uint32_t eventId, const Payload& payload);
    void RecordingStopped(uint32_t eventId, const Payload& payload);
    void TaskRenamed(uint32_t eventId, const Payload& payload);
    void ThreadInfo(uint32_t eventId, const Payload& payload);
    void UserEvent(uint32_t eventId, const Payload& payload);

    std::vector<uint8_t> m_log;
    size_t m_at = 0;
    uint32_t m_highWord;
    uint64_t m_lastTime = 0;
    int32_t m_task = kIdleTask;      // the running task
    int32_t m_tracePriority = -15;   // priority of the trace tool's own task
    int32_t m_interrupt = -1;        // the interrupt being served; -1 if none
    std::optional<TraceEntry> m_entry;
    std::optional<TraceEntry> m_following;  // an event added by the decoder, to be returned after m_entry
};
