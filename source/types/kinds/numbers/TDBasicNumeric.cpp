#include "types/kinds/numbers/TDBasicNumeric.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/FloatingPointSupport.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/PString.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/numbers/TurnedWords.h"
#include <cmath>
#include <cstring>

#define TD_DEFINE_ACCESSOR(Kind, Get)                                     \
    const TDR& Get()                                                      \
    {                                                                     \
        static constinit StaticTDHolder typeContainer;                    \
        return StaticTD(typeContainer, [] { return TDR##Kind(nullptr); }); \
    }
TD_BASIC_NUMERIC_KINDS(TD_DEFINE_ACCESSOR)

void TDBasicNumericImp::Accept(ITDVisitor* visitor)
{
    switch (Code()) {
#define TD_ACCEPT(Kind, Get) \
    case kTC##Kind:          \
        return TDAcceptAs<TDR##Kind, TDW##Kind>(this, visitor);
        TD_BASIC_NUMERIC_KINDS(TD_ACCEPT)
    default: break;
    }
}

// Attributes

MgErr TDBasicNumericImp::SetEnum(const TDEnumImpPtr& itemsOrNone)
{
    if (CanHaveEnum(Code())) {
        ClearHash();
        m_enum = itemsOrNone;
    }
    return kNoErr;
}

MgErr TDBasicNumericImp::SetUnits(const TDUnitsImpPtr& unitsOrNone)
{
    if (CanHaveUnits(Code())) {
        ClearHash();
        m_units = unitsOrNone;
    }
    return kNoErr;
}

void TDBasicNumericImp::SetNumericFlags(uint8_t flags)
{
    ClearHash();
    m_numericFlags = flags;
}

bool TDBasicNumericImp::CopyAttributes(const TDImp* source, uint32_t what)
{
    if (what & 1 && source->IsBasicNumeric()) {
        const auto& other = static_cast<const TDBasicNumericImp&>(*source);
        if (other.HasEnum())
            SetEnum(other.m_enum);
        if (other.HasUnits())
            SetUnits(other.m_units);
    }
    return TDNumericImp::CopyAttributes(source, what);
}

TDREnum TDRBasicNumeric::GetEnum() const
{
    if (!m_td)
        return TDREnum();
    return TDREnum(Imp()->HasEnum() ? Imp()->GetEnum()->CheckIn() : nullptr);
}

// Identity

uint32_t TDBasicNumericImp::ComputeHashValue() const
{
    return TDNumericImp::ComputeHashValue() + (m_enum ? m_enum->GetHashValue() : 0) + (m_units ? m_units->GetHashValue() : 0) +
           m_numericFlags;
}

bool TDBasicNumericImp::IsSameAs(const TDImp& other) const
{
    if (this == &other)
        return true;
    if (!TDNumericImp::IsSameAs(other))
        return false;
    const auto& same = static_cast<const TDBasicNumericImp&>(other);  // equal type codes mean that both have an attribute or neither has
    return (!m_enum || m_enum->IsSameAs(*same.m_enum)) && (!m_units || m_units->IsSameAs(*same.m_units)) &&
           m_numericFlags == same.m_numericFlags;
}

// Returns false if the copy lost an attribute for want of memory.
bool TDBasicNumericImp::HasLikeParts(const TDBasicNumericImp& copy) const
{
    return m_enum.IsValid() == copy.m_enum.IsValid() && m_units.IsValid() == copy.m_units.IsValid();
}

void TDBasicNumericImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDNumericImp::MemberCloneOrCheckOut(instance);
    if (!instance)
        return;
    auto& copy = static_cast<TDBasicNumericImp&>(*instance);
    copy.m_enum = m_enum ? m_enum->CloneOrCheckOut() : nullptr;
    copy.m_units = m_units ? m_units->CloneOrCheckOut() : nullptr;
    copy.m_numericFlags = m_numericFlags;
    if (!HasLikeParts(copy))
        instance = nullptr;
}

void TDBasicNumericImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDNumericImp::MemberCheckIn(instance);
    if (!instance)
        return;
    auto& copy = static_cast<TDBasicNumericImp&>(*instance);
    copy.m_enum = m_enum ? m_enum->CheckIn() : nullptr;
    copy.m_units = m_units ? m_units->CheckIn() : nullptr;
    copy.m_numericFlags = m_numericFlags;
    if (!HasLikeParts(copy))
        instance = nullptr;
}

