// The main loop and the application's settings and records, as the folders below them see them. Work that is posted
// runs on the start-up thread.
#pragma once
#include "components/CodeEvents.h"
#include "components/Component.h"
#include "components/Forward.h"

// One of the constants k...Timer, which stand beside who registers for the timer.
using TimerNumber = int32_t;

struct EContext;

using PostedProc = void (*)(void*, void*, void*, void*);
using PostedHoldProc = int32_t (*)(void*, void*, void*, void*);  // not 0: not yet

// What posted work would get in the way of. Somebody may be waiting for it, often the main thread itself, inside an event or in a unit
// that it calls: so any of its event loops takes it. What has to wait for the outermost one says why, and nobody on the main thread may
// wait for that.
enum class Disturbs : uint8_t {
    kNothing,
    kEvents,  // it ends or changes what the handler of an event may be in the middle of using
    kCalls,   // it closes what a unit may be using that the main thread calls, or that unit
};

// Which of the main thread's nested event loops may run something. Programs know these numbers, and others that mean the same.
using LoopKind = int32_t;
constexpr LoopKind kAnyLoop = 0, kOutermostLoop = 1, kNextOuterLoop = 3, kOutermostUnlessLoading = 9;

// What waits for the main thread. PostWork.h fills in the procedure and what it takes.
struct PostedCall {
    PostedProc proc = nullptr;
    void* args[4] = {};
    bool unique = false;           // an equal one that still waits is enough
    Disturbs disturbs = Disturbs::kNothing;
    LoopKind loopKind = kAnyLoop;  // for those who are told one
    PostedHoldProc hold = nullptr;
};

class IJQMain {
public:
    // From any thread; never runs it at once. kMemErr: it will not run, and the caller keeps what it holds.
    // Without a main loop nothing would ever run it.
    [[nodiscard]] virtual MgErr WPostUserProc(const PostedCall& call) { return kMemErr; }
    // Takes back what waits with this procedure and first argument; the number of calls.
    virtual int32_t PurgePostedProcs(PostedProc proc, void* firstArgument) { return 0; }
    // Whether the caller runs outside of every nested event loop.
    virtual bool WIsAtRootLevel() { return true; }
    // A CodeEvent for the application's event procedure, for any loop. Unique: dropped when an equal one is waiting.
    [[nodiscard]] virtual MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], Bool32 unique) { return kMemErr; }
    // From any thread. Whoever has registered for the timer is called once; one that runs already stays as it is.
    virtual void StartTimer(TimerNumber timerId, uint32_t delayMs) {}
    virtual void KillTimer(TimerNumber timerId) {}
    virtual MgErr ReleaseAppResources() { return kNoErr; }  // the file of the built application can be replaced
    virtual void WQuit() {}  // the engine stops soon
    virtual bool IsAppExiting() { return false; }  // what is posted may never run any more
    // loops: what an event loop is asked by: WLoopMask makes it of a LoopKind.
    virtual bool IgnoreDueToNestingFlags(uint32_t loops) { return false; }
    virtual uint32_t WLoopMask(LoopKind loopKind) { return 0x7FFF; }  // the loops of that kind, for the line above

    virtual int32_t UIThreadExecutionStatus(OrNull<EContext*> runner) { return 0; }  // 1: the start-up thread is busy with a client
    virtual int32_t AnxiousMemoryDeallocation() { return 0; }         // 1: units give back what they can after each run
    virtual void* GetJQInternalStructRect() { return nullptr; }
    virtual void RecordStatusPStr(ConstPStr line) {}  // one line for the log of what ran when, if the settings ask for it
    virtual int32_t SystemStateActive() { return 0; }  // then whoever ends a run looks whether another one goes on
    virtual void SetSystemActive(Bool32 active) {}
};
