// An object of outside code that contains an array, or claims to contain something else.
#pragma once
#include "types/kinds/containers/JQDataInterfaceBase.h"

struct ArrayObject : IUnknown, JQDataInterfaceBase {
    explicit ArrayObject(UHandle array = nullptr, bool hasArray = true) : array(array), hasArray(hasArray) {}

    int32_t QueryInterface(const _GUID& id, void** object) override
    {
        if (!hasArray || (id != IID_CJQArray && id != IID_JQDataInterfaceBase))
            return kNoInterfaceResult;
        if (id == IID_JQDataInterfaceBase)
            return *object = static_cast<JQDataInterfaceBase*>(this), 0;
        *object = static_cast<IUnknown*>(this);
        return AddRef(), 0;
    }
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    void* GetInternalDataPtr(bool) override { return &array; }
    MgErr SetInternalDataPtr(void*) override { return kArgErr; }

    UHandle array;
    bool hasArray;
    int32_t references = 0;
};
