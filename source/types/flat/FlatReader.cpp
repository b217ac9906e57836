/*
 * Builds type descriptors from flat records. Both forms of UnflattenTD lead to UnflattenAny, which
 * has records of old versions converted first and then calls Construct. Construct lets NewTD
 * choose a class by the type code and sends a TDIterUnflattenVisitor through the new descriptor to
 * fill it. The visitor reads the record strictly from front to back, and for records inside it
 * calls Construct again with the same Origin. A failure at any depth is passed up through the
 * visitors, so the caller gets either a complete descriptor or null.
 */
#include "types/flat/FlatReader.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/TDHooks.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/flat/FlatIdentity.h"
#include "types/flat/FlatMutation.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDPolyKQ.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDCStr.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/texts/TDSubString.h"

namespace {
// Where a record comes from. Records inside it are read with the same values.
struct Origin {
    // Null if the caller gave none. A refnum of kind kRefDotNet is then refused, and a class
    // refnum may get its context from the number in its record.
    const JQContext* context;
    // Decides which optional fields are expected and how some of them are read. For converted
    // records it is kFirstUnmutatedVersion and not the version they came from.
    uint32_t version;
    bool isOwnProcess;  // true if the data come from this process, so that context numbers in them can be trusted
};

// Copies a Pascal string by its length byte. Null gives an empty string, so callers can't tell a
// missing name from an empty one.
std::string TextOf(OrNull<ConstPStr> text) { return text ? std::string(reinterpret_cast<const char*>(text + 1), text[0]) : std::string(); }

// New descriptors

TDImpPtr Refuse(const char* what, int32_t number)
{
    // Returns null so that a caller can report and give up in one statement.
    DBG_REPORT(kDWarnInternal, "ConstructEltTD(): " << what << " " << number << " is invalid.");
    return nullptr;
}

TDImpPtr NewExtData(int32_t kind)
{
    switch (kind) {
    case kExtDataOleVariant:
        return new TDOleVariantImp;
    case kExtDataIDispatch:
        return new TDIDispatchImp;
    case kExtDataIUnknown:
        return new TDIUnknownImp;
    default:
        return Refuse("ExtData type kind", kind);
    }
}

TDImpPtr NewRefnum(const FlatTD& element, OrNull<const JQContext*> context)
{
    const int32_t kind = element.U16(4);
    if (kind == kRefDotNet && !context) {
        DBG_REPORT(kDWarnInternal, "Must supply a JQContext for a .NET refnum");
        return nullptr;
    }
    // ConvertSampra writes this name for the old kind of these refnums, so converted records
    // arrive here as well.
    if (kind == kRefUserDefinedTag && TextOf(element.PStr(6)) == "FQDAQ")
        return new TDSampraRefnumImp;
    // The kind is read as an unsigned word. Values above INT16_MAX are refused before the cast,
    // which would make them negative.
    TDRefnumFactory* const factory = kind <= INT16_MAX ? RefnumFactoryOf(RefnumKind(kind)) : nullptr;
    return factory ? factory->CreateNewInstance(nullptr, context) : Refuse("refnum kind", kind);
}

// Removes the bits for a number's attribute from a type code. Files only use such codes for kinds that can have one.
TDTypeCode KindOf(TDTypeCode typeCode)
{
    const TDTypeCode plain = TDTypeCode(typeCode & ~kTCWithAttribute);
    // Codes that fail this test come back whole, even if they have some of these bits, so that
    // NewTD compares their full value.
    const bool hasAttribute = typeCode & kTCWithAttribute && (CanHaveEnum(plain) || CanHaveUnits(plain)) && plain != kTCUInt64;
    return hasAttribute ? plain : typeCode;
}

TDImpPtr NewTD(const FlatTD& element, OrNull<const JQContext*> context)
{
    switch (int32_t(KindOf(element.TypeCode()))) {
    case kTCVoid:
        return new TDVoidImp;
#define TD_CASE(Kind, Get) \
    case kTC##Kind:        \
        return new TD##Kind##Imp;
    TD_BASIC_NUMERIC_KINDS(TD_CASE)
#undef TD_CASE
    case 0x31:
        // The same class as for kTCString. Up to kLastNamelessString the conversion has already
        // replaced these records by strings.
        return new TDStringImp;
    case kTCTag:
        // The kind of a tag follows the header and a four-byte size, hence offset 8.
        if (element.U16(8) == kUserDefinedTag)
            return new TDUserDefinedTagImp;
        return new TDTagImp;
#define TD_CASE(Kind)  \
    case kTC##Kind:    \
        return new TD##Kind##Imp;
    TD_CASE(BooleanU16)
    TD_CASE(Boolean)
    TD_CASE(String)
    TD_CASE(Path)
    TD_CASE(Pict)
    TD_CASE(CStr)
    TD_CASE(PStr)
    TD_CASE(SubString)
    TD_CASE(Array)
    TD_CASE(ArrayDataPtr)
    TD_CASE(SubArray)
    TD_CASE(ArrayInterface)
    TD_CASE(Cluster)
    TD_CASE(FixedPoint)
    TD_CASE(Block)
    TD_CASE(TypeBlock)
    TD_CASE(VoidBlock)
    TD_CASE(AlignedBlock)
    TD_CASE(RepeatedBlock)
    TD_CASE(Ptr)
    TD_CASE(PtrTo)
    TD_CASE(Function)
    TD_CASE(PolyKQ)
#undef TD_CASE
    case kTCJqVariant:
        return new TDJQVariantImp;
    case kTCMeasureData:
        return NewMeasureDataTD(MeasureDataFlavor(int16_t(element.U16(4))));
    case kTCRefnum:
        return NewRefnum(element, context);
    case kTCExtData:
        return NewExtData(int16_t(element.U16(4)));
    default:
        return Refuse("type code", element.TypeCode());
    }
}

TDImpPtr Construct(const FlatTD& record, const Origin& origin);

// Fills a new descriptor from its record. Each visit first reads what the more general kinds have, starting with the attributes
// common to all descriptors, and then the fields of its own kind.
class TDIterUnflattenVisitor final : public TDVisitor {
public:
    TDIterUnflattenVisitor(const FlatTD& record, const Origin& origin)
        : m_record(record), m_element(WithoutLabel(SkipTypedefs(record), origin.version)), m_hasLabel(m_element.Size() < SkipTypedefs(record).Size()),
          m_fields(m_element), m_origin(origin)
    {
    }
    bool Failed() const { return m_failed || m_fields.Failed(); }

