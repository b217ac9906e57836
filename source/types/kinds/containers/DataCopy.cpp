#include "types/kinds/containers/DataCopy.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/DeclaredSize.h"
#include "types/kinds/numbers/TDNumeric.h"
#include <algorithm>

// Strings of any size

// Stores a text. For an empty one the destination keeps its handle, cut to the header, or remains null.
static MgErr StoreText(OrNull<const uint8_t*> text, int32_t length, LStrHandle* destination)
{
    if (length)
        return SetLStrHandleText(destination, text, length);
    if (!*destination)
        return kNoErr;
    (**destination)->cnt = 0;
    return DSSetHandleSize(*destination, kLStrHeader);
}

MgErr CopyLStr(OrNull<LStrHandle> source, LStrHandle* destination)
{
    if (!destination)
        return kArgErr;
    return source ? StoreText((*source)->str, (*source)->cnt, destination) : StoreText(nullptr, 0, destination);
}

MgErr CopySString(const SString* source, LStrHandle* destination)
{
    if (!source || !destination || source->length < 0 || (source->length && (!source->text || source->stride != 1)))
        return kArgErr;
    return StoreText(source->text, source->length, destination);
}

// Strings of bounded and fixed size

static bool HasRoomForAll(OrNull<LStrHandle> string, int32_t capacity)
{
    return string ? DSGetHandleSize(string) == kLStrHeader + capacity : capacity == 0;
}

static MgErr StoreBounded(OrNull<const uint8_t*> text, int32_t length, LStr* destination, int32_t declaredSize)
{
    const int32_t capacity = DeclaredCapacity(declaredSize);
    const int32_t copied = std::min(length, capacity);
    MoveBlock(text, destination->str, copied);
    if (!IsFixedSize(declaredSize)) {
        destination->cnt = copied;
        return kNoErr;
    }
    if (capacity && destination->cnt != capacity) {
        DBG_REPORT(kDWarn, "fixed string len prealloc'd wrong?");
        return kArgErr;
    }
    ClearMem(destination->str + copied, capacity - copied);
    return kNoErr;
}

MgErr CopyBndFixString(OrNull<LStrHandle> source, LStrHandle* filledDestination, DeclaredSize boundedOrFixedSize)
{
    if (!filledDestination || !HasRoomForAll(*filledDestination, DeclaredCapacity(boundedOrFixedSize)) || (source && (*source)->cnt < 0))
        return kArgErr;
    if (!*filledDestination)
        return kNoErr;
    if (!DeclaredCapacity(boundedOrFixedSize))
        DBG_REPORT(kDWarnInternal, "empty bound/fixed string alloc'd?");
    return StoreBounded(source ? (*source)->str : nullptr, source ? (*source)->cnt : 0, **filledDestination, boundedOrFixedSize);
}

MgErr CopySBndFixString(OrNull<const SString*> source, LStrHandle* filledDestination, DeclaredSize boundedOrFixedSize)
{
    if (!filledDestination)
        return kArgErr;
    if (!HasRoomForAll(*filledDestination, DeclaredCapacity(boundedOrFixedSize)))
        return kMemErr;
    if (!*filledDestination)
        return kNoErr;
    const int32_t length = source ? source->length : 0;
    if (length && source->stride != 1) {
        DBG_REPORT(kDWarn, "substring stride=" << source->stride << "?");
        return kArgErr;
    }
    if (length < 0 || (length && !source->text))
        return kArgErr;
    return StoreBounded(source ? source->text : nullptr, length, **filledDestination, boundedOrFixedSize);
}

MgErr StoreDeclaredString(const SString& source, LStrHandle* destination, DeclaredSize declaredSize)
{
    return declaredSize == kVariableSize ? CopySString(&source, destination) : CopySBndFixString(&source, destination, declaredSize);
}

// Paths and numbers

MgErr CopyPath(OrNull<ConstPath> source, Path* destinationInOut)
{
    return source ? source->CopyToPath(destinationInOut) : PathRef(PathRef::kAbsolute).CopyToPath(destinationInOut);
}

void ConvertNumericData(const TDR& sourceTD, const void* source, const TDR& destinationTD, void* destination, ConvertFlags flags)
{
    if (!sourceTD.IsNumeric() || !destinationTD.IsNumeric())
        return;
    // This function is called for each single number, so it uses plain pointers: creating references would take longer than the conversion.
    const auto* from = static_cast<const TDNumericImp*>(sourceTD.GetTDImpPtr().Get());
    const auto* to = static_cast<const TDNumericImp*>(destinationTD.GetTDImpPtr().Get());
    if (!from->ConvertToNumeric(source, to, destination, flags))
        to->ConvertFromNumeric(from, source, destination, flags);
}
