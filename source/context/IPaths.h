// Paths that name files independently of the installation: "<kqlib>/a.kq" lies in the engine's folder of unit
// libraries, wherever that is. Also paths that lead into container files. Any thread may call.
#pragma once
#include "components/Component.h"
#include "components/Forward.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathRef.h"
#include <vector>

// A mask for PathToPseudoOrRelPath: which folders a saved path may name by a marker such as "<userlib>".
constexpr int32_t kFoldersOfLinks = 1;

class DirChain;

struct PathArrayRec {
    int32_t count;
    Path paths[1];
};
using PathArrayHandle = PathArrayRec**;  // null means an empty array

// Kinds of container files.
constexpr QuadChar kInArchive = MakeQuadChar("JQAR"), kInZip = MakeQuadChar("JQZP"), kInPackedLibrary = MakeQuadChar("LIBP");

class IPaths {
public:
    // With `strict`, true only for markers that the engine knows; otherwise for any path that begins with '<'.
    virtual bool PathIsPseudoPath(OrNull<ConstPath> path, bool strict) { return false; }
    virtual bool DoPseudoPathsMatch(OrNull<ConstPath> a, OrNull<ConstPath> b, OrNull<JQContext*> context) { return false; }
    // Replaces the marker by the folder of the context's target.
    virtual MgErr ResolvePseudoPath(OrNull<JQContext*> context, Path* pathInOut) { return kNoErr; }
    // Returns 1 if the marker was replaced. The path is then a real one, or "not a path" if there is no such
    // folder.
    virtual int32_t PseudoPathToPath(Path pathInOut, OrNull<const DirChain*> chain) { return 0; }
    // Changes a path to the form saved in files: with a marker if possible, else relative to the base, else
    // unchanged.
    virtual bool PathToPseudoOrRelPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask, OrNull<const DirChain*> chain) { return true; }

    // Stores the base with the relative path appended in *out. Bare names and absolute paths are copied unchanged.
    // Returns kMemErr if memory runs out.
    [[nodiscard]] virtual MgErr ResolveRelPathForLinker(ConstPath relative, ConstPath base, Path* out);
    // Returns kArgErr if path is no path. A position outside the array means its nearest end.
    [[nodiscard]] virtual MgErr InsertIntoPathArray(PathArrayHandle* array, ConstPath path, ListPosition positionOrEnd);
    virtual void DisposePathArray(OrNull<PathArrayHandle*> array);

    // Also finds files and folders inside containers.
    virtual FileExistence FExistsUseContainer(OrNull<ConstPath> path, OrNull<JQContext*> context);
    virtual QuadChar FindContainerKind(ConstPath path);  // kInArchive, kInZip or kInPackedLibrary if the path leads into a container, else 0
    // Splits a path into the packed library's path and the path inside it. Returns kArgErr if it doesn't lead into
    // a packed library.
    virtual MgErr JQLibpDivideJQLibpPath(ConstPath path, OrNull<Path> library, OrNull<Path> inner) { return kArgErr; }

    // Folders in which units are searched for, in this order. If the last element is "*", all folders below are
    // searched, too. "<foundkq>" stands for the folders where the current load has found units. Main thread only.
    // Changes last until the engine stops.
    virtual std::vector<PathRef> KQSearchPaths() { return {}; }
    [[nodiscard]] virtual MgErr SetKQSearchPaths(const std::vector<PathRef>& paths) { return kNotSupportedErr; }

    // Gives the folder of libraries: the chain's, or the installation's if chain is null.
    [[nodiscard]] virtual MgErr FLibDir(Path out, OrNull<const DirChain*> chain);
    // Gives a special folder. kind is a number that programs use, 0 to 28: for example 23 is the disk, 25 the
    // folder of FLibDir, and 27 the folder for temporary files.
    [[nodiscard]] virtual MgErr FGetSpecialDir(int32_t kind, Path out) { return kNotSupportedErr; }
};
