#include "loading/containers/Zip.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/resources/ResourceManager.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>
#include <minizip/unzip.h>
#include <optional>
#include <utility>

bool IsZipExtension(const std::string& name) { return PathRef::GetExtension(name) == "zip"; }

// -- Where the bytes come from

// Reads through the engine's own file system, whose paths and files other libraries can't use.
namespace {
struct FileReader {
    static voidpf Open(voidpf, const void* path, int)
    {
        File file = nullptr;
        const MgErr err = FMOpen(&file, static_cast<ConstPath>(path), kFMReadOnly, kFMDenyNone);
        if (err == kMemErr)
            errnoSet(ENOMEM);
        return err ? nullptr : file;
    }
    static uLong Read(voidpf, voidpf file, void* buffer, uLong count)
    {
        int32_t read = 0;
        (void)FMRead(static_cast<File>(file), int32_t(std::min<uLong>(count, INT32_MAX)), &read, buffer);  // errors show as too few bytes
        return uLong(read);
    }
    static uLong Write(voidpf, voidpf, const void*, uLong) { return 0; }
    static ZPOS64_T Tell(voidpf, voidpf file)
    {
        int64_t position = -1;
        (void)FMTell64(static_cast<File>(file), &position);
        return ZPOS64_T(position);
    }
    static long Seek(voidpf, voidpf file, ZPOS64_T offset, int origin)
    {
        constexpr FileSeekMode kModes[] = {kFMFromStart, kFMFromCurrent, kFMFromEnd};
        return origin < 0 || origin > 2 || FMSeek64(static_cast<File>(file), int64_t(offset), kModes[origin]) ? -1 : 0;
    }
    static int Close(voidpf, voidpf file) { return FMClose(static_cast<File>(file)); }
    static int Error(voidpf, voidpf) { return 0; }
};
}  // namespace

struct Zip::MemoryReader {
    static voidpf jq_zip_open_file_func(voidpf memory, const void*, int) { return memory; }
    static uLong jq_zip_read_file_func(voidpf memory, voidpf, void* buffer, uLong count)
    {
        Memory& from = *static_cast<Memory*>(memory);
        const uint32_t read = std::min(uint32_t(count), from.size - from.position);
        std::memcpy(buffer, from.base + from.position, read);
        from.position += read;
        return read;
    }
    static uLong jq_zip_write_file_func(voidpf, voidpf, const void*, uLong) { return 0; }
    static ZPOS64_T jq_zip_tell_file_func(voidpf memory, voidpf) { return static_cast<Memory*>(memory)->position; }
    static long jq_zip_seek_file_func(voidpf memory, voidpf, ZPOS64_T offset, int origin)
    {
        Memory& from = *static_cast<Memory*>(memory);
        const uint32_t starts[] = {0, from.position, from.size};
        if (origin < 0 || origin > 2)
            return -1;
        from.position = std::min(uint32_t(starts[origin] + offset), from.size);  // also catches offsets that wrapped around below 0
        return 0;
    }
    static int jq_zip_close_file_func(voidpf, voidpf) { return 0; }
    static int jq_zip_error_file_func(voidpf, voidpf) { return 0; }
};

// Minizip reports what failed, but not why. It allocates from the system, not from the engine's memory, so errno tells whether memory ran
// out.
static MgErr MemoryErrorOr(MgErr other) { return errnoGet() == ENOMEM ? kMemErr : other; }

MgErr Zip::Open(const void* argument, const zlib_filefunc64_def& functions, MgErr errWithoutZip)
{
    errnoSet(0);
    m_zip = unzOpen2_64(argument, const_cast<zlib_filefunc64_def*>(&functions));
    if (!m_zip)
        return MemoryErrorOr(errWithoutZip);
    const MgErr err = CodeOf([&] { ReadDirectory(); });
    if (err)
        CloseZip();
    return err;
}

MgErr Zip::OpenZipFile(const PathRef& path, ReadOnlyMode mode)
{
    if (mode != kFMReadOnly)
        return kNotSupportedErr;
    if (!IsZipExtension(path.Name()))
        return kArgErr;
    const zlib_filefunc64_def functions{FileReader::Open, FileReader::Read, FileReader::Write, FileReader::Tell,
                                        FileReader::Seek, FileReader::Close, FileReader::Error, nullptr};
    CloseZip();
    return Open(&path, functions, kNotFoundErr);
}

MgErr Zip::OpenZipInMemory(const void* bytesToKeep, uint32_t size)
{
    if (!bytesToKeep || !size)
        return kArgErr;
    CloseZip();
    m_memory = {static_cast<const uint8_t*>(bytesToKeep), 0, size};
    using Reader = MemoryReader;
    const zlib_filefunc64_def functions{Reader::jq_zip_open_file_func, Reader::jq_zip_read_file_func, Reader::jq_zip_write_file_func,
                                        Reader::jq_zip_tell_file_func, Reader::jq_zip_seek_file_func, Reader::jq_zip_close_file_func,
                                        Reader::jq_zip_error_file_func, &m_memory};
    return Open("", functions, kArgErr);
}

