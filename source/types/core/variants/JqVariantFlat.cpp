/*
 * Writes, measures, reads and skips the flattened form of variants. WriteJqVariant starts a record
 * with a length or a version, depending on the writer's version, and WriteParts adds the rest.
 * ReadRecord interprets that start and sets the version under which Read and PassOverJqVariant
 * take the parts. Both must follow the order in WriteParts, so a change of the format concerns all
 * three.
 */
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/DataDepth.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/SizedWriting.h"
#include "types/core/TDHooks.h"
#include "types/kinds/numbers/TDVoid.h"

// Before type lists, a record began with its length instead of its version.
static constexpr uint32_t kVersionOfLengthRecords = 0x07108001, kLengthSize = 4;

static void WriteParts(JQDataWriter* writer, const JqVariant& variant)
{
    writer->WriteTD(variant.GetType());
    if (variant.GetData())
        writer->WriteData(variant.GetType(), variant.GetData(), 1);
    // The count is written even if it is 0, because the readers expect it in each record.
    writer->WriteI32(int32_t(variant.GetAttributes().size()));
    for (const auto& [name, value] : variant.GetAttributes()) {
        // WriteData takes the address of a datum, and here the datum is the pointer itself. It is
        // null for an empty attribute.
        const JqVariant* const nested = value.get();
        writer->WriteLStrFromNarrow(name);
        writer->WriteData(GetJqVariantTD(), &nested, 1);
    }
}

uint32_t WriteJqVariant(JQDataWriter* writer, OrNull<const JqVariant*> variant)
{
    if (writer->GetError())
        return 0;
    static const JqVariant& none = *new JqVariant;
    const JqVariant& written = variant ? *variant : none;
    // The buffer may already hold other data, so the result is a difference. It includes the
    // leading length or version.
    const uint32_t start = writer->GetBuffer()->GetBytesWritten();
    if (writer->GetVersion() <= kLastOldTDVersion) {
        WriteBehindLength(writer, kLengthSize, [&] { WriteParts(writer, written); });
    } else {
        writer->WriteU32(writer->GetVersion());
        WriteParts(writer, written);
    }
    return writer->GetBuffer()->GetBytesWritten() - start;
}

uint32_t MeasureJqVariant(JQDataWriter* writer, OrNull<const JqVariant*> variant)
{
    return MeasureWriting(writer, [&] { WriteJqVariant(writer, variant); });
}

// Returns true for versions from 8.0 on, whatever their stage.
static bool IsVersion(uint32_t stamp)
{
    // For 0x08008000, major is 0 * 10 + 8 = 8 and stage is 8, which makes it a version. For 100,
    // major is 0, so ReadRecord takes it as a length.
    const uint32_t major = (stamp >> 28) * 10 + (stamp >> 24 & 15), stage = stamp >> 12 & 15;
    return major > 7 && stage >= 2 && stage <= 8 && stage % 2 == 0;
}

// Calls readParts() with the version that the record states.
template <class ReadParts> static MgErr ReadRecord(JQDataReader* reader, ReadParts readParts)
{
    const uint32_t stamp = reader->ReadU32();
    if (const MgErr err = reader->GetError())
        return err;
    const bool hasVersion = reader->GetVersion() > kLastOldTDVersion && IsVersion(stamp);
    // The count of attributes alone takes four bytes, so a smaller length can't be right.
    if (!hasVersion && stamp < kLengthSize)
        return kCorruptErr;
    // Must live until readParts has returned, since the layout of the parts depends on the
    // reader's version.
    const JQDataReaderVersionScope scope(reader, hasVersion ? stamp : kVersionOfLengthRecords);
    return readParts();
}

MgErr JqVariant::Read(JQDataReader* reader)
{
    JqVariant read;
    const MgErr err = ReadRecord(reader, [&] {
        const MgErr valueErr = read.ReadValue(reader);
        return valueErr ? valueErr : read.ReadAttributes(reader);
    });
    // Checked before the swap, so that a record nested too deep leaves this variant as it was. The
    // former contents go away with `read`.
    if (err || read.m_levels > kMaxLevelsInVariant)
        return err ? err : kCorruptErr;
    Swap(read);
    return kNoErr;
}

