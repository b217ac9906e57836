#include "data/interfaces/TypeObjects.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/interfaces/StringObjects.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <cstring>

// The id of an interface that only the objects of this file have. QueryInterface then returns the
// address of their TDR.
static constexpr _GUID kTypeInside = GuidOf("6E0B1C52-3F1D-4C0E-9A57-D21C4B7F80A6");

namespace {
template <class I, const _GUID& kInterfaceId> class CJQTypeDescriptorImpl : public CountedObject<I> {
public:
    explicit CJQTypeDescriptorImpl(const TDR& td) : CountedObject<I>(CountedObject<I>::kOfItsMaker), m_tdr(td) {}

    int32_t QueryInterface(const _GUID& id, void** object) override
    {
        if (!object)
            return kArgErr;
        if (id == kTypeInside)
            return *object = &m_tdr, 0;
        if (id != kInterfaceId && id != IID_IUnknown && id != IID_IJQTypeDescriptor)
            return kNoInterfaceResult;
        *object = static_cast<I*>(this);
        return this->AddRef(), 0;
    }

    MgErr Compare(IJQTypeDescriptor* other, int32_t* result) override { return CompareWithOptions(other, 0, result); }
    MgErr CompareWithOptions(IJQTypeDescriptor* other, CmpFlags options, int32_t* result) override
    {
        if (!other || !result)
            return kArgErr;
        *result = 0;
        const TDR* const td = FindTDR(other);
        return td ? CodeOf([&] { *result = m_tdr.CmpTD(*td, options); }) : kFailureErr;
    }
    MgErr GetTypeCode(int16_t* code) override
    {
        if (!code)
            return kArgErr;
        *code = m_tdr.GetTypeCode();
        return kNoErr;
    }
    MgErr GetInternalJQTypeDescriptor(void** type) override
    {
        if (!type)
            return kArgErr;
        *type = &m_tdr;
        return kNoErr;
    }

protected:
    ~CJQTypeDescriptorImpl() override
    {
        if (const uint32_t left = uint32_t(this->RefCount()))
            DBG_REPORT(kDWarnInternal,
                       "CJQTypeDescriptorImpl::~CJQTypeDescriptorImpl : Reference Count was not zero (count = " << left << ")");
    }

    TDR m_tdr;
};

class CJQArrayTypeDescriptor final : public CJQTypeDescriptorImpl<IJQArrayTypeDescriptor, IID_IJQArrayTypeDescriptor> {
public:
    using CJQTypeDescriptorImpl::CJQTypeDescriptorImpl;
    MgErr GetElementTypeDescriptor(IJQTypeDescriptor** type) override
    {
        return JQTypeDescInterfaceFactory(TDRArrayBase(m_tdr).GetEltTD(), type);
    }
    MgErr GetNumDimensions(uint32_t* count) override
    {
        if (!count)
            return kArgErr;
        *count = TDRArrayBase(m_tdr).GetNumDims();
        return kNoErr;
    }
};

class CJQBooleanTypeDescriptor final : public CJQTypeDescriptorImpl<IJQBooleanTypeDescriptor, IID_IJQBooleanTypeDescriptor> {
public:
    using CJQTypeDescriptorImpl::CJQTypeDescriptorImpl;
};

class CJQClusterTypeDescriptor final : public CJQTypeDescriptorImpl<IJQClusterTypeDescriptor, IID_IJQClusterTypeDescriptor> {
public:
    using CJQTypeDescriptorImpl::CJQTypeDescriptorImpl;
    MgErr GetNumElements(uint32_t* count) override
    {
        if (!count)
            return kArgErr;
        *count = TDRCluster(m_tdr).GetNumElts();
        return kNoErr;
    }
    MgErr GetNumElementsRecursive(uint32_t* count) override
    {
        if (!count)
            return kArgErr;
        *count = TDRCluster(m_tdr).GetNumEltsRecursive();
        return kNoErr;
    }
    MgErr GetElementTypeDescriptor(uint32_t index, IJQTypeDescriptor** type) override
    {
        return JQTypeDescInterfaceFactory(TDRCluster(m_tdr).GetEltTD(index), type);
    }
    MgErr GetElementName(uint32_t index, IJQString** name) override { return GetClusterElementName(index, name, m_tdr); }
    MgErr GetElementIndex(IJQString* name, int32_t* index) override { return FindClusterElementByName(name, index, m_tdr); }
};

class CJQNumericTypeDescriptor final : public CJQTypeDescriptorImpl<IJQNumericTypeDescriptor, IID_IJQNumericTypeDescriptor> {
public:
    using CJQTypeDescriptorImpl::CJQTypeDescriptorImpl;
    MgErr GetNumericCode(NumericInterfaceCode* code) override
    {
        if (!code)
            return kArgErr;
        const TDTypeCode typeCode = m_tdr.GetTypeCode();
        const bool isPlain = kTCInt8 <= typeCode && typeCode <= kTCComplexExt;
        *code = isPlain ? NumericInterfaceCode(typeCode) : kNoNumericCode;
        return isPlain ? kNoErr : kArgErr;
    }
    int32_t IsEnum() override { return m_tdr.HasEnum(); }
    MgErr GetEnumNumElements(uint32_t* count) override
    {
        if (!count)
            return kArgErr;
        if (!IsEnum())
            return kFailureErr;
        *count = Items().GetNumStrings();
        return kNoErr;
    }
    MgErr GetEnumElementName(uint32_t index, const uint8_t** name, uint32_t* length) override
    {
        if (!name || !length)
            return kArgErr;
        const ConstPStr item = Items().GetString(index);
        if (!item)
            return kFailureErr;
        *length = item[0];
        *name = item + 1;
        return kNoErr;
    }
    MgErr GetEnumElementNameIJQString(uint32_t index, IJQString** name) override
    {
        const uint8_t* text;
        uint32_t length;
        if (!name)
            return kArgErr;
        const MgErr err = GetEnumElementName(index, &text, &length);
        return err ? err : NewStringObject(text, length, name);
    }
    MgErr GetEnumElementNumber(const uint8_t* name, uint32_t length, uint32_t* index) override
    {
        if (!name || !length || !index)
            return kArgErr;
        const TDREnum items = Items();
        for (int32_t i = 0; i < items.GetNumStrings(); i++) {
            const ConstPStr item = items.GetString(i);
            if (item[0] == length && !strncmp(reinterpret_cast<const char*>(item + 1), reinterpret_cast<const char*>(name), length))
                return *index = i, kNoErr;
        }
        return kFailureErr;
    }
    MgErr GetEnumElementNumberIJQString(IJQString* name, uint32_t* index) override
    {
        if (!name || !index)
            return kArgErr;
        const uint8_t* text;
        uint32_t length;
        if (!IsEnum())
            return kFailureErr;
        const MgErr err = name->Get(&text, &length);
        return err ? err : GetEnumElementNumber(text, length, index);
    }

private:
    TDREnum Items() const { return TDRBasicNumeric(m_tdr).GetEnum(); }  // null without an enum
};

class CJQLStrStringTypeDescriptor final : public CJQTypeDescriptorImpl<IJQStringTypeDescriptor, IID_IJQStringTypeDescriptor> {
public:
    using CJQTypeDescriptorImpl::CJQTypeDescriptorImpl;
    int32_t IsVariableSize() override { return Size() == kVariableSize; }
    int32_t IsBoundedSize() override { return Size() >= 0; }
    int32_t IsFixedSize() override { return ::IsFixedSize(Size()); }
    MgErr GetCapacity(uint32_t* capacity) override
    {
        if (!capacity)
            return kArgErr;
        *capacity = IsVariableSize() ? UINT32_MAX : DeclaredCapacity(Size());
        return kNoErr;
    }
    virtual int32_t IsWideString()
    {
        DBG_REPORT(kDWarnInternal, "CJQLStrStringTypeDescriptorImpl::IsWideString : Not implemented");
        return 0;
    }

private:
    int32_t Size() const { return TDRStringBase(m_tdr).GetSize(); }
};
}

