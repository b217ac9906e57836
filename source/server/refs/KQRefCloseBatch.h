// Releasing a reference can close its unit. Where many are released together, or inside of work that their units are part of,
// a manager collects the units, and they are purged at the end.
#pragma once
#include "components/Forward.h"

enum OfferedTo : bool { kAnyBatch, kOnlyUnconditional };  // one whose manager posts unconditionally

// Inside another one's life, on whatever thread, a manager does nothing: the outer one collects for it.
class KQRefCloseBatchManager {
public:
    // Unconditional post: all that it collects waits for the main loop. Else units that don't run are purged by Finish.
    explicit KQRefCloseBatchManager(bool start = true, bool unconditionalPost = false);
    ~KQRefCloseBatchManager() { Finish(); }
    KQRefCloseBatchManager(const KQRefCloseBatchManager&) = delete;
    KQRefCloseBatchManager& operator=(const KQRefCloseBatchManager&) = delete;

    void Finish();  // off the main thread everything is left to the main loop
    MgErr GetError() const { return m_error; }  // kMemErr: it does nothing

    // Offers a unit; false: the caller closes it himself. post: the unit runs, and can't be purged here.
    static bool CloseWasHandledByBatchInternal(Gexon* unit, bool noPrompt, OfferedTo whom, bool post);  // kOnlyUnconditional: post is true
    static void StripDyingKQPtrFromBatches(Gexon* unit);

    [[nodiscard]] static MgErr Init();
    static void Uninit();

private:
    bool m_active = false;
    bool m_outerUnconditionalPost = false;
    MgErr m_error = kNoErr;
};
