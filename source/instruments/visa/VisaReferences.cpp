#include "instruments/visa/VisaReferences.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "exec/cleanup/CleanupTable.h"
#include "instruments/ivi/IVIReferences.h"
#include "instruments/visa/VisaOpening.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "objects/sessions/SessionCleanup.h"
#include "types/flat/FlatReader.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDSessionRefnums.h"

static bool IsInstrumentRef(const TDR& type) { return type.IsVisaRef() || type.IsIVIRef(); }

bool HasInstrumentSession(const RefObject& object)
{
    return HasVisaSession(object) || (object.iviRecord && object.iviRecord->IsOpen());
}

int32_t IsVisaOrIVIReqRefNum(OrNull<JQContext*>, int32_t refnum, int32_t)
{
    const auto* const object = reinterpret_cast<const RefObject*>(refnum);
    const ThMutexHolder hold(gRefObjMutex);
    return RefObjLookupRefnum(object, kLockIsHeld) && HasInstrumentSession(*object);
}

// -- Registering

static MgErr FindOrCreate(OrNull<LStrHandle> name, RefObject** refnum, const TDR& type)
{
    return RefObjFindOrCreate(name ? *name : nullptr, refnum, type, kLockIsHeld, nullptr, gMyComputerJQContext);
}

// Finds the refnum for a session. One name may stand for several IVI sessions: the second gets a refnum of its own.
static MgErr FindPlace(OrNull<LStrHandle> name, uint32_t session, RefObject** refnum, const TDR& type)
{
    if (const MgErr err = FindOrCreate(name, refnum, type))
        return err;
    RefObject* const object = *refnum;
    return object->iviRecord && object->iviRecord->IsOpen() && !object->iviRecord->Has(session) ? VNewDuplicate(object, type, refnum) : kNoErr;
}

// Attaches an IVI session. A session that the refnum already has keeps its place, whatever the type.
static IVIDriverPtr AttachIVI(RefObject* object, uint32_t session, const TDR& type)
{
    if (type && object->iviRecord && object->iviRecord->Has(session))
        return nullptr;
    return IVIAttachSession(object, session, type ? IVISessionIndexOf(type) : kIVIClassSession);
}
static void AttachVisa(RefObject* object, uint32_t session, const VisaSessionFacts& facts, VisaLostSession* replaced)
{
    if (!object->visaRecord || object->visaRecord->session != session)
        VAttachSession(object, session, facts, replaced);
}

MgErr VNewSesnCore(OrNull<LStrHandle> name, uint32_t session, RefObject** refnumInOut, const TDR& typeOrNone)
{
    if (refnumInOut && typeOrNone)
        *refnumInOut = nullptr;
    if (!refnumInOut || (!*refnumInOut && !typeOrNone) || !session)
        return kArgErr;
    VisaSessionFacts facts;
    if (!typeOrNone.IsIVIRef() && !VisaNeedRM(false))
        (void)VisaDescribe(session, &facts);  // if this fails, the session can still be used
    IVIDriverPtr driverBefore;
    VisaLostSession replaced;
    const MgErr err = CodeOf([&]() -> MgErr {
        const ThMutexHolder hold(gRefObjMutex);
        if (typeOrNone)
            OrThrow(FindPlace(name, session, refnumInOut, typeOrNone));
        else if (!RefObjLookupRefnum(*refnumInOut, kLockIsHeld))
            return kArgErr;
        if ((*refnumInOut)->kind == kRefObjIVI)
            driverBefore = AttachIVI(*refnumInOut, session, typeOrNone);
        else
            AttachVisa(*refnumInOut, session, facts, &replaced);
        return kNoErr;
    });
    VKeepMemory(&replaced);
    return err;
}

MgErr VNewSesn(OrNull<LStrHandle> name, uint32_t session, RefObject** refnumInOut, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return VNewSesnCore(name, session, refnumInOut, TypeAt(map, typeIndex));
}

// -- Forgetting

int32_t VDisposeSesn(RefObject* refnum)
{
    VisaLostSession visa;
    std::unique_ptr<IVISesnRecord> ivi;  // deleted after the mutex is released
    {
        const ThMutexHolder hold(gRefObjMutex);
        if (!RefObjLookupRefnum(refnum, kLockIsHeld))
            return kVisaInvalidObject;
        ivi = IVITakeRecord(refnum);
        visa = VDetachSession(refnum);
    }
    VForgetCleanups(refnum);
    VKeepMemory(&visa);
    return visa.session || (ivi && ivi->IsOpen()) ? int32_t(kNoErr) : int32_t(kVisaInvalidObject);
}

void VDisposeWithProgram(void* refnum) { (void)VDisposeSesn(static_cast<RefObject*>(refnum)); }

int32_t VCleanCookieByType(const TDR& refnumType, OrNull<RefObject**> refnumInOut)
{
    if (!IsInstrumentRef(refnumType) && !refnumType.IsAnyUserDefinedRefKind())
        return kArgErr;
    if (!refnumInOut)
        return kNoErr;
    return IsInstrumentRef(refnumType) ? VDisposeSesn(*refnumInOut) : GMDisposeSesnPrivate(refnumInOut);
}

// -- The session of a refnum

MgErr VCookieToSesn(OrNull<RefObject*> refnum, uint32_t* session)
{
    if (!session)
        return kArgErr;
    *session = 0;
    const ThMutexHolder hold(gRefObjMutex);
    if (!RefObjLookupRefnum(refnum, kLockIsHeld))
        return kNoErr;
    if (refnum->visaRecord)
        *session = refnum->visaRecord->session;
    else if (refnum->iviRecord)
        DBG_REPORT(kDWarnInternal, "Should use IVICookieToSesn");
    return kNoErr;
}