const TDR* FindTDR(OrNull<IJQTypeDescriptor*> object)
{
    void* td = nullptr;
    return object && object->QueryInterface(kTypeInside, &td) == 0 ? static_cast<const TDR*>(td) : nullptr;
}

MgErr GetTDRFromTypeDescriptor(IJQTypeDescriptor* object, TDR* type)
{
    const TDR* const td = FindTDR(object);
    if (!td)
        return kFailureErr;
    *type = *td;
    return kNoErr;
}

const _GUID* TypeInterfaceOf(TDTypeCode typeCode)
{
    if ((kTCInt8 <= typeCode && typeCode <= kTCComplexExt) || (kTCEnumUInt8 <= typeCode && typeCode <= kTCEnumUInt32))
        return &IID_IJQNumericTypeDescriptor;
    switch (typeCode) {
    case kTCBoolean:
        return &IID_IJQBooleanTypeDescriptor;
    case kTCString:
        return &IID_IJQStringTypeDescriptor;
    case kTCArray:
    case kTCSubArray:
    case kTCArrayInterface:
        return &IID_IJQArrayTypeDescriptor;
    case kTCCluster:
        return &IID_IJQClusterTypeDescriptor;
    default: break;
    }
    return nullptr;
}

static IJQTypeDescriptor* NewTypeObject(const TDR& type)
{
    const _GUID* const kind = TypeInterfaceOf(type.GetTypeCode());
    if (kind == &IID_IJQNumericTypeDescriptor)
        return new CJQNumericTypeDescriptor(type);
    if (kind == &IID_IJQBooleanTypeDescriptor)
        return new CJQBooleanTypeDescriptor(type);
    if (kind == &IID_IJQStringTypeDescriptor)
        return new CJQLStrStringTypeDescriptor(type);
    if (kind == &IID_IJQArrayTypeDescriptor)
        return new CJQArrayTypeDescriptor(type);
    return kind ? new CJQClusterTypeDescriptor(type) : nullptr;
}

MgErr JQTypeDescInterfaceFactory(const TDR& type, IJQTypeDescriptor** object)
{
    if (!object)
        return kArgErr;
    *object = nullptr;
    if (const MgErr err = CodeOf([&] { *object = NewTypeObject(type); }); err || *object)
        return err;
    DBG_REPORT(kDWarnInternal, "JQTypeDescInterfaceFactory : Undefined Type Code = " << type.GetTypeCode());
    return kNotImplementedErr;
}
