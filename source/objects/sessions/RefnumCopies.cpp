#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/LibraryCalls.h"
#include "objects/sessions/PendingCloses.h"
#include "objects/sessions/RefnumData.h"
#include "objects/sessions/SessionCleanup.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <atomic>
#include <map>

// The refnums for which sessions were copied, by their place. An object may have been deleted since. Guarded by gRefObjMutex.
static std::map<void*, RefObject*> gCopies;
static constinit std::atomic<bool> gHasCopies = false;  // most engines never have any, and search for none

// Returns the object that was copied for this refnum; null if there is none, or if the refnum has another one now: its number may have been
// copied with other data, for example into the instances of a unit. The caller holds the mutex.
static RefObject* CopyAt(RefObject** refnum)
{
    const auto found = gCopies.find(refnum);
    const bool isThere = found != gCopies.end() && found->second == *refnum && RefObjLookupRefnum(*refnum, kLockIsHeld);
    return isThere && (*refnum)->copyPlace == refnum ? *refnum : nullptr;
}

static bool IsCopyAt(OrNull<const RefObject*> object, RefObject** refnum)
{
    const ThMutexHolder hold(gRefObjMutex);
    return object && CopyAt(refnum) == object;
}

static void NoteCopy(RefObject** refnum)
{
    (*refnum)->copyPlace = refnum;
    gCopies[refnum] = *refnum;
}

// Call before the session is copied: if memory is exhausted afterwards, it would never be closed.
static void MakeRoomForCopy(RefObject** refnum)
{
    const ThMutexHolder hold(gRefObjMutex);
    gCopies.try_emplace(refnum);
    gHasCopies = true;
}

static MgErr CopySession(const TDR& type, uint32_t session, RefObject** destination)
{
    const OMRCGenTypeProps* const props = GMGetClassProps(TDRRefnum(type).GetDAZu());
    if (!props)
        return kArgErr;
    MgErr (*copy)(uint32_t, uint32_t*) = nullptr;
    if (const MgErr err = props->Hook(kProcDuplicate).Resolve(&copy); err || !copy)
        return err;
    PendingCloses replaced;
    replaced.Reserve(1);
    MakeRoomForCopy(destination);
    uint32_t copied = 0;
    if (const MgErr err = CallLibrary([&] { return copy(session, &copied); }))
        return err;
    {
        const ThMutexHolder hold(gRefObjMutex);
        RefObject* object = CopyAt(destination);
        const uint32_t former = object && object->HasOpenSessions() ? object->sessions[0].session : 0;
        if (former && former != copied)
            replaced.Gather(*object);
        if (const MgErr err = GMRegisterSesnTDR(nullptr, copied, 0, &object, type, kNoCleanup, gMyComputerJQContext))
            return err;
        *destination = object;
        NoteCopy(destination);
    }
    (void)replaced.Call();
    return kNoErr;
}

// Copies data that no library has read yet. Returns null if there are none.
static std::unique_ptr<KeptRefnumData> CopyKeptData(const RefObject* source)
{
    const ThMutexHolder hold(gRefObjMutex);
    const KeptRefnumData* const kept = KeptDataOf(source);
    if (!kept)
        return nullptr;
    auto copy = std::make_unique<KeptRefnumData>(kept->library, kept->provider, kept->callingConvention);
    OrThrow(DSCopyHandle(copy->data.Slot(), kept->data.Get()));
    return copy;
}

// Closes the session that was copied for the refnum, and clears the refnum.
static void CloseCopy(RefObject** refnum)
{
    PendingCloses closes;
    {
        const ThMutexHolder hold(gRefObjMutex);
        if (CopyAt(refnum))
            TakeSessionsAndDispose(refnum, &closes);
        *refnum = nullptr;
    }
    (void)closes.Call();
}

static MgErr KeepCopy(const TDR& type, std::unique_ptr<KeptRefnumData> data, RefObject** destination)
{
    MakeRoomForCopy(destination);
    CloseCopy(destination);
    const MgErr err = KeepRefnumData(std::move(data), destination, type);
    const ThMutexHolder hold(gRefObjMutex);
    if (!err && RefObjLookupRefnum(*destination, kLockIsHeld))
        NoteCopy(destination);
    return err;
}

