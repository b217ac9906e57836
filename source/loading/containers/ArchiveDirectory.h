// Archives: resource files that hold program units and other files, stored by name. A refnum is that of an open
// archive. Pointers to entries are valid until the archive's directory is changed or released. Main thread.
#pragma once
#include "components/IJQArchive.h"
#include "loading/containers/ContainerListing.h"
#include "platform/OutsideApi.h"
#include <vector>

constexpr QuadChar kArchiveFileType = MakeQuadChar("JQAR");
constexpr QuadChar kArchiveCreator = MakeQuadChar("QRMX");
constexpr QuadChar kArchiveDirectory = MakeQuadChar("ADir");
constexpr QuadChar kUnitFileType = MakeQuadChar("JQIN"), kControlFileType = MakeQuadChar("JQCC");

struct ArchiveHeader {
    uint32_t reserved1;
    QuadChar tag;  // 'adir'
    int32_t version;
    uint32_t reserved2[2];
    int32_t count;
};
constexpr int32_t kArchiveVersion = 2;

// Lists all entries: for (ADEntry& entry : directory).
class ArchiveDirectory {
public:
    class Iterator {
    public:
        Iterator(OrNull<uint8_t*> at, int32_t count) : m_at(at), m_left(count) {}
        ADEntry& operator*() const { return *reinterpret_cast<ADEntry*>(m_at); }
        Iterator& operator++();
        bool operator!=(const Iterator& other) const { return m_left != other.m_left; }

    private:
        uint8_t* m_at;
        int32_t m_left;
    };

    // Returns kResourceNotFoundErr if the file is no archive, and kCorruptErr if the entries are longer than the
    // directory.
    [[nodiscard]] MgErr Read(int32_t refnum);
    UHandle Handle() const { return m_handle; }
    ArchiveHeader* Header() const { return reinterpret_cast<ArchiveHeader*>(*m_handle); }
    Iterator begin() const { return {*m_handle + sizeof(ArchiveHeader), Count()}; }
    Iterator end() const { return {nullptr, 0}; }
    uint32_t UsedSize() const;  // without unused bytes after the last entry

private:
    int32_t Count() const { return Header()->count > 0 ? Header()->count : 0; }

    UHandle m_handle = nullptr;
};

uint32_t ADEntrySize(ConstPStr name);
QuadChar ADEntryType(const ADEntry& entry);  // the entry's type; an old library type is returned as a current one

// These return null if there is no such entry. Names are compared with their case.
ADEntry* GetADEntryForName(int32_t refnum, ConstPStr name);
ADEntry* GetADEntryForID(int32_t refnum, int32_t id);

// Finds many entries of an archive: from the second search on, without reading the whole directory. Throws std::bad_alloc.
class ArchiveIndex {
public:
    const ADEntry* Find(int32_t refnum, ConstPStr name);  // like GetADEntryForName; refnum: always the same

private:
    bool m_wasSearched = false;
    UHandle m_directory = nullptr;    // the one that was sorted
    std::vector<uint32_t> m_entries;  // places of the entries in the directory, by name
};

// These return kNotFoundErr if the archive has no such file.
[[nodiscard]] MgErr FileInArcRefNum(int32_t refnum, ConstPStr name, OrNull<QuadChar*> type, OrNull<int32_t*> id, OrNull<int32_t*> version);
[[nodiscard]] MgErr ArcGetInfoRefNum(int32_t refnum, OrNull<const ADEntry*> entry, CFInfoRec* info);
// *flags receives a sum of ADEntry::Flags.
CPP_API [[nodiscard]] MgErr ArcGetEntryFlags(int32_t refnum, ConstPStr name, int32_t* flags);

// List the files of an archive. The options are those of FListDirOpt.
[[nodiscard]] MgErr ArchiveDirList(int32_t refnum, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details,
                                   ListingOrder order, int32_t options, OrNull<ConstPStr> pattern);
[[nodiscard]] MgErr ArcRefNumDirList(int32_t refnum, CPStrHandle names, OrNull<ContainedTypesHandle> records, OrNull<ListedTypesHandle> details,
                                     ListingOrder order, int32_t options);
