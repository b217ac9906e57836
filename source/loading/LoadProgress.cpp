#include "loading/LoadProgress.h"
#include "core/DebugStream.h"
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

RegisterLoadInProgress::RegisterLoadInProgress(LoadState* load, bool counts) : m_load(load), m_counts(counts)
{
    if (!m_counts)
        return;
    if (!mgAnyLoadInProgress)
        Component<IClassLinker>::Get().DoDeferredWork(m_load);  // what the last one had no memory for
    mgAnyLoadInProgress++;
}

RegisterLoadInProgress::~RegisterLoadInProgress()
{
    if (m_counts && --mgAnyLoadInProgress == 0)
        Component<IClassLinker>::Get().DoDeferredWork(m_load);
}

static std::vector<LinkRefWatcher> gLostRefees;

void NoteWhoLoses(LinkObj* object)
{
    (void)CodeOf([=] {  // without memory for that they wait until somebody else loads it
        for (AllRefsIterator refs(object->GetRefdBy()); refs.More(); refs.Next())
            if (refs.Current()->GetRefer()->Identity().IsInPackedLibrary() && !refs.Current()->ConsentsToPurgeRefee())
                gLostRefees.emplace_back(refs.Current());
    });
}

void LoadWhatWasLost()
{
    static bool isLoading = false;  // once: there may still be no memory
    if (isLoading || RegisterLoadInProgress::AnyLoadInProgress())
        return;
    isLoading = true;
    for (const LinkRefWatcher& ref : std::exchange(gLostRefees, {}))
        (void)CodeOf([&] {
            if (!ref.Get())
                return;
            LoadState load(ref.Get()->Identity(), LoadStateFlags::kNone);
            (void)ref.Get()->LoadRefee(&load);
        });
    Component<IClassLinker>::Get().RepeatWhatLackedMemory();
    gLostRefees.clear();
    isLoading = false;
}

void AddLoadSearchDir(ConstPath file)
{
    if (!gLoadState)
        return;
    PathRef folder(*file);
    std::deque<PathRef>& found = gLoadState->foundFolders;
    const auto isFolder = [&](const PathRef& other) { return FPathEqual(&other, &folder); };
    if (!FDirName(&folder, &folder) && std::none_of(found.begin(), found.end(), isFolder))
        found.push_front(folder);
}
