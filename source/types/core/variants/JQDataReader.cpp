/*
 * Turns a stream of flattened data back into data and descriptors. ReadData hands the work to the
 * type's own reader, which calls back into this class for nested data, and a nesting count stops
 * recursion that goes too deep. Before memory is taken for large counts, TakeRoomFor charges it
 * against a limit and may run a second reader over the remaining bytes without storing their data.
 * Errors are kept in the reader, so callers can test once after several steps.
 */
#include "types/core/variants/JQDataReader.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "platform/StackRoom.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/DataContent.h"
#include "types/core/saved/TMTypeList.h"

JQDataReader::JQDataReader(InputBuf* buffer, uint32_t version, OrNull<const JQContext*> context, const Endianizer* endianizer, int32_t options)
    : BinDataReader(buffer, endianizer), m_options(options), m_ownOptions(std::in_place, nullptr, context, version),
      m_dataOptions(&*m_ownOptions)
{
}

JQDataReader::JQDataReader(JQDataOptions* dataOptions, InputBuf* buffer, const Endianizer* endianizer, int32_t options)
    : BinDataReader(buffer, endianizer), m_options(options), m_dataOptions(dataOptions)
{
}

JQDataReader::JQDataReader(JQDataReader* outer)
    : JQDataReader(outer->m_dataOptions, outer->GetBuffer(), outer->GetEndianizer(), outer->m_options)
{
    m_nesting = outer->m_nesting + 1;
    if (m_nesting > kMaxDataLevels)
        SetError(kCorruptErr);
}

// The old 16-bit form keeps the truth value in its top bit, so 0x8000 gives 1.
uint8_t JQDataReader::ReadBool() { return GetVersion() > kLastBooleanU16Version ? ReadU8() : ReadU16() >> 15; }

int32_t JQDataReader::ReadVariableSizeField()
{
    const int16_t high = ReadI16();
    // A set top bit announces two more bytes: the words 0x8001 and 0x0002 give 1 << 16 | 2 =
    // 65538, while 0x0005 alone is 5.
    return high < 0 ? (high & 0x7FFF) << 16 | ReadU16() : high;
}

TDR JQDataReader::ReadTD()
{
    if (GetVersion() <= kLastOldTDVersion)
        return ReadOldTD();
    if (m_dataOptions->UsesTypeIndices())
        return ReadTDByIndex();
    TDDataReader reader(this);
    const TDR type = reader.ReadOneTypeList();
    SetError(reader.GetError());
    return type;
}

TDR JQDataReader::ReadOldTD()
{
    if (gReadOldTDProc)
        return gReadOldTDProc(this);
    DBG_REPORT(kDAbort, "No callback to read old TD");
    SetError(kNotSupportedErr);
    return TDR();
}

TDR JQDataReader::ReadTDByIndex()
{
    const int32_t index = ReadVariableSizeField();
    const JQDataOptions& options = *m_dataOptions;
    if (GetError())
        return TDR();
    // Index 0 stands for no type, so index 1 is entry 0 of the list. While indices are collected
    // they are just recorded, zeros included, and the result is null.
    if (options.collectIndices)
        SetError(CodeOf([&] { return m_dataOptions->collectedIndices.push_back(index), kNoErr; }));
    else if (index && options.sharedTypes && !options.noTypes)
        return TDR(options.sharedTypes->GetTD(index - 1));
    return TDR();
}

JQDataReaderNesting::JQDataReaderNesting(JQDataReader* reader, int32_t levels) : m_reader(reader), m_levels(levels)
{
    if ((reader->m_nesting += levels) > kMaxDataLevels)
        reader->SetError(kCorruptErr);
}

int32_t JQDataReader::ReadData(const TDR& typeOrNone, OrNull<void*> datum, int32_t count)
{
    const JQDataReaderNesting nesting(this);
    if (!typeOrNone || GetError())
        return 0;
    int32_t size = 0;
    if (const MgErr err = CodeOf([&] { size = WithStackLeft([&] { return typeOrNone.GetTDImpPtr()->ReadData(this, datum, count); }); }))
        SetError(err);
    return size;
}

bool JQDataReader::TakeRoom(double bytes)
{
    if (!m_room)
        m_room = &m_ownRoom.emplace(GetBuffer()->GetSize());
    return m_room->Take(bytes);
}

// Returns true if the data should be checked for completeness before memory is taken for them. From a file only the next bytes
// are in memory, so its readers rely on the limit alone.
bool JQDataReader::MustLookAhead(double room, bool holdsBoundedData)
{
    InputBuf& buffer = *GetBuffer();
    // An enclosing look-ahead has already covered positions before `m_knownTo`, so nested data
    // aren't scanned again at each level. Collecting rules it out too, since the second reader
    // shares the options and would record the indices twice.
    if ((!holdsBoundedData && !RoomForData::IsMuch(room, 0)) || buffer.GetBytesRead() < m_knownTo || m_dataOptions->collectIndices)
        return false;
    const uint32_t left = buffer.GetSize() - buffer.GetBytesRead();
    return (holdsBoundedData || RoomForData::IsMuch(room, left)) && buffer.Has(left);
}

bool JQDataReader::TakeRoomFor(const TDImp& type, int32_t count, OrNull<void (*)(JQDataReader* reader)> passOverRest)
{
    const double room = count * RoomOfDefaultValue(type);
    if (!TakeRoom(room))
        return false;
    if (MustLookAhead(room, passOverRest && HoldsBoundedData(type))) {
        const uint32_t start = GetBuffer()->GetBytesRead(), left = GetBuffer()->GetSize() - start;
        MemInputBuf rest(GetBuffer()->Next(), left);
        // The null datum below makes this a dry run over the same bytes, starting at the current
        // nesting level so that the depth limit strikes at the same place. Unless the bytes run
        // out, this reader's own position doesn't move.
        JQDataReader ahead(m_dataOptions, &rest, GetEndianizer(), m_options);
        ahead.m_nesting = m_nesting;
        ahead.ReadData(TDR(&type), nullptr, count);
        if (passOverRest)
            passOverRest(&ahead);
        MgErr tooShort;
        (void)rest.GetDataPointer(0, tooShort);
        if (tooShort)
            Skip(left + 1);  // makes the buffer report the same error as without looking ahead
        SetError(ahead.GetError());
        m_knownTo = start + rest.GetBytesRead();
    }
    return !GetError();
}
