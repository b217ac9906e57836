// The array behind an object, as long as this lives. Views of arrays, and what outside libraries make, have none to give:
// they have to be asked through the object's own operations. TDRArray(TDRArrayBase(type)) is the type of the array itself.
#pragma once
#include "core/memory/CountedPtr.h"
#include "types/kinds/containers/JQDataInterfaceBase.h"

class OwnedArray {
public:
    explicit OwnedArray(OrNull<IUnknown*> object) : m_object(object), m_err(object ? Find() : kFailureErr) {}
    OwnedArray(const OwnedArray&) = delete;
    OwnedArray& operator=(const OwnedArray&) = delete;

    MgErr GetError() const { return m_err; }  // of the query
    UHandle* GetSlot() { return m_slot; }     // without an array, that of an empty one

private:
    MgErr Find()
    {
        IUnknown* array;
        if (const MgErr err = QueryInterfaceAsMgErr(m_object.Get(), IID_CJQArray, &array))
            return err;
        array->Release();
        JQDataInterfaceBase* data;
        if (const MgErr err = QueryInterfaceAsMgErr(m_object.Get(), IID_JQDataInterfaceBase, &data))
            return err;
        void* const slot = data->GetInternalDataPtr(false);
        if (slot)
            m_slot = static_cast<UHandle*>(slot);
        return slot ? kNoErr : kFailureErr;
    }

    UHandle m_none = nullptr;
    UHandle* m_slot = &m_none;
    CountedPtr<IUnknown> m_object;
    MgErr m_err;
};
