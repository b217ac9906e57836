#include "context/ContextConfig.h"
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/times/Clock.h"
#include "exec/calls/ResetList.h"
#include "headless/Unattended.h"
#include "linker/graph/LinkObj.h"
#include "loading/containers/Containers.h"
#include "loading/KQFileFacts.h"
#include "loading/KQFiles.h"
#include "loading/KQLoad.h"
#include "loading/LoadProgress.h"
#include "loading/ResFileLocator.h"
#include "loading/TypeResources.h"
#include "server/AccessSettings.h"
#include "server/CallFrame.h"
#include "server/refs/KQRefOpenHook.h"
#include "server/refs/Opening.h"
#include "server/ThisApp.h"
#include "units/Gexon.h"
#include "units/KQDisposal.h"
#include "units/LoadInstrumentSource.h"
#include "units/NewUnits.h"
#include "units/PostedClosings.h"
#include "units/testset/TestSetCleanup.h"
#include <algorithm>
#include <optional>

static bool IsExported(const LinkIdentity& identity, const KQRefRequest& request)
{
    return request.options & kKQRefTrusted || request.client.MayOpen(identity);
}

// -- Loading

// kTopLevelNoQual: a path doesn't say whether the unit is in a library, so the loaded unit may have a longer name.
static LoadStateFlags FlagsForLoad(KQRefOptions options)
{
    LoadStateFlags flags = LoadStateFlags::kForceIdle | LoadStateFlags::kForceNoFP | LoadStateFlags::kNoErrorDialog | LoadStateFlags::kNoWarnings |
                           LoadStateFlags::kTopLevelNoQual;
    if (!(options & 1))
        flags.Set(LoadStateFlags::kSuppressDocMods);
    if (!(options & kKQRefWithDialogs))
        flags.Set(LoadStateFlags::kNoDialog);
    if (options & kKQRefNoProgress)
        flags.Set(LoadStateFlags::kNoProg);
    if (options & kKQRefInstantiates)
        flags.Set(LoadStateFlags::kInstantiateTemplate);
    return flags;
}

static bool MakesUnitOfTemplate(const LinkIdentity& identity, KQRefOptions options)
{
    const bool isTemplate = identity.GetPath() && IsKQTemplateFileName(*identity.GetPath());
    return !(options & kKQRefAnyTemplate) && (options & kKQRefInstantiates || isTemplate);
}

// Also writes into the log what is wrong with the unit's file, or with the packed library that holds it.
static MgErr WhyNotLocated(const LinkIdentity& identity, MgErr err)
{
    const ConstPath path = identity.GetPath();
    if (err == kMemErr)
        return err;
    const FilePlace place = path ? FindPlace(*path, identity.GetContext()) : FilePlace{.error = kNotFoundErr};
    const MgErr reason = place.exists == kFileThere ? kWrongFileKindErr : identity.IsInPackedLibrary() ? place.error : kNotFoundErr;
    if (reason && reason != kNotFoundErr) {
        DBG_REPORT(kDPrintf, "can't load " << *identity.GetRawPath() << ": " << WhyNoUnit(reason).c_str());
        return reason;
    }
    return FindKQByIdentity(identity) ? kNameTakenErr : err;
}

static MgErr Load(const LinkIdentity& identity, const KQRefRequest& request, Gexon** unit)
{
    const KQRefOptions options = request.options;
    LoadStateFlags flags = FlagsForLoad(options);
    ScopedLoadState load(identity, flags, true, 1, gLoadState);
    KQSourceLocator locator(identity, kAnyKQFileType, load.Get());
    if (const MgErr err = locator.LocateFile())
        return WhyNotLocated(identity, err);
    if (!IsExported(locator.GetIdentity(), request))
        return kForbiddenErr;
    const Temporarily unattended(&gUnattended, options & kKQRefWithDialogs ? gUnattended : 1);
    const Temporarily templateMode(&gTemplate, MakesUnitOfTemplate(locator.GetIdentity(), options) ? int32_t(kInstantiatingTemplate) : gTemplate);
    LoadInstrumentSource* source = locator.GetKQSource();
    flags.Set(LoadStateFlags::kDoNotCloseKQRF);
    MgErr err = kNoErr;
    (void)GetInstHandle(locator.GetIdentity(), unit, flags, nullptr, &err, &source);
    if (source) {  // the source wasn't used up: the unit may have been loaded already, under the name that its file gives it
        const bool isItsSource = *unit && (*unit)->m_loadSource == source;
        (void)source->Close(isItsSource ? *unit : nullptr);
    }
    if (!*unit)
        return err ? err : kNotFoundErr;
    // Checks the name again: the loaded unit may have a longer name, or may be another one that already had this name.
    err = CodeOf([&] { return IsExported((*unit)->m_identity, request) ? kNoErr : kForbiddenErr; });
    if (err)
        CloseUnitWithoutRefs(*unit, true);
    return err;
}

