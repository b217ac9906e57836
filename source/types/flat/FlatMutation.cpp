/*
 * Rewrites records of old versions field by field into a new buffer. Mutation::Convert copies a
 * record's four header bytes with Begin, lets ConvertBody handle the fields that its type code
 * calls for, and has End copy the remaining bytes, such as the label, and fill in the new size.
 * Records inside a record take the same path recursively and are appended to the same output. The
 * field cursor of the old record and the end of the output move forward together, so fields have
 * to be handled in the order of the record. A failure stays set in m_failed, and the output is
 * then unusable.
 */
#include "types/flat/FlatMutation.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/Temporarily.h"
#include "types/flat/FlatIdentity.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <algorithm>
#include <span>
#include <utility>

namespace {
// Each is the last version with an old form of some record.
constexpr uint32_t kLastBooleanU16 = 0x04502003;
constexpr uint32_t kLastArrayWithUnsignedSizes = 0x04502007;
constexpr uint32_t kLastIOByNumber = 0x06001FFF;
constexpr uint32_t kLastVariantWithWord = 0x06002054;
constexpr uint32_t kLastPadBytes = 0x06002068;
constexpr uint32_t kLastOldInstrument = 0x06102024;
constexpr uint32_t kLastSampra = 0x06502041;
constexpr uint32_t kLastUserDefinedWithoutKind = 0x08002034;
constexpr uint32_t kLastNamelessString = 0x08002088;

// Refnum kinds of those versions.
enum : int32_t { kRefOldVisa = 6, kRefOldIVI = 10, kRefOldSampra = 22 };

constexpr uint16_t kFlatWithoutKindName = 0x0100;  // flag of a user-defined refnum

// In these ranges a kind can have either byte order, so ConvertTag has to look at the value as
// well as the version.
constexpr bool HasTagKindInAnyOrder(uint32_t version)
{
    return version < 0x07006054 || (0x07002000 <= version && version <= 0x07002012) || (0x08002014 <= version && version <= 0x08002046);
}
// The old form occurs again in a later range, so comparing with a single last version is not
// enough.
constexpr bool HasOldMeasureData(uint32_t version) { return version <= 0x07004033 || (0x08002014 <= version && version <= 0x08002023); }
constexpr bool HasFunctionTail(uint32_t version) { return 0x06102005 <= version && version <= 0x06102007; }

// The records for timestamps, the interval and the transitions are inserted into a cluster without
// Begin and End, so nothing corrects their first two bytes. These must equal the length of the
// array: 0x1C for the 28 bytes here.
constexpr uint8_t kUnnamedTimestamp[] = {0, 0x1C, 0, 0x54, 0, 6, 0, 0x16, 0, 0x50, 0, 4, 0, 4, 0, 3, 0, 4, 0, 3, 0, 4, 0, 3, 0, 4, 0, 3};
constexpr uint8_t kNamedTimestamp[] = {0, 0x20, 0x40, 0x54, 0, 6, 0, 0x16, 0, 0x50, 0, 4, 0, 4, 0, 3,
                                       0, 4,    0,    3,    0, 4, 0, 3,    0, 4,    0, 3, 2, 't', '0', 0};
constexpr uint8_t kNamedInterval[] = {0, 8, 0x40, kTCFloat64, 2, 'd', 't', 0};
constexpr uint8_t kTransitions[] = {0, 0x1A, 0x40, 0x40, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF, 0, 4, 0, 7, 11, 't', 'r', 'a', 'n', 's', 'i', 't', 'i', 'o', 'n', 's'};
constexpr uint8_t kNoSize[] = {0xFF, 0xFF, 0xFF, 0xFF};
constexpr uint8_t kUnboundedString[] = {0, 8, 0, kTCString, 0xFF, 0xFF, 0xFF, 0xFF};

// Writes converted copies of records, field by field. The old records remain unchanged, and the copies can grow.
class Mutation {
public:
    Mutation(uint32_t version, std::vector<uint8_t>& out) : m_version(version), m_out(out) {}

    void Convert(const FlatTD& old);
    bool Failed() const { return m_failed; }

private:
    struct Record {
        FlatTD old;
        FlatFields fields;  // fields that aren't written yet
        uint32_t start;     // offset of the new record
    };

