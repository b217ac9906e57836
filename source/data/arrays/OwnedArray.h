// The array that an object owns, as long as this lives. Most arrays behind objects are such; those that others own have
// to be asked through the object's own operations. TDRArray(TDRArrayBase(type)) is the type of the array itself.
#pragma once
#include "types/kinds/containers/TDArrayInterface.h"

class OwnedArray {
public:
    explicit OwnedArray(IUnknown* object)
    {
        void* owner = nullptr;
        m_result = object ? object->QueryInterface(IID_CJQArray, &owner) : kNoInterfaceResult;
        m_owner = m_result < 0 ? nullptr : static_cast<IArrayOwner*>(owner);
        if (!m_owner && m_result >= 0)
            m_result = kNoInterfaceResult;
    }
    ~OwnedArray()
    {
        if (m_owner)
            m_owner->Release();
    }
    OwnedArray(const OwnedArray&) = delete;
    OwnedArray& operator=(const OwnedArray&) = delete;

    int32_t GetResult() const { return m_result; }  // of the query
    UHandle* GetSlot() { return m_owner ? m_owner->GetArraySlot() : &m_none; }  // without one, that of an empty array

private:
    IArrayOwner* m_owner;
    int32_t m_result;
    UHandle m_none = nullptr;
};
