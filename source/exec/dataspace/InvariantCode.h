// The part of a unit's code whose results are the same in all its runs. It runs once, after the
// unit was reserved.
#pragma once
#include "exec/dataspace/DSHeader.h"

extern int32_t gRunKQInvariantCodeEnabled;

// Returns true if there is nothing to wait for. Otherwise the code is running, perhaps for another reservation: call KQInvariantCodeDone until it
// has ended.
bool KQRunInvariantCode(DataSpace* dataSpace);
bool KQInvariantCodeDone(DataSpace* dataSpace);
void ForgetInvariantResults(DSHeader* header);  // call when the data space gets its first reservation: its code has to run again
// Whether code that the calling thread has waited for was stopped. Then units that need its results mustn't run. Set to false before they are
// reserved, and look afterwards.
extern thread_local bool tWasInvariantCodeStopped;
DataSpace* GetInvariantDataSpace();  // the data space whose code the calling thread has waited for last, if it still runs; or null

// A run that gets ready: the data spaces that it needs are reserved, and their invariant code runs. A thread that waits for such code may begin
// further runs meanwhile, so there may be several.
class StartingRun {
public:
    explicit StartingRun(const DataSpace* dataSpace) : m_dataSpace(dataSpace) { s_latest = s_current = this; }
    ~StartingRun() { s_latest = m_outer, s_current = m_interrupted; }
    StartingRun(const StartingRun&) = delete;
    StartingRun& operator=(const StartingRun&) = delete;

    static StartingRun* Find(const DataSpace* dataSpace);  // null if no run of the calling thread gets ready in the data space
    // Keeps the run from beginning. Returns the data space whose code has to be reset as well; null if runs that go on also need it.
    DataSpace* Stop();
    bool WasStopped() const { return m_wasStopped; }
    // Whether the present reservation is for a run that was stopped: then no more code has to run for it.
    static bool IsCurrentStopped() { return s_current && s_current->m_wasStopped; }

    // Create one while the thread waits for the data space's code, and does work that has nothing to do with the run.
    class Wait {
    public:
        explicit Wait(DataSpace* code) : m_run(s_current)
        {
            s_current = nullptr;
            if (m_run)
                m_run->m_awaited = code;
        }
        ~Wait()
        {
            s_current = m_run;
            if (m_run)
                m_run->m_awaited = nullptr;
        }
        Wait(const Wait&) = delete;
        Wait& operator=(const Wait&) = delete;

    private:
        StartingRun* const m_run;
    };

private:
    static inline thread_local StartingRun *s_latest = nullptr, *s_current = nullptr;
    StartingRun *const m_outer = s_latest, *const m_interrupted = s_current;
    const DataSpace* const m_dataSpace;
    DataSpace* m_awaited = nullptr;
    bool m_wasStopped = false;
};
