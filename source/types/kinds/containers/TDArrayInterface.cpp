#include "types/kinds/containers/TDArrayInterface.h"
#include "core/DebugStream.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/kinds/containers/OwnedArray.h"
#include "types/kinds/containers/TDArray.h"

void TDArrayInterfaceImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRArrayInterface, TDWArrayInterface>(this, visitor); }

TDWArrayInterface::TDWArrayInterface(int32_t dimensions, const TDR& elementOrNone, OrNull<const char*> label)
    : TDWOfKind(TDLabelled(new TDArrayInterfaceImp, label))
{
    if (uint32_t(dimensions) > kMaxDimensions)
        m_td = nullptr;
    else if (SetNumDims(dimensions) || (elementOrNone && SetEltTD(elementOrNone)))
        throw std::bad_alloc();
}

TDImpPtr TDArrayInterfaceImp::PlainArray() const { return CopyAs(new TDArrayImp); }

static IUnknown*& ObjectIn(void* datum) { return *static_cast<IUnknown**>(datum); }

// Calls useArray(slot) for the array that the datum's object holds. If there is no datum or no object, the slot is that of an empty array.
template <class Use> MgErr TDArrayInterfaceImp::UseArray(OrNull<const void*> datum, const char* operation, Use useArray) const
{
    IUnknown* const object = datum ? ObjectIn(const_cast<void*>(datum)) : nullptr;
    OwnedArray array(object);
    if (!object || !array.GetError())
        return useArray(array.GetSlot());
    DBG_REPORT(kDWarnInternal, "TDArrayInterfaceImp::" << operation << " was not a CJQArray");
    return kFailureErr;
}

// Calls useArray(slot) for the array that the datum's object holds. If the datum has no object,
// one is created for the array that useArray leaves in the slot.
template <class Use> MgErr TDArrayInterfaceImp::UseOrMakeArray(void* datum, const char* operation, Use useArray) const
{
    if (ObjectIn(datum))
        return UseArray(datum, operation, useArray);
    UHandle array = nullptr;
    MgErr err = useArray(&array);
    if (!err)
        err = gNewArrayObjectProc ? gNewArrayObjectProc(TDR(this), array, &ObjectIn(datum)) : kNotSupportedErr;
    if (err)
        PlainArray()->DeflateData(&array, &array + 1, true);
    return err;
}

// Data

MgErr TDArrayInterfaceImp::InflateDefData(void* datum, InflateKeep keep, InflateClear) const
{
    if (!keep)
        ObjectIn(datum) = nullptr;
    return UseOrMakeArray(datum, "InflateDefData : p", [&](UHandle* array) { return PlainArray()->DeflateData(array, array + 1, true), kNoErr; });
}

MgErr TDArrayInterfaceImp::ResetToDefaultData(void* datum) const
{
    return UseArray(datum, "ResetToDefaultData : p", [&](UHandle* array) { return PlainArray()->DeflateData(array, array + 1, true), kNoErr; });
}

MgErr TDArrayInterfaceImp::DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const
{
    int32_t released = 0;
    for (auto* object = static_cast<IUnknown**>(datum); dispose && object < datumEnd; ++object)
        if (*object) {
            std::exchange(*object, nullptr)->Release();
            released += sizeof *object;
        }
    return released;
}

int32_t TDArrayInterfaceImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    int32_t size = 0;
    (void)UseArray(datum, "FlatDataSize : data", [&](UHandle* array) {  // an object that holds no array counts as size 0
        size = PlainArray()->FlatDataSize(writer, datum ? array : nullptr);
        return kNoErr;
    });
    return size;
}

void TDArrayInterfaceImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    const auto read = [&](UHandle* array) {
        PlainArray()->ReadDatum(reader, array);
        return reader->GetError();
    };
    reader->SetError(datum ? UseOrMakeArray(datum, "ReadData : data", read) : read(nullptr));
}

void TDArrayInterfaceImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    const auto write = [&](UHandle* array) {
        PlainArray()->WriteDatum(writer, array);
        return writer->GetError();
    };
    writer->SetError(datum ? UseArray(datum, "WriteData : data", write) : write(nullptr));
}

MgErr TDArrayInterfaceImp::CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const
{
    return UseArray(source, "CopyData : pSrc", [&](UHandle* from) {
        return UseOrMakeArray(destination, "CopyData : pDst", [&](UHandle* to) { return PlainArray()->CopyData(from, to, flags, context); });
    });
}

int32_t TDArrayInterfaceImp::CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                                         MgErr& err) const
{
    err = UseOrMakeArray(destination, "CopyDataConvertCore : pDst", [&](UHandle* to) {
        return sourceTD->CopyDataConvert(PlainArray().Get(), source, to, flags);
    });
    return 1;
}

MgErr TDArrayInterfaceImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                               ConvertFlags flags) const
{
    return UseArray(source, "CopyDataConvertCore : pSrc", [&](UHandle* from) {
        return PlainArray()->CopyDataConvert(destinationTD, from, destination, flags);
    });
}
