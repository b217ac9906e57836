/*
 * Walks a flat type descriptor recursively and rewrites, in the caller's buffer, the refnum words
 * whose form depends on the version of the data. Walk finds the records inside a container and
 * passes them back to itself through WalkParts, while WalkRefnum picks the handler for a refnum.
 * One Standardizer serves one conversion: direction and version stay fixed, and m_failed, once
 * set, ends the walk. Lengths don't change, so offsets stay valid while words are overwritten.
 */
#include "types/flat/FlatStandardize.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "types/core/TDHooks.h"
#include "types/flat/FlatIdentity.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

namespace {
constexpr uint32_t kLastWithoutIdentityFlags = 0x08006038;

class Standardizer {
public:
    Standardizer(bool toStandard, uint32_t version) : m_toStandard(toStandard), m_version(version) {}

    void Walk(const FlatTD& record);
    bool Failed() const { return m_failed; }

private:
    void WalkParts(FlatFields& fields, uint32_t count);
    void CheckAutomation(const FlatTD& refnum) const;
    void WalkRefnum(const FlatTD& refnum);
    void WalkEvents(const FlatTD& refnum);
    void WriteObject(const FlatTD& refnum);
    void ReadObject(const FlatTD& refnum);
    uint32_t LayoutOfObject(const FlatTD& refnum) const;
    void WalkOldHeldType(const FlatTD& refnum);

