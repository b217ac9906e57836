#include "app/folders/PseudoPaths.h"
#include "app/folders/StandardFolders.h"
#include "context/DirChain.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathFunctions.h"
#include "loading/containers/Containers.h"
#include "loading/containers/PackedLibraryPaths.h"

namespace {

struct PseudoPath {
    const char* marker;
    FolderFunction folder;
    int32_t mask;  // contexts for which paths inside the folder are saved with the marker
};
constexpr PseudoPath kPseudoPaths[] = {
    {"<menus>", FMenusDir, 1},       {"<kqlib>", FKQLibDir, 1},
    {"<userlib>", FUserLibDir, 1},   {"<instrlib>", FInstrLibDir, 1},
    {"<helpdir>", FHelpDir, 1},      {"<libdir>", FLibDir, 0},
    {"<topkq>", FTopKQDir, 0},       {"<osdatadir>", FDefaultDataLocDir, 0},
    {"<fqshared>", FFQSharedDirOld, 1}, {"<instcachedir>", FInstantiationCacheDir, 1},
};

bool IsMarker(const std::string& name, const char* marker) { return PathRef::StringsEqual(name, marker, kIgnoreCase); }

const PseudoPath* FindPseudoPath(const std::string& marker)
{
    for (const PseudoPath& each : kPseudoPaths)
        if (IsMarker(marker, each.marker))
            return &each;
    return nullptr;
}

PathRef WithRest(PathRef folder, const PathRef& path, int32_t from)
{
    for (int32_t i = from; i < path.Depth(); i++)
        folder.Append(path.ItemAt(i));
    return folder;
}

bool IsPseudoPath(OrNull<ConstPath> path) { return path && path->IsOfType(PathRef::kAbsolute) && path->Depth() > 0 && path->ItemAt(0)[0] == '<'; }

// Encodes the path with the first marker of the chain whose folder contains it.
bool Encode(Path path, int32_t mask, OrNull<const DirChain*> chain)
{
    for (const PseudoPath& each : kPseudoPaths) {
        PathRef folder(PathRef::kAbsolute);
        if (!(each.mask & mask) || each.folder(&folder, chain) || !folder.IsValid() || folder.Depth() == 0)
            continue;
        if (folder.IsEqual(*path, kIgnoreCase) || path->IsWithin(folder, kIgnoreCase)) {
            PathRef marked(PathRef::kAbsolute);
            marked.Append(each.marker);
            *path = WithRest(marked, *path, folder.Depth());
            return true;
        }
    }
    return false;
}

// Encodes the path, also trying the folders of the chain and of its parent chains.
bool EncodeInChains(Path path, int32_t mask, OrNull<const DirChain*> chain)
{
    if (Encode(path, mask, nullptr))
        return true;
    for (; mask & 1 && chain; chain = chain->IsRoot() ? nullptr : chain->GetParentChain())
        if (Encode(path, mask, chain))
            return true;
    return false;
}

class PathsImpl final : public IPaths {
    bool PathIsPseudoPath(OrNull<ConstPath> path, bool strict) override
    {
        return IsPseudoPath(path) && (!strict || IsMarker(path->ItemAt(0), "<foundkq>") || FindPseudoPath(path->ItemAt(0)));
    }
    int32_t PseudoPathToPath(Path pathInOut, OrNull<const DirChain*> chain) override;
    MgErr ResolvePseudoPath(OrNull<JQContext*> context, Path* pathInOut) override
    {
        const DirChain* const chain = context ? context->TargetLibChain() : nullptr;
        return chain ? chain->ResolvePseudoPath(pathInOut) : kNoErr;
    }
    bool PathToPseudoOrRelPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask, OrNull<const DirChain*> chain) override;
    bool DoPseudoPathsMatch(OrNull<ConstPath> a, OrNull<ConstPath> b, OrNull<JQContext*> context) override;
    MgErr FLibDir(Path out, OrNull<const DirChain*> chain) override { return ::FLibDir(out, chain); }
    MgErr FGetSpecialDir(int32_t kind, Path out) override { return ::FGetSpecialDir(kind, out); }
    std::vector<PathRef> KQSearchPaths() override { return ::KQSearchPaths(); }
    MgErr SetKQSearchPaths(const std::vector<PathRef>& paths) override { return ::SetKQSearchPaths(paths); }

    FileExistence FExistsUseContainer(OrNull<ConstPath> path, OrNull<JQContext*> context) override { return path ? FindPlace(*path,
        context).exists : kNothingThere; }
    QuadChar FindContainerKind(ConstPath path) override { return path ? ::FindContainerKind(*path) : 0; }
    MgErr JQLibpDivideJQLibpPath(ConstPath path, OrNull<Path> library, OrNull<Path> inside) override
    {
        return path ? ::JQLibpDivideJQLibpPath(*path, library, inside) : kArgErr;
    }