// Saving

static bool SavesNumericFlags(uint32_t version) { return !VersionShouldMutate(version, 0x08604012); }

MgErr TDBasicNumericImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    MgErr err = kNoErr;
    if (m_enum)
        err = m_enum->GetFlatSizeForSaving(size, writer, nullptr);
    if (!err && m_units)
        err = m_units->GetFlatSizeForSaving(size, writer, nullptr);
    *size += SavesNumericFlags(writer->GetVersion());
    return err ? err : TDNumericImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDBasicNumericImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    MgErr err = kNoErr;
    if (m_enum)
        err = m_enum->FlattenTDPartsForSaving(writer);
    if (!err && m_units)
        err = m_units->FlattenTDPartsForSaving(writer);
    if (SavesNumericFlags(writer->GetVersion()))
        writer->WriteU8(m_numericFlags);
    return err;
}

// Reads an enum or units. An attribute that can't be read is left out; only kMemErr makes the
// reader fail, because the attribute itself may be sound.
template <class Attribute> static TDRefPtr<Attribute> ReadAttribute(TDDataReader* reader)
{
    const TDRefPtr<Attribute> attribute(new Attribute);
    const MgErr err = attribute->ConstructAttr(reader);
    if (err == kMemErr)
        reader->SetError(err);
    return err ? nullptr : attribute;
}

TDBasicNumericImp::TDBasicNumericImp(TDDataReader* reader, int16_t typeCode)
{
    if (typeCode & kTCWithAttribute && CanHaveEnum(PlainTypeCode(TDTypeCode(typeCode))))
        m_enum = ReadAttribute<TDEnumImp>(reader);
    if (typeCode & kTCWithAttribute && CanHaveUnits(PlainTypeCode(TDTypeCode(typeCode))))
        m_units = ReadAttribute<TDUnitsImp>(reader);
    if (SavesNumericFlags(reader->GetVersion()))
        m_numericFlags = reader->ReadU8();
}

// What the type code says

static bool IsExtended(TDTypeCode code) { return code == kTCFloatExt || code == kTCComplexExt; }
// Returns the type of the real numbers that a datum consists of.
static TDTypeCode PartCode(TDTypeCode code) { return NumClass(code) == kComplex ? TDTypeCode(ComplexPartType(code)) : code; }
static int32_t PartCount(TDTypeCode code) { return NumClass(code) == kComplex ? 2 : 1; }

bool TDBasicNumericImp::IsInteger() const { return NumClass(GetTypeCode()) <= kUnsignedInt; }
bool TDBasicNumericImp::IsFloat() const { return NumClass(GetTypeCode()) > kUnsignedInt; }
bool TDBasicNumericImp::IsComplex() const { return NumClass(GetTypeCode()) == kComplex; }
bool TDBasicNumericImp::IsFractional() const { return NumClass(GetTypeCode()) == kFloat; }
bool TDBasicNumericImp::IsSigned() const { return NumClass(GetTypeCode()) != kUnsignedInt; }

uint32_t TDBasicNumericImp::RealPartWordLength() const { return IsExtended(Code()) ? 128 : 8 * NumSize(PartCode(Code())); }
uint32_t TDBasicNumericImp::WordLength() const { return RealPartWordLength() * PartCount(Code()); }

FXP TDBasicNumericImp::RangeMin() const
{
    return IsFloat() ? FXP::InitFromFloat64(gDNegInfinity) : FXP(WordLength(), WordLength(), IsSigned()).MinValue();
}

FXP TDBasicNumericImp::RangeMax() const
{
    return IsFloat() ? FXP::InitFromFloat64(gDInfinity) : FXP(WordLength(), WordLength(), IsSigned()).MaxValue();
}

FXP TDBasicNumericImp::Delta() const { return IsFloat() ? FXPZero : FXPOne; }

