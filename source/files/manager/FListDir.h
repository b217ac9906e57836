// The entries of a folder, sorted by name without regard to case.
#pragma once
#include "core/Flags.h"
#include "files/manager/FileManager.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <vector>

enum ListedFlags : int32_t {
    kListedNothing = 0,
    kListedFile = 0x01,
    kListedHasType = 0x02,
    kListedHidden = 0x08,   // the name begins with a dot
    kListedUnknown = 0x20,  // its information could not be read
};
FLAGS(ListedFlags)
struct ListedType {
    ListedFlags flags;
    QuadChar type;
};
constexpr int32_t kListTypesOfResourceFiles = 1;  // reads the type from each file, not only from its extension

extern "C" {

// Stores the entries in `names` as a count and packed Pascal strings, and in `types` as one ListedType each. Both
// handles must exist, and are unchanged after an error. Returns kNotFoundErr if there is no such folder.
// `options` is kListTypesOfResourceFiles or 0.
OUTSIDE_API [[nodiscard]] MgErr FListDir(DiskPath folder, UHandle names, OrNull<ListedType**> types);
OUTSIDE_API [[nodiscard]] MgErr FListDirOpt(DiskPath folder, UHandle names, OrNull<ListedType**> types, int32_t options);
[[nodiscard]] MgErr FListDirPat(DiskPath folder, UHandle names, OrNull<ListedType**> types, int32_t options, OrNull<ConstPStr> pattern);

}

struct FolderEntry {
    std::string name;
    ListedFlags flags;
    QuadChar type;
};
// Appends the folder's entries to the list, with their types.
[[nodiscard]] MgErr ListFolder(DiskPath folder, int32_t options, std::vector<FolderEntry>* entries);
