/*
 * Reads binary data from an open file into memory. ReadFileDatum takes one datum and picks the
 * cheapest way its type and byte order allow. ReadBinaryArray takes an array from a byte stream or
 * a run of datalog records: it tries ReadSameCount, checks the arguments, then lets ArrayReader
 * choose between reading in bulk, unpacking old booleans and reading element by element. If the
 * file has fewer elements than requested, the array is shortened, the caller's counts are
 * overwritten and kEndOfFileErr is returned with valid data. An end of file inside data already
 * known to be there becomes kCorruptErr instead. Reading records also moves the refnum's
 * currentRecord.
 */
#include "services/files/FileData.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatBuffer.h"
#include "files/manager/FileBufs.h"
#include "services/files/DatalogIndex.h"
#include "files/manager/FileStream.h"
#include "text/strings/LString.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/texts/TDStringBase.h"
#include <algorithm>
#include <cstring>
#include <numeric>
#include <optional>
#include <vector>

// Up to this size, memory is allocated for whatever the caller asks. Above it the file must have that much data.
constexpr int32_t kUncheckedBytes = 0x100000;

// Turns the end of the file into kCorruptErr, for data that the file itself says it has.
static MgErr PromisedData(MgErr err) { return err == kEndOfFileErr ? kCorruptErr : err; }

// -- One datum. Reading ahead costs more than a string or a number does.

static MgErr ReadBytes(File file, int32_t count, void* to)
{
    // The end of the file keeps its own code, because callers shorten arrays on it; other failures
    // become kIOErr.
    uint32_t read;
    const MgErr err = file->Read(to, uint32_t(count), &read);
    return err && err != kEndOfFileErr ? kIOErr : err;
}

// The string is stored as a 4-byte length in the given byte order, then its characters. The length
// comes from the file, so it is checked before memory is allocated for it.
static MgErr ReadString(File file, LStrHandle* string, const Endianizer* order)
{
    uint8_t bytes[4];
    if (const MgErr err = ReadBytes(file, sizeof bytes, bytes))
        return err;
    const int32_t length = order->ReadALong(bytes);
    // Starting with the length itself lets strings up to kUncheckedBytes pass the check below
    // without asking for the file's size. A longer one is compared with the bytes that follow its
    // length.
    int64_t left = length;
    if (length > kUncheckedBytes)
        if (const MgErr err = BytesLeft(file, &left))
            return err;
    if (length < 0 || length > left)
        return length < 0 ? kFlattenedDataErr : kEndOfFileErr;
    const MgErr err = SetLStrHandleSize(string, length);
    return err || !length ? err : ReadBytes(file, length, (**string)->str);
}

static bool IsPlainString(const TDR& type) { return type.IsStringOnly() && TDRStringBase(type).GetSize() == kVariableSize; }

// Measures with a writer that has no buffer and without a datum, so the result holds only for
// types whose flat size doesn't depend on the value. Callers check HasFixedSize first.
static int32_t FlatSizeOfType(const TDR& type, const DataFormat& format)
{
    JQDataWriter writer(nullptr, format.version, format.order);
    return type.FlatDataSize(&writer, nullptr);
}

static MgErr ReadInto(File file, const TDR& type, OrNull<void*> datum, const DataFormat& format)
{
    // The first two ways write straight into the datum, so they need one. A null datum goes on to
    // the general ways below.
    if (datum && IsPlainString(type))
        return ReadString(file, static_cast<LStrHandle*>(datum), format.order);
    if (datum && format.IsAsInMemory() && IsFlatNumericTD(type.GetTDImpPtr().Get())) {
        const MgErr err = ReadBytes(file, type.DataSize(), datum);
        if (err)
            std::memset(datum, 0, size_t(type.DataSize()));  // a number that was read in part is cleared
        return err;
    }
    // Small data of a fixed size are fetched in one exact read: 12 flat bytes take one read of 12.
    // Types of varying size get -1 and, like those above 64 bytes, go through the buffered reader.
    uint8_t bytes[64];
    const int32_t size = HasFixedSize(type) ? FlatSizeOfType(type, format) : -1;
    if (size >= 0 && size <= int32_t(sizeof bytes)) {
        MgErr err = ReadBytes(file, size, bytes);
        if (!err)
            UnflattenDataFromBuffer(bytes, size, type, datum, format.context, &err, format.version, format.order, 0);
        return err;
    }
    FileInputBuf buffer(file);
    JQDataReader reader(&buffer, format.version, format.context, format.order, 0);
    reader.ReadData(type, datum, 1);
    return reader.GetError();
}

