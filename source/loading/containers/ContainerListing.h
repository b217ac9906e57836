// Lists the files of a container in the same form as those of a folder.
#pragma once
#include "files/manager/FListDir.h"
#include "text/strings/CPStr.h"
#include <string>
#include <vector>

// Handles that receive one record for each file.
struct ContainedFileType;
using ContainedTypesHandle = ContainedFileType**;
using ListedTypesHandle = ListedType**;

constexpr auto kListedTopLevel = ListedFlags(0x10);  // an additional flag for ListedType

// The order of a listing. The last two sort by name, with the top-level files before or behind all others.
enum ListingOrder : int32_t { kOrderAsStored = 0, kOrderByName = 1, kOrderTopLevelFirst = 2, kOrderTopLevelLast = 3 };

struct ContainedFileType {
    ListedFlags flags;
    QuadChar type;
    int32_t id;
};

struct ContainedFile {
    std::string name;
    ContainedFileType type;
};

// Any other value of `order` sorts by name.
void SortListing(std::vector<ContainedFile>* files, ListingOrder order, bool (*isLess)(const std::string&, const std::string&));

// Stores one record for each file in every handle that isn't null. Returns kMemErr.
[[nodiscard]] MgErr StoreListing(const std::vector<ContainedFile>& files, CPStrHandle names, OrNull<ContainedTypesHandle> records,
                                 OrNull<ListedTypesHandle> details);

// Lists the zip of an open resource file or, if there is none, its archive. The options are those of FListDirOpt.
[[nodiscard]] MgErr ContainerRefNumDirList(int32_t refnum, CPStrHandle names, OrNull<ContainedTypesHandle> records,
                                           OrNull<ListedTypesHandle> details, ListingOrder order, int32_t options);
class Zip;
[[nodiscard]] MgErr ZipDirList(const Zip& zip, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details,
                               ListingOrder order);
