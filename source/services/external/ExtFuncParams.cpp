#include "services/external/ExtFuncParams.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "services/external/ExtFuncCalls.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>
#include <cstring>

constexpr uint8_t kGuardByte = 0xA5;
constexpr int32_t kNarrowSize = 4, kWideSize = 8;

static int32_t GuardLength(int32_t elemSize) { return std::max(elemSize, 8); }
static bool IsText(ExtFuncParamKind kind) { return kind == kParamCStr || kind == kParamPStr; }
static bool IsWideArray(ExtFuncParamKind kind) { return kind == kParamArrayData || kind == kParamArrayHandle || kind == kParamArrayInterface; }
static int32_t FirstWord(OrNull<UHandle> data) { return data && *data ? *reinterpret_cast<const int32_t*>(*data) : 0; }

static int32_t CountOf(OrNull<UHandle> data, int32_t dims)
{
    return dims <= 1 || !data || !*data ? std::max(FirstWord(data), 0) : NArrayElts(dims, reinterpret_cast<const int32_t*>(*data), nullptr);
}

static MgErr Resize(UHandle* target, int64_t size)
{
    if (size < 0 || size > INT32_MAX)
        return kMemErr;
    if (*target)
        return DSSetHandleSize(*target, uint32_t(size));
    *target = DSNewHClr(uint32_t(size));
    return *target ? kNoErr : kMemErr;
}

namespace {

// Layout of the elements in the buffer.
struct Buffer {
    int32_t headerBytes, elemSize, total;
    ExtFuncParamFlags flags;

    int32_t Stride() const { return flags & kParamNarrow ? kNarrowSize : elemSize; }
    int64_t Size() const
    {
        const int32_t room = std::max(elemSize, Stride());
        return headerBytes + int64_t(total) * room + (flags & kParamGuard ? GuardLength(room) : 0);
    }
    void SetGuard(UHandle target) const
    {
        if (flags & kParamGuard)
            std::memset(*target + headerBytes + total * Stride(), kGuardByte, GuardLength(Stride()));
    }
};

}  // namespace

// Keeps the low half of each element. The second half of the buffer becomes zero.
static void Narrow(const uint8_t* wide, uint8_t* narrow, int32_t count)
{
    for (int32_t i = 0; i < count; i++)
        std::memmove(narrow + i * kNarrowSize, wide + i * kWideSize + kNarrowSize, kNarrowSize);
    std::memset(narrow + count * kNarrowSize, 0, size_t(count) * kNarrowSize);
}

static void Widen(const uint8_t* narrow, uint8_t* wide, int32_t count, bool isSigned)
{
    for (int32_t i = count - 1; i >= 0; i--) {
        int32_t low;
        std::memcpy(&low, narrow + i * kNarrowSize, sizeof low);
        const int64_t value = isSigned ? low : int64_t(uint32_t(low));
        std::memcpy(wide + i * kWideSize, &value, sizeof value);
    }
}

static void PutText(const uint8_t* text, int32_t count, uint8_t* to, ExtFuncParamKind kind)
{
    if (kind == kParamPStr)
        *to++ = uint8_t(count = std::min(count, 255));
    if (count)
        std::memcpy(to, text, count);
    if (kind == kParamCStr)
        to[count] = 0;
}

// -- Outputs

static MgErr WidenReturned(void* target, int32_t dims, int32_t headerBytes, ExtFuncParamKind kind, ExtFuncParamFlags flags)
{
    if (kind == kParamI64 || kind == kParamU64) {
        Widen(static_cast<uint8_t*>(target) + kNarrowSize, static_cast<uint8_t*>(target), 1, kind == kParamI64);
        return kNoErr;
    }
    if (!IsWideArray(kind)) {
        DBG_REPORT(kDWarn, "Unhandled type in ExtFuncParamSizeWrapper: " << kind);
        return kNoErr;
    }
    auto* const array = static_cast<UHandle*>(target);
    const int32_t count = CountOf(*array, dims);
    if (!count)
        return kNoErr;
    const int64_t size = headerBytes + int64_t(count) * kWideSize;
    if (kind != kParamArrayHandle || DSGetHandleSize(*array) < size)
        if (const MgErr err = Resize(array, size))
            return err;
    Widen(**array + headerBytes, **array + headerBytes, count, flags & kParamSigned);
    return kNoErr;
}

