/*
 * Reads and writes one type descriptor as a flat record in a stream. Both directions hold the
 * whole record in memory, where TDStandardize works on it: before UnflattenTD on reading, after
 * FlattenTDInto on writing. Errors are left in the reader or writer.
 */
#include "types/flat/OldTypeForm.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatStandardize.h"
#include "types/flat/FlatWriter.h"
#include <vector>

static TDR ReadRecord(JQDataReader* reader, uint32_t size)
{
    std::vector<uint8_t> record(size);
    // DoReadOldTD has already consumed the size field, so it is put back to make the record
    // complete. size must be at least 4.
    WriteBE16(record.data(), int32_t(size));
    reader->ReadBytes(record.data() + 2, size - 2);
    if (reader->GetEndianizer()->IsSwapping()) {
        DBG_REPORT(kDWarn, "we can only load TDs from standard form");
        reader->SetError(kNotSupportedErr);
    }
    if (reader->GetError())
        return TDR();
    const MgErr err = TDStandardize(record.data(), size, false, reader->GetVersion());
    const TDR td = err ? TDR() : TDIterReadWrite::UnflattenTD(FlatTD(record.data(), size), reader->GetContext(), reader->GetVersion());
    if (!td)
        reader->SetError(kCorruptErr);
    return td;
}

TDR DoReadOldTD(JQDataReader* reader)
{
    const uint32_t size = reader->ReadU16();
    // A record has at least a size and a type code of 2 bytes each.
    if (size < 4)
        reader->SetError(kCorruptErr);
    if (reader->GetError())
        return TDR();
    TDR td;
    reader->SetError(CodeOf([&] { td = ReadRecord(reader, size); }));
    return td;
}

uint32_t DoWriteOldTD(JQDataWriter* writer, const TDR& type)
{
    if (writer->GetError())
        return 0;
    const uint32_t version = writer->GetVersion(), size = TDIterReadWrite::FlatTDSize(type, version);
    if (!size || size > kMaxFlatSize) {
        writer->SetError(kArgErr);
        return 0;
    }
    MgErr err = kNoErr;
    uint8_t* const record = writer->GetBuffer()->GetDataPointer(size, err);
    if (record && !err)
        err = TDIterReadWrite::FlattenTDInto(record, type, version) ? TDStandardize(record, size, true, version) : kArgErr;
    writer->SetError(err);
    return err ? 0 : size;
}