// On failure the datum is emptied, since ReadInto may have filled part of it.
MgErr ReadFileDatum(File file, const TDR& type, OrNull<void*> datum, const DataFormat& format)
{
    const MgErr err = ReadInto(file, type, datum, format);
    if (err)
        EmptyDatum(type, datum);
    return err;
}

// -- Arrays

namespace {

using Sizes = std::vector<int32_t>;

// Returns the smallest array of whole rows that holds `total` elements.
Sizes SizesFor(uint32_t total, const int32_t* wanted, uint32_t dimensions)
{
    // Works from the last dimension to the first. With 7 elements and {4, 3} wanted, the last
    // dimension becomes 3 and the first 7 / 3 rounded up, giving {3, 3}. With 2 elements the last
    // dimension takes them both, giving {1, 2}. No elements give 0 in each dimension.
    Sizes sizes(dimensions, total ? 1 : 0);
    uint64_t covered = 1;
    for (uint32_t i = dimensions; i-- > 0 && covered < total;) {
        const uint64_t needed = (total + covered - 1) / covered;
        // This dimension takes whatever remains if it is the first, has no limit (a negative
        // count), or is large enough.
        const bool isLast = i == 0 || wanted[i] < 0 || needed <= uint32_t(wanted[i]);
        sizes[i] = isLast ? int32_t(needed) : wanted[i];
        covered *= uint32_t(sizes[i]);
    }
    return sizes;
}

// Reads one array. Read() sets m_wanted, on which the other reading methods rely. The reader keeps
// references to its two arguments, so both must outlive it.
class ArrayReader {
public:
    ArrayReader(const ArrayToRead& to, const DataFormat& format)
        : m_to(to), m_format(format), m_td(TDRArrayBase(to.type).Imp()), m_element(TDRArrayBase(to.type).GetEltTD()), m_block(*m_td),
          m_sizes(to.counts, to.counts + to.dimensions)
    {
    }
    MgErr Read();

private:
    File Stream() const { return m_to.file->file; }
    MgErr Resize(const Sizes& sizes) { return SetArraySizes(m_td, int32_t(m_to.dimensions), m_to.array, sizes.data()); }
    MgErr EndAfter(uint32_t count);
    MgErr ElementsLeft(int32_t size, int64_t* count);
    // True if the elements lie in the file just as in memory, so that they can be read into the
    // array without conversion.
    bool IsStraight() const { return m_format.IsAsInMemory() && IsFlatArrayTD(m_td, nullptr); }
    MgErr ReadElements(uint32_t count, int32_t size);
    MgErr ReadFewStraight(int32_t size);
    MgErr ReadFixed();
    MgErr ReadPackedBooleans();
    template <class Source> MgErr ReadEach(Source&& source);