// -- Opening

// Waits for the end of a stopped run, but for a second at most, as it may never end. Other clients may open units meanwhile: their waits are inside
// of this one, and end with it. Otherwise those who try again and again would add waits until the stack is full.
static void AwaitEndOf(DataSpace* run)
{
    constexpr uint32_t kPatienceMs = 1000;
    static std::optional<uint32_t> outermost;  // when that wait began; main thread only
    const Temporarily since(&outermost, std::optional(outermost.value_or(MilliSecs())));
    (void)HaveResetsEnded({run}, LastReset(), kPatienceMs - std::min(MilliSecs() - *outermost, kPatienceMs));
}

// Returns the loaded unit. If it is only there until its stopped run has ended, it is unloaded first, as its file may have been replaced
// since.
static Gexon* FindLoaded(const LinkIdentity& identity)
{
    constexpr uint32_t kLateMs = 2000;  // a client that stops a run may have to wait for a second before it opens the unit again
    Gexon* const unit = FindOriginalKQByIdentity(identity);
    if (!unit || KQHasReferences(unit, nullptr))
        return unit;
    const LinkObjWatcher stays(unit->m_linkObj);
    if (DataSpace* const run = unit->m_execution.dataBlock; run && IsBeingReset(run) && !IsStuck(run, kLateMs))
        AwaitEndOf(run);
    if (stays.Get() && !KQIsActive(unit) && ForgetClosings(unit) && IsFreeToClose(unit))
        unit->Purge(0, 1);
    return FindOriginalKQByIdentity(identity);
}

MgErr ThisApp::GetRefByPath(uint32_t, ConstPath path, const KQRefRequest& request, KQRef** out, OrNull<GetKQAsyncRef**> async)
{
    *out = nullptr;
    if (GetContext()->StateFlags() & kContextCloseBegun || RemovalOfAll::IsOf(GetContext()))
        return kNoFurtherLoadsErr;
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(path, GetContext());
    Gexon* unit = FindLoaded(identity);
    if (unit && !IsExported(unit->m_identity, request))
        return kForbiddenErr;
    if (unit && IsTemplate(unit) && !(request.options & kKQRefAnyTemplate))
        return kIsTemplateErr;
    if (!unit)
        if (const MgErr err = Load(identity, request, &unit))
            return err;
    KQRef* ref = nullptr;
    MgErr err = GetKQRefCommon(unit, request, &ref);
    if (!err)
        err = CodeOf([&] { return Component<IKQRefOpenHook>::Get().Opened(unit, this, ref->selfRef, async); });
    if (!IsRealError(err))
        *out = ref;
    else if (ref)
        (void)Release(ref);
    return err;
}

MgErr ThisApp::GetRefByName(uint32_t, const QualifiedName& name, const KQRefRequest& request, KQRef** out, GetKQAsyncRef**)
{
    *out = nullptr;
    if (GetContext()->StateFlags() & kContextCloseBegun || RemovalOfAll::IsOf(GetContext()))
        return kNoFurtherLoadsErr;
    Gexon* const unit = FindKQByName(name, GetContext());
    if (!unit || unit->m_flags3 & kKQLeaving)
        return kNotInMemoryErr;
    if (!IsExported(unit->m_identity, request))
        return kForbiddenErr;
    if (IsTemplate(unit) && !(request.options & kKQRefAnyTemplate))
        return kIsTemplateErr;
    return GetKQRefCommon(unit, request, out);
}
