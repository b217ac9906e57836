/*
 * Reads and writes a variant's value through plain C types, and exchanges whole values with other
 * IFlexData objects. Numeric calls pair the C value with its descriptor and go through SetNumber
 * or GetNumber, which convert to or from the stored type. If a number, Boolean or path call meets
 * another kind of value, SetNested or GetNested tries the variant inside, while strings don't take
 * that detour. Reference counting decides when an object shared with modules is deleted.
 */
#include "core/DebugStream.h"
#include "files/paths/PathFunctions.h"
#include "text/strings/InterfaceString.h"
#include "text/strings/LString.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDPath.h"
#include <algorithm>

// Numbers, and access to a nested variant

MgErr JqVariant::SetNested(OrNull<const void*> value, const TDR& type)
{
    // Passes on the slot instead of the variant in it, because the slot may hold null for the
    // empty variant.
    return m_type.IsJqVariant() ? SetJqVariantSlotContents(static_cast<JqVariant**>(m_data), value, type) : kNoTypedAccessErr;
}

MgErr JqVariant::GetNested(OrNull<void*> value, const TDR& type) const
{
    // If the value isn't a variant, `value` isn't written, so callers that need a defined result
    // must set it beforehand.
    return m_type.IsJqVariant() ? JqVariantGetContentsAs(*static_cast<JqVariant**>(m_data), value, type) : kNoTypedAccessErr;
}

MgErr JqVariant::SetNumber(const void* value, const TDR& type)
{
    if (!m_type.IsNumeric())
        return SetNested(value, type);
    // The source comes first, then the destination. SetI32(5) on a variant of a 64-bit float thus
    // stores 5.0 and leaves m_type alone.
    ConvertNumericData(type, value, m_type, m_data, 0);
    return kNoErr;
}

MgErr JqVariant::GetNumber(void* value, const TDR& type) const
{
    if (!m_type.IsNumeric())
        return GetNested(value, type);
    ConvertNumericData(m_type, m_data, type, value, 0);
    return kNoErr;
}

MgErr JqVariant::SetI32(int32_t value) { return SetNumber(&value, GetiL()); }
MgErr JqVariant::SetUI32(uint32_t value) { return SetNumber(&value, GetuL()); }
MgErr JqVariant::SetI64(int64_t value) { return SetNumber(&value, GetiQ()); }
MgErr JqVariant::SetUI64(uint64_t value) { return SetNumber(&value, GetuQ()); }
MgErr JqVariant::SetF64(double value) { return SetNumber(&value, GetfD()); }
MgErr JqVariant::GetI32(int32_t* value) const { return GetNumber(value, GetiL()); }
MgErr JqVariant::GetUI32(uint32_t* value) const { return GetNumber(value, GetuL()); }
MgErr JqVariant::GetI64(int64_t* value) const { return GetNumber(value, GetiQ()); }
MgErr JqVariant::GetUI64(uint64_t* value) const { return GetNumber(value, GetuQ()); }
MgErr JqVariant::GetF64(double* value) const { return GetNumber(value, GetfD()); }

template <class Part> MgErr JqVariant::GetComplex(Part* real, Part* imaginary, const TDR& type) const
{
    // The zeros make both parts 0 if the value is neither a number nor a variant. The conversion
    // writes the real and the imaginary part side by side, so Part must match the parts of `type`.
    Part parts[2] = {};
    const MgErr err = GetNumber(parts, type);
    *real = parts[0];
    *imaginary = parts[1];
    return err;
}

MgErr JqVariant::SetC32(float real, float imaginary)
{
    const float parts[] = {real, imaginary};
    return SetNumber(parts, GetcS());
}

MgErr JqVariant::SetC64(double real, double imaginary)
{
    const double parts[] = {real, imaginary};
    return SetNumber(parts, GetcD());
}

MgErr JqVariant::GetC32(float* real, float* imaginary) const { return GetComplex(real, imaginary, GetcS()); }
MgErr JqVariant::GetC64(double* real, double* imaginary) const { return GetComplex(real, imaginary, GetcD()); }

// Other single values

MgErr JqVariant::SetBool(Bool32 value)
{
    // Reduces the value to 0 or 1. A plain cast to a byte would turn 256 into false.
    const uint8_t byte = value != 0;
    if (!m_type.IsBool())
        return SetNested(&byte, GetBoolTD());
    *static_cast<uint8_t*>(m_data) = byte;
    return kNoErr;
}

MgErr JqVariant::GetBool(uint8_t* value) const
{
    if (!m_type.IsBool())
        return GetNested(value, GetBoolTD());
    *value = *static_cast<const uint8_t*>(m_data);
    return kNoErr;
}

MgErr JqVariant::GetBool(int32_t* value) const
{
    // The pointer type selects the overload for bytes. That one leaves `byte` alone if there is no
    // access, and the result is then 0.
    uint8_t byte = 0;
    const MgErr err = GetBool(&byte);
    *value = byte != 0;
    return err;
}

MgErr JqVariant::GetPath(PathRef** newPath) const
{
    *newPath = nullptr;
    // The caller gets a copy of the path, or null if the value is neither a path nor a variant.
    return m_type.IsPath() ? GetPathTD().CopyData(m_data, newPath, nullptr, 0) : GetNested(newPath, GetPathTD());
}

