/*
 * Walks, searches and lists the directory of an archive, a resource made of a header and entries
 * of varying length. ArchiveDirectory::Read loads it and checks the entries' lengths, and must
 * succeed before anything iterates, because the iterator itself checks nothing. Single searches
 * walk the entries from the start; ArchiveIndex keeps a sorted list of places for repeated ones.
 * The entries found lie in the resource's handle and aren't copies.
 */
#include "loading/containers/ArchiveDirectory.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceNames.h"
#include "loading/containers/ArchiveFiles.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <string_view>
#include <utility>

// An entry is followed by its name, one length byte and the characters, and is padded to a
// multiple of 4: a sum of 45 becomes 48, while 44 stays.
uint32_t ADEntrySize(ConstPStr name) { return (sizeof(ADEntry) + 1 + name[0] + 3) & ~3u; }

ArchiveDirectory::Iterator& ArchiveDirectory::Iterator::operator++()
{
    // No entry stores its length, so the step depends on the current name. end() has no address;
    // only the number of entries left ends a loop.
    m_at += ADEntrySize((**this).Name());
    m_left--;
    return *this;
}

// Checks that each entry ends within the data, which comes from a file.
static bool EntriesAreSound(const uint8_t* at, const uint8_t* end, int32_t count)
{
    for (; count > 0; count--) {
        const size_t left = size_t(end - at);
        // The first test makes sure that the name's length byte exists before ADEntrySize reads
        // it. The second includes the padding, so the last entry must be padded as well.
        if (left <= sizeof(ADEntry) || left < ADEntrySize(at + sizeof(ADEntry)))
            return false;
        at += ADEntrySize(at + sizeof(ADEntry));
    }
    return true;
}

MgErr ArchiveDirectory::Read(int32_t refnum)
{
    UHandle handle = nullptr;
    if (const MgErr err = RGet(refnum, kArchiveDirectory, 0, &handle))
        return err;
    const uint32_t size = DSGetHandleSize(handle);
    m_handle = handle;
    // The order matters: Count() reads the header, so the size has to be checked first.
    return size >= sizeof(ArchiveHeader) && EntriesAreSound(*handle + sizeof(ArchiveHeader), *handle + size, Count()) ? kNoErr : kCorruptErr;
}

uint32_t ArchiveDirectory::UsedSize() const
{
    uint32_t size = sizeof(ArchiveHeader);
    for (const ADEntry& entry : *this)
        size += ADEntrySize(entry.Name());
    return size;
}

QuadChar ADEntryType(const ADEntry& entry)
{
    constexpr QuadChar kOldLibraryType = 0x974C4942;
    return entry.type == kOldLibraryType ? MakeQuadChar("CLIB") : entry.type;
}

template <class Matches> static ADEntry* FindEntry(int32_t refnum, Matches matches)
{
    ArchiveDirectory directory;
    if (directory.Read(refnum))
        return nullptr;
    // The entry found outlives the local directory object, which doesn't release the handle.
    for (ADEntry& entry : directory)
        if (matches(entry))
            return &entry;
    return nullptr;
}

ADEntry* GetADEntryForName(int32_t refnum, ConstPStr name)
{
    return FindEntry(refnum, [name](const ADEntry& entry) { return PStrEqual(entry.Name(), name); });
}

ADEntry* GetADEntryForID(int32_t refnum, int32_t id)
{
    return FindEntry(refnum, [id](const ADEntry& entry) { return entry.id == id; });
}

MgErr FileInArcRefNum(int32_t refnum, ConstPStr name, OrNull<QuadChar*> type, OrNull<int32_t*> id, OrNull<int32_t*> version)
{
    // -1 stays if the file isn't found; type and version are then left as they were.
    if (id)
        *id = -1;
    const ADEntry* const entry = GetADEntryForName(refnum, name);
    if (!entry)
        return kNotFoundErr;
    if (type)
        *type = ADEntryType(*entry);
    if (id)
        *id = entry->id;
    if (version)
        *version = int32_t(entry->version);
    return kNoErr;
}

static std::string_view NameAt(UHandle directory, uint32_t place)
{
    const ConstPStr name = reinterpret_cast<const ADEntry*>(*directory + place)->Name();
    return {reinterpret_cast<const char*>(name + 1), name[0]};
}