MgErr GMCopyRefnumByValCore(const TDR& refnumType, RefObject* const* source, RefObject** destinationInOut)
{
    if (!source || !destinationInOut)
        return kArgErr;
    if (IsCopyAt(*source, destinationInOut))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        if (std::unique_ptr<KeptRefnumData> data = CopyKeptData(*source))
            return KeepCopy(refnumType, std::move(data), destinationInOut);
        uint32_t session = 0;
        int32_t hasId = 0;
        if (*source && GMCookieToSesn(*source, &session, &hasId) == kNoErr && hasId)
            return CopySession(refnumType, session, destinationInOut);
        CloseCopy(destinationInOut);
        return kNoErr;
    });
}

void GMKeepReadRefnumCore(RefObject** refnum)
{
    (void)CodeOf([=] {
        MakeRoomForCopy(refnum);
        const ThMutexHolder hold(gRefObjMutex);
        if (RefObjLookupRefnum(*refnum, kLockIsHeld) && IsUnnamedObj(*refnum) && !(*refnum)->copyPlace)
            NoteCopy(refnum);
    });
}

// Gathers the calls for the next copy in this memory. Returns false if there is none.
static bool TakeNextCopy(void* memory, size_t size, PendingCloses* closes)
{
    const ThMutexHolder hold(gRefObjMutex);
    const auto next = gCopies.lower_bound(memory);
    if (next == gCopies.end() || next->first >= static_cast<uint8_t*>(memory) + size)
        return false;
    auto* const refnum = static_cast<RefObject**>(next->first);
    const bool isCopy = CopyAt(refnum);
    gCopies.erase(next);
    if (isCopy)
        TakeSessionsAndDispose(refnum, closes);
    return true;
}

void GMCloseRefnumCopiesCore(void* memory, size_t size)
{
    for (bool isMore = gHasCopies; isMore;)
        (void)CodeOf([&] {
            PendingCloses closes;
            isMore = TakeNextCopy(memory, size, &closes);
            (void)closes.Call();
        });
}

void GMCloseUnnamedRefnumCore(RefObject** refnumInOut)
{
    (void)CodeOf([=] {
        PendingCloses closes;
        {
            const ThMutexHolder hold(gRefObjMutex);
            if (RefObjLookupRefnum(*refnumInOut, kLockIsHeld) && IsUnnamedObj(*refnumInOut))
                TakeSessionsAndDispose(refnumInOut, &closes);
        }
        (void)closes.Call();
    });
}

// Arrays

static const TDR& GetGenericRefObjSession1DTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRArray(1, GetPtrTD()); });
}

static MgErr Convert(const TDR& sourceType, const void* source, const TDR& type, void* destination)
{
    if (!source || !destination)
        return kArgErr;
    return CodeOf([&] { return sourceType.CopyDataConvert(type, source, destination, kConvertTrusted); });
}

static const TDR& TypeAt(const DSTM* map, int32_t index) { return map->GetTME(index).GetTD(); }

MgErr CpyCvtStrArrayToUDRefnumArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination)
{
    return Convert(GetStr1DTD(), source, TypeAt(map, typeIndex), destination);
}

MgErr CpyCvtUDRefnumArrayToStrArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination, int32_t)
{
    if (!destination)
        return kArgErr;
    const MgErr err = GetStr1DTD().InflateDefData(destination, kForNewDatum, kIsClear);
    return err ? err : Convert(TypeAt(map, typeIndex), source, GetStr1DTD(), destination);
}

MgErr CpyCvtUDRefnumArrayToSessionArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination)
{
    return Convert(TypeAt(map, typeIndex), source, GetGenericRefObjSession1DTD(), destination);
}

MgErr CpyCvtSessionArrayToUDRefnumArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination)
{
    return Convert(GetGenericRefObjSession1DTD(), source, TypeAt(map, typeIndex), destination);
}
