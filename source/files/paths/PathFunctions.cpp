/*
 * Lets callers with plain Path pointers make, query, change and combine paths, while the work
 * itself is done on PathRef values. New values go out through StorePath or CopyToPath, which fill
 * the given Path or make one. Changes go through EditPath, which works on a copy and stores it at
 * the end. Code that can throw runs inside CodeOf, so that callers get an error code instead.
 * Questions about a path read its chain of elements, where an empty name means one folder up.
 */
#include "files/paths/PathFunctions.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathErrors.h"
#include "files/paths/PathItem.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cstdarg>
#include <cstring>

// Stores the value in the given path, or in a new one if that is null. Returns null on failure.
static Path StorePath(Path p, const PathRef& value) { return value.CopyToPath(&p) ? nullptr : p; }

Path FEmptyPath(OrNull<Path> p) { return StorePath(p, PathRef(PathRef::kAbsolute)); }
Path FNotAPath(OrNull<Path> p) { return StorePath(p, PathRef()); }

Path FMakePath(OrNull<Path> p, PathCode type, ...)
{
    PathRef::PathType kind;
    // Only the low 16 bits of the type count, so 0x10001 is read as 1, a relative path. A given p
    // must already hold a sound path, since it is overwritten and not just filled.
    if (PathKindFromCode(PathCode(uint16_t(type)), &kind) || (p && !FIsAPathOrNotAPath(p)))
        return nullptr;
    PathRef made(kind);
    va_list names;
    va_start(names, type);
    const MgErr err = CodeOf([&] {
        // An empty Pascal string doesn't end the list; it is appended as one folder up.
        while (ConstPStr name = va_arg(names, ConstPStr))
            made.Append(StdStringFromPStr(name));
        return kNoErr;
    });
    // Reached after a failed append too, since CodeOf hands the failure back as a code.
    va_end(names);
    return err ? nullptr : StorePath(p, made);
}

MgErr FPathCpy(Path destination, ConstPath source)
{
    // A null destination is refused because a newly made Path would be stored in the local
    // parameter and lost to the caller.
    return destination && source ? source->CopyToPath(&destination) : kArgErr;
}

MgErr FPathToPath(Path* pathInOut)
{
    if (!pathInOut || !*pathInOut)
        return kArgErr;
    Path copy = nullptr;
    const MgErr err = (*pathInOut)->CopyToPath(&copy);
    if (!err)
        *pathInOut = copy;
    return err;
}

void FDestroyPath(Path* p)
{
    if (p)
        PathRef::DisposePath(p);
    else
        DBG_REPORT(kDWarnInternal, "This is a noop.");
}

MgErr FDisposePath(OrNull<Path> p)
{
    DBG_REPORT(kDWarnInternal, "FDisposePath is deprecated within JQ code; use FDestroyPath instead.");
    // Sets only the local parameter to null; the caller's own pointer keeps its old value and must
    // not be used again.
    FDestroyPath(&p);
    return kNoErr;
}

PathCode PathTypeCode(OrNull<ConstPath> p)
{
    switch (p ? PathKindOfItem(p->Item()) : PathRef::kNotAPath) {
    case PathRef::kAbsolute: return kAbsPathCode;
    case PathRef::kRelative: return kRelPathCode;
    case PathRef::kUNC: return kUNCPathCode;
    default: return kNotAPathCode;
    }
}

int32_t FIsAPath(OrNull<ConstPath> p) { return p && p->Item(); }

int32_t FIsAPathOrNotAPath(OrNull<ConstPath> p)
{
    return p && p->IsSane(true) && (!p->Item() || p->IsValid());
}

int32_t FIsAPathOfType(OrNull<ConstPath> p, PathCode type)
{
    PathRef::PathType kind;
    // An unknown code is treated like kNotAPathCode.
    if (PathKindFromCode(type, &kind))
        kind = PathRef::kNotAPath;
    return p && p->IsOfType(kind);
}