int32_t TDBasicNumericImp::DecimalDigitsForAutoPrecision() const
{
    if (IsFloat())
        return RealPartWordLength() == 32 ? 6 : 13;
    switch (NumSize(Code())) {
    case 1: return 3;
    case 2: return 5;
    case 4: return 10;
    default: return 20;
    }
}

int32_t TDBasicNumericImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    return target && IsExtended(Code()) ? target->GetNumSize(GetTypeCode()) : NumSize(Code());
}

// Returns 0 for enums, because their values are limited to the existing items when they are read.
int32_t TDBasicNumericImp::PlainSize() const { return m_enum || IsExtended(Code()) ? 0 : NumSize(Code()); }

int32_t TDBasicNumericImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const
{
    const int32_t part = PartCode(Code());
    const int32_t size = target ? target->GetNumSize(TDTypeCode(part)) : NumSize(part);
    return std::max(size & -size, 1);
}

// Flattened data

static void MoveParts(const Endianizer* order, uint32_t size, const uint8_t* from, uint8_t* to, uint32_t count)
{
    if (!order->IsSwapping() || size == 1)
        MoveBlock(from, to, count * size);
    else
        TurnWords(size, 1, from, size, to, size, count);
}

static void ReadExtended(const Endianizer* order, const uint8_t* flat, uint8_t* data, uint32_t count)
{
    for (; count; count--, flat += order->SizeOfExt(), data += sizeof(double))
        order->ReadExtVal(flat, reinterpret_cast<double*>(data));
}

static void WriteExtended(const Endianizer* order, const uint8_t* data, uint8_t* flat, uint32_t count)
{
    for (; count; count--, flat += order->SizeOfExt(), data += sizeof(double))
        order->WriteExtVal(reinterpret_cast<const double*>(data), flat);
}

template <class Value> static void KeepToItems(void* data, int32_t count, uint32_t items)
{
    for (Value* value = static_cast<Value*>(data); count > 0; count--, value++)
        if (*value >= items)
            *value = Value(items - 1);
}

static void KeepToItems(TDTypeCode code, void* data, int32_t count, uint32_t items)
{
    if (items == 0)
        return;
    if (code == kTCUInt8)
        KeepToItems<uint8_t>(data, count, items);
    else if (code == kTCUInt16)
        KeepToItems<uint16_t>(data, count, items);
    else
        KeepToItems<uint32_t>(data, count, items);
}

uint32_t TDBasicNumericImp::FlatDatumSize(const Endianizer* order, uint32_t) const
{
    return IsExtended(Code()) ? order->SizeOfExt() * PartCount(Code()) : NumSize(Code());
}

void TDBasicNumericImp::ReadFlat(const Endianizer* order, const uint8_t* flat, uint8_t* data, int32_t count) const
{
    const TDTypeCode code = Code();
    if (IsExtended(code))
        ReadExtended(order, flat, data, count * PartCount(code));
    else
        MoveParts(order, NumSize(PartCode(code)), flat, data, count * PartCount(code));
    if (m_enum)
        KeepToItems(code, data, count, m_enum->GetNumStrings());
}

void TDBasicNumericImp::WriteFlat(const Endianizer* order, uint32_t, const uint8_t* data, uint8_t* flat, int32_t count) const
{
    const TDTypeCode code = Code();
    if (IsExtended(code))
        WriteExtended(order, data, flat, count * PartCount(code));
    else
        MoveParts(order, NumSize(PartCode(code)), data, flat, count * PartCount(code));
}

// Conversion

bool TDBasicNumericImp::ConvertToNumeric(const void* source, const TDNumericImp* destinationTD, void* destination, int32_t) const
{
    if (!destinationTD->IsBasicNumeric())
        return false;
    ConvertNum(GetTypeCode(), source, destinationTD->GetTypeCode(), destination);
    return true;
}

bool TDBasicNumericImp::ConvertFromNumeric(const TDNumericImp* sourceTD, const void* source, void* destination,
                                           ConvertFlags flags) const
{
    return sourceTD->IsBasicNumeric() && sourceTD->ConvertToNumeric(source, this, destination, flags);
}

