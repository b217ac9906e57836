// Gives access to the array that an object holds, for as long as the OwnedArray lives. Views of arrays and objects
// from outside libraries hold no array; use the object's own functions for them. TDRArray(TDRArrayBase(type)) is the
// type of the array.
#pragma once
#include "core/memory/CountedPtr.h"
#include "types/kinds/containers/JQDataInterfaceBase.h"

class OwnedArray {
public:
    explicit OwnedArray(OrNull<IUnknown*> object) : m_object(object), m_err(object ? Find() : kFailureErr) {}
    OwnedArray(const OwnedArray&) = delete;
    OwnedArray& operator=(const OwnedArray&) = delete;

    MgErr GetError() const { return m_err; }  // the result of looking for the array
    // Returns the address of the array's handle, or of a null handle if the object holds no array.
    UHandle* GetSlot() { return m_slot; }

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
