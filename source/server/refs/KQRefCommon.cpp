#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "linker/graph/LinkObj.h"
#include "linker/LinkerImports.h"
#include "server/refs/Opening.h"
#include "server/refs/Unopened.h"
#include "server/ThisApp.h"
#include "units/Gexon.h"

// -- Whether the unit may be opened

static bool IsRefKind(const Gexon* unit)
{
    return kKQsForReferences.Has(unit->Kind()) || unit->IsClone();
}

static bool IsOpenTo(const Gexon* unit, KQRefOptions options)
{
    if (options & kKQRefStays)
        return unit->m_linkObj && !unit->m_linkObj->HasFlags(kObjIncomplete);
    return unit->Kind() == kProbeKQ || unit->GetContext()->MayOpenKQ();
}

// Returns what the libraries allow the caller, as kqro flags. They are checked at the latest when the reference is reserved.
static KqroFlags AccessFlags(Gexon* unit, OrNull<Gexon*> caller, KQRefOptions options)
{
    constexpr int32_t kAllowed = 0, kInNoLibrary = 5;
    if (options & kKQRefNoAccessCheck)
        return kKqroPlain;
    const int32_t answer = Component<IJQLibrary>::Get().CheckKQAccessScope(caller, unit);
    if (answer != kAllowed && answer != kInNoLibrary)
        return kKqroAccessDenied;
    LinkObj::CountingFriendingLibsNeededForAccess friends;
    if (unit->m_linkObj)
        (void)unit->m_linkObj->DiscoverFriendingLibsNeededForAccess(caller ? caller->m_linkObj : nullptr, friends);
    return friends.count ? kKqroNeedsFriends : kKqroPlain;
}

static MgErr CheckOpening(const Gexon* unit, bool calls, KQRefOptions options, KqroFlags access)
{
    if (!(options & kKQRefAnyKind) && !IsRefKind(unit))
        return kWrongKQKindErr;
    if (!IsOpenTo(unit, options))
        return kWrongStateErr;
    if (calls && access)
        return access & kKqroAccessDenied ? kLibraryAccessErr : kNeedsFriendsErr;
    return options & kKQRefOwnChoiceOfDS && !unit->IsReentrant() ? kOnlyReentrantErr : kNoErr;
}

// -- Opening

static KqroFlags RecordFlags(KQRefOptions options, KqroFlags access)
{
    static constexpr std::pair<KQRefOptions, KqroFlags> kFlags[] = {
        {kKQRefThisKQ, kKqroIsThisMask}, {kKQRefStays, kKqroStaysOnRelease}, {kKQRefKeepDS, kKqroOwnDataSpace}};
    KqroFlags flags = kKqroAuthenticated | access;
    for (const auto& [option, flag] : kFlags)
        if (options & option)
            flags |= flag;
    return flags;
}

static MgErr MakeReady(KQRef* ref, Gexon* unit, const KQRefRequest& request)
{
    bool fits = false;
    if (const MgErr err = CheckRefType(request.type, unit, &fits, request.errorText))
        return err;
    const bool byType = fits && !(ref->refFlags & kKQRefTypeReservesNot);
    if (byType)
        ref->kqroFlags |= kKqroReservedAtOpening;
    const bool reserves = byType || ref->refFlags & (kKQRefOwnChoiceOfDS | kKQRefReserve);
    return KQRefSetRefReservation(ref, reserves ? kKQRefReserved : kKQRefFree, request.client);
}

static MgErr Open(Gexon* unit, const KQRefRequest& request, KqroFlags access, KQRef** out)
{
    KQRef* ref = nullptr;
    const KQRefOptions options = request.options | (request.options & kKQRefThisKQ ? kKQRefUncounted : kKQRefPlain);
    if (const MgErr err = NewKQRefObj(unit, unit->GetContext()->GetImportedHandle(), RecordFlags(options, access), options, &ref)) {
        CloseUnopened(unit);
        return err;
    }
    if (request.caller && request.client.StillWaits())  // otherwise it may have been deleted while the unit was loaded
        ref->openedBy = request.caller->GetOriginal()->m_identity;
    if (options & kKQRefThisKQ)
        unit->m_clientRefs.own = ref->selfRef;
    const MgErr err = CodeOf([&] { return MakeReady(ref, unit, request); });
    if (!err) {
        *out = ref;
        return kNoErr;
    }
    (void)ref->app->Release(ref);  // releases the new reference in any case
    if (options & kKQRefThisKQ)
        unit->m_clientRefs.own = 0;
    return err;
}

MgErr GetKQRefCommon(Gexon* unit, const KQRefRequest& request, KQRef** out)
{
    *out = nullptr;
    const KQRefOptions options = request.options;
    const bool isTyped = request.type && !request.type.IsVoid();
    KqroFlags access = kKqroPlain;
    const MgErr err = CodeOf([&] {
        access = AccessFlags(unit, request.caller, options);
        return CheckOpening(unit, isTyped || options & kKQRefOwnChoiceOfDS, options, access);
    });
    if (err) {
        CloseUnopened(unit);
        return err;
    }
    if (options & kKQRefThisKQ && unit->m_clientRefs.own) {
        DBG_REPORT(kDPrintf, "GetKQRefCommon: request for kq->thisKQRef??");
        *out = ResolveKQRef(unit->m_clientRefs.own);
        return *out ? kNoErr : kFailureErr;
    }
    return Open(unit, request, access, out);
}
