#include "context/ContextConfig.h"
#include "context/ContextImports.h"
#include "context/JQContext.h"
#include "core/Temporarily.h"
#include "headless/Unattended.h"
#include "loading/containers/Containers.h"
#include "loading/KQFileFacts.h"
#include "loading/KQLoad.h"
#include "loading/LoadInstrumentSource.h"
#include "loading/LoadProgress.h"
#include "loading/ResFileLocator.h"
#include "loading/TypeResources.h"
#include "server/CallFrame.h"
#include "server/refs/KQRefOpenHook.h"
#include "server/refs/Opening.h"
#include "server/ThisApp.h"
#include "units/Gexon.h"
#include "units/NewUnits.h"

static bool IsExported(const LinkIdentity& identity, uint32_t options)
{
    return options & kKQRefTrusted || Component<IKQServerSecurity>::Get().ExportListAllows(identity.GetContext()->Config().kq.list,
                                                                                           identity.GetDelimitedNamePStr(), identity.GetPath());
}

// -- Loading

// A path doesn't say whether the unit lies in a library, so it may turn out to have a longer name.
static LoadStateFlags FlagsForLoad(uint32_t options)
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

static bool MakesUnitOfTemplate(const LinkIdentity& identity, uint32_t options)
{
    const bool isTemplate = identity.GetPath() && IsKQTemplateFileName(*identity.GetPath());
    return !(options & kKQRefAnyTemplate) && (options & kKQRefInstantiates || isTemplate);
}

static MgErr WhyNotLocated(const LinkIdentity& identity, MgErr err)
{
    const ConstPath path = identity.GetPath();
    if (err == kMemErr)
        return err;
    if (path && FindPlace(*path, identity.GetContext()).exists == kFileThere)
        return kWrongFileKindErr;
    return FindKQByIdentity(identity) ? kNameTakenErr : err;
}

static MgErr Load(const LinkIdentity& identity, uint32_t options, Gexon** unit)
{
    const LoadStateFlags flags = FlagsForLoad(options);
    ScopedLoadState load(identity, flags, true, 1, gLoadState);
    KQSourceLocator locator(identity, kAnyKQFileType, load.Get());
    if (const MgErr err = locator.LocateFile())
        return WhyNotLocated(identity, err);
    if (!IsExported(locator.GetIdentity(), options))
        return kForbiddenErr;
    const Temporarily unattended(&gUnattended, options & kKQRefWithDialogs ? gUnattended : 1);
    const Temporarily templateMode(&gTemplate, MakesUnitOfTemplate(locator.GetIdentity(), options) ? int32_t(kInstantiatingTemplate) : gTemplate);
    LoadInstrumentSource* source = locator.GetKQSource();
    MgErr err = kNoErr;
    (void)GetInstHandle(locator.GetIdentity(), unit, flags, nullptr, &err, &source);
    if (source)
        (void)source->Close(nullptr);  // the unit was there, under the name that the file gives it
    return *unit ? kNoErr : err ? err : kNotFoundErr;
}

// -- Opening

MgErr ThisApp::GetRefByPath(uint32_t, ConstPath path, const TDR& type, uint32_t options, LStrHandle password, Gexon* caller, KQRef** out,
                            PStr errorText, GetKQAsyncRef** async)
{
    *out = nullptr;
    if (GetContext()->StateFlags() & kContextCloseBegun)
        return kNoFurtherLoadsErr;
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(path, GetContext());
    Gexon* unit = FindOriginalKQByIdentity(identity);
    if (unit && !IsExported(unit->m_identity, options))
        return kForbiddenErr;
    if (unit && IsTemplate(unit) && !(options & kKQRefAnyTemplate))
        return kIsTemplateErr;
    if (!unit)
        if (const MgErr err = Load(identity, options, &unit))
            return err;
    KQRef* ref = nullptr;
    MgErr err = GetKQRefCommon(unit, type, options, password, caller, &ref, errorText);
    if (!err)
        err = Component<IKQRefOpenHook>::Get().Opened(unit, this, ref->selfRef, async);
    *out = IsRealError(err) ? nullptr : ref;
    return err;
}

MgErr ThisApp::GetRefByName(uint32_t, const QualifiedName& name, const TDR& type, uint32_t options, LStrHandle password, Gexon* caller,
                            KQRef** out, PStr errorText, GetKQAsyncRef**)
{
    *out = nullptr;
    if (GetContext()->StateFlags() & kContextCloseBegun)
        return kNoFurtherLoadsErr;
    Gexon* const unit = FindKQByName(name, GetContext());
    if (!unit || unit->m_flags3 & kKQLeaving)
        return kNotInMemoryErr;
    if (!IsExported(unit->m_identity, options))
        return kForbiddenErr;
    if (IsTemplate(unit) && !(options & kKQRefAnyTemplate))
        return kIsTemplateErr;
    return GetKQRefCommon(unit, type, options, password, caller, out, errorText);
}
