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

// Notes the session that a copy replaces, because it would never be closed otherwise. Named sessions are left open: other programs may use
// them. The caller holds the mutex.
static void GatherReplaced(RefObject* destination, uint32_t copied, PendingCloses* closes)
{
    if (!RefObjLookupRefnum(destination, kLockIsHeld) || !IsUnnamedObj(destination) || !destination->HasOpenSessions())
        return;
    const uint32_t session = destination->sessions[0].session;
    if (destination->sessions.size() == 1 && session && session != copied)
        closes->Gather(*destination);
}

// Values of refnums are also copied as plain numbers, for example into the instances of a unit.
static bool IsCopyForAnother(OrNull<const RefObject*> refnum, const void* place)
{
    return RefObjLookupRefnum(refnum, kLockIsHeld) && refnum->copyPlace && refnum->copyPlace != place;
}

static MgErr CopySession(const TDR& type, uint32_t session, const RefObject* source, RefObject** destination)
{
    const OMRCGenTypeProps* const props = GMGetClassProps(TDRRefnum(type).GetDAZu());
    if (!props)
        return kArgErr;
    MgErr (*copy)(uint32_t, uint32_t*) = nullptr;
    if (const MgErr err = props->Hook(kProcDuplicate).Resolve(&copy); err || !copy)
        return err;
    PendingCloses replaced;
    replaced.Reserve(1);
    uint32_t copied = 0;
    if (const MgErr err = CallLibrary([&] { return copy(session, &copied); }))
        return err;
    {
        const ThMutexHolder hold(gRefObjMutex);
        if (*destination == source || IsCopyForAnother(*destination, destination))
            *destination = nullptr;  // both share one object; reusing it would take the other's session away
        GatherReplaced(*destination, copied, &replaced);
        if (const MgErr err = GMRegisterSesnTDR(nullptr, copied, 0, destination, type, kNoCleanup, gMyComputerJQContext))
            return err;
        (*destination)->copyPlace = destination;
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

static MgErr KeepCopy(const TDR& type, std::unique_ptr<KeptRefnumData> data, const RefObject* source, RefObject** destination)
{
    if (*destination != source)
        (void)GMCloseSesn(*destination);
    *destination = nullptr;
    return KeepRefnumData(std::move(data), destination, type);
}

MgErr GMCopyRefnumByValCore(const TDR& refnumType, RefObject* const* source, RefObject** destinationInOut)
{
    if (!source || !destinationInOut)
        return kArgErr;
    std::unique_ptr<KeptRefnumData> data;
    if (const MgErr err = CodeOf([&] { data = CopyKeptData(*source); }))
        return err;
    if (data)
        return CodeOf([&] { return KeepCopy(refnumType, std::move(data), *source, destinationInOut); });
    uint32_t session = 0;
    int32_t hasId = 0;
    if (*source && GMCookieToSesn(*source, &session, &hasId) == kNoErr && hasId)
        return CodeOf([&] { return CopySession(refnumType, session, *source, destinationInOut); });
    (void)GMCloseSesn(*destinationInOut);  // the source has no session, so the destination gets none
    *destinationInOut = nullptr;
    return kNoErr;
}

void GMCloseRefnumCopyCore(RefObject** refnumInOut)
{
    {
        const ThMutexHolder hold(gRefObjMutex);
        if (!RefObjLookupRefnum(*refnumInOut, kLockIsHeld) || (*refnumInOut)->copyPlace != refnumInOut)
            return;
    }
    (void)GMDisposeSesnInternal(refnumInOut);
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
