// What a container file holds, listed as a folder is.
#pragma once
#include "files/manager/FListDir.h"
#include "text/strings/CPStr.h"
#include <string>
#include <vector>

// Handles that get a record for each file.
struct ContainedFileType;
using ContainedTypesHandle = ContainedFileType**;
using ListedTypesHandle = ListedType**;

constexpr auto kListedTopLevel = ListedFlags(0x10);  // beside ListedFlags

// Listings are sorted by name, and these may come before or behind all others.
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

// Every order but the four above is that by name.
void SortListing(std::vector<ContainedFile>* files, ListingOrder order, bool (*isLess)(const std::string&, const std::string&));

// Each handle but names may be null; all get one record for each file. kMemErr.
[[nodiscard]] MgErr StoreListing(const std::vector<ContainedFile>& files, CPStrHandle names, OrNull<ContainedTypesHandle> records,
                                 OrNull<ListedTypesHandle> details);

// Of an open resource file: its zip, else its archive. Options as for FListDirOpt; the order is a ListingOrder.
[[nodiscard]] MgErr ContainerRefNumDirList(int32_t refnum, CPStrHandle names, OrNull<ContainedTypesHandle> records,
                                           OrNull<ListedTypesHandle> details, ListingOrder order, ListOptions options);
class Zip;
[[nodiscard]] MgErr ZipDirList(const Zip& zip, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details,
                               ListingOrder order);
