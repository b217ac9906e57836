#include "instruments/visa/VisaRegisters.h"
#include "data/arrays/ArrayResize.h"
#include "instruments/visa/VisaArrays.h"
#include "instruments/visa/VisaSession.h"
#include "instruments/visa/VisaWidths.h"
#include <algorithm>
#include <cstring>

static uint64_t ValueOf(OrNull<const uint64_t*> offset) { return offset ? *offset : 0; }

// -- One register

template <class Offset>
static int32_t In(RefObject* refnum, uint16_t space, Offset offset, OrNull<void*> value, OrNull<const DSTM*> map, int32_t index, int32_t width)
{
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, index), &hold);
    if (found < 0)
        return found;
    return WithWidth(width, found, [&]<class Value>(Value read) {
        const int32_t status = ActByVisa(hold, VisaAccessOf<Value>::In(offset), space, offset, &read);
        if (!status && value)
            std::memcpy(value, &read, sizeof read);
        return status;
    });
}
int32_t VisaInXX(RefObject* refnum, uint16_t space, uint32_t offset, OrNull<void*> value, OrNull<const DSTM*> map, int32_t typeIndex,
                 int32_t typeCode)
{
    return In(refnum, space, offset, value, map, typeIndex, typeCode);
}
int32_t VisaInXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, OrNull<void*> value, OrNull<const DSTM*> map,
                   int32_t typeIndex, int32_t typeCode)
{
    return In(refnum, space, ValueOf(offset), value, map, typeIndex, typeCode);
}

template <class Offset>
static int32_t Out(RefObject* refnum, uint16_t space, Offset offset, OrNull<const void*> value, OrNull<const DSTM*> map, int32_t index, int32_t width)
{
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, index), &hold);
    if (found < 0)
        return found;
    return WithWidth(width, found, [&]<class Value>(Value written) {
        if (value)
            std::memcpy(&written, value, sizeof written);
        return ActByVisa(hold, VisaAccessOf<Value>::Out(offset), space, offset, written);
    });
}
int32_t VisaOutXX(RefObject* refnum, uint16_t space, uint32_t offset, OrNull<const void*> value, OrNull<const DSTM*> map,
                  int32_t typeIndex, int32_t typeCode)
{
    return Out(refnum, space, offset, value, map, typeIndex, typeCode);
}
int32_t VisaOutXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, OrNull<const void*> value, OrNull<const DSTM*> map,
                    int32_t typeIndex, int32_t typeCode)
{
    return Out(refnum, space, ValueOf(offset), value, map, typeIndex, typeCode);
}

// -- Many

MgErr SetVisaArraySize(int32_t typeCode, UHandle* array, uint32_t count)
{
    if (const MgErr err = NumericArrayResize(TDTypeCode(typeCode), 1, array, count))
        return err;
    if (!*array)
        return kMemErr;
    reinterpret_cast<VisaArray<uint32_t>*>(**array)->count = int32_t(count);
    return kNoErr;
}

static bool KeepsWhatCame(int32_t status) { return !HasVisaFailed(status) || status == kVisaBusError || status == kVisaIOError; }

template <class Offset>
static int32_t MoveIn(RefObject* refnum, uint16_t space, Offset offset, uint32_t length, OrNull<UHandle*> values, int32_t width,
                      OrNull<const DSTM*> map, int32_t index)
{
    AutoDSHandle<UHandle> unwanted;
    UHandle* const array = values ? values : unwanted.Slot();
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, index), &hold);
    const int32_t err = found < 0 ? found : SetVisaArraySize(width, array, length);
    const int32_t status = err ? err : WithWidth(width, kNoErr, [&]<class Value>(Value) {
        std::fill_n(FirstOf<Value>(*array), length, Value());  // the library may only write some of them
        return ActByVisa(hold, VisaAccessOf<Value>::MoveIn(offset), space, offset, length, FirstOf<Value>(*array));
    });
    if (err || !KeepsWhatCame(status))
        (void)SetVisaArraySize(width, array, 0);  // only fails if there is no array, which is as good
    return status;
}
int32_t VisaMInXX(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t count, OrNull<UHandle*> values, int32_t typeCode,
                  OrNull<const DSTM*> map, int32_t typeIndex)
{
    return MoveIn(refnum, space, offset, count, values, typeCode, map, typeIndex);
}
int32_t VisaMInXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, uint32_t count, OrNull<UHandle*> values,
                    int32_t typeCode, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return MoveIn(refnum, space, ValueOf(offset), count, values, typeCode, map, typeIndex);
}

template <class Offset>
static int32_t MoveOut(RefObject* refnum, uint16_t space, Offset offset, OrNull<void*> values, int32_t width, OrNull<const DSTM*> map, int32_t index)
{
    const auto array = static_cast<UHandle>(HandleOrItsPlace(values));
    const uint32_t count = CountOf(array);
    if (!count)
        return kNoErr;
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, index), &hold);
    if (found < 0)
        return found;
    return WithWidth(width, found, [&]<class Value>(Value) {
        return ActByVisa(hold, VisaAccessOf<Value>::MoveOut(offset), space, offset, count, static_cast<const Value*>(FirstOf<Value>(array)));
    });
}
int32_t VisaMOutXX(RefObject* refnum, uint16_t space, uint32_t offset, OrNull<void*> arrayOrPlace, int32_t typeCode,
                   OrNull<const DSTM*> map, int32_t typeIndex)
{
    return MoveOut(refnum, space, offset, arrayOrPlace, typeCode, map, typeIndex);
}
int32_t VisaMOutXXEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, OrNull<void*> arrayOrPlace, int32_t typeCode,
                     OrNull<const DSTM*> map, int32_t typeIndex)
{
    return MoveOut(refnum, space, ValueOf(offset), arrayOrPlace, typeCode, map, typeIndex);
}

int32_t VisaMove(RefObject* refnum, uint16_t fromSpace, uint32_t fromOffset, uint16_t fromElementSize, uint16_t toSpace,
                 uint32_t toOffset, uint16_t toElementSize, uint32_t count, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viMove, fromSpace, fromOffset, fromElementSize, toSpace, toOffset, toElementSize, count);
}
int32_t VisaMoveEx(RefObject* refnum, uint16_t fromSpace, OrNull<const uint64_t*> fromOffset, uint16_t fromElementSize,
                   uint16_t toSpace, OrNull<const uint64_t*> toOffset, uint16_t toElementSize, uint32_t count, OrNull<const DSTM*> map,
                   int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viMoveEx, fromSpace, ValueOf(fromOffset), fromElementSize, toSpace, ValueOf(toOffset), toElementSize, count);
}

// -- Memory of the instrument

template <class Offset, class Function>
static int32_t Allocate(RefObject* refnum, uint32_t size, Offset* offset, const DSTM* map, int32_t index, Function function)
{
    Offset allocated = 0;
    const int32_t status = CallOnSession(refnum, map, index, function, size, &allocated);
    if (!status && offset)
        *offset = allocated;
    return status;
}
int32_t VisaMemAlloc(RefObject* refnum, uint32_t size, uint32_t* offset, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return Allocate(refnum, size, offset, map, typeIndex, &VisaCalls::viMemAlloc);
}
int32_t VisaMemAllocEx(RefObject* refnum, uint32_t size, uint64_t* offset, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return Allocate(refnum, size, offset, map, typeIndex, &VisaCalls::viMemAllocEx);
}
int32_t VisaMemFree(RefObject* refnum, uint32_t offset, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viMemFree, offset);
}
int32_t VisaMemFreeEx(RefObject* refnum, OrNull<const uint64_t*> offset, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viMemFreeEx, ValueOf(offset));
}
