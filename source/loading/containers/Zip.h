// Reads a zip from a file or from memory, which the caller must keep until the zip is closed. Names are compared with
// their case. Main thread.
#pragma once
#include "loading/containers/Container.h"
#include <string_view>
#include <unordered_map>
#include <vector>

constexpr QuadChar kZipResource = MakeQuadChar("JQzp");  // holds a zip in a resource file, scrambled

struct ZipEntry {
    std::string name;
    std::string comment;
    bool isFolder;
    uint32_t date;  // in the zip's own format
    uint32_t method;
    uint64_t size, packedSize;
    uint64_t place, number;  // position in the zip's directory

    QuadChar Type() const { return isFolder ? kFolderType : PathRef::GetTypeFromExtension(name); }
};

struct zlib_filefunc64_def_s;

class Zip {
public:
    Zip() = default;
    ~Zip() { (void)CloseZip(); }
    Zip(const Zip&) = delete;
    Zip& operator=(const Zip&) = delete;

    // Returns kNotFoundErr if there is no such file or it is no zip, kArgErr if the name isn't that of a zip,
    // kNotSupportedErr for any mode except reading, and kMemErr.
    [[nodiscard]] MgErr OpenZipFile(const PathRef& path, ReadOnlyMode mode);
    [[nodiscard]] MgErr OpenZipInMemory(const void* bytesToKeep, uint32_t size);  // returns kArgErr if it is no zip
    // Opens the zip in a resource file, which must remain open. Returns kResourceNotFoundErr if the file has none.
    [[nodiscard]] MgErr OpenZipResource(int32_t refnum);
    MgErr CloseZip();  // returns kArgErr if the end of the zip was damaged
    bool IsOpen() const { return m_zip; }

    // The entries, valid while the zip is open. If the directory is damaged, those that can be read.
    const std::vector<ZipEntry>& Entries() const { return m_entries; }
    const ZipEntry* Find(const std::string& name) const;  // the first entry of that name, or null

    // Stores the entry's bytes in a new handle, which the caller owns. Returns kNotSupportedErr if the compression
    // method is unknown, kIOErr, kMemErr and kCorruptErr.
    [[nodiscard]] MgErr Read(const ZipEntry& entry, UHandle* newContents);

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

bool IsZipExtension(const std::string& name);  // `name` is a file name