    PathRef ResolvedInContext(const PathRef& path, OrNull<JQContext*> context);
};

int32_t PathsImpl::PseudoPathToPath(Path pathInOut, OrNull<const DirChain*> chain)
{
    if (!IsPseudoPath(pathInOut))
        return 0;
    if (IsMarker(pathInOut->ItemAt(0), "<rtmenudir>"))
        DBG_REPORT(kDWarnInternal, "RTMenuDir is referenced from a saved linkage");
    const PseudoPath* const found = FindPseudoPath(pathInOut->ItemAt(0));
    if (!found)
        return 0;
    PathRef folder(PathRef::kAbsolute);
    const MgErr err = CodeOf([&] {
        OrThrow(found->folder(&folder, chain));
        if (!folder.IsOfType(PathRef::kAbsolute))
            throw JQExcept(kNotFoundErr, found->marker, _fileName_, __LINE__);
        folder = WithRest(folder, *pathInOut, 1);
    });
    *pathInOut = err ? PathRef() : folder;
    return 1;
}

bool PathsImpl::PathToPseudoOrRelPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask, OrNull<const DirChain*> chain)
{
    const bool related = base && !base->IsEqual(*pathInOut, kIgnoreCase) && (pathInOut->IsWithin(*base, kIgnoreCase) || base->IsWithin(*pathInOut, kIgnoreCase));
    bool encoded = false;
    if (!related && CodeOf([&] { encoded = EncodeInChains(pathInOut, mask, chain); }))
        return false;
    if (encoded || !base)
        return true;
    const PathRef common(*pathInOut, *base, kIgnoreCase);
    return !common.IsValid() || common.Depth() == 0 || FRelPath(base, pathInOut, pathInOut) == kNoErr;
}

// Resolves the path by the first chain in which the file exists, or else by the last chain.
PathRef PathsImpl::ResolvedInContext(const PathRef& path, OrNull<JQContext*> context)
{
    const DirChain* chain = context ? context->TargetLibChain() : nullptr;
    for (;;) {
        PathRef resolved = path;
        PseudoPathToPath(&resolved, chain);
        if (!chain || chain->IsRoot() || FindPlace(resolved, context).exists == kFileThere)
            return resolved;
        chain = chain->GetParentChain();
    }
}

bool PathsImpl::DoPseudoPathsMatch(OrNull<ConstPath> a, OrNull<ConstPath> b, OrNull<JQContext*> context)
{
    if (!a || !b || !a->IsValid() || !b->IsValid())
        return false;
    if (a->IsEqual(*b, kIgnoreCase))
        return true;
    if (!IsPseudoPath(a) && !IsPseudoPath(b))
        return false;
    const int32_t sameAtEnd = PathCompareFromEnd(a, b) - 1;
    for (ConstPath each : {a, b})
        if (IsPseudoPath(each) && sameAtEnd != each->Depth() - 1)
            return false;
    return ResolvedInContext(*a, context).IsEqual(ResolvedInContext(*b, context), kIgnoreCase);
}

}  // namespace

IPaths* GetPathsInterface()
{
    static constinit PathsImpl paths;
    return &paths;
}

// -- For outside code

template <class Ask> static int32_t AnswerOf(Ask ask)
{
    int32_t answer = 0;  // also the answer if there was an error
    (void)CodeOf([&] { answer = ask(*GetPathsInterface()); });
    return answer;
}

int32_t PathIsPseudoPath(OrNull<ConstPath> path, Bool32 strict)
{
    return AnswerOf([=](IPaths& paths) { return paths.PathIsPseudoPath(path, strict); });
}
int32_t PseudoPathToPath(Path pathInOut, OrNull<const DirChain*> chain)
{
    return AnswerOf([=](IPaths& paths) { return paths.PseudoPathToPath(pathInOut, chain); });
}
int32_t PathToPseudoOrRelPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask, OrNull<const DirChain*> chain)
{
    return pathInOut ? AnswerOf([=](IPaths& paths) { return paths.PathToPseudoOrRelPath(pathInOut, base, mask, chain); }) : 0;
}
int32_t DoPseudoPathsMatch(OrNull<ConstPath> a, OrNull<ConstPath> b, OrNull<JQContext*> context)
{
    return AnswerOf([=](IPaths& paths) { return paths.DoPseudoPathsMatch(a, b, context); });
}
