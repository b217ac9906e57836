#include "data/interfaces/NumericObjects.h"
#include "core/JQExcept.h"
#include "data/interfaces/DataObject.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <iterator>

namespace {
// `Stored` is the number itself or its address. Without an address, the number reads as 0.
template <class I, const _GUID& kInterfaceId, const _GUID& kClassId, class Stored>
class CJQNumeric final : public CJQDataImpl<I, kInterfaceId, kClassId> {
public:
    using V = typename I::Value;

    CJQNumeric(IJQTypeDescriptor* typeDesc, void* data) : CJQDataImpl<I, kInterfaceId, kClassId>(typeDesc, false), m_data(data) {}

    V Get() override
    {
        const V* const number = m_data.Get();
        return number ? *number : V();
    }
    MgErr Set(V value) override
    {
        V* const number = m_data.Get();
        if (!number)
            return kArgErr;
        *number = value;
        return kNoErr;
    }

    MgErr SetInternalDataPtr(void* datum) override
    {
        if constexpr (decltype(m_data)::kRefers)
            return m_data.Set(datum), kNoErr;
        else
            return CJQDataImpl<I, kInterfaceId, kClassId>::SetInternalDataPtr(datum);
    }
    void* GetInternalDataPtr(bool) override { return m_data.Get(); }

private:
    DatumPlace<V, Stored> m_data;
};
}

using MakeProc = IJQData* (*)(IJQTypeDescriptor* typeDesc, void* data, int32_t makeCopy);

template <class I, const _GUID& kInterfaceId, const _GUID& kClassId>
static IJQData* Make(IJQTypeDescriptor* typeDesc, void* data, Bool32 makeCopy)
{
    using V = typename I::Value;
    if (makeCopy)
        return new CJQNumeric<I, kInterfaceId, kClassId, V>(typeDesc, data);
    return new CJQNumeric<I, kInterfaceId, kClassId, V*>(typeDesc, data);
}

static MgErr Make(MakeProc make, IJQTypeDescriptor* typeDesc, void* data, Bool32 makeCopy, IJQData** object)
{
    return CodeOf([=] { *object = make(typeDesc, data, makeCopy); });
}

// Returns the function that makes objects of a type. Enums are treated as plain numbers.
static MakeProc MakerOf(int16_t typeCode)
{
#define MAKER(Kind, ...) Make<IJQ##Kind, IID_IJQ##Kind, IID_CJQ##Kind>,
    static constexpr MakeProc kMakers[] = {JQ_NUMERIC_KINDS(MAKER)};
#undef MAKER
    static_assert(std::size(kMakers) == kTCComplexExt);
    const bool isEnum = kTCEnumUInt8 <= typeCode && typeCode <= kTCEnumUInt32;
    const TDTypeCode plain = isEnum ? TDTypeCode(typeCode - kTCWithAttribute) : TDTypeCode(typeCode);
    return kTCInt8 <= plain && plain <= kTCComplexExt ? kMakers[plain - 1] : nullptr;
}

MgErr JQNumericInterfaceFactory(int16_t typeCode, IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy,
                                IJQData** object)
{
    if (!object || !typeDesc || (makeCopy && !dataToKeep))
        return kArgErr;
    if (const MakeProc make = MakerOf(typeCode))
        return Make(make, typeDesc, dataToKeep, makeCopy, object);
    DBG_REPORT(kDWarnInternal, "JQNumericInterfaceFactory : Unable to Handle Type Code = " << typeCode);
    return kNotImplementedErr;
}

MgErr JQBooleanInterfaceFactory(IJQTypeDescriptor* typeDesc, OrNull<void*> dataToKeep, bool makeCopy, IJQData** object)
{
    if (!object || !typeDesc || (makeCopy && !dataToKeep))
        return kArgErr;
    return Make(Make<IJQBoolean, IID_IJQBoolean, IID_CJQBoolean>, typeDesc, dataToKeep, makeCopy, object);
}
