// A descriptor as a record of a type list: its size, its typedef, the type code with flags, the data of its kind, and its label.
#include "core/DebugStream.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/saved/KnownRecords.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/descriptors/TDTypeFactory.h"

static constexpr uint32_t kLastVersionWithoutFixedPoint = 0x08208002;
static constexpr uint32_t kLastVersionWithOldTypedefSize = 0x08608001;
static constexpr uint32_t kLastVersionWithoutGeneric = 0x09001FFF;

// The type code word: the type code in the low byte, and these flags.
static constexpr uint16_t kWordLabel = 0x4000;  // a label follows the data of the kind
static constexpr uint16_t kWordBoolean = 0x0100;
static constexpr uint16_t kWordEphemeral = 0x0200;
static constexpr uint16_t kWordGeneric = 0x0400;
static constexpr struct {
    uint16_t bit;
    uint32_t flag;  // the descriptor's flag for this bit
} kWordFlags[] = {
    {kWordBoolean, kTDBoolean}, {kWordEphemeral, kTDEphemeral}, {kWordGeneric, kTDGeneric}, {0x0800, kTDArray}, {0x8000, kTDMark},
};

static uint16_t SavedTypeCode(const TDImp& td, const JQDataOptions& options)
{
    if (td.GetTypeCode() != kTCFixedPoint || options.version > kLastVersionWithoutFixedPoint)
        return td.GetTypeCode();
    if (options.lossNotifier)
        options.lossNotifier->DataLost(1);
    return kTCFloat64;
}

static uint16_t TypeCodeWord(const TDImp& td, bool hasLabel, const JQDataOptions& options)
{
    uint16_t word = SavedTypeCode(td, options) | (hasLabel ? kWordLabel : 0);
    uint16_t left = td.IsBool() ? 0 : kWordBoolean;  // flags that aren't saved
    if (word == kTCFunction)
        left |= kWordEphemeral;
    if (options.version <= kLastVersionWithoutGeneric)
        left |= kWordGeneric;
    for (const auto& [bit, flag] : kWordFlags)
        if (td.HasFlag(flag))
            word |= bit & ~left;
    return word;
}

static uint32_t FlagsOfWord(uint16_t word)
{
    if (uint8_t(word) != kTCBoolean)
        word &= ~kWordBoolean;
    uint32_t flags = 0;
    for (const auto& [bit, flag] : kWordFlags)
        if (word & bit)
            flags |= flag;
    return flags;
}

// Writing

// A label whose text was lost counts as no label.
static bool HasText(const TDNameImpPtr& label) { return label && label->GetLabel(); }

// Returns the size that old versions assumed for a typedef: that of a name with one part, padded.
static int32_t TypedefFlatNameSize(const TDTypedefImp& typedefAttr)
{
    return 8 + ((typedefAttr.GetQualifiedName().GetLastPart().size() + 2) & ~1);
}

// Returns the difference between the whole size of a record with a typedef and the inner size that it states.
static int32_t InnerSizeOffset(const TDTypedefImp& typedefAttr, uint32_t version)
{
    const bool isOld = version <= kLastVersionWithOldTypedefSize;
    return isOld ? TypedefFlatNameSize(typedefAttr) : 4 + typedefAttr.GetQualifiedName().FlatSize();
}

// Adds 2 bytes for each of the two size fields whose size needs the long form.
static int32_t WithWideSizeFields(int32_t size, int32_t innerOffset)
{
    if (TDDataWriter::GetVariableSizeFieldSize(size) == 4)
        size += 2;
    return TDDataWriter::GetVariableSizeFieldSize(size - innerOffset) == 4 ? size + 2 : size;
}

MgErr TDImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    const int32_t found = writer->GetTypeIndex(this);
    if (index)
        *index = found;
    if (found >= 0) {
        *size = 0;
        return kNoErr;
    }
    *size += 4;
    MgErr err = HasText(m_name) ? m_name->GetFlatSizeForSaving(size, writer, nullptr) : kNoErr;
    int32_t typedefSize = 0;
    if (!err && m_typedef)
        err = m_typedef->GetFlatSizeForSaving(&typedefSize, writer, nullptr);
    *size = WithWideSizeFields(*size + typedefSize, m_typedef ? InnerSizeOffset(*m_typedef, writer->GetVersion()) : INT32_MAX);
    return err;
}

