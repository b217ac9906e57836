#include "instruments/visa/VisaWindow.h"
#include "instruments/visa/VisaSession.h"
#include "instruments/visa/VisaWidths.h"
#include <cstring>

// -- Mapping. The record's rights are held during these functions.

static bool IsMapped(const VisaHold& hold)
{
    const ThMutexHolder lock(gRefObjMutex);
    return hold.record->window.isMapped;
}

// Stores the window, also in the refnum, because compiled code accesses direct windows by itself. Returns false if the session was closed
// meanwhile.
static bool KeepWindow(RefObject* refnum, const VisaHold& hold, const VisaWindow& window)
{
    const ThMutexHolder lock(gRefObjMutex);
    if (hold.record->session != hold.session || !RefObjLookupRefnum(refnum, kLockIsHeld))
        return false;
    hold.record->window = window;
    refnum->windowAddress = window.isDirect ? reinterpret_cast<void*>(window.address) : nullptr;
    refnum->windowSize = window.isDirect ? window.size : 0;
    refnum->windowSwapsBytes = window.swapsBytes;
    return true;
}

static void AskForAccess(uint32_t session, VisaWindow* window)
{
    uint16_t access = 0;
    if (CallVisa(&VisaCalls::viGetAttribute, session, uint32_t(kVisaWindowAccess), static_cast<void*>(&access)))
        return;
    window->isDirect = access == kVisaDirect || access == kVisaDirectSwapped;
    window->swapsBytes = access == kVisaDirectSwapped;
}

template <class Offset, class Function>
static int32_t Map(RefObject* refnum, uint16_t space, Offset offset, uint32_t size, int32_t access, uint32_t suggested, OrNull<const DSTM*> map,
                   int32_t index, Function function)
{
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, index), &hold);
    if (found < 0)
        return found;
    const ThMutexHolder rights(hold.record->rights);
    if (IsMapped(hold))
        return kVisaWindowMapped;
    VisaWindow window{.isMapped = true, .size = size, .offset = offset, .space = space};
    if (const int32_t status = CallVisa(function, hold.session, space, offset, size, uint16_t(access > 0), suggested, &window.address))
        return status;
    AskForAccess(hold.session, &window);
    return KeepWindow(refnum, hold, window) ? int32_t(kNoErr) : int32_t(kVisaInvalidObject);
}
int32_t VisaMapAddress(RefObject* refnum, uint16_t space, uint32_t offset, uint32_t size, Bool32 owns, uint32_t suggestedAddressOrNone,
                       OrNull<const DSTM*> map, int32_t typeIndex)
{
    return Map(refnum, space, offset, size, owns, suggestedAddressOrNone, map, typeIndex, &VisaCalls::viMapAddress);
}
int32_t VisaMapAddressEx(RefObject* refnum, uint16_t space, OrNull<const uint64_t*> offset, uint32_t size, Bool32 owns,
                         uint32_t suggestedAddressOrNone, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return Map(refnum, space, offset ? *offset : 0, size, owns, suggestedAddressOrNone, map, typeIndex, &VisaCalls::viMapAddressEx);
}

int32_t VisaUnmapAddress(RefObject* refnum)
{
    VisaHold hold;
    if (const int32_t status = VGetSesnRecord(refnum, TDR(), &hold))
        return status;
    const ThMutexHolder rights(hold.record->rights);
    if (!IsMapped(hold))
        return kVisaWindowNotMapped;
    (void)KeepWindow(refnum, hold, {});  // if the session was closed, the window is forgotten already
    return CallVisa(&VisaCalls::viUnmapAddress, hold.session);
}

// -- Reading and writing

// Reads a value. One of 64 bits takes two accesses, the lower address first.
template <class Value> static Value ReadFrom(uint32_t address)
{
    if constexpr (sizeof(Value) == 8) {
        const auto* const words = reinterpret_cast<const volatile uint32_t*>(address);
        const uint32_t first = words[0];
        return uint64_t(first) << 32 | words[1];
    } else {
        return *reinterpret_cast<const volatile Value*>(address);
    }
}
template <class Value> static void WriteTo(uint32_t address, Value value)
{
    if constexpr (sizeof(Value) == 8) {
        auto* const words = reinterpret_cast<volatile uint32_t*>(address);
        words[0] = uint32_t(value >> 32);
        words[1] = uint32_t(value);
    } else {
        *reinterpret_cast<volatile Value*>(address) = value;
    }
}
template <class Value> static Value InOrderOf(const VisaWindow& window, Value value)
{
    if (!window.swapsBytes)
        return value;
    if constexpr (sizeof value == 8)
        return __builtin_bswap64(value);
    else if constexpr (sizeof value == 4)
        return __builtin_bswap32(value);
    else if constexpr (sizeof value == 2)
        return __builtin_bswap16(value);
    else
        return value;
}

