/*
 * Finds the stored bytes of an archived file and unpacks them. GetArchiveData and
 * ArchiveExtractResourceHandle try the three resource types in turn, by id or by name, and wrap
 * the first hit in the matching ArchiveData subclass. ReadArchiveData then asks that object for
 * its size, makes a handle of that size and lets the object write into it. The object holds the
 * resource's handle until it is destroyed, so it must outlive the writing.
 */
#include "loading/containers/ArchiveData.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "text/streams/OutputBuf.h"
#include "text/streams/ZUncompress.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t kSizeWord = 4;

class UncompData final : public ArchiveData {
public:
    using ArchiveData::ArchiveData;
    uint32_t GetSize() const override { return DSGetHandleSize(m_data); }
    MgErr WriteToOutput(OutputBuf* buffer) override
    {
        constexpr uint32_t kPiece = 4096;
        MgErr err = kNoErr;
        // 10000 bytes go out as 4096, 4096 and 1808. A size of 0 skips the loop, so an empty plain
        // file gives kNoErr.
        for (uint32_t done = 0, size = GetSize(); done < size && !err;) {
            const uint32_t count = std::min(kPiece, size - done);
            uint8_t* const out = buffer->GetDataPointer(count, err);
            if (!out)
                break;
            std::memcpy(out, *m_data + done, count);
            done += count;
        }
        return err;
    }
};

// Data without its zero bytes. The size is followed by one bit for each byte, lowest bit first, then by the bytes whose bit is set.
class CompData final : public ArchiveData {
public:
    using ArchiveData::ArchiveData;
    uint32_t GetSize() const override
    {
        const uint32_t stored = DSGetHandleSize(m_data);
        const uint32_t size = stored < kSizeWord ? 0 : ReadBE32(*m_data);
        // A bitmap that doesn't fit means damage: with 9 bytes stored, 5 follow the size word, so
        // a size of 40 passes, while 41 needs 6 and gives 0. With fewer than 4 stored the
        // subtraction wraps, but size is 0 then anyway.
        return BitmapSize(size) <= stored - kSizeWord ? size : 0;
    }
    MgErr WriteToOutput(OutputBuf* buffer) override
    {
        constexpr uint32_t kChunk = 0x100000;  // a multiple of 8
        const uint32_t size = GetSize();
        // GetSize gives 0 for two reasons. If the size word isn't 0, its bitmap didn't fit;
        // otherwise the file is empty or the word is missing.
        if (size == 0)
            return DSGetHandleSize(m_data) >= kSizeWord && ReadBE32(*m_data) ? kCorruptErr : kNotResourceFileErr;
        const uint8_t* const bitmap = *m_data + kSizeWord;
        const uint8_t* next = bitmap + BitmapSize(size);
        const uint8_t* const end = *m_data + DSGetHandleSize(m_data);
        MgErr err = kNoErr;
        // Each chunk must begin at a whole byte of the bitmap, which is why kChunk is a multiple
        // of 8. next runs on from chunk to chunk.
        for (uint32_t done = 0; done < size && !err; done += kChunk) {
            const uint32_t count = std::min(kChunk, size - done);
            uint8_t* const out = buffer->GetDataPointer(count, err);
            if (!err && !Expand(bitmap + done / 8, out, count, &next, end))
                err = kCorruptErr;
        }
        return err;
    }

private:
    // Rounds up without adding first, so that large sizes don't wrap: 9 gives 2, and 0xFFFFFFFF
    // gives 0x20000000.
    static uint32_t BitmapSize(uint32_t size) { return size / 8 + (size % 8 != 0); }

    static bool Expand(const uint8_t* bitmap, OrNull<uint8_t*> out, uint32_t count, const uint8_t** next, const uint8_t* end)
    {
        // With the bitmap byte 0x05 and the stored bytes 7 and 9, a count of 4 gives 7, 0, 9, 0.
        for (uint32_t i = 0; i < count; i++) {
            const bool isStored = bitmap[i / 8] >> (i % 8) & 1;
            if (isStored && *next == end)
                return false;
            const uint8_t byte = isStored ? *(*next)++ : 0;
            if (out)
                out[i] = byte;
        }
        return true;
    }
};