static void PassOverAttributes(JQDataReader* reader)
{
    int32_t left = reader->ReadI32();
    if (left < 0)
        reader->SetError(kCorruptErr);
    // The error test also ends the loop early if the count is larger than the data that follow.
    for (; left > 0 && !reader->GetError(); --left) {
        reader->Skip(reader->ReadU32());
        // Without a destination, ReadData only moves past the value.
        reader->ReadData(GetJqVariantTD(), nullptr, 1);
    }
}

MgErr PassOverJqVariant(JQDataReader* reader)
{
    return ReadRecord(reader, [=] {
        const TDR type = reader->ReadTD();
        if (type && type.DataSize())  // functions have no data, and report an error if asked for their size
            reader->ReadData(type, nullptr, 1);
        PassOverAttributes(reader);
        return reader->GetError();
    });
}

MgErr JqVariant::ReadValue(JQDataReader* reader)
{
    constexpr int32_t kRefuseUnresolvedClasses = 2;
    const TDR type = reader->ReadTD();
    if (const MgErr err = reader->GetError())
        return err;
    const bool hasValue = type && type.DataSize();
    if (hasValue && (reader->GetOptions() & kRefuseUnresolvedClasses) && gTDRContainsUnresolvedForDiagUDClassProc)
        if (const MgErr err = gTDRContainsUnresolvedForDiagUDClassProc(type))
            return err;
    // Comes before the allocation, because the type, and with it the size, is taken from the
    // record.
    if (type && !reader->TakeRoomFor(*type.GetTDImpPtr(), 1, PassOverAttributes)) {
        reader->SetError(kCorruptErr);
        return reader->GetError();
    }
    // The new datum isn't given its default value, which would be overwritten. Default values
    // of classes can be very large, and a type can hold many.
    if (hasValue && !(m_data = DSNewPClr(uint32_t(type.DataSize()))))
        return kMemErr;
    // Set before the data are read, so that even a value read halfway has the type needed to
    // release it. The cleared memory leaves null in handles not yet reached.
    m_type = type ? type : GetVoidTD();
    if (m_data) {
        reader->ReadData(type, m_data, 1);
        // Only now are the variants inside the value known, so their levels can't be counted
        // earlier.
        m_valueLevels = LevelsOfVariants(*type.GetTDImpPtr(), m_data);
        NoteLevels(m_valueLevels);
    }
    return reader->GetError();
}

// Reads a name straight from the buffer. The reader's string functions allocate before they
// check the length, which is too costly for a name.
static std::string ReadName(JQDataReader* reader)
{
    const uint32_t length = reader->ReadU32();
    MgErr err = reader->GetError();
    const uint8_t* const text = err || !length ? nullptr : reader->GetBuffer()->GetDataPointer(length, err);
    // Hands a failure of the buffer back to the reader, whose error ends the loop in
    // ReadAttributes.
    reader->SetError(err);
    return text ? std::string(text, text + length) : std::string();
}

MgErr JqVariant::ReadAttributes(JQDataReader* reader)
{
    int32_t left = reader->ReadI32();
    if (left < 0)
        return kCorruptErr;
    // Strings and the map can throw when memory is short; CodeOf turns that into an error code.
    return CodeOf([&] {
        for (; left > 0 && !reader->GetError(); --left) {
            std::string name = ReadName(reader);
            JqVariant* value = nullptr;
            reader->ReadData(GetJqVariantTD(), &value, 1);
            // Takes ownership at once, since the insertion below can throw.
            std::unique_ptr<JqVariant> owned(value);
            NoteLevels(value ? value->m_levels : 0);
            // If a name occurs twice, the later value replaces the earlier one, which is deleted.
            m_attributes[std::move(name)] = std::move(owned);
        }
        return reader->GetError();
    });
}