static int32_t CheckOffset(const VisaWindow& window, uint32_t offset, uint32_t width)
{
    if (!window.isMapped)
        return kVisaWindowNotMapped;
    return window.size < width || offset > window.size - width ? int32_t(kVisaInvalidOffset) : int32_t(kNoErr);
}

// Calls a function with an offset. Libraries may lack the functions for 64-bit offsets, so those are called only for offsets that need
// them.
template <class Call> static int32_t WithOffset(uint64_t offset, Call call)
{
    return offset > UINT32_MAX ? call(offset) : call(uint32_t(offset));
}

namespace {

template <class Value> struct Peek {
    Value value = 0;

    void Direct(const VisaWindow& window, uint32_t offset) { value = InOrderOf(window, ReadFrom<Value>(window.address + offset)); }
    int32_t Mapped(uint32_t session, uint32_t address) { return CallVisa(VisaAccessOf<Value>::kPeek, session, address, &value); }
    int32_t Remote(const VisaHold& hold, uint16_t space, uint64_t place)
    {
        return WithOffset(place, [&](auto offset) { return ActByVisa(hold, VisaAccessOf<Value>::In(offset), space, offset, &value); });
    }
};
template <class Value> struct Poke {
    const Value value;

    void Direct(const VisaWindow& window, uint32_t offset) { WriteTo(window.address + offset, InOrderOf(window, value)); }
    int32_t Mapped(uint32_t session, uint32_t address) { return CallVisa(VisaAccessOf<Value>::kPoke, session, address, value); }
    int32_t Remote(const VisaHold& hold, uint16_t space, uint64_t place)
    {
        return WithOffset(place, [&](auto offset) { return ActByVisa(hold, VisaAccessOf<Value>::Out(offset), space, offset, value); });
    }
};

}  // namespace

// Gets the window. Returns true if it is on another machine.
static bool GetWindow(const VisaHold& hold, VisaWindow* window)
{
    const ThMutexHolder lock(gRefObjMutex);
    *window = hold.record->window;
    return hold.record->facts.isRemote;
}

// Accesses the window through the library. Holds the record's rights, for which unmapping waits. A window on another machine isn't memory,
// and a call for it may take long, so the rights are released first.
template <class Access> static int32_t AccessByCall(RefObject* refnum, uint32_t offset, uint32_t width, Access* access)
{
    VisaHold hold;
    if (const int32_t status = VGetSesnRecord(refnum, TDR(), &hold))
        return status;
    VisaWindow window;
    {
        const ThMutexHolder rights(hold.record->rights);
        const bool isRemote = GetWindow(hold, &window);
        const int32_t status = CheckOffset(window, offset, width);
        if (status || !isRemote)
            return status ? status : access->Mapped(hold.session, window.address + offset);
    }
    return access->Remote(hold, window.space, window.offset + offset);
}

template <class Access> static int32_t AccessWindow(RefObject* refnum, uint32_t offset, uint32_t width, Access* access)
{
    if (const int32_t status = VisaNeedRM())
        return status;
    {
        const ThMutexHolder lock(gRefObjMutex);
        if (!RefObjLookupRefnum(refnum, kLockIsHeld) || !HasVisaSession(*refnum))
            return kVisaInvalidObject;
        const VisaWindow& window = refnum->visaRecord->window;
        if (window.isDirect) {
            const int32_t status = CheckOffset(window, offset, width);
            if (!status)
                access->Direct(window, offset);
            return status;
        }
    }
    return AccessByCall(refnum, offset, width, access);
}

int32_t VisaPeekXX(RefObject* refnum, uint32_t offset, OrNull<void*> value, int32_t typeCode)
{
    return WithWidth(typeCode, kNoErr, [&]<class Value>(Value) {
        Peek<Value> peek;
        const int32_t status = AccessWindow(refnum, offset, sizeof(Value), &peek);
        if (value)
            std::memcpy(value, &peek.value, sizeof(Value));
        return status;
    });
}

int32_t VisaPokeXX(RefObject* refnum, uint32_t offset, OrNull<const void*> value, int32_t typeCode)
{
    return WithWidth(typeCode, kNoErr, [&]<class Value>(Value written) {
        if (value)
            std::memcpy(&written, value, sizeof written);
        Poke<Value> poke{written};
        return AccessWindow(refnum, offset, sizeof(Value), &poke);
    });
}