class ZCompData final : public ArchiveData {
public:
    using ArchiveData::ArchiveData;
    uint32_t GetSize() const override { return DSGetHandleSize(m_data) < kSizeWord ? 0 : ReadBE32(*m_data); }
    MgErr WriteToOutput(OutputBuf* buffer) override
    {
        // A size of 0 isn't passed to the decompression. It counts as kArgErr and comes out as
        // kNotResourceFileErr, as does a kArgErr from the decompression itself.
        const MgErr err = GetSize() ? ZDecompressToOutputBuf(m_data, buffer) : kArgErr;
        return err == kArgErr ? kNotResourceFileErr : err;
    }
};

std::unique_ptr<ArchiveData> NewArchiveData(QuadChar type, UHandle data)
{
    if (type == kPlainData)
        return std::make_unique<UncompData>(data);
    if (type == kZeroPackedData)
        return std::make_unique<CompData>(data);
    return std::make_unique<ZCompData>(data);
}

// `get` finds the resource of a type.
template <class Get> MgErr FindArchiveData(std::unique_ptr<ArchiveData>* data, Get get)
{
    MgErr err = kNoErr;
    for (const QuadChar type : {kPlainData, kZeroPackedData, kZlibData}) {
        UHandle handle = nullptr;
        err = get(type, &handle);
        if (!err)
            return CodeOf([&] { *data = NewArchiveData(type, handle); });
    }
    // If all three types fail, this is the error of the last try, that for kZlibData.
    return err;
}

}  // namespace

ArchiveData::~ArchiveData()
{
    ResAttribute attributes = kResNoAttributes;
    if (!RGetAttrs(m_data, &attributes) && !(attributes & kResChanged))
        RRelease(m_data);
}

MgErr GetArchiveData(int32_t refnum, int32_t id, std::unique_ptr<ArchiveData>* data)
{
    return FindArchiveData(data, [&](QuadChar type, UHandle* handle) { return RGet(refnum, type, id, handle); });
}

MgErr ReadArchiveData(ArchiveData* data, UHandle* newContents)
{
    *newContents = nullptr;
    const uint32_t size = data->GetSize();
    AutoDSHandle<UHandle> handle(DSNewHandle(size));
    if (!handle)
        return kMemErr;
    StaticOutputBuf buffer(*handle.Get(), size);
    const MgErr err = data->WriteToOutput(&buffer);
    if (!err)
        *newContents = handle.Detach();
    return err;
}

MgErr ArchiveExtractResourceHandle(int32_t refnum, ConstPStr name, UHandle* newContents)
{
    *newContents = nullptr;
    std::unique_ptr<ArchiveData> data;
    const MgErr err = FindArchiveData(&data, [&](QuadChar type, UHandle* handle) { return RGetNamed(refnum, type, name, handle); });
    return err ? err : ReadArchiveData(data.get(), newContents);
}

MgErr OpenInMemory(AutoDSHandle<UHandle>* contents, int32_t* refnum)
{
    const MgErr err = ROpenMemFile(*contents, kFMReadOnly, refnum, nullptr, nullptr);
    // The resource file owns the bytes only after success; detaching them earlier would leak them
    // after an error.
    if (!err)
        contents->Detach();
    return err;
}

bool HasExamplesResource(int32_t refnum, int32_t id)
{
    UHandle data = nullptr;
    if (RGet(refnum, MakeQuadChar("HLPX"), id, &data))
        return false;
    // Must be worked out before the release, since the data belongs to the resource. Fewer than 4
    // bytes count as none.
    const bool has = DSGetHandleSize(data) >= 4 && ReadBE32(*data) != 0;
    RRelease(data);
    return has;
}
