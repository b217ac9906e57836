/*
 * Implements the variant as a data type: how it is compared, initialised, copied, converted,
 * released and flattened. In memory a datum is one pointer to a JqVariant that it owns, and null
 * is an empty variant. The methods mostly find that pointer with SlotOf or VariantOf and leave the
 * work to the functions for variants. Reading and writing take a separate path for old data
 * versions.
 */
#include "types/core/variants/TDJQVariant.h"
#include "core/JQExcept.h"
#include "types/core/ITargetPlatformAlignment.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDVisitor.h"
#include <utility>

// Last version whose variants were those of another system, with 16 bytes in memory. For these versions an empty variant is written.
static constexpr uint32_t kLastOleVariantVersion = 0x06002054;
static constexpr int32_t kOleVariantWords = 4;

// Returns a reference, so callers can replace the pointer in the datum. Here and in VariantOf the
// datum itself must not be null.
static JqVariant*& SlotOf(void* datum) { return *static_cast<JqVariant**>(datum); }
static const JqVariant* VariantOf(const void* datum) { return *static_cast<const JqVariant* const*>(datum); }

const TDR& GetJqVariantTD()
{
    // The holder is initialised at compile time, so this function also works when called during
    // the initialisation of other static objects.
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRJQVariant(nullptr); });
}

void TDJQVariantImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRJQVariant, TDWJQVariant>(this, visitor); }

// Comparison. With the flag for conversion, other types count as convertible.

static uint32_t DifferenceFrom(const TDImp* other, CmpFlags flags)
{
    return other->IsJqVariant() ? 0 : flags & kCmpConvertible ? kDiffConvert : kDiffType;
}

uint32_t TDJQVariantImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const { return DifferenceFrom(other, flags); }

int32_t TDJQVariantImp::CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const
{
    // Either the flag or the global setting is enough to go on. Otherwise `result` stays
    // unchanged.
    if (!(flags & kCmpStandIns) && !gCoerceFromJqVariant)
        return 0;
    result += DifferenceFrom(other, flags);
    return 1;
}

// Data in memory

int32_t TDJQVariantImp::VerifyData(const void* datum, OrNull<const JQContext*> context) const
{
    const JqVariant* const variant = datum ? VariantOf(datum) : nullptr;
    return variant ? variant->Verify(context) : 0;
}

int32_t TDJQVariantImp::DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const
{
    // The target's pointers may differ in size from those of this process, for example 4 bytes
    // against 8.
    return target ? target->GetPtrSize() : int32_t(sizeof(JqVariant*));
}

MgErr TDJQVariantImp::InflateDefData(void* datum, InflateKeep keep, InflateClear) const
{
    // The former pointer is not deleted, because the memory may be uninitialised. To release an
    // existing variant, use ResetToDefaultData.
    if (!keep)
        SlotOf(datum) = nullptr;
    return kNoErr;
}

MgErr TDJQVariantImp::ResetToDefaultData(void* datum) const
{
    delete std::exchange(SlotOf(datum), nullptr);
    return kNoErr;
}

MgErr TDJQVariantImp::DeflateData(OrNull<void*> datum, void* datumEnd, int32_t) const
{
    return datum < datumEnd ? ShrinkData(datum, datumEnd, 0) : 0;
}

MgErr TDJQVariantImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    if (keepElements || !datum || !SlotOf(datum))
        return 0;
    // ReleaseAll can report an error, which a plain delete could not. The unique_ptr deletes the
    // object afterwards, even if there was one.
    const std::unique_ptr<JqVariant> variant(std::exchange(SlotOf(datum), nullptr));
    return variant->ReleaseAll();
}

MgErr TDJQVariantImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    return CopyJqVariant(VariantOf(source), &SlotOf(destination), context);
}

int32_t TDJQVariantImp::CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                                    MgErr& err) const
{
    if (sourceTD->IsJqVariant())
        return 0;
    // The result 1 means that the conversion was handled here, even if it failed; the outcome is
    // in `err`.
    err = SetJqVariantSlotContents(&SlotOf(destination), source, TDR(sourceTD), kVariantPlain, flags);
    return 1;
}

MgErr TDJQVariantImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, int32_t) const
{
    return destinationTD->IsJqVariant() ? CopyData(source, destination, 0, nullptr)
                                        : JqVariantGetContentsAs(VariantOf(source), destination, TDR(destinationTD));
}

// Flattened data

int32_t TDJQVariantImp::FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const
{
    // The limit is inclusive: version 0x06002054 still has 4 * 4 = 16 bytes. WriteDatum must
    // choose by the same test, or size and data would disagree.
    if (writer->GetVersion() <= kLastOleVariantVersion)
        return kOleVariantWords * 4;
    return datum ? int32_t(MeasureJqVariant(writer, VariantOf(datum))) : 8;
}

void TDJQVariantImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    if (writer->GetVersion() > kLastOleVariantVersion)
        WriteJqVariant(writer, datum ? VariantOf(datum) : nullptr);
    else
        writer->WriteZeros(kOleVariantWords * 4);
}

static MgErr ReadInto(JQDataReader* reader, OrNull<JqVariant**> slot)
{
    // Only an installed hook can read the old form.
    if (reader->GetVersion() <= kLastOleVariantVersion)
        return gOleVariantUnFlattenDataProc ? gOleVariantUnFlattenDataProc(reader, slot) : kNotSupportedErr;
    // Without a destination the data must still be consumed, so that the reader stands at whatever
    // follows.
    if (!slot)
        return PassOverJqVariant(reader);
    return CodeOf([&] {
        // Reading goes into a separate variant, so a failure leaves the slot's old content intact.
        auto read = std::make_unique<JqVariant>();
        const MgErr err = read->Read(reader);
        // An empty result is stored as null, and `read` then deletes its object. Otherwise
        // release() hands the object to the slot before the old one is deleted.
        if (!err)
            delete std::exchange(*slot, read->IsEmpty() ? nullptr : read.release());
        return err;
    });
}

void TDJQVariantImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    reader->SetError(ReadInto(reader, static_cast<JqVariant**>(datum)));
}
