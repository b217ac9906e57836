// The part of a unit's code whose results are the same in all its runs. It runs once, after the
// unit was reserved.
#pragma once
#include "core/threads/ThThread.h"
#include "exec/dataspace/DSHeader.h"
#include <functional>

extern int32_t gRunKQInvariantCodeEnabled;

// A run or a reservation that gets ready: units are reserved for it, and their invariant code runs. Create the object before they are
// reserved, and ask WasStopped afterwards: then they mustn't run, and have to be released. A thread that waits for such code does other work
// meanwhile, so it may have several of these objects.
class GettingReady {
public:
    struct Purpose {
        const DataSpace* run = nullptr;             // the data space that is to run
        uint32_t ref = 0;                           // the reference that is to be reserved
        std::function<bool()> isAwaited = nullptr;  // whether somebody still waits for it. Null: it goes on until it is stopped
    };
    explicit GettingReady(Purpose purpose);
    ~GettingReady();
    GettingReady(const GettingReady&) = delete;
    GettingReady& operator=(const GettingReady&) = delete;

    bool WasStopped() const;
    // Returns kNoErr, kStoppedErr, or kWrongStateErr if it needs code that was stopped for others, but doesn't end.
    MgErr Error() const;
    static GettingReady* Current();  // the calling thread's latest object, or null if there is none or it waits for code

    static bool IsRun(const DataSpace* dataSpace);  // whether a run gets ready in the data space
    static bool IsRef(uint32_t ref);                // whether the reference is being reserved
    // These two also stop the code that the run or reservation waits for, unless others need it.
    static void StopRun(const DataSpace* dataSpace);
    static void StopRef(uint32_t ref);
    static void StopAllThatNeed(const DataSpace* code);  // call when the data space's code is stopped

private:
    friend bool KQRunInvariantCode(DataSpace* dataSpace, GettingReady& ready);
    friend bool KQInvariantCodeDone(DataSpace* dataSpace, GettingReady& ready);
    friend DataSpace* GetInvariantDataSpace();
    template <class Test> static GettingReady* Find(Test test);
    template <class Test> static void Stop(Test test);
    static bool IsNeeded(OrNull<const DataSpace*> code);  // whether something that wasn't stopped waits for it
    static bool IsInsideOf(const DataSpace* code);
    enum class Turn { kNothingToDo, kWaits, kBegins };
    bool IsGivenUp() const;  // whether it was stopped, or nobody waits for it any more
    static int32_t CountGivenUp(const DataSpace* code);
    bool IsRefused(const DataSpace* code);
    Turn TakeTurn(DataSpace* code);
    bool LeavesCode();
    void EndWait();

    static GettingReady* s_latest;  // of all threads

    const Purpose m_purpose;
    const ThThread m_thread = ThThreadGetCurrent();
    GettingReady* m_next = nullptr;
    DataSpace* m_awaited = nullptr;  // the data space whose code it waits for now
    bool m_hasBegunCode = false;     // a subroutine's code then runs on this thread
    bool m_wasStopped = false;
    bool m_needsStuckCode = false;  // then it counts as stopped, too
};

// Returns true if there is nothing to wait for. Otherwise the code is running, perhaps for another reservation: call KQInvariantCodeDone until it
// has ended.
bool KQRunInvariantCode(DataSpace* dataSpace, GettingReady& ready);
bool KQInvariantCodeDone(DataSpace* dataSpace, GettingReady& ready);
bool NeedsInvariantCode(const DSHeader* header);  // whether the code still has to run before the unit does
void ForgetInvariantResults(DSHeader* header);    // call when the data space gets its first reservation: its code has to run again
DataSpace* GetInvariantDataSpace();  // the data space whose code the calling thread has waited for last, if it still runs; or null
