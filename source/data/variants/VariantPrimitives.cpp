/*
 * Moves data between variants and plain memory, flattened strings, type strings and attributes.
 * The functions with a type map look up the descriptor of the datum there and leave the work to
 * the variant interface. The flattening functions go through a reader or writer over a string
 * buffer, and ConvertFlatGDataToJqVariant first unpacks into a temporary datum. Failures come back
 * as error codes, and null arguments are handled here where this code gives them a meaning of its
 * own, such as a void type for a missing variant.
 */
#include "data/variants/VariantPrimitives.h"
#include "components/IAppServerExec.h"
#include "components/IGexon.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/DataImports.h"
#include "data/flat/DiagramTypes.h"
#include "data/space/FlatString.h"
#include "data/space/TempDatum.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatStandardize.h"
#include "types/kinds/numbers/TDVoid.h"
#include <vector>

static const TDR& TypeAt(const DSTM* map, uint32_t index) { return map->GetTME(index).GetTD(); }

MgErr ConvertGDataToJqVariantExec(OrNull<const void*> datum, const DSTM* map, uint32_t tmi, JqVariant** variant)
{
    return JqVariantSetContents(variant, datum, &TypeAt(map, tmi));
}

MgErr ConvertJqVariantToGDataExec(OrNull<JqVariant*> variant, OrNull<void*> datum, const DSTM* map, uint32_t tmi)
{
    // JqVariantGetContents takes a pointer to a descriptor that isn't const, so it gets this local
    // copy instead of the entry in the map.
    TDR type = TypeAt(map, tmi);
    const MgErr err = JqVariantGetContents(variant, datum, &type);
    // The result of the reset is dropped, so that the caller sees the first error.
    if (err && !variant && datum)
        (void)type.ResetToDefaultData(datum);  // other errors have done so already
    return err;
}

// The variant keeps its value until it is deleted, because no caller reads it afterwards.
MgErr SwapJqVariantWithGData(OrNull<JqVariant*> variant, OrNull<void*> datum, const DSTM* map, uint32_t tmi)
{
    return JqVariantGetContentsAs(variant, datum, TypeAt(map, tmi));
}

MgErr SwapGDataWithJqVariant(OrNull<void*> datum, const DSTM* map, uint32_t tmi, JqVariant** variant)
{
    return JqVariantSwapContents(variant, datum, &TypeAt(map, tmi));
}

// Flattened

static MgErr ReadFlatDatum(OrNull<LStrHandle> flat, const TDR& type, OrNull<JqVariant**> variant, OrNull<const JQContext*> context)
{
    // The data are read even if there is no variant to store them in, so that damaged flat data
    // still give an error.
    TempDatum datum;
    const MgErr err = datum.Read(type, flat, context, kFlatDataVersion);
    return err || !variant ? err : SetJqVariantSlotContents(variant, datum.GetData(), type);
}

MgErr ConvertFlatGDataToJqVariant(OrNull<LStrHandle> flat, UHandle type, OrNull<JqVariant**> variant, OrNull<Gexon*> caller)
{
    // Without a caller, both the type and the data are read without a context.
    const JQContext* const context = caller ? Component<IGexon>::Get().GetContext(caller) : nullptr;
    TDR datumTD;
    if (const MgErr err = Component<ITypeStrings>::Get().GetTypeDescFromDiagram(type, &datumTD, context))
        return err;
    // A void type has no data, so flat isn't even looked at.
    const MgErr err = datumTD.IsVoid() ? kNoErr : ReadFlatDatum(flat, datumTD, variant, context);
    // Neither a void type nor a failed read is sure to have replaced the old value, so it is
    // removed here. A null *variant has nothing to remove.
    if (variant && *variant && (err || datumTD.IsVoid()))
        (void)JqVariantSetToEmpty(variant);
    return err;
}

MgErr ConvertJqVariantToFlatGData(OrNull<const JqVariant*> variant, OrNull<LStrHandle*> flat, OrNull<UHandle*> type)
{
    // A null variant is written as a void type without data.
    const TDR& datumTD = variant ? variant->GetType() : GetVoidTD();
    const void* const datum = variant ? variant->GetData() : nullptr;
    // The type is produced only after the data were flattened, so *type isn't touched if that
    // fails.
    if (const MgErr err = FlattenInLStrCore(flat, datumTD, datum, kFlatDataVersion, 0, GetNonSwappingEndianizer()))
        return err;
    return type ? Component<ITypeStrings>::Get().GetTypeDescForDiagram(datumTD, type, 1) : kNoErr;
}

static MgErr Flatten(OrNull<const JqVariant*> variant, LStrHandle* flat, uint32_t version)
{
    LStrOutputBuf buffer(nullptr, 0);
    JQDataWriter writer(&buffer, version, GetNonSwappingEndianizer());
    WriteJqVariant(&writer, variant);
    // Write errors collect in the writer and are checked once, before *flat is touched.
    if (const MgErr err = writer.GetError())
        return err;
    const LStrHandle text = buffer.GetLStrHandle(true);
    // The new handle goes into *flat first, and std::exchange passes the old one on to be disposed
    // of. The caller then owns the new handle, even if disposing of the old one returns an error.
    return text ? DSDisposeHandle(std::exchange(*flat, text)) : kMemErr;
}

