// Stand-ins for variants, so that this program links until they are there. Whoever lands them deletes this file.
#include "types/core/JQDataReader.h"
#include "types/core/JQDataWriter.h"
#include "types/core/JqVariant.h"
#include "types/core/StaticTD.h"
#include "types/kinds/TDVoid.h"

// A number, at most.
class JqVariant {
public:
    TDR type;
    // WriteData and ReadData pass the address of this field along with the type, so the data of
    // that type must fit into eight bytes.
    uint64_t value = 0;
};

MgErr JqVariantDestroy(JqVariant* variant)
{
    delete variant;
    return kNoErr;
}

MgErr JqVariantCopy(const JqVariant* source, JqVariant** destination)
{
    // The copy is made before the old variant is deleted, so a variant can be copied onto itself.
    // A null source empties the destination.
    delete std::exchange(*destination, source ? new JqVariant(*source) : nullptr);
    return kNoErr;
}

// Null counts as a void variant with value 0. The order of the types decides first, and only equal
// types are compared by value.
int32_t JqVariantCompare(const JqVariant* a, const JqVariant* b)
{
    const JqVariant none{GetVoidTD()};
    a = a ? a : &none;
    b = b ? b : &none;
    if (const int32_t order = a->type.CompareForSorting(b->type))
        return order;
    // Gives 1, 0 or -1 without a subtraction that could wrap: for 3 and 5 it is 0 - 1.
    return (a->value > b->value) - (a->value < b->value);
}

namespace {
class Variant : public TDImp {
public:
    int32_t GetTypeCode() const override { return kTCJqVariant; }
    TDImpPtr NewInstance() const override { return new Variant; }
    // The datum is a single pointer to a JqVariant, so this size holds for 32-bit pointers.
    int32_t DataSizeCore(ITargetPlatformAlignment*) const override { return 4; }
    int32_t FlatDataSize(JQDataWriter* writer, const void* datum) const override
    {
        // Runs WriteData into a buffer that only counts, with the options and byte order of the
        // real writer, so the size follows each change of the format.
        PreflightOutputBuf counter;
        JQDataWriter measuring(writer->GetDataOptions(), &counter, writer->GetEndianizer());
        MgErr err = kNoErr;
        return WriteData(&measuring, datum, 1, &err);
    }
    int32_t WriteData(JQDataWriter* writer, const void* datum, int32_t, MgErr* err) const override
    {
        const JqVariant none{GetVoidTD()};
        const JqVariant* const variant = *static_cast<const JqVariant* const*>(datum);
        const JqVariant& written = variant ? *variant : none;
        // The record is the version, the type, the data and a closing 0. ReadData has to take them
        // in the same order. A null variant is written as void.
        uint32_t size = writer->WriteU32(writer->GetVersion());
        size += writer->WriteTD(written.type);
        size += writer->WriteData(written.type, &written.value, 1);
        size += writer->WriteI32(0);
        *err = writer->GetError();
        return size;
    }
    int32_t ReadData(JQDataReader* reader, void* datum, int32_t, MgErr* err) const override
    {
        const uint32_t start = reader->GetBuffer()->GetBytesRead();
        JqVariant read;
        reader->ReadU32();
        read.type = reader->ReadTD();
        reader->ReadData(read.type, &read.value, 1);
        reader->ReadI32();
        *err = reader->GetError();
        // After an error or for a void type the datum isn't touched, so a null variant comes back
        // as null if the datum was null before.
        if (!*err && !read.type.IsVoid())
            *static_cast<JqVariant**>(datum) = new JqVariant(read);
        return reader->GetBuffer()->GetBytesRead() - start;
    }
};
}  // namespace

const TDR& GetJqVariantTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDR(TDImpPtr(new Variant)->CheckIn()); });
}
