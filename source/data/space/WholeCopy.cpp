/*
 * Enlarges the handles of a destination ahead of a copy, while the value in it stays readable and
 * the same. MakeRoom picks a helper by type code, and the helpers for arrays, clusters and
 * measurement data call MakeRoom again for what they contain. kNotSupportedErr is an answer rather
 * than a failure: CopyWhole then builds the copy in a temporary place. Handles that were enlarged
 * before an error stay enlarged.
 */
#include "data/space/WholeCopy.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/texts/TDStringBase.h"

static MgErr MakeRoom(const TDImp& td, const void* source, void* destination);

static UHandle HandleAt(const void* datum) { return *static_cast<const UHandle*>(datum); }

// Enlarges the handle if it is smaller. This doesn't change the value, because the additional room
// is unused.
static MgErr Lengthen(void* destination, uint32_t size)
{
    const UHandle handle = HandleAt(destination);
    // The new block has to be zeroed, so that its length or dimensions read as 0 and the value is
    // still empty.
    if (!handle)
        return DSResizeHandleClr(destination, size);
    return DSGetHandleSize(handle) >= size ? kNoErr : DSSetHandleSize(handle, size);
}

static MgErr MakeRoomForText(const TDStringBaseImp& td, const void* source, void* destination)
{
    // A null handle counts as an empty text, which needs no room. A text of 5 characters needs
    // kLStrHeader + 5 bytes. A type with fixed room is never enlarged here, so its destination
    // must already have a handle.
    const auto text = LStrHandle(HandleAt(source));
    const int32_t length = text ? (*text)->cnt : 0;
    const bool hasFixedRoom = td.GetSize() != kVariableSize;
    if (length < 0 || (hasFixedRoom && !HandleAt(destination)))
        return kNotSupportedErr;
    return length && !hasFixedRoom ? Lengthen(destination, kLStrHeader + length) : kNoErr;
}

// Returns -1 if the sizes are larger than an array can be.
static int32_t CountElements(const TDArrayBaseImp& td, UHandle array)
{
    int32_t overflow;
    const int32_t count = NArrayElts(td.NumDims(), reinterpret_cast<const int32_t*>(*array), &overflow);
    return overflow ? -1 : count;
}

static MgErr MakeRoomForArray(const TDArrayBaseImp& td, const void* source, void* destination)
{
    const UHandle from = HandleAt(source), to = HandleAt(destination);
    if (!from)
        return kNoErr;
    const int32_t count = CountElements(td, from);
    if (count < 0 || td.GetCapacity().kind != ArrayCapacity::kVariable)
        return kNotSupportedErr;
    const bool isAsLarge = to && DSGetHandleSize(to) >= DSGetHandleSize(from);  // asked first, because computing the size of the elements takes longer
    // With elements that hold no handles, the bytes of the block are all that counts. Otherwise
    // each element's own handles have to be checked too, however large the block is.
    if (isAsLarge && !td.GetEltTDImpPtr()->DataShape(kShapeHoldsHandles))
        return kNoErr;
    const ArrayBlock elements(td);
    if (!elements.Fits(uint32_t(count)))
        return kNotSupportedErr;
    if (!elements.holdHandles)
        return Lengthen(destination, elements.BlockSize(uint32_t(count)));
    // New elements would need handles of their own, so the destination must already have enough
    // elements. With 3 in the source and 2 in the destination, the copy goes through a temporary
    // place. An overflowing destination counts as -1 and is refused as well.
    if (!to || count > CountElements(td, to))
        return kNotSupportedErr;
    for (int32_t i = 0; i < count; i++)
        if (const MgErr err = MakeRoom(*elements.td, elements.At(from, uint32_t(i)), elements.At(to, uint32_t(i))))
            return err;
    return kNoErr;
}

static MgErr MakeRoomForFields(const TDClusterImp& td, const void* source, void* destination)
{
    // Both sides have the same type, so one offset finds the field in each.
    return td.ForEachKind([=](const TDImp& kind, int32_t offset) {
        return MakeRoom(kind, static_cast<const uint8_t*>(source) + offset, static_cast<uint8_t*>(destination) + offset);
    });
}

static MgErr MakeRoomInside(const TDImp& td, const void* source, void* destination)
{
    switch (td.GetTypeCode()) {
    case kTCMeasureData: return MakeRoom(*static_cast<const TDMeasureDataImp&>(td).GetMDTElement().GetTDImpPtr(), source, destination);
    case kTCJqVariant: {
        // The room that a variant's content needs isn't computed; only a null or empty one can be
        // copied in place.
        const auto* const variant = *static_cast<const JqVariant* const*>(source);
        return !variant || variant->IsEmpty() ? kNoErr : kNotSupportedErr;
    }
    case kTCArrayInterface: return kNoErr;  // compiled code may use the object, so it isn't replaced; it takes all new elements at once
    default: return kNotSupportedErr;
    }
}

static MgErr MakeRoom(const TDImp& td, const void* source, void* destination)
{
    switch (td.GetTypeCode()) {
    case kTCString: case kTCPict: case kTCTag: return MakeRoomForText(static_cast<const TDStringBaseImp&>(td), source, destination);
    case kTCArray: return MakeRoomForArray(static_cast<const TDArrayBaseImp&>(td), source, destination);
    case kTCCluster: return MakeRoomForFields(static_cast<const TDClusterImp&>(td), source, destination);
    default: return td.DataShape(kShapeHoldsHandles) ? MakeRoomInside(td, source, destination) : kNoErr;
    }
}

MgErr MakeRoomForCopy(const TDR& type, const void* source, void* destination)
{
    return type ? MakeRoom(*type.GetTDImpPtr(), source, destination) : kNotSupportedErr;
}
