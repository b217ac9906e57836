/*
 * Collects units that are to be closed while a KQRefCloseBatchManager is active, and purges them
 * together afterwards. CloseWasHandledByBatchInternal protects a unit from purging and queues it;
 * Finish then posts HandlePostedBatch for one list and purges the other itself. Batches move
 * between the lists by splicing, under gmBatchGuard. The lock isn't held during a purge, so
 * StripDyingKQPtrFromBatches can drop units that are deleted meanwhile. Init must come before any
 * other use.
 */
#include "server/refs/KQRefCloseBatch.h"
#include "components/IEditor.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/ThMutex.h"
#include "core/threads/ThThread.h"
#include "linker/close/AutoCloseOperation.h"
#include "linker/graph/LinkObj.h"
#include "units/Gexon.h"
#include <list>
#include <vector>

namespace {

struct Batch {
    std::vector<Gexon*> prompts, noPrompts;  // each unit is protected from purging

    std::vector<Gexon*>& List(bool noPrompt) { return noPrompt ? noPrompts : prompts; }
    bool IsEmpty() const { return prompts.empty() && noPrompts.empty(); }
};
using Batches = std::list<Batch>;

ThMutex gmBatchGuard;  // guards all variables below
// While this is true, the last batch of gmCloseTheseBatchesPost is the one being filled.
bool gmBatchClosingEnabled;
bool gmUnconditionalPost;
Batches gmCloseTheseBatchesPost, gmCloseTheseBatchesNoPost;
Batches gBatchesBeingPurged;  // being purged now; a unit may still be deleted before its turn
Batches gSpareBatches;        // empty batches to reuse: each run begins some, and few get units

// Units are taken one by one, under the lock, because purging one may delete others, which are
// then stripped from the rest of the vector.
Gexon* TakeUnit(std::vector<Gexon*>& units)
{
    const ThMutexHolder holder(gmBatchGuard);
    if (units.empty())
        return nullptr;
    Gexon* const unit = units.front();
    units.erase(units.begin());
    return unit;
}

void PurgeUnits(std::vector<Gexon*>& units, bool noPrompt)
{
    Gexon* unit = TakeUnit(units);
    if (!unit)
        return;
    const AutoCloseOperation closing;
    for (; unit; unit = TakeUnit(units)) {
        // Undoes the protection that the unit got when it was queued.
        unit->SetPurgeability(true);
        unit->Purge(0, noPrompt);
    }
}

// Purges the units of the list's first batch. Call on the main thread, without the lock.
void PurgeFirst(Batches& batches)
{
    Batches::iterator batch;
    {
        const ThMutexHolder holder(gmBatchGuard);
        if (batches.empty())
            return;
        batch = batches.begin();
        // Splicing keeps the iterator valid, so the batch can be used after the lock is released.
        // In this list its remaining units can still be stripped.
        gBatchesBeingPurged.splice(gBatchesBeingPurged.end(), batches, batch);
    }
    PurgeUnits(batch->noPrompts, true);
    PurgeUnits(batch->prompts, false);
    Component<IEditor>::Get().CheckEmptyTestSet();
    const ThMutexHolder holder(gmBatchGuard);
    gBatchesBeingPurged.erase(batch);
}

// Purges all batches but the one that is still being filled.
void HandlePostedBatch()
{
    const auto isFinished = [] {
        const ThMutexHolder holder(gmBatchGuard);
        // With two batches while closing is enabled, 2 > 1 purges the first, then 1 > 1 is false
        // and the open one stays. When closing is disabled, the limit is 0 and all are purged. The
        // test is repeated because batches may begin or end during a purge.
        return gmCloseTheseBatchesPost.size() > (gmBatchClosingEnabled ? 1 : 0);
    };
    while (isFinished())
        PurgeFirst(gmCloseTheseBatchesPost);
}

// Needs a spare batch; moving it allocates nothing.
void Begin(Batches& batches) { batches.splice(batches.end(), gSpareBatches, gSpareBatches.begin()); }

// Returns true if there are units to purge. An empty last batch is put back among the spare ones.
bool HasUnitsInLast(Batches& batches)
{
    // Only the last batch can be recycled here. Earlier ones, left when a post failed, still make
    // the result true.
    if (!batches.empty() && batches.back().IsEmpty())
        gSpareBatches.splice(gSpareBatches.end(), batches, std::prev(batches.end()));
    return !batches.empty();
}

}  // namespace

