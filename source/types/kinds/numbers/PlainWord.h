// Data of one word that is copied as it is, and conversions that nobody knows.
#pragma once
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/TDImp.h"

// Reports it; gives kArgErr.
MgErr RefuseConversion(const TDImp* sourceTD, const TDImp* destinationTD, const char* codeFormat = "0x%08x");

// Adds the copies to a kind whose data go nowhere but to the same kind.
template <class Parent> class TDPlainWord : public Parent {
public:
    using Parent::Parent;

    MgErr CopyData(const void* source, void* destination, int32_t, const JQContext*) const override
    {
        MoveBlock(source, destination, 4);
        return kNoErr;
    }
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t flags) const override
    {
        if (destinationTD->GetTypeCode() != this->GetTypeCode())
            return RefuseConversion(this, destinationTD);
        return CopyData(source, destination, flags, nullptr);
    }
};
