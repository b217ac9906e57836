// Much of what the server does only the main thread may do. Programs and external code ask for it on theirs, and wait.
#pragma once
#include "core/memory/Counted.h"
#include "core/memory/CountedPtr.h"
#include "core/threads/ThEvent.h"
#include <atomic>
#include <functional>

struct QElement;

enum MainThreadEnd : int32_t { kMainThreadWorks, kMainLoopHasEnded, kServerEnds };

// What the main thread is to do for one caller; made with new. Who answers later may outlive the caller's patience, so whatever that
// needs lies in here.
class MainThreadWork : public RefCounted<MainThreadWork> {
public:
    enum Place : bool { kInAnyLoop, kAtRootLevel };  // where the main loop may do it

    MainThreadWork() = default;
    MainThreadWork(const MainThreadWork&) = delete;
    MainThreadWork& operator=(const MainThreadWork&) = delete;

    // kInProgressErr: somebody will call Answer, on the main thread, and has a reference until then.
    virtual MgErr Do() = 0;
    virtual void Forget() {}  // main thread: nobody waits for that answer any more
    // Outside code is told at once that the main loop has ended. Programs still need it to be closed.
    virtual bool EndsWithMainLoop() const { return false; }
    void Answer(MgErr err);

    // Has it done, and waits for the answer. The caller holds no lock that the main thread may want. On the main thread it is done at
    // once, and the event loops go on until a late answer comes. kFailureErr: it would wait for its own end, or the main thread waits
    // for the end of its caller, who is being stopped. ifEngineEnds: nobody does it any more.
    [[nodiscard]] MgErr Run(Place place, MgErr ifEngineEnds);

protected:
    friend RefCounted;
    virtual ~MainThreadWork();
    bool IsOver() const { return m_isOver; }  // nobody needs an answer any more. Main thread

private:
    friend void EndMainThreadWork(MainThreadEnd end);
    friend void DoRootLoopWork();
    bool Begin() { return !m_hasBegun.exchange(true); }  // false: it has begun, or nobody waits for it any more
    void Try();
    void AwaitAnswer();
    static void TryPosted(MainThreadWork* postedGivenAway);
    void WaitHere();
    bool Post();
    void GiveUp();
    bool WaitsForRootLoop() const { return m_place == kAtRootLevel && m_isPosted && !m_hasBegun && !m_isOver; }
    void DoInPlaceOfRootLoop();

    ThEvent m_answered = nullptr;
    const QElement* m_clump = nullptr;  // whose code asks, and waits; null: no program's
    std::atomic<bool> m_isPosted = false;
    MgErr m_result = kNoErr;
    Place m_place = kInAnyLoop;
    std::atomic<bool> m_hasBegun = false;
    bool m_isOver = false;  // main thread
    bool m_wasGivenUp = false;
};
using MainThreadWorkPtr = CountedPtr<MainThreadWork>;

// Ends the waits for what won't be done any more, also of those that ask later. Main thread.
void EndMainThreadWork(MainThreadEnd end);  // kMainLoopHasEnded or kServerEnds
void StartMainThreadWork();
// While the main thread waits for units from within a nested loop, they may wait for who needs the outermost. The first does what has been
// asked for there. Until the second, clumps that are being stopped get kFailureErr: they shall end. Main thread.
void DoRootLoopWork();
void EndRootLoopWork();
using IsMainLoopEndingProc = bool (*)();
inline constinit IsMainLoopEndingProc gIsMainLoopEnding = nullptr;  // asked while the main thread is still inside a loop; null: no
inline bool IsMainLoopEnding() { return gIsMainLoopEnding && gIsMainLoopEnding(); }

struct OpenedRef {
    MgErr err = kNoErr;
    uint32_t ref = 0;  // 0: the work gives none
};
// For units and references, which are opened and reserved there. kStoppedErr: the engine ends.
OpenedRef OpenOnMainThread(const std::function<OpenedRef()>& open);