KQRefCloseBatchManager::KQRefCloseBatchManager(bool start, bool unconditionalPost)
{
    const ThMutexHolder holder(gmBatchGuard);
    // A manager created while another is active stays inactive, and its Finish does nothing.
    if (!start || gmBatchClosingEnabled)
        return;
    // Off the startup thread Finish must not purge, so everything is posted.
    unconditionalPost |= !ThIsStartUpThread();
    m_error = CodeOf([&] {
        // Both batches are allocated before either is begun, so a memory error can't leave one
        // list with an open batch.
        while (gSpareBatches.size() < 2)
            gSpareBatches.emplace_back();
        Begin(gmCloseTheseBatchesPost);
        if (!unconditionalPost)
            Begin(gmCloseTheseBatchesNoPost);
        return kNoErr;
    });
    if (m_error)
        return;
    m_active = gmBatchClosingEnabled = true;
    m_outerUnconditionalPost = std::exchange(gmUnconditionalPost, unconditionalPost);
}

void KQRefCloseBatchManager::Finish()
{
    if (!m_active)
        return;
    bool posts = false, purges = false;
    {
        const ThMutexHolder holder(gmBatchGuard);
        // Both lists are checked before closing is disabled, under one lock, so no unit can join a
        // batch in between.
        posts = HasUnitsInLast(gmCloseTheseBatchesPost);
        purges = HasUnitsInLast(gmCloseTheseBatchesNoPost);
        m_active = gmBatchClosingEnabled = false;
        gmUnconditionalPost = m_outerUnconditionalPost;
    }
    // If this can't be posted, the units are purged with the next batch.
    if (posts && PostWork<HandlePostedBatch>({.disturbs = Disturbs::kCalls}))
        DBG_REPORT(kDWarn, "Units remain loaded until other references are released, because memory is short");
    // Closing is disabled by now, so units closed by this purge don't join the finished batch.
    if (purges)
        PurgeFirst(gmCloseTheseBatchesNoPost);
}

// True means that the batch will purge the unit; after false the caller still has to deal with the
// closing.
bool KQRefCloseBatchManager::CloseWasHandledByBatchInternal(Gexon* unit, bool noPrompt, OfferedTo whom, bool post)
{
    const ThMutexHolder holder(gmBatchGuard);
    if (whom == kOnlyUnconditional && !gmUnconditionalPost)
        return false;
    if (whom == kOnlyUnconditional && !post)
        DBG_REPORT(kDWarnInternal, "KQRefCloseBatchManager::CloseWasHandledByBatchInternal : Should not attempt to handle immediately if we "
                                   "are always forcing a post");
    if (!gmBatchClosingEnabled || (unit->m_linkObj && unit->m_linkObj->HasFlags(kObjBeingRemoved)))
        return false;
    // Under an unconditional post the other list has no open batch, so even units offered with
    // post false must go to the posted one.
    Batches& batches = post || gmUnconditionalPost ? gmCloseTheseBatchesPost : gmCloseTheseBatchesNoPost;
    if (CodeOf([&] { return batches.back().List(noPrompt).push_back(unit), kNoErr; }))
        return false;
    // Comes after the insertion, so a unit that couldn't be queued stays purgeable.
    unit->SetPurgeability(false);
    return true;
}

// Counts entries, not units: one that was queued twice gives 2.
int32_t KQRefCloseBatchManager::StripDyingKQPtrFromBatches(Gexon* unit)
{
    const ThMutexHolder holder(gmBatchGuard);
    size_t count = 0;
    for (Batches* batches : {&gmCloseTheseBatchesPost, &gmCloseTheseBatchesNoPost, &gBatchesBeingPurged})
        for (Batch& batch : *batches)
            count += std::erase(batch.prompts, unit) + std::erase(batch.noPrompts, unit);
    return int32_t(count);
}

MgErr KQRefCloseBatchManager::Init() { return ThMutexCreate(&gmBatchGuard, "KQRefCloseBatchManager"); }

void KQRefCloseBatchManager::Uninit()
{
    {
        // The inner block releases the lock before the mutex is destroyed. Units still queued are
        // dropped without being purged.
        const ThMutexHolder holder(gmBatchGuard);
        gmCloseTheseBatchesPost.clear();
        gmCloseTheseBatchesNoPost.clear();
        gSpareBatches.clear();
    }
    ThMutexDestroy(std::exchange(gmBatchGuard, nullptr));
}
