/*
 * Builds, splits and converts paths for programs, as thin layers over the path functions and
 * PathRef. Work is done on local PathRef objects or directly in the caller's path, and
 * OrNotAPath() turns that path into an invalid one when a step fails. FPathToArr() and
 * FArrToPath() report errors by throwing; FPPathToArr() and FPArrToPath() wrap them with CodeOf()
 * and tidy the output.
 */
#include "services/files/PathPrimitives.h"
#include "context/IPaths.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/manager/SystemDirs.h"
#include "services/files/FileOpening.h"
#include "types/kinds/containers/DataCopy.h"

static MgErr OrNotAPath(MgErr err, OrNull<Path> path)
{
    if (err)
        FNotAPath(path);
    return err;
}

static MgErr NameToPath(const TDR& type, const void* name, Path* path)
{
    switch (type.GetTypeCode()) {
    case kTCPath: return FPathCpy(*path, static_cast<ConstPath>(name));
    case kTCString: return FStringToPath(static_cast<LStrHandle>(const_cast<void*>(name)), path);
    case kTCSubString: {
        const auto* const view = static_cast<const SString*>(name);
        // The text is passed on as one run of bytes, so a view with gaps (a stride other than 1)
        // is refused unless it is empty.
        return view && view->length >= 0 && (view->stride == 1 || !view->length) ? FTextToPath(view->text, view->length, path) : kArgErr;
    }
    default: return kArgErr;
    }
}

MgErr FPBuildPath(OrNull<ConstPath> base, const void* nameOrPath, const DSTM* map, int32_t typeIndex, Path result)
{
    if (!result)
        return kArgErr;
    // Stands in for a null base, so a name alone becomes a path directly below the root.
    const PathRef root(PathRef::kAbsolute);
    PathRef relative;
    Path out = &relative;
    MgErr err = NameToPath(TypeAt(map, typeIndex), nameOrPath, &out);
    if (!err)
        err = FAddPath(base ? base : &root, &relative, result);
    return OrNotAPath(err, result);
}

MgErr FPStripPath(ConstPath path, OrNull<Path> parent, OrNull<LStrHandle*> name)
{
    const PathRef whole(path);  // a copy: the parent may be stored over the original
    MgErr err = whole.IsValid() && whole.Depth() > 0 ? kNoErr : kArgErr;
    // The name goes first, so that the parent is stored after everything that can fail. For a\b\c
    // this gives the name c and the parent a\b.
    if (!err && name)
        err = SetLStrHandleText(name, whole.Name().data(), int32_t(whole.Name().size()));
    if (!err && parent)
        *parent = whole.Parent();
    if (err && name)
        DSDisposeHandleAndClear(name);
    if (err && parent)
        FNotAPath(parent);
    return err;
}

void FPathToArr(ConstPath path, OrNull<uint8_t*> relative, OrNull<LStrArrayHandle*> names)
{
    // A UNC path is accepted by its kind, whatever IsValid() says about it.
    if (!path || !(path->IsValid() || path->IsOfType(PathRef::kUNC)))
        OrThrow(kMemErr);
    if (relative)
        *relative = path->IsOfType(PathRef::kRelative);
    if (!names)
        return;
    const int32_t depth = path->Depth();
    OrThrow(LStrArrayResize(names, depth));
    for (int32_t i = 0; i < depth; i++) {
        const std::string& name = path->ItemAt(i);
        OrThrow(SetLStrHandleText(&(**names)->elements[i], name.data(), int32_t(name.size())));
    }
}

MgErr FPPathToArr(ConstPath path, OrNull<uint8_t*> relative, OrNull<LStrArrayHandle*> names)
{
    const MgErr err = CodeOf([&] { FPathToArr(path, relative, names); });
    // The conversion may have stopped halfway, with some elements filled, so the array is emptied.
    if (err && names)
        (void)LStrArrayResize(names, 0);
    return err;
}

void FArrToPath(OrNull<LStrArrayHandle> names, bool relative, Path path)
{
    PathRef made(relative ? PathRef::kRelative : PathRef::kAbsolute);
    for (int32_t i = 0; names && i < (*names)->count; i++) {
        const LStrHandle text = (*names)->elements[i];
        const std::string_view name(reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text)));
        // An absolute path without names is still at its root: an empty name or ".." would lead
        // above it, and the next name decides the kind of path. A leading backslash makes it UNC.
        // A relative path may begin with either.
        const bool isFirst = !relative && !made.Depth();
        if (isFirst && (name.empty() || name == ".."))
            OrThrow(kArgErr);
        if (isFirst)
            made = PathRef(name[0] == '\\' ? PathRef::kUNC : PathRef::kAbsolute);
        made.Append(name);
    }
    *path = made;
}

MgErr FPArrToPath(OrNull<LStrArrayHandle> names, Bool32 relative, Path path)
{
    return path ? OrNotAPath(CodeOf([&] { FArrToPath(names, relative > 0, path); }), path) : kArgErr;
}

MgErr FPPathType(OrNull<ConstPath> path, PathCode* type)
{
    if (!type)
        return kArgErr;
    // FGetPathType() would tell UNC paths apart, so they are caught before it is asked.
    if (PathTypeCode(path) != kUNCPathCode)
        return FGetPathType(path, type);
    *type = kAbsPathCode;
    return kNoErr;
}

// -- Folders of the installation

static MgErr SpecialFolder(int32_t kind, Path path)
{
    return path ? OrNotAPath(Component<IPaths>::Get().FGetSpecialDir(kind, path), path) : kArgErr;
}

MgErr FPKQLib(Path path) { return SpecialFolder(1, path); }
MgErr FPDefaultFolder(Path path) { return SpecialFolder(21, path); }
MgErr FPTmpDir(Path path) { return path ? OrNotAPath(FTmpDir(&path), path) : kArgErr; }

MgErr FPKQPath(OrNull<ConstPath> unitPath, Path result)
{
    if (!result)
        return kArgErr;
    result->AssignFromPath(unitPath);
    return kNoErr;
}