MgErr JqVariantFlattenExp(OrNull<const JqVariant*> variant, LStrHandle* flat, uint32_t version)
{
    return flat ? CodeOf([=] { return Flatten(variant, flat, version); }) : kArgErr;
}

static MgErr UnFlatten(JqVariant** variant, OrNull<const void*> bytes, uint32_t length, uint32_t version, OrNull<const JQContext*> context)
{
    // Read is a method of the variant, so an object must exist before the call.
    if (const MgErr err = JqVariantAllocateIfNeeded(variant))
        return err;
    MemInputBuf buffer(bytes, length);
    JQDataReader reader(&buffer, version, context, GetNonSwappingEndianizer(), 0);
    // The error is held back because DropEmptyJqVariant must also run after a failed read.
    const MgErr err = (*variant)->Read(&reader);
    DropEmptyJqVariant(variant);
    return err;
}

MgErr JqVariantUnFlattenExp(JqVariant** variant, OrNull<const void*> bytes, uint32_t length, uint32_t version, uint32_t appRefOrOwn)
{
    constexpr uint32_t kThisMachines = UINT32_MAX;
    const JQContext* const context = Component<IAppServerExec>::Get().GetContextFromAppRef(appRefOrOwn ? appRefOrOwn : kThisMachines);
    // A missing context is an error only if the caller named an application. For 0 the reading
    // goes on with a null context.
    if (appRefOrOwn && !context)
        return kBadAppRefErr;
    return CodeOf([=] { return UnFlatten(variant, bytes, length, version, context); });
}

MgErr JqVariantGetContentsAsText(OrNull<const JqVariant*>, int32_t, OrNull<LStrHandle*> text) { return text ? kNotSupportedErr : kNoErr; }

static MgErr ReadTypeString(OrNull<UHandle> type, TDR* td)
{
    constexpr uint32_t kCountSize = 4;
    // The handle begins with a four-byte count, and the type record follows. A null handle, one of
    // four bytes or fewer, or a count of zero gives the void type.
    const uint32_t size = type ? DSGetHandleSize(type) : 0;
    *td = GetVoidTD();
    if (size <= kCountSize || !reinterpret_cast<Int16Array*>(*type)->count)
        return kNoErr;
    // Standardizing changes the record in place, so it works on a copy and the caller's handle
    // stays as it was. A handle of 12 bytes gives a record of 8.
    std::vector<uint8_t> record(*type + kCountSize, *type + size);
    // The record must be in standard form before UnflattenTD reads it.
    if (const MgErr err = TDStandardize(record.data(), record.size(), false, kDiagramTypeVersion))
        return err;
    *td = TDIterReadWrite::UnflattenTD(FlatTD(record.data(), record.size()), nullptr, kDiagramTypeVersion);
    return *td ? kNoErr : kFlattenedDataErr;
}

MgErr TypeStringToJqVariant(OrNull<UHandle> type, JqVariant** variant)
{
    return CodeOf([=] {
        TDR td;
        if (const MgErr err = ReadTypeString(type, &td))
            return err;
        // A short type string can describe a large default value, so the room for it is checked
        // before the variant is touched.
        const bool hasRoom = RoomForData(0).Take(RoomOfDefaultValue(*td.GetTDImpPtr()));
        return hasRoom ? SetJqVariantSlotContents(variant, nullptr, td) : kMemErr;
    });
}

// Attributes, and looking without a copy

static const TDR& AttributeTD(OrNull<const DSTM*> map, uint32_t index) { return map ? TypeAt(map, index) : GetJqVariantTD(); }

MgErr JqVariantSetAttribute(JqVariant** variant, LStrHandle name, const void* datum, OrNull<const DSTM*> map, uint32_t tmi,
                            OrNull<bool*> replaced)
{
    // Without a map, tmi is ignored.
    return JqVariantLStrSetAttribute(variant, name, datum, AttributeTD(map, tmi), replaced);
}

MgErr JqVariantGetAttribute(JqVariant** variant, LStrHandle name, OrNull<void*> datum, OrNull<const DSTM*> map, uint32_t tmi,
                            OrNull<bool*> found)
{
    return JqVariantLStrGetAttribute(variant, name, datum, AttributeTD(map, tmi), found);
}

MgErr GetVariantPtrIfValid(OrNull<JqVariant*> variant, void** datum, const void* fallback, void* copyDatum, const DSTM* map, uint32_t tmi)
{
    const TDR& type = TypeAt(map, tmi);
    // CmpTD returns the differences as bits. The variant's own data serve if no bit is left after
    // the slight ones are masked out.
    const bool isValid = variant && variant->GetData() && !(variant->GetType().CmpTD(type, 0) & ~kDiffSlight);
    *datum = isValid ? variant->GetData() : copyDatum;
    // On success the caller looks straight into the variant, so *datum is good only as long as the
    // variant keeps this value. Otherwise *datum is copyDatum, even if the copy fails.
    return isValid ? kNoErr : type.CopyData(fallback, copyDatum, nullptr, 0);
}