// Writes the typedef's part, which comes before the plain record. That record starts with its own size.
static MgErr WriteTypedef(const TDTypedefImp& typedefAttr, int32_t size, TDDataWriter* writer)
{
    writer->WriteU16(kTCTypedef);
    const MgErr err = typedefAttr.FlattenTDPartsForSaving(writer);
    writer->WriteVariableSizeField(size - InnerSizeOffset(typedefAttr, writer->GetVersion()));
    return err;
}

MgErr TDImp::FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const
{
    const uint32_t start = writer->GetBuffer()->GetBytesWritten();
    int32_t size = 0;
    int32_t found = -1;
    if (const MgErr err = GetFlatSizeForSaving(&size, writer, &found))
        return err;
    if (index)
        *index = found;
    if (found >= 0)
        return kNoErr;

    writer->WriteVariableSizeField(size);
    MgErr err = m_typedef ? WriteTypedef(*m_typedef, size, writer) : kNoErr;
    const uint16_t word = TypeCodeWord(*this, HasText(m_name), *writer->GetDataOptions());
    writer->WriteU16(word);
    if (!err)
        err = FlattenTDPartsForSaving(writer);
    if (!err && HasText(m_name))
        err = m_name->FlattenTDPartsForSaving(writer);
    const uint32_t written = writer->GetBuffer()->GetBytesWritten() - start;
    if (!err && !writer->GetError() && written != uint32_t(size) && word != kTCFunction)
        DBG_REPORT(kDWarn, "We calculated the wrong size.");
    return err;
}

// Reading

static TDImpPtr NewOfKind(TDDataReader* reader, uint8_t typeCode)
{
    TDTypeFactory* const factory = gTypeFactories[typeCode];
    if (!factory) {
        DBG_REPORT(kDWarnInternal, "ConstructEltTD(): type code " << typeCode << " is invalid.");
        reader->SetError(kFailureErr);
        return nullptr;
    }
    MgErr err = kNoErr;
    const TDImpPtr td = factory->CreateNewInstance(reader, typeCode, err);
    reader->SetError(td || err ? err : kFailureErr);
    return td;
}

template <class Attribute> static TDRefPtr<Attribute> ReadAttribute(TDDataReader* reader, Attribute* attribute)
{
    const TDRefPtr<Attribute> held(attribute);
    reader->SetError(held->ConstructAttr(reader));
    return held;
}

static TDImpPtr ReadRecord(TDDataReader* reader, uint16_t word)
{
    TDTypedefImpPtr typedefAttr;
    if (uint8_t(word) == kTCTypedef) {
        typedefAttr = ReadAttribute(reader, new TDTypedefImp(0));
        reader->ReadVariableSizeField();
        word = reader->ReadU16();
    }
    const TDImpPtr td = reader->GetError() ? nullptr : NewOfKind(reader, word);
    if (!td)
        return td;
    reader->SetError(td->ConstructTD(reader));
    td->SetFlags(FlagsOfWord(word));
    td->SetTypedefAttr(typedefAttr);
    const TDNameImpPtr label = word & kWordLabel ? ReadAttribute(reader, new TDNameImp) : nullptr;
    if (HasText(label))
        td->SetNameAttr(label);
    return reader->GetError() ? nullptr : td->CheckIn();
}

const TDImpPtr& UnFlattenListOfTypes(TDDataReader* reader)
{
    const uint32_t start = reader->GetBuffer()->GetBytesRead();
    const int32_t size = reader->ReadVariableSizeField();
    const uint16_t word = reader->ReadU16();
    if (!gEnableFlatTypeCache) {
        const KnownRecord record(reader, start + size, word);
        TDImpPtr td = record.Find();
        if (!td) {
            td = ReadRecord(reader, word);
            record.Remember(td);
        }
        return reader->AddType(td);
    }
    InterfaceFlatCache cache(reader, start + size, word);
    TDImpPtr td = cache.LookUpFlatData();
    if (!td) {
        reader->ForgetReferences();  // the cache look-up has followed some references already
        td = ReadRecord(reader, word);
        cache.Remember(td);
    }
    return reader->AddType(td);
}
