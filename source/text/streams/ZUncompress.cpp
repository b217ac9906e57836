#include "text/streams/ZUncompress.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/streams/OutputBuf.h"
#include <algorithm>
#include <atomic>
#include <zlib.h>

namespace {
struct Block {
    const uint8_t* stream;
    uint32_t streamSize;
    uint32_t plainSize;

    // Returns false if no stream of this size could contain as much data as the block claims. Call before memory is allocated for the data.
    bool CanHoldPlainData() const { return plainSize <= streamSize * uint64_t(1032); }
};
}  // namespace

static MgErr ReadHeader(const void* bytes, uint32_t size, Block& block)
{
    if (size < 4)
        return kCorruptErr;
    block = {static_cast<const uint8_t*>(bytes) + 4, size - 4, ReadBE32(bytes)};
    return kNoErr;
}

namespace {
// zlib gets slow when the buffer has less room left than its longest piece takes. That would concern most of a small block, so
// small blocks are unpacked into `room`, which is longer.
struct Stream : z_stream {
    static constexpr uint32_t kLongestPiece = 258, kSmallBlock = 8192;
    Stream() : z_stream{} {}
    alignas(16) Bytef room[kSmallBlock + kLongestPiece];
};
}  // namespace

// A stream that is kept for the next block. Preparing a stream takes longer than unpacking most
// blocks, and thousands of program units have several small ones each.
static std::atomic<Stream*> gIdleStream;

static Stream* TakeStream()
{
    if (Stream* const kept = gIdleStream.exchange(nullptr)) {
        (void)inflateReset(kept);  // can only fail for an invalid stream
        return kept;
    }
    auto* const stream = new (std::nothrow) Stream;
    if (stream && inflateInit(stream) == Z_OK)
        return stream;
    delete stream;
    return nullptr;
}

// Keeps the stream for the next block. A stream that stopped in the middle is deleted, because it has allocated far more memory.
static void GiveBack(Stream* stream, bool isSound)
{
    if (Stream* const other = isSound ? gIdleStream.exchange(stream) : stream) {
        (void)inflateEnd(other);
        delete other;
    }
}

// Returns the same results as zlib's uncompress(), which would prepare a new stream each time. An empty block is unpacked into a
// larger buffer, too: this distinguishes between a block that is too long and one that ends early.
static int Inflate(const Block& block, void* out, uint32_t* produced)
{
    Stream* const stream = TakeStream();
    if (!stream)
        return Z_MEM_ERROR;
    const bool isSmall = block.plainSize <= Stream::kSmallBlock;
    stream->next_in = const_cast<Bytef*>(block.stream);
    stream->avail_in = block.streamSize;
    stream->next_out = isSmall ? stream->room : static_cast<Bytef*>(out);
    stream->avail_out = isSmall ? block.plainSize + Stream::kLongestPiece : block.plainSize;
    const int result = inflate(stream, Z_FINISH);
    *produced = uint32_t(stream->total_out);
    if (isSmall)
        MoveBlock(stream->room, out, std::min(*produced, block.plainSize));
    GiveBack(stream, result == Z_STREAM_END);
    if (*produced > block.plainSize)
        return Z_BUF_ERROR;
    if (result == Z_STREAM_END)
        return Z_OK;
    const bool endsEarly = *produced < std::max(block.plainSize, 1u);
    return result == Z_NEED_DICT || (result == Z_BUF_ERROR && endsEarly) ? Z_DATA_ERROR : result;
}

static MgErr Uncompress(const Block& block, void* out, bool checkSize, const char* caller)
{
    uint32_t produced = 0;
    const int result = Inflate(block, out, &produced);
    const char* problem = "unknown error returned by zlib uncompress";
    if (result == Z_OK) {
        if (!checkSize || produced == block.plainSize)
            return kNoErr;
        problem = "Corrupt data - wrong size";
    } else if (result == Z_MEM_ERROR)
        return kMemErr;
    else if (result == Z_BUF_ERROR) {
        if (!checkSize)
            return kArgErr;
        problem = "uncompress returned a Z_BUF_ERROR";
    } else if (result == Z_DATA_ERROR)
        problem = "Corrupt data";
    DBG_REPORT(kDWarnInternal, caller << ": " << problem);
    return kCorruptErr;
}

