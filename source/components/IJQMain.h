// The main loop, and the application's settings and logs, as lower folders see them. Posted work runs on the
// start-up thread.
#pragma once
#include "components/CodeEvents.h"
#include "components/Component.h"
#include "components/Forward.h"

struct EContext;

using PostedProc = void (*)(void*, void*, void*, void*);
using PostedHoldProc = int32_t (*)(void*, void*, void*, void*);  // returns anything but 0 while the work must wait

// What posted work may disturb, which decides when it can run. Another thread, or the main thread itself inside an
// event or a unit's call, may be waiting for the work: so any nested event loop runs it if it disturbs nothing.
// Work that must wait for the outermost loop says why, and code on the main thread must never wait for such work.
enum class Disturbs : uint8_t {
    kNothing,
    kEvents,  // ends or changes an object that the handler of an event may be using
    kCalls,   // closes a unit that the main thread is calling, or something that such a unit uses
};

// Says which of the main thread's nested event loops may run something. Programs use these numbers, and other
// numbers with the same meanings.
using LoopKind = int32_t;
constexpr LoopKind kAnyLoop = 0, kOutermostLoop = 1, kNextOuterLoop = 3, kOutermostUnlessLoading = 9;

// A call that waits for the main thread. PostWork.h fills in proc and args.
struct PostedCall {
    PostedProc proc = nullptr;
    void* args[4] = {};
    bool unique = false;           // don't post it if an equal call is waiting
    Disturbs disturbs = Disturbs::kNothing;
    LoopKind loopKind = kAnyLoop;  // for callers that choose a loop by its number
    PostedHoldProc hold = nullptr;
};

class IJQMain {
public:
    // Posts a call from any thread; it never runs at once. Returns kMemErr if the call will not run: the caller
    // then keeps what it passed. That is also the answer without a main loop.
    [[nodiscard]] virtual MgErr WPostUserProc(const PostedCall& call) { return kMemErr; }
    // Removes waiting calls with this procedure and first argument. Returns their number.
    virtual int32_t PurgePostedProcs(PostedProc proc, void* firstArgument) { return 0; }
    // True if the caller runs outside of all nested event loops.
    virtual bool WIsAtRootLevel() { return true; }
    // Posts an event to the application's event procedure; any loop may run it. With `unique` it is dropped if an
    // equal event is waiting.
    [[nodiscard]] virtual MgErr PostUserEvent(CodeEvent code, const uint32_t (&args)[8], Bool32 unique) { return kMemErr; }
    // Calls whoever has registered for the timer once, after the delay. Any thread may start it. A timer that is
    // running already isn't changed. The numbers are the constants named k...Timer, beside the code that
    // registers.
    virtual void StartTimer(int32_t timerId, uint32_t delayMs) {}
    virtual void KillTimer(int32_t timerId) {}
    virtual MgErr ReleaseAppResources() { return kNoErr; }  // afterwards the file of the built application can be replaced
    virtual void WQuit() {}  // stops the engine soon
    virtual bool IsAppExiting() { return false; }  // if true, posted work may never run
    // loops: the mask that WLoopMask makes of a LoopKind.
    virtual bool IgnoreDueToNestingFlags(uint32_t loops) { return false; }
    virtual uint32_t WLoopMask(LoopKind loopKind) { return 0x7FFF; }  // mask of the loops of that kind, for IgnoreDueToNestingFlags

    // Returns 1 while the start-up thread is busy with a client.
    virtual int32_t UIThreadExecutionStatus(OrNull<EContext*> runner) { return 0; }
    virtual int32_t AnxiousMemoryDeallocation() { return 0; }  // returns 1 if units should free as much memory as they can after each run
    virtual void* GetJQInternalStructRect() { return nullptr; }
    virtual void RecordStatusPStr(ConstPStr line) {}  // adds a line to the log of what ran when, if the settings ask for that log
    virtual int32_t SystemStateActive() { return 0; }  // if not 0, the code that ends a run must check whether other units still run
    virtual void SetSystemActive(Bool32 active) {}
};
