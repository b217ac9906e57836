/*
 * Turns a zip's entries into parallel lists: packed names, and optional type records with the same
 * indexes. A resource file is tried as a zip first; if it has no zip resource, the archive listing
 * takes over with the same arguments. The zip's entries are collected, sorted and then stored.
 */
#include "loading/containers/ContainerListing.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/Zip.h"
#include "text/strings/StringUtils.h"
#include <algorithm>

void SortListing(std::vector<ContainedFile>* files, ListingOrder order, bool (*isLess)(const std::string&, const std::string&))
{
    if (order == kOrderAsStored)
        return;
    // False sorts before true, so the group that comes first yields false. With
    // kOrderTopLevelFirst a top-level file gives false and the others true; with kOrderByName
    // every file gives false and the name alone decides.
    const auto group = [order](const ContainedFile& file) {
        const bool isTop = file.type.flags & kListedTopLevel;
        return order == kOrderTopLevelFirst ? !isTop : order == kOrderTopLevelLast && isTop;
    };
    std::stable_sort(files->begin(), files->end(), [&](const ContainedFile& a, const ContainedFile& b) {
        return group(a) != group(b) ? group(a) < group(b) : isLess(a.name, b.name);
    });
}

static uint32_t NamesSize(const std::vector<ContainedFile>& files)
{
    // Each name takes a length byte and at most 255 characters: "ab" and "c" need 4 + 3 + 2 = 9
    // bytes.
    uint32_t size = sizeof(int32_t);
    for (const ContainedFile& file : files)
        size += 1 + std::min<size_t>(file.name.size(), 255);
    return size;
}

MgErr StoreListing(const std::vector<ContainedFile>& files, CPStrHandle names, OrNull<ContainedTypesHandle> records,
                   OrNull<ListedTypesHandle> details)
{
    if (records)
        if (const MgErr err = DSSetHandleSize(records, files.size() * sizeof(ContainedFileType)))
            return err;
    if (details)
        if (const MgErr err = DSSetHandleSize(details, files.size() * sizeof(ListedType)))
            return err;
    if (const MgErr err = DSSetHandleSize(names, NamesSize(files)))
        return err;
    (*names)->count = int32_t(files.size());
    // This points into the handle's block, so `names` must not be resized until the loop ends.
    PStr next = (*names)->strings;
    for (size_t i = 0; i < files.size(); i++) {
        uint8_t name[256];
        next = std::copy_n(StdStringToPStr(files[i].name, name), name[0] + 1, next);
        if (records)
            (*records)[i] = files[i].type;
        if (details)
            (*details)[i] = {ListedFlags(files[i].type.flags), files[i].type.type};
    }
    return kNoErr;
}

MgErr ZipDirList(const Zip& zip, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details, ListingOrder order)
{
    return CodeOf([&] {
        std::vector<ContainedFile> files;
        // An entry with a comment counts as top-level. Entries of a zip get the id 0.
        for (const ZipEntry& entry : zip.Entries())
            files.push_back({entry.name, {entry.comment.empty() ? kListedNothing : kListedTopLevel, PathRef::GetTypeFromExtension(entry.name), 0}});
        SortListing(&files, order, [](const std::string& a, const std::string& b) { return a < b; });
        return StoreListing(files, names, records, details);
    });
}

MgErr ContainerRefNumDirList(int32_t refnum, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details,
                             ListingOrder order, int32_t options)
{
    if (!names) {
        DBG_REPORT(kDWarnInternal, "NULL contentsList");
        return kArgErr;
    }
    Zip zip;
    const MgErr err = zip.OpenZipResource(refnum);
    // Only a missing zip leads to the archive. Any other error is returned, so a damaged zip isn't
    // listed as an archive.
    if (err == kResourceNotFoundErr)
        return ArcRefNumDirList(refnum, names, records, details, order, options);
    return err ? err : ZipDirList(zip, names, records, details, order);
}