    const ArrayToRead& m_to;
    const DataFormat& m_format;
    // Must stay declared before m_block, whose initializer dereferences it.
    const TDArrayBaseImp* m_td;
    TDR m_element;
    ArrayBlock m_block;
    Sizes m_sizes;  // as the caller asked
    int64_t m_wanted = 0;  // number of elements
};
// Stands for a requested count of -1. Since it is larger than what a file usually holds, such a
// request ends like one that was too large: with the real count and kEndOfFileErr.
constexpr int64_t kAllElements = INT32_MAX;

// Reads elements that follow each other in a byte stream.
class StreamElements {
public:
    StreamElements(File file, const DataFormat& format) : m_buffer(file), m_reader(&m_buffer, format.version, format.context, format.order, 0) {}
    bool IsAtEnd()
    {
        // An error doesn't count as the end. Otherwise the array would be shortened as if the file
        // had simply run out.
        MgErr err;
        uint32_t there = 0;
        (void)m_buffer.GetDataPointer(1, err, &there, true);
        return !err && !there;
    }
    MgErr Read(const TDR& type, OrNull<void*> datum)
    {
        m_reader.ReadData(type, datum, 1);
        return m_reader.GetError();
    }
    uint32_t BytesRead() { return m_buffer.GetBytesRead(); }

private:
    // Must stay declared before m_reader, which is constructed with its address.
    FileInputBuf m_buffer;
    JQDataReader m_reader;
};

// Reads records of a datalog, whose index says where each one begins.
class DatalogElements {
public:
    // The index gets the address of this object's own copy of the header, so m_header must be
    // declared before m_index, and the object must not be copied or moved.
    DatalogElements(const UsedFile& file, const DatalogHeader& header, uint32_t end, const DataFormat& format)
        : m_file(file), m_header(header), m_end(end), m_index(file->file, file->records.dataStart, &m_header), m_format(format)
    {
    }
    bool IsAtEnd() const { return m_file->currentRecord >= m_end; }
    MgErr Read(const TDR& type, OrNull<void*> datum)
    {
        if (const MgErr err = GoToRecord(m_file->currentRecord))
            return err;
        const MgErr err = m_stream->Read(type, datum);
        // A record that can't be read stays the current one. The end of the file is an error here,
        // as the index promised the record; passed on unchanged, it would make ReadEach shorten
        // the array.
        m_file->currentRecord += !err;
        return PromisedData(err);
    }

private:
    MgErr GoToRecord(uint32_t record)
    {
        // A block of the index is loaded at the first call and whenever a record is the first of
        // its block. In between, m_places is reused, which relies on records being read in
        // sequence.
        const uint32_t entry = record % kPlacesInBlock;
        if (!m_stream || !entry) {
            m_stream.reset();  // destroyed before the file's position changes
            if (const MgErr err = m_index.ReadLeaf(record, &m_places))
                return err;
        }
        const uint32_t place = m_places[entry];
        // Records that follow each other share one stream, which keeps what it has buffered. If it
        // began at 100 and 40 bytes were used, a record at 140 needs no seek.
        if (m_stream && m_start + m_stream->BytesRead() == place)
            return kNoErr;
        m_stream.reset();
        if (const MgErr err = place < m_file->records.dataStart ? kCorruptErr : SeekPlace(m_file->file, place))
            return err;
        m_start = place;
        m_stream.emplace(m_file->file, m_format);
        return kNoErr;
    }

    const UsedFile& m_file;
    DatalogHeader m_header;
    const uint32_t m_end;
    DatalogIndex m_index;
    const DataFormat& m_format;
    PlaceBlock m_places;
    uint32_t m_start = 0;
    std::optional<StreamElements> m_stream;
};

}  // namespace

// Shortens the array to `count` elements, if the file had fewer than the caller asked for.
MgErr ArrayReader::EndAfter(uint32_t count)
{
    // SizesFor needs the counts as requested, so they are overwritten only at the end. For 7
    // elements of {4, 3} the array becomes {3, 3}, and elements 7 and 8 are reset to the default.
    const Sizes sizes = SizesFor(count, m_to.counts, m_to.dimensions);
    if (const MgErr err = Resize(sizes))
        return err;
    const int32_t total = NArrayElts(int32_t(sizes.size()), sizes.data(), nullptr);
    for (int32_t i = int32_t(count); i < total; i++)  // clears the rest of the last row
        if (const MgErr err = m_element.ResetToDefaultData(m_block.At(*m_to.array, i)))
            return err;
    std::ranges::copy(sizes, m_to.counts);
    // Returned on success too, so callers can pass the result on directly.
    return kEndOfFileErr;
}

