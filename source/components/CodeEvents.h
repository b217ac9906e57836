// Application events, by which parts of the engine pass work to the main loop. IJQMain::PostUserEvent posts them;
// the code that handles an event registers for it at the start.
//
// The object that an argument points to may be deleted before the event is handled. So the table says what the
// first arguments of each event are, and code that deletes such an object also removes the events that name it
// from the queue. An argument that the event owns is deleted by the event's handler, or by the queue if there is
// no handler.
#pragma once
#include <cstdint>

enum NamedThing : char { kNamesUnit = 'u', kNamesDataSpace = 'd', kNamesHeader = 'h', kNamesClump = 'c', kOwnsText = 't' };

// Events named kOld... are only posted by outside code, and have no handler.
#define CODE_EVENTS(X)                                                                                                    \
    X(1, kPanelOpenEvent, "uch")                                                                                          \
    X(2, kPanelCloseEvent, "uch")                                                                                         \
    X(5, kBuildKQHierEvent, "u")      /* callers or callees have changed */                                               \
    X(6, kKQDoneEvent, "d")                                                                                               \
    X(7, kPanelWaitEvent, "h")                                                                                            \
    X(8, kErrorStopEvent, "du---t")   /* an IKQErrorNotifyModifyString or null */                                         \
    X(9, kRunStateEvent, "u")                                                                                             \
    X(10, kSubKQCallEvent, "uh")      /* a unit that is being debugged begins or ends */                                  \
    X(11, kOldHeaderEvent, "h")                                                                                           \
    X(12, kUpdateQueueEvent, "hu")                                                                                        \
    X(13, kOldTitlesEvent, "u")                                                                                           \
    X(17, kOldDoneEvent, "d")                                                                                             \
    X(20, kOldUnitEvent, "u")                                                                                             \
    X(21, kDestroyKQRefEvent, "")     /* the refnum */                                                                    \
    X(22, kOldPurgeEvent, "u")                                                                                            \
    X(24, kOldSecondUnitEvent, "u")                                                                                       \
    X(28, kProfileUpdateEvent, "")    /* the profiler looks at its records */                                             \
    X(41, kUnhandledErrorEvent, "-c") /* error, waiting clump, its cluster or null, list with the node's name or 0 */     \
    X(47, kPanelLateCloseEvent, "u-h")                                                                                    \
    X(54, kStepDoneEvent, "u")

#define CODE_EVENT_NUMBER(number, name, things) name = number,
enum CodeEvent : int32_t { CODE_EVENTS(CODE_EVENT_NUMBER) };
#undef CODE_EVENT_NUMBER

// An event as the queue's filters receive it (see IJQManager::WPurgeEvents): what, window, level, flag, then the
// code and its arguments.
class QueuedCodeEvent {
public:
    static constexpr int32_t kWhat = 1000;  // value of `what`; may also be negative

    explicit QueuedCodeEvent(const int32_t* event) : m_code(event[0] == kWhat || event[0] == -kWhat ? CodeEvent(event[4]) : CodeEvent(0)), m_arguments(event + 5) {}
    CodeEvent Code() const { return m_code; }  // 0 for other kinds of events
    // Returns null if the event names no such object.
    void* Named(NamedThing thing) const
    {
        const char* const things = Things();
        for (int32_t i = 0; things[i]; i++)
            if (things[i] == thing)
                return reinterpret_cast<void*>(uintptr_t(uint32_t(m_arguments[i])));
        return nullptr;
    }

private:
    const char* Things() const
    {
#define CODE_EVENT_THINGS(number, name, things) case number: return things;
        switch (m_code) { CODE_EVENTS(CODE_EVENT_THINGS) }
#undef CODE_EVENT_THINGS
        return "";
    }

    CodeEvent m_code;
    const int32_t* m_arguments;
};
