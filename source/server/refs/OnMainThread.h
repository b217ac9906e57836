// Many operations of the server are only allowed on the main thread. Programs and external code
// request them from their own threads, and wait.
#pragma once
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "core/threads/ThEvent.h"
#include <atomic>
#include <functional>

struct QElement;

enum MainThreadEnd : int32_t { kMainThreadWorks, kMainLoopHasEnded, kServerEnds };

// Work that the main thread does for one caller. Create it with new. If the answer comes late, the
// caller may have stopped waiting, so the object must contain all data that the answer needs.
class MainThreadWork : public RefCounted<MainThreadWork> {
public:
    enum Place : bool { kInAnyLoop, kAtRootLevel };  // in which event loop the main thread may do it

    MainThreadWork() = default;
    MainThreadWork(const MainThreadWork&) = delete;
    MainThreadWork& operator=(const MainThreadWork&) = delete;

    // Does the work. If it returns kInProgressErr, Answer must be called later, on the main thread;
    // until then the object needs a reference.
    virtual MgErr Do() = 0;
    virtual void Forget() {}  // main thread: the caller no longer waits for the late answer
    // Whether the wait ends with the main loop. Outside code is notified at once when that loop has
    // ended. Programs keep waiting, because closing them needs the answer.
    virtual bool EndsWithMainLoop() const { return false; }
    void Answer(MgErr err);

    // Has the main thread do the work, and waits for the answer. The caller must hold no lock that
    // the main thread may need. On the main thread the work is done at once, and the event loops
    // run until a late answer arrives. Returns kFailureErr if the wait could never end: because the
    // outermost loop would have to wait for itself, or because the main thread waits for the end of
    // the caller, which is being stopped. Returns ifEngineEnds if the work won't be done any more.
    [[nodiscard]] MgErr Run(Place place, MgErr ifEngineEnds);

protected:
    friend RefCounted;
    virtual ~MainThreadWork();
    bool IsOver() const { return m_isOver; }  // no answer is needed any more. Main thread

private:
    friend void EndMainThreadWork(MainThreadEnd end);
    friend void DoRootLoopWork();
    bool Begin() { return !m_hasBegun.exchange(true); }  // returns false if the work has begun already, or if its caller no longer waits
    void Try();
    void AwaitAnswer();
    static void TryPosted(MainThreadWork* postedGivenAway);
    void WaitHere();
    bool Post();
    void GiveUp();
    bool WaitsForRootLoop() const { return m_place == kAtRootLevel && m_isPosted && !m_hasBegun && !m_isOver; }
    void DoInPlaceOfRootLoop();

    ThEvent m_answered = nullptr;
    const QElement* m_clump = nullptr;  // the clump whose code waits; null if the caller is no program
    std::atomic<bool> m_isPosted = false;
    MgErr m_result = kNoErr;
    Place m_place = kInAnyLoop;
    std::atomic<bool> m_hasBegun = false;
    bool m_isOver = false;  // only the main thread uses it
    bool m_wasGivenUp = false;
};
using MainThreadWorkPtr = CountedPtr<MainThreadWork>;

// Ends all waits for work that won't be done any more, and refuses such work from then on. Main
// thread.
void EndMainThreadWork(MainThreadEnd end);  // end: kMainLoopHasEnded or kServerEnds
void StartMainThreadWork();
// For a main thread that waits for units from within a nested loop, while those units may wait for
// work in the outermost loop. DoRootLoopWork does the work that has been requested for the
// outermost loop. From then until EndRootLoopWork, requests of clumps that are being stopped return
// kFailureErr, so that the clumps can end. Main thread.
void DoRootLoopWork();
void EndRootLoopWork();
// Pass it to PostWork for what peers ask for, such as to open a unit. That belongs into the outermost loop, since a nested one may run in the
// middle of a load. But a wait for units may never end, which would keep all peers out. So in a long wait this only returns 1 while something is
// being loaded.
int32_t MustWaitForRootLoop();
using IsMainLoopEndingProc = bool (*)();
// Tells whether the main loop is about to end while the main thread is still inside it; null means
// no.
inline constinit IsMainLoopEndingProc gIsMainLoopEnding = nullptr;
inline bool IsMainLoopEnding() { return gIsMainLoopEnding && gIsMainLoopEnding(); }

struct OpenedRef {
    MgErr err = kNoErr;
    uint32_t ref = 0;  // 0 if the work returns no reference
};
// Calls open on the main thread, where units and references have to be opened and reserved. Returns
// kStoppedErr if the engine is ending.
OpenedRef OpenOnMainThread(const std::function<OpenedRef()>& open);
