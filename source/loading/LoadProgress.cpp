/*
 * Counts the loads in progress and repairs what a shortage of memory left incomplete. When the
 * last counting registration ends, the class linker does its deferred work, and a shortage is
 * noted in gHasLackedMemory. References that lose their refee wait in gLostRefees until
 * CompleteWhatLackedMemory loads them again, which it does only while no load is in progress.
 * NoteWhoLoses therefore has to run while the object still has its referrers, before
 * NoteLackOfMemory starts the repair.
 */
#include "loading/LoadProgress.h"
#include "core/DebugStream.h"
#include "core/Temporarily.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "units/Gexon.h"
#include <algorithm>
#include <utility>

GenericList<Gexon*> gKQsNotInTestSet;
int32_t gTemplate = kNoTemplate;
int32_t RegisterLoadInProgress::mgAnyLoadInProgress = 0;

bool IsBeingLoaded(const LinkIdentity& unit)
{
    return std::any_of(gKQsNotInTestSet.begin(), gKQsNotInTestSet.end(), [&](const Gexon* each) { return each->m_identity == unit; });
}

RegisterLoadInProgress::RegisterLoadInProgress(OrNull<LoadState*> load, bool counts) : m_load(load), m_counts(counts)
{
    if (m_counts)
        mgAnyLoadInProgress++;
}

static bool gHasLackedMemory = false;
static std::vector<LinkRefWatcher> gLostRefees;

RegisterLoadInProgress::~RegisterLoadInProgress()
{
    // With two nested counting registrations, the inner one takes the count from 2 to 1 and
    // returns; the outer one reaches 0 and goes on. One that doesn't count leaves the number
    // alone.
    if (!m_counts || --mgAnyLoadInProgress)
        return;
    // Noted before the deferred work, so that the flag is already right while it runs, and again
    // afterwards, because that work may run short itself.
    gHasLackedMemory |= m_memory.WasShort();
    Component<IClassLinker>::Get().DoDeferredWork(m_load);
    gHasLackedMemory |= m_memory.WasShort();
    if (!gHasLackedMemory)
        gLostRefees.clear();  // a damaged file may have caused them
}

// -- When memory is short

bool HasLackedMemory() { return gHasLackedMemory; }

void NoteWhoLoses(LinkObj* object)
{
    (void)CodeOf([=] {  // without memory, they wait until another load brings the refee
        for (AllRefsIterator refs(object->GetRefdBy()); refs.More(); refs.Next())
            if (refs.Current()->GetRefer()->Identity().IsInPackedLibrary() && !refs.Current()->ConsentsToPurgeRefee())
                gLostRefees.emplace_back(refs.Current());
    });
}

void NoteLackOfMemory()
{
    gHasLackedMemory = true;
    CompleteWhatLackedMemory();
}

void CompleteWhatLackedMemory()
{
    static bool isCompleting = false;  // the loads that this starts may lack memory, too
    if (!gHasLackedMemory || isCompleting || RegisterLoadInProgress::AnyLoadInProgress())
        return;
    const Temporarily completing(&isCompleting, true);
    const MemoryWatch memory;
    gHasLackedMemory = false;
    // Moved out first, because a load started below may add to gLostRefees or, when it ends, clear
    // it during the loop.
    std::vector<LinkRefWatcher> lost = std::exchange(gLostRefees, {});
    for (const LinkRefWatcher& ref : lost)
        (void)CodeOf([&] {
            if (!ref.Get())
                return;
            LoadState load(ref.Get()->Identity(), LoadStateFlags::kNone);
            (void)ref.Get()->LoadRefee(&load);
        });
    Component<IClassLinker>::Get().CompleteClasses();
    gHasLackedMemory = memory.WasShort();
    gLostRefees = gHasLackedMemory ? std::move(lost) : std::vector<LinkRefWatcher>();
}

void AddLoadSearchDir(ConstPath file)
{
    if (!gLoadState)
        return;
    PathRef folder(*file);
    std::list<PathRef>& found = gLoadState->foundFolders;
    const auto isFolder = [&](const PathRef& other) { return FPathEqual(&other, &folder); };
    // A folder that is already listed keeps its place. A new one goes to the front, so the latest
    // find comes first.
    if (!FDirName(&folder, &folder) && std::none_of(found.begin(), found.end(), isFolder))
        found.push_front(folder);
}
