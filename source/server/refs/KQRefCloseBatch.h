// Releasing a reference can close its unit. When many references are released together, or during
// work that involves their units, a manager collects the units, and purges them at the end.
#pragma once
#include "components/Forward.h"

enum OfferedTo : bool { kAnyBatch, kOnlyUnconditional };  // kOnlyUnconditional: only a manager that posts unconditionally

// If there is already an active manager, on any thread, a new one does nothing, and the existing
// one collects the units.
class KQRefCloseBatchManager {
public:
    // With unconditionalPost the main loop purges all collected units later. Otherwise Finish
    // purges those that don't run.
    explicit KQRefCloseBatchManager(bool start = true, bool unconditionalPost = false);
    ~KQRefCloseBatchManager() { Finish(); }
    KQRefCloseBatchManager(const KQRefCloseBatchManager&) = delete;
    KQRefCloseBatchManager& operator=(const KQRefCloseBatchManager&) = delete;

    void Finish();  // on other threads than the main thread, it leaves everything to the main loop
    MgErr GetError() const { return m_error; }  // kMemErr if the manager can't work

    // Offers a unit to the active manager. Returns false if the caller has to close the unit
    // itself. Set post if the unit runs and can't be purged now, and always for kOnlyUnconditional.
    static bool CloseWasHandledByBatchInternal(Gexon* unit, bool noPrompt, OfferedTo whom, bool post);
    static int32_t StripDyingKQPtrFromBatches(Gexon* unit);  // returns how many holds the caller has to release

    [[nodiscard]] static MgErr Init();
    static void Uninit();

private:
    bool m_active = false;
    bool m_outerUnconditionalPost = false;
    MgErr m_error = kNoErr;
};