MgErr ExtFuncParamSizeWrapper(OrNull<UHandle> source, void* target, int32_t minCountOrDimensions, int32_t headerSize, int32_t elemSize,
                              ExtFuncParamKind kind, ExtFuncParamFlags flags)
{
    if (flags & kParamReturned)
        return WidenReturned(target, minCountOrDimensions, headerSize, kind, flags);
    const int32_t count = CountOf(source, 1);
    const Buffer buffer{headerSize, elemSize, std::max(minCountOrDimensions, count) + IsText(kind), flags};
    auto* const out = static_cast<UHandle*>(target);
    if (const MgErr err = Resize(out, buffer.Size()))
        return err;
    *reinterpret_cast<int32_t*>(**out) = buffer.total;
    uint8_t* const elements = **out + headerSize;
    if (!count)
        std::memset(elements, 0, size_t(buffer.total) * buffer.Stride());
    else if (IsText(kind))
        PutText(*source + sizeof(int32_t), count, elements, kind);
    else if (kind == kParamArrayHandle && flags & kParamNarrow)
        Narrow(*source + headerSize, elements, count);
    buffer.SetGuard(*out);
    return kNoErr;
}

// -- Inputs

MgErr ExtFuncParamSrcGuardWrapper(OrNull<UHandle> source, UHandle* target, int32_t dimCount, int32_t headerSize, int32_t elemSize,
                                  ExtFuncParamKind kind, ExtFuncParamFlags flags)
{
    const bool isText = IsText(kind);
    const bool hasSource = source && *source;
    if (!hasSource && !(isText && flags & kParamGuard))
        return kNoErr;
    const int32_t count = CountOf(source, dimCount);
    const Buffer buffer{headerSize, elemSize, count + isText, flags};
    if (const MgErr err = Resize(target, buffer.Size() + 4 * std::max(dimCount, 0)))
        return err;
    uint8_t* const elements = **target + headerSize;
    if (isText) {
        *reinterpret_cast<int32_t*>(**target) = buffer.total;
        PutText(hasSource ? *source + sizeof(int32_t) : nullptr, count, elements, kind);
    } else {
        const bool narrows = IsWideArray(kind) && flags & kParamNarrow;
        std::memcpy(**target, *source, headerSize + (narrows ? 0 : size_t(count) * elemSize));
        if (narrows)
            Narrow(*source + headerSize, elements, count);
    }
    buffer.SetGuard(*target);
    return kNoErr;
}

// -- What the function has done

static MgErr CheckGuard(UHandle data, int64_t place, int32_t elemSize)
{
    const int32_t length = GuardLength(elemSize);
    if (place < 0 || place + length > DSGetHandleSize(data))
        return kDamagedGuardErr;  // the function has changed the element count
    const uint8_t* const guard = *data + place;
    return std::all_of(guard, guard + length, [](uint8_t byte) { return byte == kGuardByte; }) ? kNoErr : kDamagedGuardErr;
}

MgErr ExtFuncParamCheckGuardWrapper(OrNull<UHandle*> target, int32_t, int32_t headerSize, int32_t elemSize)
{
    const int32_t count = target ? FirstWord(*target) : 0;
    return count ? CheckGuard(*target, headerSize + int64_t(count) * elemSize, elemSize) : kNoErr;
}

MgErr ExtFuncParamSrcCheckGuardWrapper(OrNull<UHandle*> target, int32_t dimCount, int32_t headerSize, int32_t elemSize, ExtFuncParamKind kind)
{
    if (!target || !*target || !**target)
        return kNoErr;
    int32_t count = CountOf(*target, dimCount);
    if (!count && IsText(kind))
        count = 1;
    return count ? CheckGuard(*target, headerSize + int64_t(count) * elemSize, elemSize) : kNoErr;
}