// -- Elements of one size

MgErr ArrayReader::ElementsLeft(int32_t size, int64_t* count)
{
    // For a datalog the count comes from its complete records. Finding them reads elsewhere in the
    // file, so the stream is then moved back to the current record, unless none is left.
    if (m_to.ofRecords) {
        DatalogHeader header;
        MgErr err = ReadDatalogHeader(Stream(), &header);
        WholeRecords whole{};
        if (!err)
            err = FindWholeRecords(m_to.file, header, &whole);
        *count = err ? 0 : std::max(int64_t(whole.count) - m_to.file->currentRecord, int64_t(0));
        return *count ? SeekDatalogRecord(m_to.file, 0, kFMFromCurrent) : err;
    }
    int64_t bytes;
    const MgErr err = BytesLeft(Stream(), &bytes);
    *count = bytes / size;
    return err;
}

MgErr ArrayReader::ReadElements(uint32_t count, int32_t size)
{
    // An empty array has no element 0 whose address could be taken.
    if (!count)
        return kNoErr;
    uint8_t* const first = m_block.At(*m_to.array, 0);
    if (IsStraight())
        return FMRead(Stream(), int32_t(count) * size, nullptr, first);
    FileInputBuf buffer(Stream());
    JQDataReader reader(&buffer, m_format.version, m_format.context, m_format.order, 0);
    reader.ReadData(m_element, first, int32_t(count));
    return reader.GetError();
}

// Reads without checking the file's size first: too short a file is noticed when reading.
MgErr ArrayReader::ReadFewStraight(int32_t size)
{
    // A request for all elements doesn't get here, as it exceeds kUncheckedBytes. An element cut
    // off by the end of the file is dropped: 30 bytes of 4-byte elements leave 7.
    MgErr err = Resize(m_sizes);
    int32_t read = 0;
    if (!err && m_wanted)
        err = FMRead(Stream(), int32_t(m_wanted) * size, &read, m_block.At(*m_to.array, 0));
    return err == kEndOfFileErr ? EndAfter(uint32_t(read / size)) : err;
}

MgErr ArrayReader::ReadFixed()
{
    if (!m_to.ofRecords && IsStraight() && m_wanted * m_block.size <= kUncheckedBytes)
        return ReadFewStraight(int32_t(m_block.size));
    const int32_t size = FlatSizeOfType(m_element, m_format);
    // Elements without any bytes can't be counted from the file's size, so a request for all is
    // refused and a definite count just sizes the array. Records are counted by the header and go
    // on.
    if (size <= 0 && !m_to.ofRecords)
        return m_wanted == kAllElements ? kArgErr : Resize(m_sizes);
    int64_t left;
    if (const MgErr err = ElementsLeft(size, &left))
        return err;
    const int64_t count = std::min(left, m_wanted);
    // Both factors fit in 32 bits, so the 64-bit product can't overflow. The reads below take the
    // size as an int32_t.
    if (count * size > INT32_MAX)
        return kMemErr;
    // Only as much memory is allocated as the file can fill, however many elements were requested.
    // ElementsLeft has found these in the file, so running out while reading them is corruption.
    const bool isShort = count < m_wanted;
    MgErr err = Resize(isShort ? SizesFor(uint32_t(count), m_to.counts, m_to.dimensions) : m_sizes);
    if (!err)
        err = PromisedData(ReadElements(uint32_t(count), size));
    if (err)
        return err;
    // Moves on before EndAfter, because the records were read even if there were fewer than
    // requested.
    if (m_to.ofRecords)
        m_to.file->currentRecord += uint32_t(count);
    return isShort ? EndAfter(uint32_t(count)) : kNoErr;
}