    const bool m_toStandard;
    const uint32_t m_version;
    bool m_failed = false;
};

// Overwrites a field. The record lies in the caller's buffer, which is converted in place.
void Store16(const FlatTD& record, uint32_t offset, int32_t value)
{
    // A record too short for the field is left as it is, and this does not count as a failure.
    if (record.Has(offset, 2))
        WriteBE16(const_cast<uint8_t*>(record.Start()) + offset, value);
}

void Standardizer::WalkParts(FlatFields& fields, uint32_t count)
{
    // Part returns null for a missing or damaged record, and Walk turns that null into m_failed.
    // With a count of 5 and only 3 records present, the loop ends at the fourth.
    for (; count && !m_failed; --count)
        Walk(fields.Part());
}

void Standardizer::Walk(const FlatTD& record)
{
    // An odd length is an error when reading but not when writing. The maximum, 0xFFFF, is odd too
    // and is accepted both ways.
    const bool isOdd = record.Size() & 1 && record.Size() != kMaxFlatSize;
    m_failed = m_failed || !record || (isOdd && !m_toStandard);
    if (m_failed)
        return;
    FlatFields fields(record);
    const uint32_t count = record.U16(4);
    switch (record.TypeCode()) {
    case kTCArrayInterface:
        DBG_REPORT(kDWarnInternal, "TDStandardize : ???");
        [[fallthrough]];
    case kTCArray: case kTCArrayDataPtr: case kTCSubArray:
        fields.Skip(2 + 4 * count);
        return WalkParts(fields, 1);
    case kTCCluster:
        fields.Skip(2);
        return WalkParts(fields, count);
    case kTCFunction:
        fields.Skip(4 + 2 * count);
        return WalkParts(fields, count);
    case kTCRepeatedBlock: case kTCMeasureData:
        fields.Skip(2);
        [[fallthrough]];
    case kTCTypeBlock: case kTCVoidBlock: case kTCPtrTo:
        // The inner record is optional. The negated bool serves as a count of 0 or 1, so a record
        // that ends here or goes on with its label isn't taken as damaged.
        return WalkParts(fields, !fields.AtLabel());
    case kTCTypedef:
        fields.Skip(4);
        fields.PaddedPStr();
        return WalkParts(fields, 1);
    case kTCExtData:
        if (count < kExtDataOleVariant || count > kExtDataIUnknown)
            DBG_REPORT(kDWarnInternal, "Invalid ExtDataTypeKind(" << count << ")");
        return;
    case kTCRefnum:
        return WalkRefnum(record);
    default: break;
    }
}

void Standardizer::WalkRefnum(const FlatTD& refnum)
{
    switch (const int32_t kind = refnum.U16(4)) {
    case kRefAuto:
        return CheckAutomation(refnum);
    case kRefJQObj:
        return m_toStandard ? WriteObject(refnum) : ReadObject(refnum);
    case kRefEventReg:
        return WalkEvents(refnum);
    case kRefUDClassInst:
        // Data up to and including this version gets a zero here on reading, so stray bits aren't
        // taken for flags later.
        if (!m_toStandard && m_version <= kLastWithoutIdentityFlags)
            Store16(refnum, 6, 0);
        return;
    default:
        // Unlike in WalkParts, a missing held record is no error: the null is dropped before Walk
        // could set m_failed.
        if (const FlatTD held = IsContainerIdentity(kind) ? DAZuContainer(refnum, m_version) : FlatTD())
            Walk(held);
    }
}

void Standardizer::CheckAutomation(const FlatTD& refnum) const
{
    const uint32_t length = refnum.U8(6);
    const bool isKnownVersion = m_version > 0x05106015 && !(0x06002001 <= m_version && m_version <= 0x06002021);
    if (isKnownVersion && refnum.U8(7) & 0x11 && length > 1 && length != 49 && length != 69)
        DBG_REPORT(kDWarnInternal, "Bad DAZU Len in OleStandardize");
}

void Standardizer::WalkEvents(const FlatTD& refnum)
{
    FlatFields fields(refnum, 8);
    for (uint32_t left = fields.U16(); left && !m_failed; --left) {
        const uint32_t offset = fields.U16();
        // The offset counts from its own word, which has just been read, so 6 skips 4 more bytes.
        // The lower limit of 2 keeps 0 or 1 from wrapping round to a huge unsigned number.
        fields.Skip(std::max(offset, 2u) - 2);
        WalkParts(fields, 1);
    }
}

// References to objects of the application. In old records the type follows the class; newer ones have flags in between.

void Standardizer::WalkOldHeldType(const FlatTD& refnum)
{
    // Without the object manager nothing is walked and no failure is set. DAZuContainer gets a
    // fixed version instead of m_version, because ReadObject may have found the old layout in data
    // of another version.
    const bool hasType = gJQObjectManagerForTDCore && gJQObjectManagerForTDCore->JQClassHasSubType(DAZuJQObjClass(refnum));
    if (const FlatTD held = hasType ? DAZuContainer(refnum, kLastWithoutJQObjFlags) : FlatTD())
        Walk(held);
}

void Standardizer::WriteObject(const FlatTD& refnum)
{
    if (m_version <= kLastWithOldClassCode && DAZuJQObjClass(refnum) == kRenumberedClass)
        Store16(refnum, 6, kItsOldCode);
    if (m_version <= kLastWithoutJQObjFlags)
        WalkOldHeldType(refnum);
    else if (refnum.U16(8) & kFlatStrict)
        Walk(refnum.Part(10));
}

// Returns the version whose layout the object has. Some versions wrote more than one layout, so it is derived from the data.
uint32_t Standardizer::LayoutOfObject(const FlatTD& refnum) const
{
    const bool hasExchangedFlags = kLastWithoutJQObjFlags < m_version && m_version <= kLastWithExchangedJQObjFlags;
    if (hasExchangedFlags || DAZuJQObjClass(refnum) == kClassApplication)
        return m_version;
    // In the old layout the held record starts at offset 8 with its length, which is at least 4. A
    // word above 3, such as 12, is therefore taken for a length. The signed cast makes words from
    // 0x8000 on negative, so they don't count as lengths.
    const int32_t word = int16_t(refnum.U16(8));
    // The word at 8 is zero here, so the 32-bit value equals the word at 10: 8 keeps m_version, 2
    // selects gJQAPIVersion. If the record ends before offset 12, U32 gives 0 and the result is
    // gJQAPIVersion too.
    if (0x08002082 <= m_version && m_version <= 0x08002123 && !word)
        return refnum.U32(8) > 3 ? m_version : gJQAPIVersion;
    if (word > 3)
        return 0x07118000;
    return 0x08002124 <= m_version && m_version <= kLastWithoutJQObjFlags ? m_version : gJQAPIVersion;
}

void Standardizer::ReadObject(const FlatTD& refnum)
{
    // This must come first, since LayoutOfObject and WalkOldHeldType both decide by the class
    // code.
    if (DAZuJQObjClass(refnum) == kItsOldCode)
        Store16(refnum, 6, kRenumberedClass);
    const uint32_t layout = LayoutOfObject(refnum);
    if (layout <= kLastWithoutJQObjFlags)
        return WalkOldHeldType(refnum);
    // Test this copy from here on: after the store, the word may no longer have the form that
    // `layout` describes.
    const uint16_t flags = DAZuJQObjFlags(refnum, layout);
    Store16(refnum, 8, flags);
    if (flags & kFlatStrict)
        Walk(refnum.Part(10));
}
}  // namespace

MgErr TDStandardize(uint8_t* flat, uint32_t size, Bool32 toStandard, uint32_t version)
{
    // `size` is only the room available. With 64 bytes and a length word of 20, the last 44 bytes
    // are not touched.
    Standardizer standardizer(toStandard, version);
    standardizer.Walk(FlatTD(flat, size));
    return standardizer.Failed() ? kFlattenedDataErr : kNoErr;
}
