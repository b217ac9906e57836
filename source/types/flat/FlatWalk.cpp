/*
 * Steps through flat type records in place, without copying or changing them. FlatTD checks a
 * record's length when it is made, and FlatFields moves an offset through one record and remembers
 * the first failure. A record doesn't say where its label starts, so TDNameLocation lets SkipBody
 * step over everything before it, and WithoutLabel cuts there. Some bodies depend on the version,
 * so a wrong version can put the label in the wrong place.
 */
#include "types/flat/FlatWalk.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "types/core/variants/DataDepth.h"
#include "types/flat/FlatIdentity.h"
#include <bit>

FlatTD::FlatTD(OrNull<const uint8_t*> start, uint32_t room, int32_t level)
{
    if (!start || room < 4 || level > kMaxTypeLevels)
        return;
    // The length includes these two bytes and the type word, hence the minimum of 4. The unsigned
    // cast keeps lengths from 0x8000 on from turning negative.
    const uint32_t size = uint16_t(ReadBE16(start));
    if (size < 4 || size > room)
        return;
    m_start = start;
    m_size = size;
    m_level = level;
}

uint16_t FlatTD::U16(uint32_t offset) const { return Has(offset, 2) ? ReadBE16(m_start + offset) : 0; }
uint32_t FlatTD::U32(uint32_t offset) const { return Has(offset, 4) ? ReadBE32(m_start + offset) : 0; }

ConstPStr FlatTD::PStr(uint32_t offset) const
{
    // The length byte is checked before it is used: a value of 5 needs 6 bytes in the record.
    return Has(offset, 1) && Has(offset, 1 + m_start[offset]) ? m_start + offset : nullptr;
}

FlatTD FlatTD::Part(uint32_t offset) const
{
    // The room is what is left of this record, so an inner record can't reach beyond it. The level
    // grows with each step inwards until the constructor refuses it.
    return Has(offset, 4) ? FlatTD(m_start + offset, m_size - offset, m_level + 1) : FlatTD();
}

FlatTD FlatTD::CutAt(uint32_t offset) const
{
    FlatTD cut = *this;
    // Only the size in this object shrinks. The length word in the data keeps its old value.
    cut.m_size = std::min(m_size, offset);
    return cut;
}

uint32_t FlatFields::Take(uint32_t count)
{
    m_failed = m_failed || !m_record.Has(m_offset, count);
    // UINT32_MAX lies beyond any record, so the accessor that gets it returns 0 or null. The
    // offset stays where the failure happened.
    if (m_failed)
        return UINT32_MAX;
    m_offset += count;
    return m_offset - count;
}

double FlatFields::F64()
{
    // The high half needs its own statement, because C++ doesn't fix the order in which two calls
    // in one expression run.
    const uint64_t high = U32();
    return std::bit_cast<double>(high << 32 | U32());
}

ConstPStr FlatFields::PStr()
{
    const ConstPStr text = m_record.PStr(m_offset);
    return m_record.PStr(Take(text ? 1 + text[0] : UINT32_MAX));
}

ConstPStr FlatFields::PaddedPStr()
{
    const ConstPStr text = m_record.PStr(m_offset);
    // Length 3 takes 4 bytes, and length 4 takes 6 with its padding byte, which must be present as
    // well. A missing string asks for UINT32_MAX bytes, which makes Take fail.
    return m_record.PStr(Take(text ? PaddedPStrSize(text[0]) : UINT32_MAX));
}

FlatTD FlatFields::Part()
{
    // The check of m_failed is needed because the offset stays valid after a failure, and a record
    // could still be found there.
    const FlatTD part = m_failed ? FlatTD() : m_record.Part(m_offset);
    Take(part ? part.Size() : UINT32_MAX);
    return part;
}

void FlatFields::SkipParts(uint32_t count)
{
    for (; count && !m_failed; --count)
        Part();
}

bool FlatFields::AtLabel() const
{
    if (AtEnd())
        return true;
    const ConstPStr text = m_record.HasFlag(kFlatLabel) ? m_record.PStr(m_offset) : nullptr;
    // The label must fill the rest exactly: length 4 matches when 6 bytes are left. An inner
    // record can't be mistaken for it, since a first byte of n > 0 in its length word means at
    // least 256 * n bytes.
    return text && text[0] && PaddedPStrSize(text[0]) == Left();
}

FlatTD SkipTypedefs(FlatTD record)
{
    // A damaged typedef gives a null record, whose type code is kTCNone, so the loop ends and null
    // is returned.
    while (record.TypeCode() == kTCTypedef) {
        FlatFields fields(record, 8);
        fields.PaddedPStr();
        record = fields.Part();
    }
    return record;
}

