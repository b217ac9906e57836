/*
 * Turns a type descriptor into one big-endian record, normally by running the same visitor twice:
 * first without a block to measure, then into a block. WriteRecord puts down a header with a zero
 * size, lets the descriptor's Accept pick the Visit for its kind, adds the label and goes back to
 * fill in the size. Containers call WriteRecord again for their elements, so records nest. All
 * visits share one FlatOutput, whose running size is also the write position, and one failure flag
 * that counts once the walk is over.
 */
#include "types/flat/FlatWriter.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "types/core/TDHooks.h"
#include "types/flat/FlatIdentity.h"
#include "types/flat/FlatMutation.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDAutoDAZu.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/refnums/TDEventRegDAZu.h"
#include "types/kinds/refnums/TDIVIOMId.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/refnums/TDPolyKQ.h"
#include "types/kinds/refnums/TDSessionDAZu.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <bit>
#include <cstring>

namespace {
// Writes big-endian fields one after another. Without a block it only counts their size.
class FlatOutput {
public:
    // A null block gets room 0 whatever the caller passed, so Take returns null and the Set
    // methods change nothing, while the size still grows.
    FlatOutput(OrNull<void*> block, uint32_t room) : m_block(static_cast<uint8_t*>(block)), m_room(block ? room : 0) {}

    uint32_t Size() const { return m_size; }
    // True when the fields asked for more than the room, because Take counts bytes even if it
    // can't hand them out. A pass that only measures never overflows.
    bool Overflowed() const { return m_block && m_size > m_room; }

    void U8(uint8_t value) { Bytes(&value, 1); }
    void U16(uint32_t value)
    {
        if (uint8_t* const field = Take(2))
            WriteBE16(field, int32_t(value));
    }
    void U32(uint32_t value)
    {
        if (uint8_t* const field = Take(4))
            WriteBE32(field, value);
    }
    void F64(double value)
    {
        const uint64_t bits = std::bit_cast<uint64_t>(value);
        U32(uint32_t(bits >> 32));
        U32(uint32_t(bits));
    }
    void Bytes(const void* bytes, uint32_t count)
    {
        if (uint8_t* const field = Take(count))
            std::memcpy(field, bytes, count);
    }
    void PStr(ConstPStr text) { Bytes(text, 1 + text[0]); }
    void PaddedPStr(ConstPStr text)
    {
        PStr(text);
        Zeros(PaddedPStrSize(text[0]) - 1 - text[0]);
    }
    // Writes at most 255 bytes, the limit of a Pascal string.
    void PStr(std::string_view text)
    {
        text = text.substr(0, 255);
        U8(uint8_t(text.size()));
        Bytes(text.data(), uint32_t(text.size()));
    }
    void PaddedPStr(std::string_view text)
    {
        PStr(text);
        // An even text length gives an odd total with the length byte, so one zero is added: "ab"
        // takes 3 bytes and becomes 4, while "abc" takes 4 and stays so. The cap of 255 is
        // repeated because PStr shortens its own copy of the view.
        Zeros(~std::min<size_t>(text.size(), 255) & 1);
    }
    void PadSince(uint32_t start) { Zeros((m_size - start) & 1); }
    void Zeros(uint32_t count)
    {
        if (uint8_t* const field = Take(count))
            std::memset(field, 0, count);
    }

    // Set8 and Set16 fill in a length field once the data after it are written.
    void Set8(uint32_t offset, uint32_t value)
    {
        if (offset < m_room)
            m_block[offset] = uint8_t(value);
    }
    void Set16(uint32_t offset, uint32_t value)
    {
        if (offset + 2 <= m_room)
            WriteBE16(m_block + offset, int32_t(value));
    }

private:
    // Returns the place for the next count bytes, or null if they don't fit. The size advances
    // either way, so a measuring pass and a writing pass compute the same offsets.
    uint8_t* Take(uint32_t count)
    {
        uint8_t* const field = m_size + count <= m_room ? m_block + m_size : nullptr;
        m_size += count;
        return field;
    }