    void ConvertBody(Record& record);
    void ConvertTag(Record& record);
    void ConvertArray(Record& record);
    void ConvertFunction(Record& record);
    void ConvertMeasureData(Record& record);
    void ConvertMeasureCluster(const FlatTD& old, int32_t flavor);
    void ConvertWaveform(Record& cluster, int32_t flavor);
    void ConvertDigitalTable(Record& cluster);
    void ConvertRefnum(Record& record);
    void ConvertSampra(Record& record);
    void ConvertInstrument(Record& record);
    void ConvertObject(Record& record);

    // What happens between Begin and End must append to m_out in field order, since bytes already
    // written are not moved afterwards.
    Record Begin(const FlatTD& old);
    void End(Record& record);
    void Keep(Record& record, uint32_t count);
    void KeepPStr(Record& record) { Keep(record, PaddedPStrSize(record.old.U8(record.fields.Offset()))); }
    void ConvertParts(Record& record, uint32_t count);
    void ConvertHeldType(Record& record);
    void Insert(std::span<const uint8_t> bytes) { m_out.insert(m_out.end(), bytes.begin(), bytes.end()); }
    void Insert16(int32_t value)
    {
        m_out.push_back(uint8_t(value >> 8));
        m_out.push_back(uint8_t(value));
    }
    void Replace16(Record& record, int32_t value)
    {
        record.fields.Skip(2);
        Insert16(value);
    }
    // Changes just the low byte of the type word. The flags in the byte before it remain as Begin
    // copied them.
    void SetTypeCode(const Record& record, TDTypeCode code) { m_out[record.start + 3] = uint8_t(code); }

