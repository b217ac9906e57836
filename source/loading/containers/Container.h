// A file that holds other files: an archive, a zip or a packed library. Paths continue into a container as if it were a
// folder. Main thread.
#pragma once
#include "context/IPaths.h"
#include "files/manager/FileManager.h"

using ReadOnlyMode = FileOpenMode;  // only kFMReadOnly is accepted

constexpr QuadChar kFolderType = MakeQuadChar("hdsk");

// An open container. It is closed when the last pointer to it is deleted. Constructors throw the error from opening the
// file.
class Container {
public:
    Container(QuadChar itsKind, const PathRef& itsPath) : kind(itsKind), path(itsPath) {}
    virtual ~Container() = default;
    Container(const Container&) = delete;
    Container& operator=(const Container&) = delete;

    const QuadChar kind;  // kind of the file on the disk, which may contain this container
    const PathRef path;   // path of the container's file

    // These take a path relative to the container, and return kNotFoundErr if there is no such file.
    [[nodiscard]] virtual MgErr GetInfo(const PathRef& inside, CFInfoRec* info) = 0;    // type, creator and dates
    [[nodiscard]] virtual MgErr Read(const PathRef& inside, UHandle* newContents) = 0;  // the caller owns the new handle
    [[nodiscard]] virtual MgErr Open(const PathRef& inside, int32_t* refnum);           // as a resource file
    // Returns an invalid path if there is no such item.
    virtual PathRef PathOfItem(const std::string& qualifiedName) const { return PathRef(); }
};