// Old byte streams pack 16 booleans into a word, and begin a new word for each row. They are read by the array's own type, which expects
// the sizes in front of them.
MgErr ArrayReader::ReadPackedBooleans()
{
    // Past this point a row has at least one element, so wordsInRow can't be 0 in the divisions
    // below.
    if (!m_wanted)
        return Resize(m_sizes);
    int64_t left;
    if (const MgErr err = BytesLeft(Stream(), &left))
        return err;
    // With rows of 20, each takes 2 words. If 10 bytes are left, those 5 words hold 2 whole rows
    // and 16 elements of a third, 56 in total. The min keeps padding bits from being counted as
    // elements.
    const int64_t row = m_sizes.back() < 0 ? kAllElements : m_sizes.back(), wordsInRow = (row + 15) / 16, words = left / 2;
    const int64_t inFile = words / wordsInRow * row + std::min(words % wordsInRow * 16, row);
    const bool isShort = inFile < m_wanted;
    if (isShort)
        m_sizes = SizesFor(uint32_t(inFile), m_to.counts, m_to.dimensions);
    int32_t overflow = 0;
    const int64_t size = 2 * int64_t(NPackedBoolWords(int32_t(m_sizes.size()), m_sizes.data(), &overflow));
    if (overflow)
        return kMemErr;
    // Builds the flat form in memory: one 4-byte size per dimension, in the file's byte order,
    // then the words.
    const size_t header = 4 * m_sizes.size();
    std::vector<uint8_t> flat(header + size_t(size));  // false is used for the elements that the last row lacks
    for (size_t i = 0; i < m_sizes.size(); i++)
        m_format.order->Write(m_sizes[i], &flat[4 * i]);
    // The last row may be incomplete in the file, so no more is read than is there; the buffer
    // keeps its zeros for the rest.
    MgErr err = size ? FMRead(Stream(), int32_t(std::min(size, 2 * words)), nullptr, &flat[header]) : kNoErr;
    if (!err)
        UnflattenDataFromBuffer(flat.data(), uint32_t(flat.size()), m_to.type, m_to.array, m_format.context, &err, m_format.version, m_format.order, 0);
    if (err)
        return err;
    std::ranges::copy(m_sizes, m_to.counts);
    return isShort ? kEndOfFileErr : kNoErr;
}

// -- Elements that differ in size

template <class Source> MgErr ArrayReader::ReadEach(Source&& source)
{
    // The number of elements isn't known in advance, so they are stored as one long row that grows
    // as needed. Only the last Resize gives the array its requested shape.
    constexpr int64_t kFirstRoom = 1024;
    Sizes room(m_sizes.size(), 1);
    room.back() = 0;
    // The array's current length, read from the sizes at its beginning before the first Resize
    // changes them. Starting with that much room spares a program that reads in a loop repeated
    // growth.
    const int64_t former = m_to.array && *m_to.array ? NArrayElts(int32_t(room.size()), reinterpret_cast<const int32_t*>(**m_to.array), nullptr) : 0;
    MgErr err = kNoErr;
    uint32_t count = 0;
    for (; count < m_wanted && !err; count += !err) {
        if (source.IsAtEnd()) {
            err = kEndOfFileErr;
            break;
        }
        if (count == uint32_t(room.back())) {
            // Doubles the room, up to the requested count. For 5000 elements and a former array of
            // none, it goes 1024, 2048, 4096, 5000.
            room.back() = int32_t(std::min(m_wanted, std::max({2 * int64_t(count), kFirstRoom, former})));
            err = Resize(room);
        }
        if (!err)
            err = source.Read(m_element, m_block.At(*m_to.array, count));
    }
    // An element that the end of the file cut off isn't in `count`, so EndAfter drops it.
    return err == kEndOfFileErr ? EndAfter(count) : err ? err : Resize(m_sizes);
}

