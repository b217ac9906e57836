// Addresses in this process: they are copied as they are, mean nothing to anybody else, and are 0 in flattened data. And
// conversions that nobody knows.
#pragma once
#include "core/memory/MemoryManager.h"
#include "types/core/descriptors/TDImp.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"

// Reports it; gives kArgErr.
MgErr RefuseConversion(const TDImp* sourceTD, const TDImp* destinationTD, const char* codeFormat = "0x%08x");

// Whatever the stream says, the datum becomes null.
inline void ReadNoAddress(JQDataReader* reader, OrNull<void*> datum)
{
    reader->Skip(4);
    if (datum)
        ClearMem(datum, 4);
}

// Adds the copies to a kind whose data go nowhere but to the same kind.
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
