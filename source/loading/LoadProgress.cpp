#include "loading/LoadProgress.h"
#include "core/DebugStream.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LoadState.h"
#include "units/Gexon.h"
#include <algorithm>

GenericList<Gexon*> gKQsNotInTestSet;
int32_t gTemplate = kNoTemplate;
int32_t RegisterLoadInProgress::mgAnyLoadInProgress = 0;

bool IsBeingLoaded(const LinkIdentity& unit)
{
    return std::any_of(gKQsNotInTestSet.begin(), gKQsNotInTestSet.end(), [&](const Gexon* each) { return each->m_identity == unit; });
}

RegisterLoadInProgress::RegisterLoadInProgress(LoadState* load, bool counts) : m_load(load), m_counts(counts)
{
    if (m_counts)
        mgAnyLoadInProgress++;
}

RegisterLoadInProgress::~RegisterLoadInProgress()
{
    if (m_counts && --mgAnyLoadInProgress == 0)
        Component<IClassLinker>::Get().DoDeferredWork(m_load);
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
