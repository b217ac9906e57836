// Paths that name files without naming the installation: "<kqlib>/a.kq" lies wherever the engine's folder of unit
// libraries is. And paths that run into container files. Any thread may call.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathRef.h"
#include <vector>

// The kind of file that holds others: kInArchive, kInZip or kInPackedLibrary; 0: none.
using ContainerKind = QuadChar;

// kFoldersOfLinks: which folders a path may be saved below by their marker, as "<userlib>".
constexpr int32_t kFoldersOfLinks = 1;

class DirChain;

struct PathArrayRec {
    int32_t count;
    Path paths[1];
};
using PathArrayHandle = PathArrayRec**;  // null: empty

// Files that hold others.
constexpr QuadChar kInArchive = MakeQuadChar("JQAR"), kInZip = MakeQuadChar("JQZP"), kInPackedLibrary = MakeQuadChar("LIBP");

class IPaths {
public:
    // Strict: only markers that the engine knows; otherwise whatever begins with '<'.
    virtual bool PathIsPseudoPath(OrNull<ConstPath> path, bool strict) { return false; }
    virtual bool DoPseudoPathsMatch(OrNull<ConstPath> a, OrNull<ConstPath> b, OrNull<JQContext*> context) { return false; }
    // In place, with the folders of the context's target.
    virtual MgErr ResolvePseudoPath(OrNull<JQContext*> context, Path* pathInOut) { return kNoErr; }
    // 1: its marker was handled, and the path is a real one now, or not a path when there is no such folder.
    virtual int32_t PseudoPathToPath(Path pathInOut, OrNull<const DirChain*> chain) { return 0; }
    // Rewrites the path in place for a file: with a marker, else relative to the base, else as it is.
    virtual bool PathToPseudoOrRelPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask, OrNull<const DirChain*> chain) { return true; }

    // *out receives the base and the relative path; a bare name and an absolute path stay alone. kMemErr.
    [[nodiscard]] virtual MgErr ResolveRelPathForLinker(ConstPath relative, ConstPath base, Path* out);
    // kArgErr: no path. An index outside of the array means its nearest end.
    [[nodiscard]] virtual MgErr InsertIntoPathArray(PathArrayHandle* array, ConstPath path, ListPosition positionOrEnd);
    virtual void DisposePathArray(OrNull<PathArrayHandle*> array);

    virtual FileExistence FExistsUseContainer(OrNull<ConstPath> path, OrNull<JQContext*> context);  // 0 none, 1 file, 2 folder, also inside containers
    virtual QuadChar FindContainerKind(ConstPath path);  // of the one that the path runs into; 0: none
    // Into the packed library's path and the one inside it; either output may be null. kArgErr: it runs into none.
    virtual MgErr JQLibpDivideJQLibpPath(ConstPath path, OrNull<Path> library, OrNull<Path> inner) { return kArgErr; }

    // Folders in which units are looked for, in this order. A last element "*" takes in all folders below, and "<foundkq>"
    // stands for those where the load in progress found others. The main thread's alone.
    virtual std::vector<PathRef> KQSearchPaths() { return {}; }
    [[nodiscard]] virtual MgErr SetKQSearchPaths(const std::vector<PathRef>& paths) { return kNotSupportedErr; }  // for this run. A last element "*": with all folders below; "<foundkq>": where the load has found others

    // The folder of the installation's libraries, or the chain's.
    [[nodiscard]] virtual MgErr FLibDir(Path out, OrNull<const DirChain*> chain);
    // A special folder by its number: 25 is FLibDir, 23 the disk, 27 the temporary folder.
    // kind: a special folder, as programs number them: 0 to 28. 23 is the disk, 25 the library, 27 the folder for temporary files.
    [[nodiscard]] virtual MgErr FGetSpecialDir(int32_t kind, Path out) { return kNotSupportedErr; }
};