    uint8_t* const m_block;
    const uint32_t m_room;
    uint32_t m_size = 0;
};

// Writes a descriptor's record: the parts common to all records, and between them the data of
// its kind. Each visit first writes what the more general kinds have.
class TDIterFlattenVisitor final : public TDVisitor {
public:
    TDIterFlattenVisitor(OrNull<void*> block, uint32_t room, uint32_t version) : m_out(block, room), m_version(version) {}

    void WriteRecord(const TDR& td);  // writes nothing for null
    uint32_t Size() const { return m_failed ? 0 : m_out.Size(); }
    bool Failed() const { return m_failed || m_out.Overflowed(); }

    using TDVisitor::Visit;
    // Ends the chain of parent visits for descriptors. WriteRecord has already written the size
    // and the type code, so nothing is left to do here.
    void Visit(const TDR&) override {}
    void Visit(const TDROMId& id) override { m_out.U16(id.GetKind()); }
// Defines for each listed kind a Visit that runs the Visit of its parent kind and then the Write
// for its own fields. This order is part of the format. The cast treats the same descriptor as its
// parent kind, so both classes must have the same layout.
#define TD_VISIT(kind, parent)                             \
    void Visit(const TDR##kind& td) override               \
    {                                                      \
        Visit(reinterpret_cast<const TDR##parent&>(td));   \
        Write(td);                                         \
    }
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT

private:
    // Called for kinds that have no fields beyond those of their parent kind.
    template <class Any> void Write(const Any&) {}

    // For a kind without an overload here, the template above is an exact match and wins over a
    // conversion to a parent's overload, so the parent's fields aren't written twice. A new kind
    // with fields needs its own overload, or they are silently left out.
    void Write(const TDRBasicNumeric& td);
    void Write(const TDRFixedPoint& td);
    void Write(const TDRPolyKQ& td) { m_out.U32(td.GetTimeStamp()); }
    void Write(const TDRExtData& td) { m_out.U16(td.GetExtDataTypeKind()); }
    void Write(const TDRStringBase& td);
    void Write(const TDRTagBase& td);
    void Write(const TDRUserDefinedTag& td);

    void Write(const TDRArrayBase& td);
    void Write(const TDRSizedBlock& td) { m_out.U32(td.GetSize()); }
    void Write(const TDRAlignedBlock& td) { m_out.U16(td.GetAlignment()); }
    void Write(const TDRTypeBlock& td) { WriteRecord(td.GetEltTD()); }
    void Write(const TDRVoidBlock& td) { WriteRecord(td.GetEltTD()); }
    void Write(const TDRRepeatedBlock& td);
    void Write(const TDRPtrTo& td) { WriteRecord(td.GetEltTD()); }
    void Write(const TDRCluster& td);
    void Write(const TDRFunction& td);
    void Write(const TDRMeasureData& td);
    void Write(const TDRAlignmentMarker&);

    void Write(const TDRRefnum& td) { td.GetDAZu().Accept(this); }
    void Write(const TDRIOOMId& id);
    void Write(const TDRUserDefinedDAZu& id);
    void Write(const TDRIVIOMId& id);
    void Write(const TDRContainerDAZu& id);
    void Write(const TDRJQObjDAZu& id);
    void Write(const TDRAutoDAZu& id);
    void Write(const TDREventRegDAZu& id);
    void Write(const TDRDotNetDAZu& id);
    void Write(const TDRUDClassInstDAZu& id);

    uint32_t CommonFlags(const TDR& td) const;
    uint32_t BeginTypedef(const TDR& td, uint32_t flags);
    void WriteCount(uint32_t count);
    void WriteElements(const TDRMultiContainer& td);
    void WriteExternalClass(const TDRJQObjDAZu& id);
    void WriteOldObject(const TDRJQObjDAZu& id);

    FlatOutput m_out;
    const uint32_t m_version;
    bool m_failed = false;
};

// What every record has

uint32_t TDIterFlattenVisitor::CommonFlags(const TDR& td) const
{
    // kFlatEphemeral has two sources: the kTDEphemeral flag on anything but a function, and the
    // kTDBoolean flag on a boolean.
    const TDImp& imp = *td.GetTDImpPtr();
    const bool isEphemeral = imp.HasFlag(kTDEphemeral) && !imp.IsFunction();
    const bool isMarkedBoolean = imp.HasFlag(kTDBoolean) && imp.IsBool();
    return (imp.HasMarkBit() ? kFlatMark : 0) | (isEphemeral || isMarkedBoolean ? kFlatEphemeral : 0);
}

// Writes the header of a typedef. Returns the offset of the record inside.
uint32_t TDIterFlattenVisitor::BeginTypedef(const TDR& td, uint32_t flags)
{
    const TDTypedefImp& typedefAttr = *td.GetTDImpPtr()->GetTypedefAttr();
    // This size stays 0 until WriteRecord knows the length of everything inside, label included.
    m_out.U16(0);
    m_out.U16(kTCTypedef | flags);
    m_out.U32(typedefAttr.GetFlags());
    m_out.PaddedPStr(std::string_view(typedefAttr.GetQualifiedName().GetLastPart()));
    return m_out.Size();
}

// Writes nothing more once the record is too long: types used in several places can make it so
// long that even measuring it would take too much time.
void TDIterFlattenVisitor::WriteRecord(const TDR& td)
{
    if (!td || m_out.Size() > kMaxFlatSize)
        return;
    const uint32_t start = m_out.Size();
    const ConstPStr label = td.GetName();
    const bool hasLabel = label && label[0];
    const uint32_t flags = CommonFlags(td) | (hasLabel ? kFlatLabel : 0);
    // For a typedef, the common flags and the label belong to the outer record, and the inner one
    // gets just its type code and function flags.
    const uint32_t inner = td.IsTypedef() ? BeginTypedef(td, flags) : start;
    m_out.U16(0);
    m_out.U16((td.GetTypeCode() & 0xFF) | (inner == start ? flags : 0) | (td.IsFunction() ? TDRFunction(td).GetFunctionFlags() & 0x0F00 : 0));
    td.Accept(this);
    // The inner size leaves out the label. Without a typedef both sizes share one field, and the
    // last statement replaces the first value with the full one. A typedef "ab" labelled "x"
    // around a type without data has 12 bytes of header, an inner size of 4 and, with 2 bytes of
    // label, an outer size of 18.
    m_out.Set16(inner, m_out.Size() - inner);
    if (hasLabel)
        m_out.PaddedPStr(label);
    m_out.Set16(start, m_out.Size() - start);
}

// Writes a count of 16 bits, and fails if it needs more.
void TDIterFlattenVisitor::WriteCount(uint32_t count)
{
    // The flag is never cleared, so a later count that fits can't hide an earlier one that didn't.
    m_failed = m_failed || count > UINT16_MAX;
    m_out.U16(count);
}

// Numbers and texts

void TDIterFlattenVisitor::Write(const TDRBasicNumeric& td)
{
    const TDBasicNumericImp& imp = *td.Imp();
    if (const TDEnumImp* const items = imp.GetEnum().Get()) {
        const uint32_t start = m_out.Size();
        WriteCount(items->GetNumStrings());
        for (int32_t i = 0; i < items->GetNumStrings(); ++i)
            m_out.PStr(items->GetString(i));
        // The padding covers the count and the items together: "A" and "BC" take 2 + 2 + 3 = 7
        // bytes, and one zero makes 8.
        m_out.PadSince(start);
    } else if (imp.HasUnits()) {
        TDUnitEntry entries[19];
        const TDRUnits units = td.GetUnits();
        const int32_t count = std::min(units.GetUnitsCount(), int32_t(std::size(entries)));
        units.GetUnits(count, entries);
        // The capped count is written, so it matches the entries that follow even if the type has
        // more than 19.
        m_out.U16(count);
        for (int32_t i = 0; i < count; ++i) {
            m_out.U16(entries[i].index);
            m_out.U16(entries[i].exponent);
        }
    }
}

// Takes 32 bytes: 2 + 2 + 4 for the flags and the two lengths, then three doubles.
void TDIterFlattenVisitor::Write(const TDRFixedPoint& td)
{
    m_out.U16(td.GetFlags());
    m_out.U16(td.WordLength());
    m_out.U32(td.IntegerWordLength());
    for (const FXP& value : {td.RangeMin(), td.RangeMax(), td.Delta()})
        m_out.F64(value.ToFloat64());
}

void TDIterFlattenVisitor::Write(const TDRStringBase& td)
{
    if (m_version > kLastStringWithoutSize)
        m_out.U32(td.GetSize());
}

void TDIterFlattenVisitor::Write(const TDRTagBase& td)
{
    if (m_version > kLastTagWithoutKind)
        m_out.U16(td.GetTagType());
}

// A tag without a class gets an empty name, so for these versions the field is present either way.
void TDIterFlattenVisitor::Write(const TDRUserDefinedTag& td)
{
    static constexpr uint8_t kNone[1] = {};
    if (HasTagClassName(m_version))
        m_out.PaddedPStr(td.HasTagClass() ? td.GetTagClass() : kNone);
}

// Containers

void TDIterFlattenVisitor::Write(const TDRArrayBase& td)
{
    WriteCount(td.GetNumDims());
    for (const int32_t size : td.Imp()->GetDims())
        m_out.U32(size);
    WriteRecord(td.GetEltTD());
}

void TDIterFlattenVisitor::Write(const TDRRepeatedBlock& td)
{
    WriteCount(td.GetRepeatCount());
    WriteRecord(td.GetEltTD());
}

void TDIterFlattenVisitor::WriteElements(const TDRMultiContainer& td)
{
    for (uint32_t i = 0; i < td.GetNumElts(); ++i)
        WriteRecord(td.GetEltTD(i));
}

void TDIterFlattenVisitor::Write(const TDRCluster& td)
{
    WriteCount(td.GetNumElts());
    WriteElements(td);
}

// The two extra words are written as records of a kind of their own, so other readers find two more elements.
void TDIterFlattenVisitor::Write(const TDRFunction& td)
{
    WriteCount(td.GetNumElts());
    m_out.U16(td.GetConPanePattern());
    for (uint32_t i = 0; i < td.GetNumElts(); ++i)
        m_out.U16(td.GetTerminalFlags(i));
    WriteElements(td);
    if (!td.HasFunctionFlag(kFunctionExtraWords))
        return;
    uint32_t words[2] = {};
    td.GetExtraFlagWords(&words[0], &words[1]);
    for (const uint32_t word : words) {
        // 8 is the whole record: 2 bytes of size, 2 of type code and 4 for the word.
        m_out.U16(8);
        m_out.U16(kTCPolyKQ);
        m_out.U32(word);
    }
}

void TDIterFlattenVisitor::Write(const TDRMeasureData& td)
{
    m_out.U16(td.GetFlavor());
    WriteRecord(td.GetMDTElement());
}

void TDIterFlattenVisitor::Write(const TDRAlignmentMarker&)
{
    DBG_REPORT(kDWarn, "Flattening unsupported type");
    // The walk continues, but FlatTDSize then returns 0 and Flatten returns false, even if the
    // marker is deep inside a container.
    m_failed = true;
}

// Refnums

std::string_view TextOf(OrNull<const char*> text) { return text ? std::string_view(text) : std::string_view(); }

void TDIterFlattenVisitor::Write(const TDRIOOMId& id)
{
    // Without a name nothing is written, not even an empty one, so code that puts more data behind
    // this must fill the gap itself, as the sub-types of TDRIVIOMId do.
    if (id.HasIOClassName())
        m_out.PaddedPStr(TextOf(id.GetIOClassName()));
}

void TDIterFlattenVisitor::Write(const TDRUserDefinedDAZu& id)
{
    m_out.PaddedPStr(TextOf(id.GetUDKindName()));
    m_out.PaddedPStr(TextOf(id.GetIOClassName()));
}

// The length field holds only the low byte of the length. The padding is computed as if that field had two bytes and the name were padded.
void TDIterFlattenVisitor::Write(const TDRIVIOMId& id)
{
    const uint32_t start = m_out.Size();
    m_out.U8(0);
    if (id.HasIOClassName() || id.GetNumSubTypes())  // readers expect the name before the sub-types
        m_out.PStr(TextOf(id.GetIOClassName()));
    for (uint32_t i = 0; i < id.GetNumSubTypes(); ++i) {
        const TDIVISubType subType = id.GetSubType(i);
        m_out.U16(subType.code);
        subType.id.Accept(this);
        if (const TDRIOOMId session(subType.id); session && !session.HasIOClassName())
            m_out.PaddedPStr("");  // otherwise the next field would be taken for the name
    }
    const uint32_t length = m_out.Size() - start;
    m_out.Set8(start, length);
    // The name "ab" without sub-types gives length 1 + 3 = 4, and two zeros make 6. For "abc" the
    // length is 5, and one zero also makes 6. The stored length includes its own byte but not
    // these zeros.
    m_out.Zeros(length & 1 ? 1 : 2);
}

void TDIterFlattenVisitor::Write(const TDRContainerDAZu& id)
{
    const TDR element = id.GetEltTD();
    if (element)
        WriteRecord(element);
    else if (!HasFlatJQObjFlags(m_version))
        m_out.Bytes(gVoidTD, sizeof gVoidTD);
}

void TDIterFlattenVisitor::Write(const TDRJQObjDAZu& id)
{
    m_out.U16(id.GetClassID());
    if (!HasFlatJQObjFlags(m_version))
        return WriteOldObject(id);
    const TDR element = id.GetEltTD();
    // kFlatStrict tells whether an element record follows, because WriteRecord writes nothing for
    // a null element. kFlatExternalClass does the same for the class name.
    m_out.U16((element ? kFlatStrict : 0) | (id.HasQualifiedName() ? kFlatExternalClass : 0));
    WriteRecord(element);
    if (id.HasQualifiedName())
        WriteExternalClass(id);
}

void TDIterFlattenVisitor::WriteOldObject(const TDRJQObjDAZu& id)
{
    // Without an object manager the class counts as having no sub-type, and a missing element then
    // becomes a zero word instead of a void record.
    const bool hasType = gJQObjectManagerForTDCore && gJQObjectManagerForTDCore->JQClassHasSubType(id.GetClassID());
    if (const TDR element = id.GetEltTD())
        WriteRecord(element);
    else
        hasType ? m_out.Bytes(gVoidTD, sizeof gVoidTD) : m_out.U16(0);
}

// Writes the name of an external class. The kind of class is written as its first part.
void TDIterFlattenVisitor::WriteExternalClass(const TDRJQObjDAZu& id)
{
    const QualifiedName& name = id.GetQualifiedName();
    const uint32_t start = m_out.Size();
    // The count is one higher than that of the name because the kind comes first, as a Pascal
    // string of 4 bytes. A name with the one part "abc" gives 4 + 5 + 4 = 13 bytes, padded to 14.
    m_out.U32(name.GetNumParts() + 1);
    m_out.U8(4);
    m_out.U32(id.GetExternalKind());
    for (int32_t i = 0; i < name.GetNumParts(); ++i)
        m_out.PStr(std::string_view(name.GetPart(i)));
    m_out.PadSince(start);
}

void TDIterFlattenVisitor::Write(const TDRAutoDAZu& id)
{
    const uint32_t start = m_out.Size();
    m_out.U8(0);
    m_out.U8(id.GetNumbersFlag() ? 0x10 : 0x01);
    // The keys are in the order of the record. Each GUID is written with its key, so absent ones
    // can be left out.
    for (const int32_t key : {2, 4, 1}) {
        if (!id.HasGUID(key))
            continue;
        const JQGuidType guid = id.GetGUID(key);
        m_out.U32(key);
        m_out.U32(guid.data1);
        m_out.U16(guid.data2);
        m_out.U16(guid.data3);
        m_out.Bytes(guid.data4, sizeof guid.data4);
    }
    for (const int32_t number : {id.GetNumber1(), id.GetNumber2()})
        if (number != -1)
            m_out.U32(number);
    // This length leaves out its own byte, unlike that of TDRIVIOMId. With three GUIDs and two
    // numbers it is 1 + 3 * 20 + 2 * 4 = 69, so it fits in one byte.
    m_out.Set8(start, m_out.Size() - start - 1);
}

void TDIterFlattenVisitor::Write(const TDRDotNetDAZu& id)
{
    const DNTypeName* const type = id.GetTypeName();
    m_out.U16(type ? 0x0103 : 0x1000);
    if (!type)
        return;
    m_out.PaddedPStr(std::string_view(type->assembly.fullText));
    m_out.PaddedPStr(std::string_view(type->typeName));
}

void TDIterFlattenVisitor::Write(const TDREventRegDAZu& id)
{
    const uint32_t start = m_out.Size();
    m_out.U16(0);
    WriteCount(id.GetNumEvents());
    for (uint32_t i = 0; i < id.GetNumEvents(); ++i) {
        const TDEventInfo event = id.GetEventInfo(i);
        // 8 covers this size, the tag and the code, but not the type record behind them, which
        // brings its own size.
        m_out.U16(8);
        m_out.U16(event.tag);
        m_out.U32(event.code);
        WriteRecord(event.td);
    }
    m_out.Set16(start, m_out.Size() - start);
}

// Returns 0 for no context and UINT32_MAX for AnyContext(). For others it returns a number that
// only this process can turn back into the context.
uint32_t CookieOf(OrNull<const JQContext*> context)
{
    if (!context || context == AnyContext())
        return context ? UINT32_MAX : 0;
    return gCookieFromContextProc ? gCookieFromContextProc(context) : 0;
}

void TDIterFlattenVisitor::Write(const TDRUDClassInstDAZu& id)
{
    uint8_t name[256];
    id.Imp()->GetCurrentName(name);
    m_out.U16(id.GetFlags());
    m_out.U32(CookieOf(id.GetContext()));
    m_out.PaddedPStr(name);
}

bool Flatten(OrNull<void*> block, uint32_t room, const TDR& td, uint32_t version)
{
    TDIterFlattenVisitor visitor(block, room, version);
    visitor.WriteRecord(td);
    return td && !visitor.Failed();
}
}  // namespace

uint32_t TDIterReadWrite::FlatTDSize(const TDR& td, uint32_t version)
{
    TDIterFlattenVisitor visitor(nullptr, 0, version);
    visitor.WriteRecord(td);
    return visitor.Size();
}

int16_t* TDIterReadWrite::FlattenTD(const TDR& td, uint32_t version)
{
    // Measuring first allows one block of the exact size. 0 stands for a null descriptor or a
    // failure. Above kMaxFlatSize the number just means too long: the walk starts no more records
    // past that limit, so it needn't be the full length.
    const uint32_t size = FlatTDSize(td, version);
    if (size > kMaxFlatSize) {
        DBG_REPORT(kDWarnInternal, "Can't flatten this type descriptor.  It would be too big!");
        return nullptr;
    }
    void* const block = size ? DSNewPClr(size) : nullptr;
    if (block && !Flatten(block, size, td, version)) {
        DSDisposePtr(block);
        return nullptr;
    }
    return static_cast<int16_t*>(block);
}

// Overflow is judged against kMaxFlatSize, as the buffer's own size isn't known here; the caller
// must have measured the same type for the same version.
bool TDIterReadWrite::FlattenTDInto(OrNull<void*> buffer, const TDR& td, uint32_t version) { return Flatten(buffer, kMaxFlatSize, td, version); }