int32_t FIsAbsPath(OrNull<ConstPath> p) { return p && p->IsOfType(PathRef::kAbsolute); }
int32_t FIsEmptyPath(OrNull<ConstPath> p) { return FIsAPath(p) && p->Depth() == 0; }
int32_t FDepth(OrNull<ConstPath> p) { return p && p->IsValid() ? p->Depth() : -1; }

MgErr FGetPathType(ConstPath p, PathCode* type)
{
    // *type is written on failure as well, as kNotAPathCode. A successful call can give that too,
    // so only the returned code tells the two apart.
    const bool isKnown = FIsAPathOrNotAPath(p);
    *type = isKnown ? PathTypeCode(p) : kNotAPathCode;
    return isKnown ? kNoErr : kArgErr;
}

// Edits a copy, so that a failed edit leaves the path unchanged.
template <class Edit> static MgErr EditPath(Path p, Edit edit)
{
    return CodeOf([&] {
        // *p is assigned last, so the edit can still read the old path, even where the output is
        // also an argument, as FAddPath, FRelPath and FCommonPath allow. What the edit returns is
        // ignored: it has to throw to report a failure.
        PathRef edited(*p);
        edit(edited);
        *p = edited;
        return kNoErr;
    });
}

MgErr FSetPathType(Path p, SettablePathCode type)
{
    PathRef::PathType kind;
    if (!FIsAPath(p) || PathKindFromCode(type, &kind) || kind == PathRef::kNotAPath)
        return kArgErr;
    if (p->IsOfType(kind))
        return kNoErr;
    const MgErr err = EditPath(p, [&](PathRef& edited) {
        // Starts from an empty path of the new type and takes the names from p, which is still
        // unchanged.
        edited = PathRef(kind);
        for (const PathItemElement* element : PathItemChain(p->Item()))
            edited.Append(element->Name());
    });
    if (err)
        DBG_REPORT(kDWarnInternal, "Problem converting path " << *p << " to type " << type);
    return err;
}

MgErr FNamePtr(ConstPath p, PStr name)
{
    if (name)
        *name = 0;
    if (!name || !p)
        return kArgErr;
    StdStringToPStr(p->Name(), name);
    return kNoErr;
}

PStr FNameToPStr(ConstPath p, PStr name) { return FNamePtr(p, name) ? nullptr : name; }

MgErr FName(ConstPath p, UHandle name)
{
    uint8_t text[256];
    if (!name || FNamePtr(p, text))
        return kArgErr;
    // The length byte doesn't count itself, so "abc" takes 4 bytes.
    return DSCopyBlockToHandle(&name, text, 1 + *text);
}

MgErr FGetPathComponent(ConstPath p, int32_t index, PStr name)
{
    if (name)
        *name = 0;
    const PathItemElement* element = p ? PathItemAncestor(p->Item(), index) : nullptr;
    if (!name || !element)
        return kArgErr;
    StdStringToPStr(element->Name(), name);
    return kNoErr;
}

PStr FPathComponentToPStr(ConstPath p, int32_t index, PStr name)
{
    return FGetPathComponent(p, index, name) ? nullptr : name;
}

MgErr FSetPathComponent(Path p, ConstPStr nameOrUpDir, int32_t index)
{
    if (!p || !nameOrUpDir)
        return kArgErr;
    return EditPath(p, [&](PathRef& edited) { edited.replace(index, StdStringFromPStr(nameOrUpDir)); });
}

MgErr FDirName(ConstPath p, Path out)
{
    if (!p || !out || p->Depth() == 0 || !p->IsValid())
        return kArgErr;
    return p->Parent().CopyToPath(&out);
}

void FGetFileExtension(const char* name, char* extension)
{
    // Expects a bare name, since a dot in a folder's name would be found too. "a.tar.gz" gives
    // ".gz", while ".profile" gives an empty text because its only dot comes first. The buffers
    // must not overlap.
    const char* dot = std::strrchr(name, '.');
    std::strcpy(extension, dot && dot != name ? dot : "");
}

