// A file that holds others: an archive, a zip or a packed library. Paths run through it as if it were a folder. Main thread.
#pragma once
#include "context/IPaths.h"
#include "files/manager/FileManager.h"

using ReadOnlyMode = FileOpenMode;  // kFMReadOnly; others are refused

constexpr QuadChar kFolderType = MakeQuadChar("hdsk");

// An open one, closed with its last user. Constructors throw what opening the file met.
class Container {
public:
    Container(ContainerKind itsKind, const PathRef& itsPath) : kind(itsKind), path(itsPath) {}
    virtual ~Container() = default;
    Container(const Container&) = delete;
    Container& operator=(const Container&) = delete;

    const QuadChar kind;  // of the one on the disk, which may hold this one
    const PathRef path;   // of its file

    // Each takes the relative path of a file inside. kNotFoundErr: there is none.
    [[nodiscard]] virtual MgErr GetInfo(const PathRef& inside, CFInfoRec* info) = 0;         // type, creator and dates
    [[nodiscard]] virtual MgErr Read(const PathRef& inside, UnsetHandle contents) = 0;          // in a new handle of the caller
    [[nodiscard]] virtual MgErr Open(const PathRef& inside, int32_t* refnum);                // as a resource file
    virtual PathRef PathOfItem(const std::string& qualifiedName) const { return PathRef(); }  // not a path: no such item
};