const uint8_t* NthTD(const FlatTD& containerRecord, int32_t position)
{
    const FlatTD container = SkipTypedefs(containerRecord);
    FlatFields fields(container);
    int32_t count = fields.U16();
    switch (container.TypeCode()) {
    case kTCCluster:
        break;
    case kTCRepeatedBlock:
        // The word just read is not a number of elements here; a repeated block has one.
        count = 1;
        break;
    case kTCFunction:
        fields.Skip(2 + 2 * count);
        break;
    default:
        DBG_REPORT(kDWarnInternal, "bad type code");
        return nullptr;
    }
    if (position < 0 || position > count) {
        DBG_REPORT(kDWarnInternal, "index out of range");
        return nullptr;
    }
    fields.SkipParts(position);
    return fields.Failed() ? nullptr : container.Start() + fields.Offset();
}

static void SkipArray(FlatFields& fields)
{
    const uint32_t dimensions = fields.U16();
    fields.Skip(4 * dimensions);
    fields.Part();
}

static void SkipFunction(const FlatTD& record, FlatFields& fields)
{
    const uint32_t count = fields.U16();
    fields.Skip(2 + 2 * count);
    fields.SkipParts(count);
    // The type is checked before the record is taken, so if the extra records are absent, the
    // label stays unread and nothing fails.
    for (int32_t words = record.HasFlag(kFlatExtraWords) ? 2 : 0; words && record.Part(fields.Offset()).TypeCode() == kTCPolyKQ; --words)
        fields.Part();
}

static void SkipEnum(FlatFields& fields)
{
    for (uint32_t items = fields.U16(); items && !fields.Failed(); --items)
        fields.PStr();
    // Items are packed without padding; only the whole list is padded. Two items of lengths 2 and
    // 3 end at 6 + 3 + 4 = 13, so one byte is skipped.
    fields.Skip(fields.Offset() & 1);
}

static void SkipTag(FlatFields& fields, uint32_t version)
{
    fields.Skip(4);
    // The word is read before the version is checked, so it is consumed in either case.
    if (fields.U16() == 5 && HasTagClassName(version))
        fields.PaddedPStr();
}

// Skips the data between a record's type word and its label. Returns false for an unknown type.
static bool SkipBody(const FlatTD& record, FlatFields& fields, uint32_t version)
{
    // True only means that the type is known. If the data was too short, `fields` has failed, and
    // the caller notices when it reads the label.
    switch (const int32_t code = record.TypeCode()) {
    case kTCVoid ... kTCComplexExt: case kTCBooleanU16: case kTCBoolean: case kTCCStr: case kTCPStr: case kTCJqVariant: case kTCPtr:
    case kTCInterfaceToData:
        return true;
    case kTCEnumUInt8 ... kTCEnumUInt32:
        return SkipEnum(fields), true;
    case kTCUnitFloat32 ... kTCUnitComplexExt:
        return fields.Skip(4 * fields.U16()), true;
    case 0x31: case kTCExtData:
        return fields.Skip(2), true;
    case kTCString: case kTCPath: case kTCPict: case kTCSubString: case kTCBlock: case kTCPolyKQ:
        return fields.Skip(4), true;
    case kTCAlignedBlock:
        return fields.Skip(6), true;
    case kTCTag:
        return SkipTag(fields, version), true;
    case kTCFixedPoint:
        return fields.Skip(32), true;
    case kTCArray: case kTCArrayDataPtr: case kTCSubArray: case kTCArrayInterface:
        return SkipArray(fields), true;
    case kTCCluster:
        return fields.SkipParts(fields.U16()), true;
    case kTCFunction:
        return SkipFunction(record, fields), true;
    case kTCMeasureData: case kTCRepeatedBlock:
        fields.Skip(2);
        [[fallthrough]];
    case kTCTypeBlock: case kTCVoidBlock: case kTCPtrTo:
        return fields.SkipParts(!fields.AtLabel()), true;
    case kTCTypedef:
        fields.Skip(4);
        fields.PaddedPStr();
        return fields.Part(), true;
    case kTCRefnum:
        return SkipIdentity(record, fields, version), true;
    default:
        DBG_REPORT(kDWarnInternal, "unknown type " << code);
        return false;
    }
}

ConstPStr TDNameLocation(const FlatTD& record, uint32_t versionOrOwn)
{
    if (!record.HasFlag(kFlatLabel))
        return nullptr;
    FlatFields fields(record);
    if (!SkipBody(record, fields, versionOrOwn ? versionOrOwn : gJQAPIVersion))
        return nullptr;
    const ConstPStr label = fields.PaddedPStr();
    if (!label)
        DBG_REPORT(kDWarnInternal, "TD name can't be located beyond the end of the TDIter!");
    // An empty label counts as none, so WithoutLabel leaves its two bytes in the record.
    return label && label[0] ? label : nullptr;
}

FlatTD WithoutLabel(const FlatTD& record, uint32_t versionOrOwn)
{
    const ConstPStr label = TDNameLocation(record, versionOrOwn);
    return label ? record.CutAt(label - record.Start()) : record;
}

int32_t GetMDTFlavor(const FlatTD& record)
{
    const FlatTD data = SkipTypedefs(record);
    return data.TypeCode() == kTCMeasureData ? int16_t(data.U16(4)) : 0;
}
