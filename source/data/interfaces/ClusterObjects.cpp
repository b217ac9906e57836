#include "data/interfaces/ClusterObjects.h"
#include "core/JQExcept.h"
#include "core/memory/CountedPtr.h"
#include "core/memory/MemoryManager.h"
#include "data/interfaces/DataObject.h"
#include "data/interfaces/TypeObjects.h"
#include "types/kinds/containers/TDCluster.h"
#include <vector>

// Returns whether callers may read and write fields of this type as plain bytes.
static bool IsScalar(TDTypeCode typeCode)
{
    return (kTCInt8 <= typeCode && typeCode <= kTCFloatExt) || (kTCEnumUInt8 <= typeCode && typeCode <= kTCEnumUInt32) ||
           typeCode == kTCBoolean || typeCode == kTCBooleanU16;
}

namespace {
class CJQCluster final : public CJQDataImpl<IJQCluster, IID_IJQCluster, IID_CJQCluster> {
public:
    CJQCluster(IJQTypeDescriptor* typeDesc, const TDR& type, void* data, bool ownsData)
        : CJQDataImpl(typeDesc, ownsData), m_type(type), m_data(data)
    {
    }

    // Without a copy, the caller shares the object that this one keeps for the field.
    MgErr GetElement(uint32_t index, Bool32 makeCopy, IJQData** element) override
    {
        if (!element)
            return kArgErr;
        *element = nullptr;
        if (m_type.GetEltTD(index).IsArrayInterface())
            return ObjectOfPart(m_type.GetEltTD(index), GetElementDataPtr(index), makeCopy, element);
        if (const MgErr err = EnsureElementInterface(index))
            return err;
        if (makeCopy)
            return m_interfaces[index]->Copy(element);
        *element = m_interfaces[index];
        (*element)->AddRef();
        return kNoErr;
    }
    MgErr SetElement(uint32_t index, IJQData* value) override
    {
        if (!value)
            return kArgErr;
        if (index >= m_type.GetNumElts())
            return kNoSuchFieldErr;
        return StoreValue(m_type.GetEltTD(index), GetElementDataPtr(index), value);
    }
    MgErr GetScalarElement(uint32_t index, uint32_t size, void* value) override
    {
        const MgErr err = CheckScalar(index, size, value);
        if (!err)
            MoveBlock(GetElementDataPtr(index), value, size);
        return err;
    }
    MgErr SetScalarElement(uint32_t index, uint32_t size, void* value) override
    {
        const MgErr err = CheckScalar(index, size, value);
        if (!err)
            MoveBlock(value, GetElementDataPtr(index), size);
        return err;
    }

    MgErr SetInternalDataPtr(void* datum) override
    {
        if (!datum)
            return kArgErr;
        m_data = datum;
        // Callers may hold objects of the fields, which must use the new data too.
        for (uint32_t i = 0; i < m_interfaces.size(); i++) {
            JQDataInterfaceBase* field;
            if (m_interfaces[i] && !QueryInterfaceAsMgErr(m_interfaces[i].Get(), IID_JQDataInterfaceBase, &field))
                (void)field->SetInternalDataPtr(GetElementDataPtr(i));  // can't fail, because no field contains its own datum
        }
        return kNoErr;
    }
    void* GetInternalDataPtr(bool release) override
    {
        m_ownsData = m_ownsData && !release;
        return &m_data;
    }

private:
    ~CJQCluster() override
    {
        m_interfaces.clear();
        if (m_ownsData) {
            m_type.DeflateDatum(m_data, true);
            DSDisposePtr(m_data);
        }
    }

    void* GetElementDataPtr(uint32_t index) { return m_type.GetEltDataPtr(index, m_data); }
    MgErr EnsureElementInterface(uint32_t index)
    {
        if (index >= m_type.GetNumElts())
            return kNoSuchFieldErr;
        return CodeOf([=, this]() -> MgErr {
            m_interfaces.resize(m_type.GetNumElts());
            if (m_interfaces[index])
                return kNoErr;
            IJQData* field;
            if (const MgErr err = JQDataInterfaceFactory(m_type.GetEltTD(index), GetElementDataPtr(index), kReferToDatum, true, &field))
                return err;
            m_interfaces[index] = field;
            field->Release();
            return kNoErr;
        });
    }
    MgErr CheckScalar(uint32_t index, uint32_t size, void* value)
    {
        if (!value)
            return kArgErr;
        if (index >= m_type.GetNumElts())
            return kNoSuchFieldErr;
        const TDR field = m_type.GetEltTD(index);
        if (uint32_t(field.DataSize()) != size)
            return kArgErr;
        if (IsScalar(field.GetTypeCode()))
            return kNoErr;
        DBG_REPORT(kDWarnInternal, "GetSetScalarCommon: Unable to Handle Type Code = " << field.GetTypeCode());
        return kNotImplementedErr;
    }

    std::vector<CountedPtr<IJQData>> m_interfaces;  // objects of the fields; null until a caller asks for the field
    const TDRCluster m_type;
    void* m_data;  // never null
};
}

MgErr JQClusterInterfaceFactory(IJQTypeDescriptor* typeDesc, void* dataToKeep, bool makeCopy, bool interfaceOwnsData,
                                IJQData** object)
{
    if (!object || !typeDesc)
        return kArgErr;
    if (makeCopy) {
        DBG_REPORT(kDWarn, "clusterCode not implemented");
        return kMemErr;
    }
    const TDR* const type = FindTDR(typeDesc);
    if (!type)
        return kFailureErr;
    return dataToKeep ? CodeOf([=] { *object = new CJQCluster(typeDesc, *type, dataToKeep, interfaceOwnsData); }) : kArgErr;
}