    using TDVisitor::Visit;
    void Visit(const TDR&) override {}  // never called: new descriptors are visited as writable ones
    void Visit(TDW& td) override;
    // Comes first for an identity, so the kind is consumed before the fields of the special kinds.
    // An identity inside another one overwrites m_kind.
    void Visit(TDWOMId&) override { m_kind = m_fields.U16(); }
// The parent's Visit runs before Read, which gives the order of the fields in the record. A kind
// without its own Read gets the empty template, because an exact match is preferred to a
// conversion to the parent type. Otherwise the parent's fields would be read twice.
#define TD_VISIT(kind, parent)                       \
    void Visit(TDW##kind& td) override               \
    {                                                \
        Visit(reinterpret_cast<TDW##parent&>(td));   \
        Read(td);                                    \
    }
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT

private:
    // Called for kinds that have no fields beyond those of their parent kind.
    template <class Any> void Read(Any&) {}

    void Read(TDWBasicNumeric& td);
    void Read(TDWFixedPoint& td);
    // For booleans the flag kFlatEphemeral also sets this mark, in addition to its use in
    // Visit(TDW&).
    void Read(TDWBoolean& td) { td.SetBooleanMark(m_record.HasFlag(kFlatEphemeral)); }
    void Read(TDWPolyKQ& td) { td.SetTimeStamp(m_fields.U32()); }
    void Read(TDWStringBase& td) { td.SetSize(int32_t(m_fields.U32())); }
    void Read(TDWTagBase& td);
    void Read(TDWUserDefinedTag& td);

    void Read(TDWArrayBase& td);
    void Read(TDWSizedBlock& td) { td.SetSize(int32_t(m_fields.U32())); }
    void Read(TDWAlignedBlock& td) { td.SetAlignment(m_fields.U16()); }
    void Read(TDWTypeBlock& td) { Check(td.SetEltTD(Part())); }
    void Read(TDWVoidBlock& td) { Check(td.SetEltTD(Part())); }
    void Read(TDWRepeatedBlock& td);
    void Read(TDWPtrTo& td);
    void Read(TDWCluster& td) { ReadElements(td, m_fields.U16()); }
    void Read(TDWFunction& td);
    void Read(TDWMeasureData& td);

    void Read(TDWRefnum& td);
    void Read(TDWIOOMId& id) { ReadClassName(id); }
    void Read(TDWUserDefinedDAZu& id);
    void Read(TDWIVIOMId& id);
    void Read(TDWContainerDAZu& id) { ReadHeldType(id); }
    void Read(TDWJQObjDAZu& id);
    void Read(TDWAutoDAZu& id);
    void Read(TDWEventRegDAZu& id);
    void Read(TDWDotNetDAZu& id);
    void Read(TDWUDClassInstDAZu& id);

    // An error stays set, whatever later calls return, and makes Construct discard the descriptor.
    void Check(MgErr err) { m_failed = m_failed || err; }
    TDR Part();
    void ReadElements(TDWMultiContainer& td, uint32_t count);
    void ReadExtraWords(TDWFunction& td);
    void ReadEnum(TDWBasicNumeric& td);
    void ReadUnits(TDWBasicNumeric& td);
    void ReadClassName(TDWIOBaseDAZu& id);
    void ReadHeldType(TDWContainerDAZuBase& id);
    void ReadExternalClass(TDJQObjDAZuImp& id);
    uint16_t TakeObjectFlags();
    TDOMIdImpPtr TakeIdentity();

    const FlatTD m_record;   // with its typedefs
    // m_hasLabel and m_fields are initialized from this member, so it must be declared before
    // them.
    const FlatTD m_element;  // without typedefs and label
    const bool m_hasLabel;   // whether a label follows m_element
    FlatFields m_fields;
    const Origin m_origin;
    int32_t m_kind = 0;  // kind of the identity that is being read
    bool m_failed = false;
};

// Attributes

TDTypedefImpPtr TypedefOf(const FlatTD& wrapper)
{
    // The record has a number at offset 4 and the name at offset 8, which is stored as a single
    // part. Errors are thrown as bad_alloc. UnflattenAny turns that into a null result, whereas
    // ConstructEltTD lets it through.
    QualifiedName name;
    if (name.InsertPart(TextOf(wrapper.PStr(8)), INT32_MAX))
        throw std::bad_alloc();
    const TDTypedefImpPtr typedefAttr(new TDTypedefImp(int32_t(wrapper.U32(4))));
    if (typedefAttr->SetQualifiedName(name))
        throw std::bad_alloc();
    return typedefAttr;
}

void TDIterUnflattenVisitor::Visit(TDW& td)
{
    // A function never becomes ephemeral here, even if its record has the flag.
    if (!td.IsFunction() && m_record.HasFlag(kFlatEphemeral))
        td.Ephemeralize();
    else
        td.Unephemeralize();
    td.SetMarkBit(m_record.HasFlag(kFlatMark));
    ConstPStr label = nullptr;
    // Only the outermost typedef becomes an attribute. Typedefs nested in it are skipped along
    // with it when the element is located.
    if (m_record.TypeCode() == kTCTypedef) {
        td.GetTDImpPtr()->SetTypedefAttr(TypedefOf(m_record)->CheckIn());
        label = TDNameLocation(m_record, m_origin.version);
    }
    // The label of the typedef record takes precedence. If it has none, or there is no typedef,
    // the label directly after the element is used.
    if (!label && m_hasLabel)
        label = m_element.End();
    if (label)
        Check(td.SetName(label));
}

// Numbers and texts

void TDIterUnflattenVisitor::ReadEnum(TDWBasicNumeric& td)
{
    TDWEnum items;
    // The items follow each other without padding, unlike the names that are read with PaddedPStr.
    for (uint32_t left = m_fields.U16(); left; --left) {
        const ConstPStr item = m_fields.PStr();
        if (!item)
            return;
        Check(items.AppendString(item));
    }
    td.SetEnum(TDREnum(items));
}

void TDIterUnflattenVisitor::ReadUnits(TDWBasicNumeric& td)
{
    TDWUnits units;
    for (uint32_t left = m_fields.U16(); left && !m_fields.Failed(); --left) {
        // Read in a statement of its own, because C++ leaves the order open in which the arguments
        // of a call are evaluated. Both reads in one call could exchange the numbers.
        const int16_t index = m_fields.U16();
        Check(units.AddToUnit(index, int16_t(m_fields.U16())));
    }
    td.SetUnits(TDRUnits(units));
}

void TDIterUnflattenVisitor::Read(TDWBasicNumeric& td)
{
    const int32_t code = m_element.TypeCode();
    // The attribute's form isn't marked in the record. It follows from the kind of number: an enum
    // where the kind can have one, otherwise units.
    if (code & kTCWithAttribute)
        CanHaveEnum(TDTypeCode(code & ~kTCWithAttribute)) ? ReadEnum(td) : ReadUnits(td);
}

void TDIterUnflattenVisitor::Read(TDWFixedPoint& td)
{
    td.SetFlags(m_fields.U16());
    td.SetFormVersion(1);
    td.SetContainerWidth(64);
    const uint16_t wordLength = m_fields.U16();
    const int32_t integerWordLength = int32_t(m_fields.U32());
    // The field has four bytes but the value must fit into 16 signed bits. 0xFFFFFFFC is -4 and
    // passes, while 0x00010000 would be cut to 0 and is refused.
    if (integerWordLength != int16_t(integerWordLength))
        return Check(kCorruptErr);
    const double min = m_fields.F64(), max = m_fields.F64(), delta = m_fields.F64();
    td.SetEncodingFromDoubles(wordLength, integerWordLength, min, max, delta);
    td.SetRangeForm(1);
}

void TDIterUnflattenVisitor::Read(TDWTagBase& td)
{
    const uint16_t tagType = m_fields.U16();
    // For a user-defined tag NewTD has already chosen a separate class, so the word is consumed
    // without being stored.
    if (tagType != kUserDefinedTag)
        td.SetTagType(tagType);
}

void TDIterUnflattenVisitor::Read(TDWUserDefinedTag& td)
{
    // Even a version with class names can have a record that ends before the name. The tag then
    // keeps no class.
    if (HasTagClassName(m_origin.version) && !m_fields.AtEnd())
        Check(td.SetTagClass(m_fields.PaddedPStr()));
}

// Containers

// Reads a part's record. The type is checked in, so that storing it needs no copy.
TDR TDIterUnflattenVisitor::Part()
{
    // After a failure nothing more is constructed, and null is returned. A damaged inner record
    // thereby fails the outer one too.
    const TDImpPtr td = m_failed ? gNullImpPtr : Construct(m_fields.Part(), m_origin);
    const TDImpPtr shared = td ? td->CheckIn() : gNullImpPtr;
    m_failed = m_failed || !shared;
    return TDR(shared);
}

void TDIterUnflattenVisitor::Read(TDWPtrTo& td)
{
    // A pointer record may end without a type, which is not an error.
    if (!m_fields.AtEnd())
        Check(td.SetEltTD(Part()));
}

void TDIterUnflattenVisitor::ReadElements(TDWMultiContainer& td, uint32_t count)
{
    // The count comes from the data, so the reservation is limited by what can follow. A record
    // has at least 4 bytes: with 40 bytes left, a count of 60000 reserves 10 elements.
    td.ReserveElts(std::min(count, m_fields.Left() / 4));
    for (; count && !Failed(); --count)
        Check(td.AppendEltTD(Part()));
}

void TDIterUnflattenVisitor::Read(TDWArrayBase& td)
{
    const uint32_t count = m_fields.U16();
    Check(td.SetNumDims(count));
    for (uint32_t i = 0; i < count && !Failed(); i++)
        Check(td.SetDimSize(i, int32_t(m_fields.U32())));
    // The element type comes after the sizes of all dimensions, so it can't be read earlier.
    Check(td.SetEltTD(Part()));
}

void TDIterUnflattenVisitor::Read(TDWRepeatedBlock& td)
{
    td.SetRepeatCount(m_fields.U16());
    Check(td.SetEltTD(Part()));
}

void TDIterUnflattenVisitor::Read(TDWFunction& td)
{
    const uint32_t count = m_fields.U16();
    td.SetConPanePattern(int16_t(m_fields.U16()));
    // Only these flags belong to the function. The others in this word are common to all records.
    td.SetFunctionFlags(FunctionFlags(m_element.TypeWord() & (kFunctionExtraWords | kFunctionFlag0400 | kFunctionFlag0200 | kFunctionFlag0100)));
    // Each terminal has a word of flags, so no more than half the remaining bytes can be
    // terminals.
    Check(td.ReserveTerminals(std::min(count, m_fields.Left() / 2)));
    for (uint32_t i = 0; i < count && !Failed(); i++)
        Check(td.AppendTerminalFlags(TerminalFlags(m_fields.U16())));
    // The types come after the flags of all terminals, not alternating with them.
    ReadElements(td, count);
    if (m_element.HasFlag(kFlatExtraWords))
        ReadExtraWords(td);
}

void TDIterUnflattenVisitor::ReadExtraWords(TDWFunction& td)
{
    uint32_t words[2] = {};
    // The words are stored as records of type kTCPolyKQ, each with its value at offset 4. One
    // record alone leaves the second word 0, and a record of another type ends the reading without
    // an error.
    for (uint32_t i = 0; i < 2 && !m_fields.AtEnd(); i++) {
        const FlatTD part = SkipTypedefs(m_fields.Part());
        if (part.TypeCode() != kTCPolyKQ)
            return;
        words[i] = part.U32(4);
        td.SetExtraFlagWords(words[0], words[1]);
    }
}

void TDIterUnflattenVisitor::Read(TDWMeasureData& td)
{
    m_fields.Skip(2);  // skips the flavor, which has already determined the class
    if (!m_fields.AtEnd())
        td.SetMDTElement(Part());
}

// Refnums

void TDIterUnflattenVisitor::Read(TDWRefnum& td)
{
    // Accept leads back to this visitor, which goes on at the kind of refnum with the same
    // m_fields.
    if (TDWOMId id = td.GetDAZu())
        id.Accept(this);
}

// Reads the class name. Some records end before it.
void TDIterUnflattenVisitor::ReadClassName(TDWIOBaseDAZu& id)
{
    const std::string name = m_fields.AtEnd() ? "" : TextOf(m_fields.PaddedPStr());
    // An empty name is passed as null, the same as a missing one.
    Check(id.SetIOClassName(name.empty() ? nullptr : name.c_str()));
}

void TDIterUnflattenVisitor::Read(TDWUserDefinedDAZu& id)
{
    // The kind's name precedes the class name. In records that ConvertRefnum has completed it is
    // empty.
    Check(id.SetUDKindName(m_fields.AtEnd() ? "" : TextOf(m_fields.PaddedPStr()).c_str()));
    ReadClassName(id);
}

// Reads an OM id that is part of another one.
TDOMIdImpPtr TDIterUnflattenVisitor::TakeIdentity()
{
    // Looks at the kind without consuming it, because Visit(TDWOMId&) reads it again when the new
    // identity is visited.
    const int16_t kind = m_element.U16(m_fields.Offset());
    // kRefIVI is excluded, so identities with sub-types can't be nested in each other.
    TDOMIdFactory* const factory = kind == kRefIVI ? nullptr : DAZuFactoryOf(RefnumKind(kind));
    const TDOMIdImpPtr id = factory ? factory->CreateNewInstance(RefnumKind(kind), m_origin.context) : gNullDAZuImpPtr;
    if (id)
        id->Accept(this);
    return id;
}

// The length field is skipped, because it holds only the low byte of the length. Up to two unused bytes may follow the last sub-type.
void TDIterUnflattenVisitor::Read(TDWIVIOMId& id)
{
    m_fields.Skip(1);
    const std::string name = m_fields.AtEnd() ? "" : TextOf(m_fields.PStr());
    Check(id.SetIOClassName(name.empty() ? nullptr : name.c_str()));
    // A sub-type takes at least 4 bytes, 2 for its code and 2 for its kind, so a rest of 1 or 2
    // bytes can only be padding. ConvertInstrument leaves 1 byte after a name of odd length and 2
    // after one of even length.
    while (m_fields.Left() > 2 && !Failed()) {
        const int16_t code = m_fields.U16();
        Check(id.AddSubType({code, TDROMId(TakeIdentity())}));
    }
}

// Reads the optional type of a refnum's content. Some records have a word in place of the type, others a word before it.
void TDIterUnflattenVisitor::ReadHeldType(TDWContainerDAZuBase& id)
{
    // A type starts with its size, which is at least 4, so a smaller word can't belong to it.
    // ConvertHeldType makes the same distinction.
    if (!m_fields.AtEnd() && m_element.U16(m_fields.Offset()) < 4)
        m_fields.Skip(2);
    if (m_fields.AtEnd())
        return;
    const TDR type = Part();
    if (m_kind != kRefJQObj || type.GetTypeCode() != kTCVoid)  // an object without content may have a void type
        Check(id.SetEltTD(type));
}

// Reads the flags of an object. Some versions wrote the two bytes in reverse order.
uint16_t TDIterUnflattenVisitor::TakeObjectFlags()
{
    uint16_t flags = m_fields.U16();
    // Both known flags lie in the low byte, so something in the high byte shows that the bytes are
    // exchanged. In an old version 0x0100 becomes 0x0001, a strict refnum, while 0x0002 is already
    // in order.
    if (m_origin.version > kLastWithExchangedJQObjFlags || !(flags >> 8))
        return flags;
    flags = uint16_t(flags << 8 | flags >> 8);
    if (flags & ~(kFlatStrict | kFlatExternalClass))
        DBG_REPORT(kDWarn, "unknown flags (" << DbgFmtHex(flags, "0x%x") << ") in JQObjClassFlags");
    return flags;
}

void TDIterUnflattenVisitor::Read(TDWJQObjDAZu& id)
{
    TDJQObjDAZuImp& imp = *id.Imp();
    imp.SetClassID(int16_t(m_fields.U16()));
    // Without flags the record doesn't tell whether a type follows, so the object manager is asked
    // about the class. If there is no manager, no type is read. Converted records take this path
    // too, since kFirstUnmutatedVersion is not above kLastWithoutJQObjFlags.
    if (!HasFlatJQObjFlags(m_origin.version)) {
        if (gJQObjectManagerForTDCore && gJQObjectManagerForTDCore->JQClassHasSubType(imp.GetClassID()))
            ReadHeldType(id);
        return;
    }
    const uint16_t flags = TakeObjectFlags();
    if (flags & kFlatStrict)
        ReadHeldType(id);
    // With both flags set, the type comes before the name of the class.
    if (flags & kFlatExternalClass)
        ReadExternalClass(imp);
}

// Reads the name of an external class. Its first part is the kind of class.
void TDIterUnflattenVisitor::ReadExternalClass(TDJQObjDAZuImp& id)
{
    QualifiedName name;
    uint32_t parts = m_fields.U32();
    const ConstPStr kindText = parts ? m_fields.PStr() : nullptr;
    // The kind is made of the first four characters, so a shorter text can't be used. A count of 0
    // also ends here.
    if (!kindText || kindText[0] < 4)
        return m_fields.Fail();
    const QuadChar kind = ReadBE32(kindText + 1);
    // The count includes the kind, which has been read already. A count of 3 therefore leaves two
    // parts for the name.
    while (--parts && !Failed())
        Check(name.InsertPart(TextOf(m_fields.PStr()), INT32_MAX));
    id.SetExternalKind(m_origin.version <= kLastWithSwappedClassKind ? __builtin_bswap32(kind) : kind);
    Check(id.SetQualifiedName(name));
}

// Reads the GUIDs, each with its key, and two numbers. Without the flag the GUIDs are ignored.
// A number that is missing is -1. The length field excludes itself.
void TDIterUnflattenVisitor::Read(TDWAutoDAZu& id)
{
    constexpr uint32_t kEntrySize = 20;
    const uint32_t length = m_fields.U8();
    TDAutoDAZuImp::Content& content = id.Imp()->ChangeContent();
    content.numbersFlag = m_fields.U8() == 0x10;
    if (!length)
        return;
    // The length includes the byte of the flag, which has been read. A length of 49 leaves 48: two
    // entries of 20 bytes and 8 for both numbers. A length of 61 leaves 60, which three entries
    // use up, so both numbers are -1.
    uint32_t left = length - 1;
    for (uint32_t entries = length == 49 ? 2 : 3; entries && left >= kEntrySize && !Failed(); --entries, left -= kEntrySize) {
        if (!content.numbersFlag) {
            // The entries are passed over and not left unread, because the numbers follow them.
            m_fields.Skip(kEntrySize);
            continue;
        }
        const int32_t key = int32_t(m_fields.U32());
        // Values in braces are evaluated from left to right, so these reads keep the order of the
        // record.
        JQGuidType guid = {m_fields.U32(), m_fields.U16(), m_fields.U16(), {}};
        for (uint8_t& byte : guid.data4)
            byte = m_fields.U8();
        Check(id.SetGUID(key, guid));
    }
    content.number1 = left >= 4 ? int32_t(m_fields.U32()) : -1;
    content.number2 = left >= 8 ? int32_t(m_fields.U32()) : -1;
}

void TDIterUnflattenVisitor::Read(TDWEventRegDAZu& id)
{
    m_fields.Skip(2);  // the length of the remaining data
    for (uint32_t left = m_fields.U16(); left && !Failed(); --left) {
        m_fields.Skip(2);  // the position of the event's type, which always follows
        const int16_t tag = m_fields.U16();
        const uint32_t code = m_fields.U32();
        // The tag and code are read before this, since the type's record comes last in an event's
        // data.
        Check(id.AddEvent({tag, code, Part()}));
    }
}

// Reads the names of an assembly and of a type in it. If one is missing or malformed, the type remains unknown.
void TDIterUnflattenVisitor::Read(TDWDotNetDAZu& id)
{
    constexpr uint32_t kHasAssembly = 0x1, kHasType = 0x2, kHasNames = 0x100;
    // The two lower flags count only together with kHasNames. With 0x103 both names are read, with
    // 0x003 neither.
    const uint32_t flags = m_fields.U16(), names = flags & kHasNames ? flags : 0;
    const std::string assemblyText = names & kHasAssembly ? TextOf(m_fields.PaddedPStr()) : "";
    const std::string typeText = names & kHasType ? TextOf(m_fields.PaddedPStr()) : "";
    DNAssemblyName assembly;
    DNTypeName name;
    const bool hasBoth = names & kHasAssembly && names & kHasType;
    if (hasBoth && !DNAssemblyName::Parse(assemblyText, &assembly) && !DNTypeName::Create(typeText, assembly, &name))
        Check(id.SetTypeName(name));
}

const JQContext* ContextOf(const Origin& origin, uint32_t cookie)
{
    // A context from the caller takes precedence. The number in the record is looked up only for
    // data of this process, since in other data it could stand for nothing or for another context.
    return !origin.context && origin.isOwnProcess && gContextFromCookieProc ? gContextFromCookieProc(cookie) : origin.context;
}

void TDIterUnflattenVisitor::Read(TDWUDClassInstDAZu& id)
{
    id.Imp()->SetFlags(m_fields.U16());
    const JQContext* const context = ContextOf(m_origin, m_fields.U32());
    std::string name = TextOf(m_fields.PaddedPStr());
    // Must come before the comparison below, so that the old name of the base class is recognized
    // there as well.
    if (name == "Flow Object" && m_origin.version <= kLastWithFlowObject)
        name = g_kUltBaseClassLinkNameC;
    // The base class isn't tied to one context, so the one from the record is ignored for it.
    id.Imp()->SetContext(name == g_kUltBaseClassLinkNameC ? AnyContext() : context);
    // Puts the length byte in front to make a Pascal string. A name from the record fits, as it
    // had such a byte itself.
    name.insert(0, 1, char(name.size()));
    const MgErr err = id.SetClassName(reinterpret_cast<ConstPStr>(name.c_str()));
    if (err)
        DBG_REPORT(kDWarnInternal, "Failed to construct a TDUDClassInstDAZuImp.  Error " << err);
    Check(err);
}

// Records

TDImpPtr Construct(const FlatTD& record, const Origin& origin)
{
    // The class depends on the record inside the typedefs. The visitor gets the outer record,
    // because it also needs the typedef and its label.
    const FlatTD element = SkipTypedefs(record);
    if (!element)
        return nullptr;
    const TDImpPtr td = NewTD(element, origin.context);
    if (!td)
        return nullptr;
    TDIterUnflattenVisitor visitor(record, origin);
    td->Accept(&visitor);
    // A partly filled descriptor is not handed out. One that is returned has not been checked in
    // yet, which is left to the callers.
    return visitor.Failed() ? nullptr : td;
}

TDR Unflatten(const FlatTD& flat, const Origin& origin)
{
    const TDImpPtr td = Construct(flat, origin);
    return td ? TDR(td->CheckIn()) : TDR();
}

TDR UnflattenOld(const FlatTD& flat, Origin origin)
{
    std::vector<uint8_t> converted;
    // A record that can't be converted gives a null type, and the incomplete copy is not read.
    if (TypeMutationCoreBefore80(flat, origin.version, &converted))
        return TDR();
    // The copy has the layout of this version, so reading it with the original one would apply the
    // wrong rules. `origin` is passed by value, so the caller's version doesn't change.
    origin.version = kFirstUnmutatedVersion;
    return Unflatten(FlatTD(converted.data(), converted.size()), origin);
}

TDR UnflattenAny(const FlatTD& flat, const Origin& origin)
{
    // A null record skips the reading, and the result is null, the same as after a failure.
    TDR td;
    if (flat)
        // `td` remains null without memory.
        (void)CodeOf([&] { td = origin.version < kFirstUnmutatedVersion ? UnflattenOld(flat, origin) : Unflatten(flat, origin); });
    return td;
}
}  // namespace

TDR TDIterReadWrite::UnflattenTD(const FlatTD& flat, OrNull<const JQContext*> context, uint32_t version)
{
    // The data may come from elsewhere, so context numbers in them are not looked up.
    return UnflattenAny(flat, {context, version, false});
}

TDR TDIterReadWrite::UnflattenTD(OrNull<const int16_t*> flat, OrNull<const JQContext*> context, uint32_t version)
{
    // Here the data count as this process's own. If `context` is null, ContextOf may look up the
    // number in a class refnum.
    return UnflattenAny(FlatTD(flat), {context, version, true});
}

TDImpPtr ConstructEltTD(const FlatTD& element, OrNull<const JQContext*> context, uint32_t version)
{
    // Goes directly to Construct: records of old versions are not converted here, and the new
    // descriptor is returned without being checked in.
    return Construct(element, {context, version, false});
}
