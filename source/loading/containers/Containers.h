// Where a file lies: on the disk, or in a container. Main thread; programs may ask for members of packed libraries on any, without
// a context.
#pragma once
#include "loading/containers/Container.h"
#include <memory>

class JQContext;
class LinkIdentity;

// Holds the container open.
struct FilePlace {
    std::shared_ptr<Container> container{};  // null: it lies on the disk, or nowhere
    PathRef path{};                          // inside the container, else the whole one
    FileExistence exists = kNothingThere;
    CFInfoRec info{};                        // of a contained one
    MgErr error = kNoErr;                    // why there is nothing: kNotFoundErr, or what is wrong with the container
    std::shared_ptr<int32_t> opened{};       // the resource file on the disk, until Open hands it out. Null: it isn't open yet

    // The disk comes first here, too. kNotFoundErr; else what opening or reading met.
    [[nodiscard]] MgErr Read(UnsetHandle contents) const;  // in a new handle of the caller
    [[nodiscard]] MgErr Open(int32_t* refnum) const;    // as a resource file
};

// The context, which may be null, knows the application's own file and the packed libraries that are loaded.
FilePlace FindPlace(const PathRef& path, OrNull<JQContext*> context);
// Members of packed libraries are found by their names, too. The identity remembers the kind of place.
FilePlace FindPlace(const LinkIdentity& identity);
// The same for whoever expects a resource file there, and is going to open it: the disk is asked once for both.
FilePlace FindPlaceToOpen(const LinkIdentity& identity);

// The kind of the container that the path runs into, whether it has that file or not. 0: none.
QuadChar FindContainerKind(const PathRef& path);

// kArgErr: it lies on the disk. kNotFoundErr: nowhere. The type may be null.
[[nodiscard]] MgErr FileInContainer(const PathRef& path, OrNull<QuadChar*> type);

// A load reads many files of few containers, so the last ones stay open for it.
class PackedContainer;
std::shared_ptr<PackedContainer> OpenPackedLibrary(const PathRef& file);  // throws what it met
void ReleaseContainers();