MgErr FAppendName(Path p, OrNull<ConstPStr> nameOrUpDir)
{
    // A null name means the same as an empty one, a step up. An absolute path refuses it; a
    // relative path can take it.
    if (!FIsAPath(p) || (FIsAbsPath(p) && (!nameOrUpDir || *nameOrUpDir == 0)))
        return kArgErr;
    return EditPath(p, [&](PathRef& edited) { edited.Append(nameOrUpDir ? StdStringFromPStr(nameOrUpDir) : std::string()); });
}

// Counts the steps up, which stand only at the start of a path.
static int32_t CountUpDirs(const PathItemChain& elements)
{
    const auto isUpDir = [](const PathItemElement* element) { return element->Name().empty(); };
    const auto* named = std::ranges::find_if_not(elements, isUpDir);
    // Reported but not counted: the result covers the steps at the start, so "../../a" gives 2.
    if (std::any_of(named, elements.end(), isUpDir))
        DBG_REPORT(kDWarnInternal, "There are not supposed to be 'up dirs' in the middle of paths");
    return int32_t(named - elements.begin());
}

MgErr FAddPath(ConstPath base, ConstPath relative, Path out)
{
    if (!base || !relative || !out)
        return kArgErr;
    const bool isRelative = relative->IsOfType(PathRef::kRelative);
    const int32_t depth = base->Depth();
    // A path that isn't relative can only be added to a base without names, and then it is the
    // whole result.
    if (!isRelative)
        return depth == 0 ? FPathCpy(out, relative) : kArgErr;
    if (relative->Depth() == 0)
        return FPathCpy(out, base);
    return EditPath(out, [&](PathRef& sum) {
        const PathItemChain steps(relative->Item());
        sum = *base;
        // Append does the work if the base has enough names for the steps up, or itself starts
        // with steps up.
        if (depth >= CountUpDirs(steps) || CountUpDirs(PathItemChain(base->Item())) > 0)
            return sum.Append(*relative);
        // The steps lead above the root of the base path, so the remaining elements form a relative path.
        sum = PathRef(PathRef::kRelative);
        // Each name of the base cancels one step, so the first `depth` steps are left out. Base
        // "/a" with "../../b" has depth 1 and 2 steps up, which leaves "../b".
        for (int32_t i = depth; i < steps.Count(); ++i)
            sum.Append(steps[i]->Name());
    });
}

MgErr FRelPath(ConstPath from, ConstPath to, Path out)
{
    if (!from || !to || !out)
        return kArgErr;
    return EditPath(out, [&](PathRef& way) { way = from->GetRelativePathFromThisToThat(*to, kIgnoreCase); });
}

MgErr FCommonPath(Path p, ConstPath q)
{
    if (!p || !q)
        return kArgErr;
    return EditPath(p, [&](PathRef& common) {
        common = PathRef(*p, *q, kIgnoreCase);
        // Paths with nothing in common give the empty absolute path, not an error.
        if (!common.IsValid())
            common = PathRef(PathRef::kAbsolute);
    });
}

int32_t PathDataIsSound(OrNull<ConstPath> p) { return p && p->IsSane(false); }
int32_t PathDataShrink(OrNull<ConstPath> p) { return p ? p->PurgeCache() : 0; }
// The size of the PathRef object alone, so it doesn't grow with the number of elements.
int32_t PathDataStatSize(OrNull<ConstPath> p) { return p ? int32_t(sizeof(*p)) : 0; }
// Null gives 0 here, but -1 in FDepth.
int16_t PathDepthInt16(OrNull<ConstPath> p) { return int16_t(p ? p->Depth() : 0); }

PathVec::~PathVec()
{
    // Entries may be null, but a Path must not be listed twice, since each entry is destroyed by
    // itself.
    for (Path& p : paths)
        FDestroyPath(&p);
}