MgErr CookieToSesn(OrNull<RefObject*> refnum, uint32_t* session, const TDR& refnumType)
{
    if (refnumType.IsVisaRef())
        return VCookieToSesn(refnum, session);
    if (refnumType.IsIVIRef())
        return IVICookieToSesn(refnum, session, IVISessionIndexOf(refnumType));
    return refnumType.IsAnyUserDefinedRefKind() ? GMCookieToSesn(refnum, session, nullptr) : kArgErr;
}

// -- The refnum of a session

static bool HasSession(const RefObject& object, uint32_t session, const TDR& type)
{
    return type.IsIVIRef() ? object.iviRecord && object.iviRecord->Has(session) : object.visaRecord && object.visaRecord->session == session;
}

// Returns null if no refnum has the session. The caller holds the mutex.
static RefObject* FindBySession(uint32_t session, const TDR& type)
{
    if (type.IsAnyUserDefinedRefKind()) {
        const char* const kindName = TDRUserDefinedDAZu(TDRRefnum(type).GetDAZu()).GetUDKindName();
        return GMFindObjectOfSession(session, kindName ? kindName : "");
    }
    RefObject* found = nullptr;
    for (int32_t i = 0, count = session ? RefObjListCount(true) : 0; i < count; i++)
        if (RefObject* const object = RefObjAt(i, true); HasSession(*object, session, type))
            found = object;
    return found;
}

// Call with the mutex held.
static MgErr NameUnknown(LStrHandle* name)
{
    static constinit int32_t num = 0;
    return VAppendSesnNum(name, "_unnamedTask<", num++);
}

static MgErr RegisterUserDefined(LStrHandle name, uint32_t session, RefObject** refnum, const TDR& type, bool endsWithProgram)
{
    const OMRCGenTypeProps* const props = GMGetClassProps(TDRRefnum(type).GetDAZu());
    if (props && props->GetInheritanceMode() == kMatchParents)
        DBG_REPORT(kDWarnInternal, "SesnToCookieCore does not currently support creation of new RefObjects for classes that use strict Inheritance");
    const ThMutexHolder hold(gRefObjMutex);
    return GMRegisterSesnTDR(*name, session, 0, refnum, type, endsWithProgram ? int32_t(kCleanupOnIdle) : int32_t(kNoCleanup), gMyComputerJQContext);
}

static MgErr RegisterUnknown(LStrHandle name, uint32_t session, RefObject** refnum, const TDR& type, bool endsWithProgram)
{
    if (!IsInstrumentRef(type))
        return RegisterUserDefined(name, session, refnum, type, endsWithProgram);
    const MgErr err = VNewSesnCore(name, session, refnum, type);
    if (!err && endsWithProgram)
        VWhenProgramEnds(VDisposeWithProgram, *refnum);
    return err;
}

MgErr SesnToCookieCore(uint32_t session, const TDR& refnumType, RefObject** refnum, bool endsWithProgram)
{
    if (!refnum || (!IsInstrumentRef(refnumType) && !refnumType.IsAnyUserDefinedRefKind()))
        return kArgErr;
    AutoDSHandle<LStrHandle> name;
    {
        const ThMutexHolder hold(gRefObjMutex);
        if (RefObject* const found = FindBySession(session, refnumType)) {
            *refnum = found;
            return kNoErr;
        }
        if (const MgErr err = NameUnknown(name.Slot()))
            return err;
    }
    return RegisterUnknown(name, session, refnum, refnumType, endsWithProgram);
}

MgErr SesnToCookieTDR(uint32_t session, const TDR& refnumType, RefObject** refnum) { return SesnToCookieCore(session, refnumType, refnum, true); }
MgErr SesnToCookieDSTM(uint32_t session, const DSTM* map, int32_t typeIndex, RefObject** refnum)
{
    return SesnToCookieTDR(session, TypeAt(map, typeIndex), refnum);
}
MgErr SesnToCookie(uint32_t session, const int16_t* flatType, RefObject** refnum)
{
    if (!flatType)
        return kArgErr;
    return CodeOf([&] { return SesnToCookieTDR(session, TDIterReadWrite::UnflattenTD(flatType, nullptr, gJQAPIVersion), refnum); });
}

// -- Names

MgErr VNameToCookie(OrNull<LStrHandle> name, const TDR& refnumType, RefObject** refnum)
{
    if (name)
        return RefObjFindOrCreate(*name, refnum, refnumType, kTakesLock, nullptr, gMyComputerJQContext);
    if (refnum)
        *refnum = nullptr;
    return kNoErr;
}
MgErr VCookieToName(OrNull<const RefObject*> refnum, LStrHandle* name) { return CopyRsrcObjNameToStr(refnum, name, -1); }

// -- All refnums

static std::vector<RefObject*> OpenVisaRefnums()
{
    std::vector<RefObject*> open;
    const ThMutexHolder hold(gRefObjMutex);
    for (int32_t i = 0, count = RefObjListCount(true); i < count; i++)
        if (RefObject* const object = RefObjAt(i, true); HasVisaSession(*object))
            open.push_back(object);
    return open;
}

MgErr VGetAllOpenSessions(int32_t*** list)
{
    if (!list)
        return kArgErr;
    return CodeOf([&] {
        const std::vector<RefObject*> open = OpenVisaRefnums();
        OrThrow(DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(list), uint32_t(sizeof(int32_t) * (open.size() + 1))));
        **list[0] = int32_t(open.size());
        std::ranges::transform(open, **list + 1, [](RefObject* object) { return int32_t(object); });
    });
}