static void DescrambleZipResource(uint8_t* data, uint32_t count)
{
    uint32_t running = 0x4A515A50;  // the seed that the packer uses
    for (uint8_t* const end = data + count; data < end; data++) {
        *data ^= uint8_t(running);
        running = std::rotl(running, 1) ^ *data;
    }
}

// The handle still belongs to the file.
static MgErr ReadZipResource(int32_t refnum, UHandle* data)
{
    const bool isReadable = RIsLoaded(refnum, kZipResource, 0);  // the resource has been read before
    const MgErr err = RGet(refnum, kZipResource, 0, data);
    if (!err && !isReadable)
        DescrambleZipResource(**data, DSGetHandleSize(*data));
    return err;
}

MgErr Zip::OpenZipResource(int32_t refnum)
{
    UHandle data = nullptr;
    const MgErr err = ReadZipResource(refnum, &data);
    return err ? err : OpenZipInMemory(*data, DSGetHandleSize(data));
}

MgErr Zip::CloseZip()
{
    void* const zip = std::exchange(m_zip, nullptr);
    m_byName.clear();
    m_entries.clear();
    return !zip || unzClose(zip) == UNZ_OK ? kNoErr : kArgErr;
}

// -- Entries

// Returns null after the last entry, and where the directory is damaged.
static std::optional<ZipEntry> CurrentEntry(void* zip)
{
    constexpr uint32_t kFolderAttribute = 0x10;
    unz_file_info64 info;
    unz64_file_pos place;
    if (unzGetCurrentFileInfo64(zip, &info, nullptr, 0, nullptr, 0, nullptr, 0) != UNZ_OK || unzGetFilePos64(zip, &place) != UNZ_OK)
        return std::nullopt;
    std::string name(info.size_filename, '\0'), comment(info.size_file_comment, '\0');
    if (unzGetCurrentFileInfo64(zip, &info, name.data(), name.size(), nullptr, 0, comment.data(), comment.size()) != UNZ_OK)
        return std::nullopt;
    return ZipEntry{std::move(name),
                    std::move(comment),
                    (info.external_fa & kFolderAttribute) != 0,
                    uint32_t(info.dosDate),
                    uint32_t(info.compression_method),
                    info.uncompressed_size,
                    info.compressed_size,
                    place.pos_in_zip_directory,
                    place.num_of_file};
}

void Zip::ReadDirectory()
{
    unz_global_info64 all;
    if (unzGetGlobalInfo64(m_zip, &all) != UNZ_OK || !all.number_entry)
        return;
    for (int result = unzGoToFirstFile(m_zip); result == UNZ_OK; result = unzGoToNextFile(m_zip)) {
        std::optional<ZipEntry> entry = CurrentEntry(m_zip);
        if (!entry)
            break;
        m_entries.push_back(std::move(*entry));
    }
    for (const ZipEntry& entry : m_entries)
        m_byName.emplace(entry.name, &entry);
}

const ZipEntry* Zip::Find(const std::string& name) const
{
    const auto found = m_byName.find(name);
    return found == m_byName.end() ? nullptr : found->second;
}

MgErr Zip::ReadCurrentEntry(uint8_t* out, uint32_t size)
{
    uint32_t done = 0;
    while (done < size) {
        constexpr uint32_t kMost = 1 << 30;  // what minizip can count
        const int read = unzReadCurrentFile(m_zip, out + done, std::min(size - done, kMost));
        if (read <= 0)
            return read ? kMemErr : kCorruptErr;
        done += uint32_t(read);
    }
    return kNoErr;
}

// Tells whether the packed bytes can hold as much as the entry claims, so that a damaged entry gets no memory.
static bool CanHold(const ZipEntry& entry) { return entry.size <= UINT32_MAX && entry.size / 1032 <= entry.packedSize; }

MgErr Zip::Read(const ZipEntry& entry, UHandle* newContents)
{
    *newContents = nullptr;
    if (entry.method != 0 && entry.method != Z_DEFLATED)
        return kNotSupportedErr;
    if (!CanHold(entry))
        return kCorruptErr;
    AutoDSHandle<UHandle> data(DSNewHandle(uint32_t(entry.size)));
    if (!data)
        return kMemErr;
    const unz64_file_pos place{entry.place, entry.number};
    errnoSet(0);
    if (unzGoToFilePos64(m_zip, &place) != UNZ_OK || unzOpenCurrentFile(m_zip) != UNZ_OK)
        return MemoryErrorOr(kIOErr);
    MgErr err = ReadCurrentEntry(*data.Get(), uint32_t(entry.size));
    if (unzCloseCurrentFile(m_zip) == UNZ_CRCERROR && !err)
        err = kCorruptErr;
    if (!err)
        *newContents = data.Detach();
    return err;
}