MgErr TDBasicNumericImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                             ConvertFlags flags) const
{
    if (destinationTD->HasEnum()) {
        const uint64_t value = ValueForEnum(static_cast<const TDBasicNumericImp&>(*destinationTD), source);
        ConvertNum(uQ, &value, destinationTD->GetTypeCode(), destination);
    } else if (GetTypeCode() == destinationTD->GetTypeCode()) {
        MoveBlock(source, destination, NumSize(GetTypeCode()));  // moved unchanged, which also keeps NaN
    } else if (!ConvertDatum(destinationTD, source, destination, flags)) {
        DBG_REPORT(kDWarn, "CopyDataConvert tcDst=" << DbgFmtHex(destinationTD->GetTypeCode()) << ", tcSrc=" << DbgFmtHex(GetTypeCode()));
        return kArgErr;
    }
    return kNoErr;
}

uint64_t TDBasicNumericImp::ValueForEnum(const TDBasicNumericImp& enumTD, const void* source) const
{
    uint64_t value = 0;
    ConvertNum(GetTypeCode(), source, IsSigned() ? iQ : uQ, &value);
    if (m_enum && m_enum->ItemsDiffer(enumTD.m_enum.Get()))
        return TranslateItem(enumTD, uint32_t(value));
    if (IsSigned() && int64_t(value) < 0)
        return 0;
    const uint32_t items = enumTD.m_enum->GetNumStrings();
    return items ? std::min<uint64_t>(value, items - 1) : value;
}

uint32_t TDBasicNumericImp::TranslateItem(const TDBasicNumericImp& enumTD, uint32_t item) const
{
    const int32_t items = m_enum->GetNumStrings();
    const ConstPStr text = m_enum->GetString(item);
    if (!text)
        return 0;
    // The first versions had other numbers for the event types.
    if (12 <= items && items <= 22 && gEventToEventTypeEnumProc &&
        !CmpTDImp(&enumTD, GetHideousJQEventTypeDeleteMeTDHack().GetTDImpPtr().Get(), kCmpUnderlyingType)) {
        uint32_t eventType = item;
        gEventToEventTypeEnumProc(item, &eventType);
        return eventType;
    }
    const int32_t found = enumTD.m_enum->FindString(text);
    if (found >= 0)
        return found;
    return item < uint32_t(enumTD.m_enum->GetNumStrings()) ? item : 0;
}

// Comparison

uint32_t TDBasicNumericImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const
{
    if (other->IsBasicNumeric()) {
        const auto& number = static_cast<const TDBasicNumericImp&>(*other);
        return CompareUnits(number, flags) | CompareEnums(number, flags) | CompareRepresentation(number);
    }
    const TDTypeCode code = GetTypeCode();
    if (flags & kCmpForRefnum && (code == kTCUInt32 || code == kTCUInt64) && other->GetTypeCode() == kTCRefnum)
        return 0;
    return other->IsNumeric() ? CmpTDImp(other, this, flags) : kDiffType;
}

uint32_t TDBasicNumericImp::CompareUnits(const TDBasicNumericImp& other, CmpFlags flags) const
{
    if (flags & kCmpNoNegativeUnits && m_units && m_units->HasNegativeUnits())
        return 0;
    const TDUnitsImpPtr& units = m_units ? m_units : other.m_units;
    const bool differ = m_units && other.m_units ? !m_units->IsSameAs(*other.m_units)
                                                 : units && units->GetUnitsCount() && !(flags & kCmpStandIns);
    return differ ? kDiffUnits : 0u;
}

uint32_t TDBasicNumericImp::CompareEnums(const TDBasicNumericImp& other, CmpFlags flags) const
{
    if (!m_enum)
        return other.m_enum && !(flags & (kCmpForRefnum | kCmpNumberForEnum)) ? kDiffConvert : 0u;
    if (!other.m_enum)
        return kDiffConvert;
    const int32_t items = m_enum->GetNumStrings(), otherItems = other.m_enum->GetNumStrings();
    for (int32_t i = 0; i < std::min(items, otherItems); i++)
        if (PStrCmp(m_enum->GetString(i), other.m_enum->GetString(i)))
            return kDiffEnumItems;
    return items == otherItems ? 0u : kDiffConvert;
}