// Unpacks a block into a new handle, after `header` bytes left for the caller.
static MgErr UncompressToHandle(const void* bytes, uint32_t size, uint32_t header, bool checkSize, UHandle* out)
{
    Block block;
    if (const MgErr err = ReadHeader(bytes, size, block))
        return err;
    if (checkSize && !block.CanHoldPlainData())
        return kCorruptErr;
    if (block.plainSize > UINT32_MAX - header)
        return kMemErr;
    // A checked block must fill all of its memory, so clearing it isn't necessary.
    const UHandle plain = checkSize ? DSNewHandle(block.plainSize + header) : DSNewHClr(block.plainSize + header);
    if (!plain)
        return kMemErr;
    const MgErr err = Uncompress(block, *plain + header, checkSize, "ZUncompressData");
    if (err)
        DSDisposeHandle(plain);
    else
        *out = plain;
    return err;
}

MgErr ZUncompressData(UHandle block, UHandle* newHandle, bool checkSize)
{
    if (!block || !*block || !newHandle)
        return kArgErr;
    *newHandle = nullptr;
    return UncompressToHandle(*block, DSGetHandleSize(block), 0, checkSize, newHandle);
}

MgErr ZUncompressDataChecked(UHandle block, UHandle* newHandle) { return ZUncompressData(block, newHandle, true); }

static MgErr UncompressText(const LStrHandle* in, LStrHandle* out, bool checkSize)
{
    if (!in || !*in || !out)
        return kArgErr;
    UHandle plain;
    if (const MgErr err = UncompressToHandle((**in)->str, (**in)->cnt, kLStrHeader, checkSize, &plain))
        return err;
    const auto text = reinterpret_cast<LStrHandle>(plain);
    (*text)->cnt = DSGetHandleSize(plain) - kLStrHeader;
    if (!*out) {
        *out = text;
        return kNoErr;
    }
    const MgErr err = DSSwapHandles(*out, text);
    DSDisposeHandle(text);
    return err;
}

MgErr ZUncompressLStr(const LStrHandle* filledPackedText, LStrHandle* out) { return UncompressText(filledPackedText, out, true); }
MgErr ZUncompressLStrNoSizeCheck(const LStrHandle* filledPackedText, LStrHandle* out) { return UncompressText(filledPackedText, out, false); }

UnpackedBlock::~UnpackedBlock()
{
    if (m_data != m_room)
        DSDisposePtr(m_data);
}

MgErr UnpackedBlock::Unpack(const void* bytes, uint32_t size)
{
    Block block;
    if (!bytes)
        return kArgErr;
    if (const MgErr err = ReadHeader(bytes, size, block))
        return err;
    if (!block.CanHoldPlainData())
        return kCorruptErr;
    uint8_t* const room = block.plainSize <= sizeof m_room ? m_room : static_cast<uint8_t*>(DSNewPtr(block.plainSize));
    if (!room)
        return kMemErr;
    const MgErr err = Uncompress(block, room, true, "ZUncompressData");
    if (!err) {
        m_data = room;
        m_size = block.plainSize;
    } else if (room != m_room) {
        DSDisposePtr(room);
    }
    return err;
}

MgErr ZDecompressToOutputBuf(UHandle handle, OutputBuf* buffer)
{
    return handle ? ZDecompressToOutputBuf(*handle, DSGetHandleSize(handle), buffer) : kArgErr;
}

MgErr ZDecompressToOutputBuf(const void* bytes, uint32_t size, OutputBuf* buffer)
{
    Block block;
    if (!bytes || ReadHeader(bytes, size, block) || !block.plainSize || !block.streamSize)
        return kArgErr;
    if (!block.CanHoldPlainData())
        return kCorruptErr;
    MgErr err = kNoErr;
    uint8_t* const room = buffer->GetDataPointer(block.plainSize, err);
    return err || !room ? err : Uncompress(block, room, true, "ZDecompressToOutputBuf");
}