    const uint32_t m_version;
    // Belongs to the caller. It reallocates as it grows, so places in it are kept as offsets and
    // not as pointers.
    std::vector<uint8_t>& m_out;
    bool m_inDigitalWaveform = false;  // its table already has the new form
    bool m_failed = false;
};

// Records

Mutation::Record Mutation::Begin(const FlatTD& old)
{
    const uint32_t start = m_out.size();
    // The size copied here is still that of the old record. End overwrites it.
    Insert({old.Start(), 4});
    return {old, FlatFields(old), start};
}

void Mutation::Keep(Record& record, uint32_t count)
{
    const uint32_t offset = record.fields.Offset();
    // Skip checks the count against the end of the record, so the bytes are copied only after it
    // has succeeded.
    record.fields.Skip(count);
    if (!record.fields.Failed())
        Insert({record.old.Start() + offset, count});
}

void Mutation::End(Record& record)
{
    // Copies whatever ConvertBody left unread. For type codes without a case there, that is the
    // entire rest of the record.
    Keep(record, record.fields.Left());
    const uint32_t size = m_out.size() - record.start;
    // The size field has two bytes, and a record can outgrow the limit through inserted fields
    // although the old one was within it.
    m_failed = m_failed || record.fields.Failed() || size > kMaxFlatSize;
    if (m_failed)
        return;
    WriteBE16(&m_out[record.start], int32_t(size));
    // Clears the padding of this record's label. Inner records have already had theirs cleared by
    // their own End.
    if (m_version <= kLastPadBytes)
        SetPadBytesToNULL(&m_out[record.start], size, m_version);
}

void Mutation::Convert(const FlatTD& old)
{
    m_failed = m_failed || !old;
    if (m_failed)
        return;
    Record record = Begin(old);
    ConvertBody(record);
    End(record);
}

void Mutation::ConvertParts(Record& record, uint32_t count)
{
    // Some callers pass a condition as the count, which converts one part or none.
    for (; count && !m_failed; --count)
        Convert(record.fields.Part());
}

void Mutation::ConvertBody(Record& record)
{
    switch (int32_t(record.old.TypeCode())) {
    case kTCBooleanU16: case kTCBoolean:
        // Both codes become kTCBoolean in these versions. Later records keep the code they have.
        if (m_version <= kLastBooleanU16)
            SetTypeCode(record, kTCBoolean);
        return;
    case kTCString: case kTCPath: case kTCPict: case kTCSubString:
        // The fields are still at the start of the label here, so the size lands between header
        // and label.
        if (m_version <= kLastStringWithoutSize)
            Insert(kNoSize);
        return;
    case kTCTag:
        return ConvertTag(record);
    case 0x31:
        if (m_version > kLastNamelessString)
            return;
        // Discards the copied header and writes a complete string record instead. The rest of the
        // old record, including a label, is skipped so that End has nothing to append.
        m_out.resize(record.start);
        Insert(kUnboundedString);
        return record.fields.Skip(record.fields.Left());
    case kTCJqVariant: case kTCExtData:
        if (m_version > kLastVariantWithWord)
            return;
        // Both kinds become variants, and the word that followed the header is dropped.
        SetTypeCode(record, kTCJqVariant);
        return record.fields.Skip(2);
    case kTCArray: case kTCArrayDataPtr: case kTCSubArray:
        return ConvertArray(record);
    case kTCCluster:
        Keep(record, 2);
        return ConvertParts(record, record.old.U16(4));
    case kTCRepeatedBlock:
        Keep(record, 2);
        [[fallthrough]];
    case kTCTypeBlock: case kTCVoidBlock: case kTCPtrTo:
        // The content is optional: if the label or the end comes first, the count is 0.
        return ConvertParts(record, !record.fields.AtLabel());
    case kTCMeasureData:
        return ConvertMeasureData(record);
    case kTCRefnum:
        return ConvertRefnum(record);
    case kTCFunction:
        return ConvertFunction(record);
    case kTCTypedef:
        Keep(record, 4);
        KeepPStr(record);
        return ConvertParts(record, 1);
    }
}

static bool IsTagKind(int32_t kind) { return kind == 1 || kind == 2 || (11 <= kind && kind <= 17); }

void Mutation::ConvertTag(Record& record)
{
    // The two changes came at different versions. Up to kLastStringWithoutSize a tag gets both a
    // size and a kind, and up to kLastTagWithoutKind it keeps its size and gets just the kind.
    if (m_version <= kLastStringWithoutSize)
        Insert(kNoSize);
    else
        Keep(record, 4);
    if (m_version <= kLastTagWithoutKind)
        return Insert16(1);
    // A valid kind is below 256, so its swapped form never is valid too, and the test is
    // unambiguous. For example, 0x0100 is no kind but 0x0001 is, so it is replaced, while 0x000B
    // stays.
    const int32_t kind = record.old.U16(8), swapped = (kind & 0xFF) << 8 | kind >> 8;
    if (HasTagKindInAnyOrder(m_version) && !IsTagKind(kind) && IsTagKind(swapped))
        Replace16(record, swapped);
}

void Mutation::ConvertArray(Record& record)
{
    Keep(record, 2);
    for (uint32_t left = record.old.U16(4); left && !record.fields.Failed(); --left) {
        const uint32_t place = m_out.size();
        Keep(record, 4);
        // Sets the top bit of the big-endian size just copied, so 00 00 00 0A becomes 80 00 00 0A.
        // The place was noted before Keep, because Keep moves the end of the output.
        if (m_version <= kLastArrayWithUnsignedSizes && !record.fields.Failed())
            m_out[place] |= 0x80;
    }
    ConvertParts(record, 1);
}

void Mutation::ConvertFunction(Record& record)
{
    const uint32_t count = record.old.U16(4);
    // Copies the count, the word after it and one word of flags for each terminal. With 3
    // terminals that is 10 bytes.
    Keep(record, 4 + 2 * count);
    ConvertParts(record, count);
    if (!HasFunctionTail(m_version))
        return;
    // Drops the last four bytes of the record and keeps what precedes them: of 10 bytes left, 6
    // are copied. With fewer than 4 left, nothing is copied, and the Skip that follows fails.
    Keep(record, std::max(record.fields.Left(), 4u) - 4);
    record.fields.Skip(4);
}

// Measurement data: waveforms now have a timestamp as their start time, and digital tables have the positions of their transitions.

void Mutation::ConvertMeasureData(Record& record)
{
    const int32_t flavor = GetMDTFlavor(record.old);
    const bool isDigitalWaveform = flavor == kDigitalWaveform;
    const bool isWaveform = IsAnalogWaveformFlavor(flavor) || isDigitalWaveform;
    // The content starts at offset 6, after header and flavor. In the cluster found there, the
    // first element also starts at offset 6, after header and count.
    const FlatTD first = SkipTypedefs(record.old.Part(6)).Part(6);
    const bool isOldTable = flavor == kDigitalTable && !m_inDigitalWaveform && first.HasFlag(kFlatLabel);
    if (!HasOldMeasureData(m_version) || !(isWaveform || isOldTable)) {
        Keep(record, 2);
        return ConvertParts(record, !record.fields.AtLabel());
    }
    // The flavor is rewritten for one kind of waveform only. The conversion below still gets the
    // old flavor.
    Replace16(record, flavor == kOldFloat64Waveform ? kFloat64Waveform : flavor);
    // Holds while the content is converted and is then restored, so that a table inside a digital
    // waveform is left in its form but a later one outside is not.
    const Temporarily inside(&m_inDigitalWaveform, isDigitalWaveform);
    ConvertMeasureCluster(record.fields.Part(), flavor);
}

void Mutation::ConvertMeasureCluster(const FlatTD& old, int32_t flavor)
{
    // Typedefs around the cluster are copied one by one, each with its own Begin and End, because
    // their sizes change with that of the cluster.
    const bool isTypedef = old.TypeCode() == kTCTypedef;
    m_failed = m_failed || !(isTypedef || old.TypeCode() == kTCCluster);
    if (m_failed)
        return;
    Record record = Begin(old);
    if (isTypedef) {
        Keep(record, 4);
        KeepPStr(record);
        ConvertMeasureCluster(record.fields.Part(), flavor);
    } else if (flavor == kDigitalTable) {
        ConvertDigitalTable(record);
    } else {
        ConvertWaveform(record, flavor);
    }
    End(record);
}

void Mutation::ConvertWaveform(Record& cluster, int32_t flavor)
{
    // The count is read without being copied, since the new cluster has one element less.
    const uint32_t count = cluster.fields.U16();
    const FlatTD start = cluster.fields.Part();
    const bool isNamed = start.HasFlag(kFlatLabel);
    if (GetMDTFlavor(start) == kTimestamp)
        DBG_REPORT(kDPrintf, "Waveform is already mutated");
    // Five elements are needed because the start, the interval, two more and the dropped one are
    // taken without further checks. A start that is already a timestamp means that the record
    // doesn't match its version.
    m_failed = m_failed || count < 5 || GetMDTFlavor(start) == kTimestamp;
    if (m_failed)
        return;
    Insert16(int32_t(count - 1));
    Insert(isNamed ? std::span<const uint8_t>(kNamedTimestamp) : kUnnamedTimestamp);
    // A named digital waveform gets a fixed interval record in place of its own. In other cases
    // the old interval is converted.
    if (isNamed && flavor == kDigitalWaveform) {
        cluster.fields.Part();
        Insert(kNamedInterval);
    } else {
        ConvertParts(cluster, 1);
    }
    ConvertParts(cluster, 2);
    // The fifth element has no successor. Of 6 old elements, 1 is replaced, 1 + 2 are carried
    // over, this one is dropped and 1 more follows, which gives the 5 announced above.
    cluster.fields.Part();
    ConvertParts(cluster, count - 5);
}

void Mutation::ConvertDigitalTable(Record& cluster)
{
    const uint32_t count = cluster.old.U16(4);
    Keep(cluster, 2);
    // The transitions take the place of the first element, so the count stays the same.
    cluster.fields.Part();
    Insert(kTransitions);
    ConvertParts(cluster, count - 1);
}

// Refnums

void Mutation::ConvertRefnum(Record& record)
{
    const int32_t kind = int16_t(record.old.U16(4));
    m_failed = m_failed || kind > kRefVantrelFile;
    switch (kind) {
    case kRefOldSampra:
        return m_version <= kLastSampra ? ConvertSampra(record) : void();
    case kRefUserDefined: case kRefUserDefinedTag: case kRefUserDefinedTagFlatten:
        if (m_version > kLastUserDefinedWithoutKind || !record.old.HasFlag(kFlatWithoutKindName))
            return;
        // The flag lies in the high byte of the big-endian type word, which is the third byte of
        // the record.
        m_out[record.start + 2] &= ~(kFlatWithoutKindName >> 8);
        Keep(record, 2);
        // An empty kind name, as a zero length and a padding byte. The class name then follows
        // through End, so the reader finds two names.
        return Insert16(0);
    case kRefOldVisa: case kRefVisa:
        return m_version <= kLastIOByNumber ? Replace16(record, kRefVisa) : void();
    case kRefOldIVI: case kRefIVI:
        return m_version <= kLastOldInstrument ? ConvertInstrument(record) : void();
    case kRefJQObj:
        return ConvertObject(record);
    default:
        if (IsContainerIdentity(kind))
            ConvertHeldType(record);
    }
}

void Mutation::ConvertHeldType(Record& record)
{
    Keep(record, 2);
    // A record has at least its four header bytes, so a word below 4 can't be the size of a type.
    // It is an extra word before the type and is kept.
    if (!record.fields.AtLabel() && record.old.U16(record.fields.Offset()) < 4)
        Keep(record, 2);
    ConvertParts(record, !record.fields.AtLabel());
}

// Converts a refnum for data acquisition tasks, which are user-defined tags now.
void Mutation::ConvertSampra(Record& record)
{
    static constexpr uint8_t kOldName[] = {6, 'S', 'A', 'M', 'P', 'R', 'A'}, kNewName[] = {5, 'F', 'Q', 'D', 'A', 'Q'};
    Replace16(record, kRefUserDefinedTag);
    const ConstPStr name = record.old.PStr(6);
    // The comparison includes the length byte. A refnum with another name keeps that name and gets
    // just the new kind.
    if (!name || !std::equal(std::begin(kOldName), std::end(kOldName), name, name + 1 + name[0]))
        return;
    // The old name took 8 bytes with its padding. The new one takes 6 and needs none, so the
    // record shrinks by 2.
    record.fields.PaddedPStr();
    Insert(kNewName);
}

// Adds the length of the whole identity before the class name, and a padding byte after it.
void Mutation::ConvertInstrument(Record& record)
{
    DBG_REPORT(kDPrintf, "Mutating IVI Com refnum (from previous)");
    Replace16(record, kRefIVI);
    const ConstPStr name = record.fields.PaddedPStr();
    if (!name)
        return;
    if (!record.fields.AtLabel())
        DBG_REPORT(kDPrintf, "MutateIviComRefNum error: corrupt TD");
    // For a name of 3 characters this writes 5, and then come 4 bytes of name and 1 of padding.
    m_out.push_back(uint8_t(name[0] + 2));
    Insert({name, name[0] + 1u});
    // Keeps the size even: an odd length such as 3 gives 1 + 4 + 1 bytes, an even one such as 4
    // gives 1 + 5 + 2.
    m_out.insert(m_out.end(), name[0] & 1 ? 1 : 2, 0);
}

void Mutation::ConvertObject(Record& record)
{
    constexpr int32_t kOldClass = 45, kItsClassNow = 41;
    const int32_t classCode = record.old.U16(6);
    Keep(record, 2);
    Replace16(record, classCode == kOldClass ? kItsClassNow : classCode);
    // The type at offset 8 is converted only if it is the function of a unit. Otherwise End copies
    // the remaining bytes unchanged.
    ConvertParts(record, classCode == kClassUnit && SkipTypedefs(record.old.Part(8)).TypeCode() == kTCFunction);
}
}  // namespace

MgErr TypeMutationCoreBefore80(const FlatTD& old, uint32_t version, std::vector<uint8_t>* converted)
{
    Mutation mutation(version, *converted);
    mutation.Convert(old);
    // After a failure the buffer can hold part of a record, so its content counts only with
    // kNoErr.
    return mutation.Failed() ? kArgErr : kNoErr;
}

bool SetPadBytesToNULL(uint8_t* record, uint32_t size, uint32_t version)
{
    const ConstPStr label = TDNameLocation(FlatTD(record, size), version);
    if (!label)
        return false;
    const uint32_t start = label - record, length = 1 + label[0];
    // The label has to be the last thing in the record, or else the last byte would not be its
    // padding.
    if (start + PaddedPStrSize(label[0]) != size) {
        DBG_REPORT(kDWarnInternal, "SetPadBytesToNULL: tdSize = " << size << ", strStart = " << start << ", strSize = " << length);
        return false;
    }
    // A label of 2 characters takes 3 bytes and has a padding byte, which is cleared. One of 3
    // characters takes 4 and has none, so the result is false.
    return length & 1 && std::exchange(record[size - 1], 0);
}
