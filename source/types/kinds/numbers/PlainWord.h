// Types whose data are addresses in this process. Addresses are copied unchanged, but mean nothing to other
// processes, so flattened data have 0 instead. Also has the error for unsupported conversions.
#pragma once
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/TDImp.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

// Reports a conversion that isn't supported. Returns kArgErr.
MgErr RefuseConversion(const TDImp* sourceTD, const TDImp* destinationTD, const char* codeFormat = "0x%08x");

// Skips the address in the stream and sets the datum to null.
inline void ReadNoAddress(JQDataReader* reader, OrNull<void*> datum)
{
    reader->Skip(4);
    if (datum)
        ClearMem(datum, 4);
}

// Adds copying to a kind whose data convert only to the same kind.
template <class Parent> class TDPlainWord : public Parent {
public:
    using Parent::Parent;

    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override
    {
        MoveBlock(source, destination, 4);
        return kNoErr;
    }
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override
    {
        if (destinationTD->GetTypeCode() != this->GetTypeCode())
            return RefuseConversion(this, destinationTD);
        return CopyData(source, destination, flags, nullptr);
    }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override { ReadNoAddress(reader, datum); }
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override { writer->WriteU32(0); }
};