MgErr JqVariant::SetFQStr(const IFQStr* text)
{
    if (!m_type.IsStringOnly())
        return kNoTypedAccessErr;
    // Takes the address of the handle, so that the handle in the variant can be replaced. A
    // negative size counts as empty text.
    return SetLStrHandleText(static_cast<LStrHandle*>(m_data), text->GetReadPtr(), std::max(text->GetSize(), 0));
}

MgErr JqVariant::GetFQStr(IFQStr* text) const
{
    if (!m_type.IsStringOnly())
        return kNoTypedAccessErr;
    const LStrHandle own = *static_cast<const LStrHandle*>(m_data);
    // The size must be set before the write pointer is fetched, since resizing may move the
    // buffer. After an error nothing is copied.
    const int32_t result = text->SetSize(LHStrLen(own), true);
    if (!result)
        std::copy_n(LHStrBuf(own), LHStrLen(own), text->GetWritePtr());
    return result;
}

// The kind of value

uint16_t JqVariant::GetTopType() const
{
    static constexpr struct {
        uint8_t typeCode;
        uint16_t topType;
    } kTopTypes[] = {
        {kTCInt8, 0x0100},       {kTCUInt8, 0x0101},      {kTCBooleanU16, 0x0102}, {kTCBoolean, 0x0102},
        {kTCInt16, 0x0200},      {kTCUInt16, 0x0201},     {kTCInt32, 0x0300},      {kTCUInt32, 0x0301},
        {kTCFloat32, 0x0302},    {kTCInt64, 0x0400},      {kTCUInt64, 0x0401},     {kTCFloat64, 0x0402},
        {kTCComplex64, 0x0403},  {kTCFloatExt, 0x0500},   {kTCComplex128, 0x0501}, {kTCComplexExt, 0x0600},
        {kTCArray, 0x0800},      {kTCSubArray, 0x0800},   {kTCCluster, 0x0801},    {kTCFixedPoint, 0x0802},
        {kTCString, 0x0900},     {kTCSubString, 0x0900},  {kTCJqVariant, 0x0902},  {kTCPath, 0x0905},
    };
    const TDTypeCode code = PlainTypeCode(m_type.GetTypeCode());
    const auto* const found = std::ranges::find(kTopTypes, code, [](const auto& row) { return row.typeCode; });
    // A type without a row, such as the void type of an empty variant, gives 0.
    return found == std::end(kTopTypes) ? 0 : found->topType;
}

const int32_t* JqVariant::GetDimSizes() const
{
    const UHandle array = m_type.IsArrayOnly() ? *static_cast<const UHandle*>(m_data) : nullptr;
    return array ? reinterpret_cast<const int32_t*>(*array) : nullptr;
}

int32_t JqVariant::GetNumDims() const { return m_type.IsArrayOnly() ? TDRNumDims(m_type) : 0; }

int32_t JqVariant::GetTotalEltCount() const
{
    const int32_t* const sizes = GetDimSizes();
    return sizes ? NArrayElts(GetNumDims(), sizes, nullptr) : 0;
}

int32_t JqVariant::GetDimSize(int32_t dimension) const
{
    // The number of dimensions comes from the type, even if the array's handle is null. For such a
    // 2-D array, dimension 1 has size 0, but dimension 2 gives -1.
    if (dimension < 0 || dimension >= GetNumDims())
        return -1;
    const int32_t* const sizes = GetDimSizes();
    return sizes ? sizes[dimension] : 0;
}

// Exchange with variants of other components

uint32_t JqVariant::AddRef()
{
    m_references++;
    return 0;
}

uint32_t JqVariant::Release()
{
    // Decrement and test are one atomic step, so just one thread sees 0. After one AddRef the
    // count goes from 2 to 1 to 0, and the second Release deletes. No member may be used
    // afterwards.
    if (!--m_references)
        delete this;
    return 0;
}

int32_t JqVariant::BeginTransaction(int32_t)
{
    m_transactions++;
    return 0;
}

int32_t JqVariant::EndTransaction()
{
    if (--m_transactions < 0) {
        DBG_REPORT(kDWarn, "Too many calls to FQJqVariantImp::EndTransaction()");
        m_transactions = 0;
    }
    return 0;
}

int32_t JqVariant::TextsOnly() const { return m_type.IsStringOnly() ? kNoErr : kNoTypedAccessErr; }

// Compares the tables of virtual functions, since a module's object may come from another compiler. Two variants that knew only
// each other's interface would ask each other for their data without end.
bool JqVariant::IsOfEngine(const IFlexData* flexData) const
{
    // The first pointer of each object leads to its table. The class is final, so its objects
    // share the same one.
    return *reinterpret_cast<const void* const*>(flexData) == *reinterpret_cast<const void* const*>(static_cast<const IFlexData*>(this));
}

int32_t JqVariant::SetFlexData(const IFlexData* source)
{
    if (!source)
        return kArgErr;
    if (source == this)
        return kNoErr;
    return IsOfEngine(source) ? CopyFrom(static_cast<const JqVariant&>(*source)) : source->GetFlexData(this);
}

int32_t JqVariant::GetFlexData(IFlexData* destination) const
{
    if (!destination)
        return kArgErr;
    // If the destination is a variant of the engine, its SetFlexData recognises this one and calls
    // CopyFrom, which keeps the two methods from calling each other in a circle.
    return destination == this ? kNoErr : destination->SetFlexData(this);
}
