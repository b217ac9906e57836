// One open zip container, read from a file, or from memory that its owner keeps until then. Names must match in every
// letter. Main thread.
#pragma once
#include "loading/containers/Container.h"
#include <string_view>
#include <unordered_map>
#include <vector>

constexpr QuadChar kZipResource = MakeQuadChar("JQzp");  // in which resource files hold theirs, scrambled

struct ZipEntry {
    std::string name;
    std::string comment;
    bool isFolder;
    uint32_t date;  // as the zip has it
    uint32_t method;
    uint64_t size, packedSize;
    uint64_t place, number;  // in the directory

    QuadChar Type() const { return isFolder ? kFolderType : PathRef::GetTypeFromExtension(name); }
};

struct zlib_filefunc64_def_s;

class Zip {
public:
    Zip() = default;
    ~Zip() { (void)CloseZip(); }
    Zip(const Zip&) = delete;
    Zip& operator=(const Zip&) = delete;

    // kNotFoundErr: no such file, or no zip. kArgErr: not the name of one. kNotSupportedErr: any mode but reading.
    // kMemErr, too.
    [[nodiscard]] MgErr OpenZipFile(const PathRef& path, ReadOnlyMode mode);
    [[nodiscard]] MgErr OpenZipInMemory(const void* bytesToKeep, uint32_t size);  // kArgErr: no zip
    // Of a resource file that stays open. kResourceNotFoundErr: it has none.
    [[nodiscard]] MgErr OpenZipResource(int32_t refnum);
    MgErr CloseZip();  // kArgErr: its end was damaged
    bool IsOpen() const { return m_zip; }

    // As long as it is open; of a damaged directory as far as it can be read.
    const std::vector<ZipEntry>& Entries() const { return m_entries; }
    const ZipEntry* Find(const std::string& name) const;  // the first of that name, or null

    // Its bytes in a new handle of the caller. kNotSupportedErr: packed in a way that nobody here knows. kIOErr; kMemErr; kCorruptErr.
    [[nodiscard]] MgErr Read(const ZipEntry& entry, UnsetHandle contents);

private:
    struct Memory {
        const uint8_t* base;
        uint32_t position, size;
    };
    struct MemoryReader;
    [[nodiscard]] MgErr Open(const void* argument, const zlib_filefunc64_def_s& functions, MgErr errWithoutZip);
    void ReadDirectory();
    [[nodiscard]] MgErr ReadCurrentEntry(uint8_t* out, uint32_t size);

    void* m_zip = nullptr;
    std::vector<ZipEntry> m_entries;
    std::unordered_map<std::string_view, const ZipEntry*> m_byName;
    Memory m_memory{};
};

bool IsZipExtension(const std::string& name);  // of a file name