MgErr ArrayReader::Read()
{
    int32_t overflow = 0;
    m_wanted = m_sizes[0] < 0 ? kAllElements : NArrayElts(int32_t(m_sizes.size()), m_sizes.data(), &overflow);
    if (overflow)
        return kMemErr;
    if (!m_to.ofRecords && m_format.version <= kLastBooleanU16Version && m_element.IsBool())
        return ReadPackedBooleans();
    if (HasFixedSize(m_element))
        return ReadFixed();
    if (!m_to.ofRecords)
        return ReadEach(StreamElements(Stream(), m_format));
    DatalogHeader header;
    MgErr err = ReadDatalogHeader(Stream(), &header);
    // The header's count is the limit for a definite request; a record cut off midway then gives
    // kCorruptErr. A request for all first finds out how many records are complete.
    WholeRecords whole{header.count, 0};
    if (!err && m_wanted == kAllElements)
        err = FindWholeRecords(m_to.file, header, &whole);
    return err ? err : ReadEach(DatalogElements(m_to.file, header, whole.count, m_format));
}

// Fast path for programs that read numbers in a loop: fills an array that already has the right size. Returns false, with the file's
// position unchanged, if the array has to be read the general way.
static bool ReadSameCount(const ArrayToRead& to, const DataFormat& format)
{
    // The order matters: the pointers are tested here before they are used below. Records are left
    // out because their currentRecord would have to move too.
    if (to.ofRecords || to.dimensions != 1 || !to.counts || !to.array || !*to.array || !to.type.IsArrayOnly() || !format.IsAsInMemory())
        return false;
    const auto& type = static_cast<const TDArrayBaseImp&>(*to.type.GetTDImpPtr());
    const int32_t count = GetDimensionSize(**to.array, 0);
    if (count <= 0 || count != *to.counts || type.NumDims() != 1 || type.GetDimSize(0) != kVariableSize || !IsFlatArrayTD(&type, nullptr))
        return false;
    const ArrayBlock block(type);
    FileStream& stream = *to.file->file;
    // Remembered because a read that fails may have moved the position. The general way then
    // starts over from here and overwrites what was stored.
    const int64_t place = stream.Position();
    uint32_t read;
    if (!stream.Read(block.At(*to.array, 0), uint32_t(count) * block.size, &read))
        return true;
    (void)stream.GoTo(place);
    return false;
}

MgErr ReadBinaryArray(const ArrayToRead& to, const DataFormat& format)
{
    if (ReadSameCount(to, format))
        return kNoErr;
    const TDRArrayBase type(to.type);
    if (!to.counts) {
        DBG_REPORT(kDWarn, "NULL pointer passed in parameter 'dims'");
        return kArgErr;
    }
    if (!type.IsArrayOnly() || type.GetNumDims() != to.dimensions || !to.dimensions || !to.array)
        return kArgErr;
    if (type.GetEltTD().IsArray()) {
        DBG_REPORT(kDWarn, "tdrElt cannot be of array type");
        return kArgErr;
    }
    // Only a one-dimensional array may have a count of 0 or -1.
    for (uint32_t i = 0; i < to.dimensions; i++)
        if (to.counts[i] < (to.dimensions > 1 ? 1 : -1))
            return kArgErr;
    if (type.Imp()->GetCapacity().kind == ArrayCapacity::kVariable)
        return ArrayReader(to, format).Read();
    // A bounded array takes as many elements as it has room for.
    const TDRArray variable(int32_t(to.dimensions), type.GetEltTD());
    // The elements are first read into a temporary array of variable size, then converted to the
    // caller's type. EmptyDatum below must run on failure as well, since the temporary array
    // belongs to this function.
    UHandle array = nullptr;
    ArrayToRead all = {to.file, variable, to.counts, to.dimensions, &array, to.ofRecords};
    const MgErr err = ArrayReader(all, format).Read();
    // After kEndOfFileErr the temporary array holds the elements that were found, so they are
    // still copied. That code then takes precedence over an error from copying.
    const MgErr copyErr = err && err != kEndOfFileErr ? kNoErr : variable.CopyDataConvert(to.type, &array, to.array, 0);
    EmptyDatum(variable, &array);
    return err ? err : copyErr;
}