uint32_t TDBasicNumericImp::CompareRepresentation(const TDBasicNumericImp& other) const
{
    const uint32_t difference = IsIntPtrT() == other.IsIntPtrT() ? 0u : kDiffConvert;
    if (Code() == other.Code())
        return difference;
    const bool sameButSign = IsInteger() && other.IsInteger() && WordLength() == other.WordLength();
    return difference | (sameButSign ? kDiffSlight : kDiffConvert);
}

int32_t TDBasicNumericImp::CompareForSorting(const TDImp* other) const
{
    const auto& same = static_cast<const TDBasicNumericImp&>(*other);
    if (m_enum)
        return m_enum->CompareForSorting(same.m_enum.Get());
    return m_units ? m_units->CompareForSorting(same.m_units.Get()) : 0;
}

template <class Value> static int32_t Order(const void* a, const void* b)
{
    Value x, y;
    memcpy(&x, a, sizeof x);
    memcpy(&y, b, sizeof y);
    if constexpr (sizeof(Value) < 4)
        return int32_t(x) - int32_t(y);
    else
        return (x > y) - (x < y);
}

int32_t TDBasicNumericImp::CompareData(const void* a, const void* b) const
{
    const TDTypeCode code = Code();
    switch (code) {
    case kTCInt8: return Order<int8_t>(a, b);
    case kTCInt16: return Order<int16_t>(a, b);
    case kTCInt32: return Order<int32_t>(a, b);
    case kTCInt64: return Order<int64_t>(a, b);
    case kTCUInt8: return Order<uint8_t>(a, b);
    case kTCUInt16: return Order<uint16_t>(a, b);
    case kTCUInt32: return Order<uint32_t>(a, b);
    case kTCUInt64: return Order<uint64_t>(a, b);
    default: break;
    }
    // Complex numbers have no natural order. Comparing their bytes is enough to sort equal ones together.
    return IsComplex() ? BlockCmp(a, b, NumSize(code)) : CompareFloatData(a, b, code);
}

int32_t TDBasicNumericImp::MSDecimalDigitPos(OrNull<const void*> datum) const
{
    double value = 0;
    if (datum)
        ConvertNum(GetTypeCode(), datum, fD, &value);
    if (!std::isfinite(value))
        return Code() == kTCFloatExt ? 7 : 3;
    return FirstDigitPos(value);
}

// Event types in the order of their numbers in old programs.
static constexpr const char* kEventTypes[] = {
    "Null", "Timeout", "App Instance Close", "App Instance Close?", "Cell Edit", "Cell Edit?", "Cursor Grab", "Cursor Grab?",
    "Cursor Move", "Cursor Release", "Data Change", "Direction Change", "Display State Change", "Drag Ended", "Drag Enter",
    "Drag Leave", "Drag Over", "Drag Source Update", "Drag Starting", "Drag Starting?", "Drop", "Exec State Change", "Key Down",
    "Key Down?", "Key Repeat", "Key Repeat?", "Key Up", "Listbox Double Click", "Menu Activation?", "Menu Selection (App)",
    "Menu Selection? (App)", "Menu Selection (User)", "Mouse Down", "Mouse Down?", "Mouse Enter", "Mouse Leave", "Mouse Move",
    "Mouse Up", "FQ Security User Change (App)", "Pane Size", "Panel Close", "Panel Close?", "Panel Resize",
    "Plot Attribute Change", "Scale Range Change", "Shortcut Menu Activation?", "Shortcut Menu Selection (App)",
    "Shortcut Menu Selection? (App)", "Shortcut Menu Selection (User)", "Tree Double Click", "Tree Drag", "Tree Drag?", "Tree Drop",
    "Tree Drop?", "Tree Item Close", "Tree Item Close?", "Tree Item Open", "Tree Item Open?", "Value Change",
};
static_assert(std::size(kEventTypes) == 59);

const TDR& GetHideousJQEventTypeDeleteMeTDHack()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        TDWEnum items;
        for (const char* eventType : kEventTypes)
            items << eventType;
        return TDRUInt32(TDWUInt32(items, "Event Type"));
    });
}