const ADEntry* ArchiveIndex::Find(int32_t refnum, ConstPStr name)
{
    // The first search just walks the directory; sorting pays only from the second on.
    if (!std::exchange(m_wasSearched, true))
        return GetADEntryForName(refnum, name);
    UHandle current = nullptr;
    if (RGet(refnum, kArchiveDirectory, 0, &current))
        return nullptr;
    const auto nameAt = [=](uint32_t place) { return NameAt(current, place); };
    // Entries are only ever added, so their number tells whether there are others.
    const auto isSorted = [&] { return int32_t(m_entries.size()) == reinterpret_cast<const ArchiveHeader*>(*current)->count; };
    // Another handle or another number of entries means that the sorted places are out of date,
    // and they are collected anew.
    if (current != m_directory || !isSorted()) {
        ArchiveDirectory directory;
        if (directory.Read(refnum))
            return nullptr;
        m_entries.clear();
        // Offsets stay right if the handle's block moves, as pointers wouldn't.
        for (ADEntry& entry : directory)
            m_entries.push_back(uint32_t(reinterpret_cast<uint8_t*>(&entry) - *current));
        std::ranges::stable_sort(m_entries, {}, nameAt);  // the first of several equal names counts
        m_directory = current;
    }
    const std::string_view wanted(reinterpret_cast<const char*>(name + 1), name[0]);
    // With the entries b, a, a the sorted places are those of the second, third and first. A
    // search for a stops at the second entry, the same that GetADEntryForName finds.
    const auto found = std::ranges::lower_bound(m_entries, wanted, {}, nameAt);
    return found != m_entries.end() && nameAt(*found) == wanted ? reinterpret_cast<const ADEntry*>(*current + *found) : nullptr;
}

MgErr ArcGetInfoRefNum(int32_t refnum, OrNull<const ADEntry*> entry, CFInfoRec* info)
{
    // Null is accepted so that the result of a search can be passed on unchecked.
    if (!entry)
        return kNotFoundErr;
    *info = {};
    info->type = ADEntryType(*entry);
    info->creator = kArchiveCreator;
    info->created = ArcEntryCreateDate(entry, refnum);
    info->modified = ArcEntryModDate(entry, refnum);
    return kNoErr;
}

MgErr ArcGetEntryFlags(int32_t refnum, ConstPStr name, int32_t* flags)
{
    const ADEntry* const entry = GetADEntryForName(refnum, name);
    if (!entry)
        return kNotFoundErr;
    *flags = int32_t(entry->flags);
    return kNoErr;
}

// -- Listing

static QuadChar ListedTypeOf(const ADEntry& entry, int32_t options)
{
    const QuadChar type = ADEntryType(entry);
    // Only units and controls can turn out to be templates. With the option, a JQIN entry whose
    // name gives sKQN is listed as sKQN, and one whose name gives neither template type stays
    // JQIN.
    if (!(options & kListTypesOfResourceFiles) || (type != kUnitFileType && type != kControlFileType))
        return type;
    const QuadChar byName = PStrHasRezExt(entry.Name());
    return byName == MakeQuadChar("sKQN") || byName == MakeQuadChar("sQCC") ? byName : type;  // templates
}

static bool Fits(ConstPStr name, OrNull<ConstPStr> pattern) { return !pattern || FStrFitsPat(pattern + 1, name + 1, pattern[0], name[0]); }

MgErr ArchiveDirList(int32_t refnum, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details, ListingOrder order,
                     int32_t options, OrNull<ConstPStr> pattern)
{
    ArchiveDirectory directory;
    if (const MgErr err = directory.Read(refnum))
        return err;
    return CodeOf([&] {
        std::vector<ContainedFile> files;
        for (const ADEntry& entry : directory)
            if (Fits(entry.Name(), pattern))
                files.push_back({StdStringFromPStr(entry.Name()),
                                 {ListedFlags(kListedFile | kListedHasType | int32_t(entry.flags & kListedTopLevel)), ListedTypeOf(entry, options), entry.id}});
        // Names are compared here without their case, unlike in the searches above, which tell a
        // from A.
        SortListing(&files, order, [](const std::string& a, const std::string& b) { return StdStringCompareNoCase(a, b) < 0; });
        return StoreListing(files, names, records, details);
    });
}

MgErr ArcRefNumDirList(int32_t refnum, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details, ListingOrder order,
                       int32_t options)
{
    return ArchiveDirList(refnum, names, records, details, order, options, nullptr);
}
