#include "loading/OpenInstrument.h"
#include "config/ConfigManager.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/cleanup/CleanupTable.h"
#include "files/paths/PathFunctions.h"
#include "headless/interfaces/IJQMain.h"
#include "linker/units/BrokenReasons.h"
#include "loading/KQFiles.h"
#include "loading/KQLoad.h"
#include "loading/LoadProgress.h"
#include "loading/TypeResources.h"
#include "units/KQDisposal.h"
#include "units/testset/TestSet.h"

constexpr KQPersistFlags1 kKQRunsWhenOpened{0x4000};
constexpr KQFlags4 kKQOpenedToRun{0x200000};

// -- When the run has ended

static void CloseIfStillThere(void* unit, void*, void*, void*)
{
    if (IsValidKQ(static_cast<Gexon*>(unit)))
        RTCleanupCloseKQ(static_cast<Gexon*>(unit));
}

void CleanupCloseKQ(void* unit)
{
    if (unit)
        (void)Component<IJQMain>::Get().WPostUserProc({.proc = CloseIfStillThere, .args = {unit}, .unique = true});  // else it stays
}

void CleanupRemovePurgeability(void* argument)
{
    int32_t purgeWhenDone = 0;
    (void)CfgGetDefault(kCfgBool, "RTTarget.PurgeStartupAppWhenDone", &purgeWhenDone);
    if (!purgeWhenDone)
        return;
    Gexon* const unit = static_cast<Gexon*>(argument);
    unit->m_flags4 &= ~kKQOpenedToRun;
    if (!KQHoldCountIsZero(unit))
        unit->SetPurgeability(true);
    unit->Close(1);
}

// -- Opening

static bool IsToRun(const Gexon* unit, LoadStateFlags flags)
{
    if (flags.Has(LoadStateFlags::kForceIdle))
        return false;
    return flags.Has(LoadStateFlags::kForceRun) || (!flags.Has(LoadStateFlags::kPrint) && unit->m_persistFlags1 & kKQRunsWhenOpened);
}

static std::string WhyBad(Gexon* unit)
{
    std::vector<std::string> reasons;
    (void)GetKQBrokenReasons(unit, &reasons);  // those that it found
    std::string text = "it cannot run";
    for (size_t i = 0; i < reasons.size(); i++)
        text += (i ? "; " : ": ") + reasons[i];
    return text;
}

static void RunOpened(Gexon* unit, LoadStateFlags flags, LoadState* load)
{
    const bool stays = flags.Has(LoadStateFlags::kNoCleanupProc);
    if (stays)
        unit->SetPurgeability(false);
    if (const MgErr err = ContextRunKQ(unit, 0, 1, 0)) {
        load->NoteProblem(unit->m_identity, err == kKQBadErr ? WhyBad(unit) : "it did not start (error " + std::to_string(err) + ")");
        unit->m_flags4 &= ~kKQOpenedToRun;
        if (stays)
            unit->SetPurgeability(true);
    } else if (stays) {
        RTSetCleanupProcForKey(unit, CleanupRemovePurgeability, unit, kCleanupOnIdle);
    } else if (flags.Has(LoadStateFlags::kIdleClose)) {
        RTSetCleanupProcForKey(unit, CleanupCloseKQ, unit, kCleanupOnIdle);
    }
}

namespace {
class TemplateModeScope {
public:
    ~TemplateModeScope()
    {
        if (m_set)
            gTemplate = kNoTemplate;
    }
    void Opening()
    {
        m_set = gTemplate != kInstantiatingTemplate;
        if (m_set)
            gTemplate = kOpeningTemplate;
    }

private:
    bool m_set = false;
};
}  // namespace

static LinkIdentity IdentityOf(ConstPath path, JQContext* context)
{
    if (FIsAbsPath(path))
        return LinkIdentity::LinkIdentityFromPath(path, context);
    QualifiedName name;
    OrThrow(name.InsertPart(path->Name(), kListEnd));
    return LinkIdentity::LinkIdentityOrEmptyPath(name, context, nullptr);
}

static MgErr Open(const LinkIdentity& identity, Gexon** unit, LoadStateFlags flags, LoadState* load)
{
    TemplateModeScope templateMode;
    if (!identity.HasEmptyPath()) {
        QuadChar type = 0;
        if (const MgErr err = GetKQFileType(identity, kAnyKQFileType, &type)) {
            load->NoteProblem(identity, err == kNotFoundErr ? "there is no such file" : "this is no program unit");
            return err;
        }
        if (type == MakeQuadChar("sKQN"))
            templateMode.Opening();
    }
    MgErr err = kNoErr;
    if (!GetInstHandle(identity, unit, flags, nullptr, &err))
        return err ? err : kNotFoundErr;
    if (IsToRun(*unit, flags))
        RunOpened(*unit, flags, load);
    return err;
}

MgErr OpenInstrument(JQContext* context, ConstPath path, Gexon** unitOut, LoadStateFlags flags)
{
    Gexon* unit = nullptr;
    if (unitOut)
        *unitOut = nullptr;
    if (!path) {
        DBG_REPORT(kDWarn, "OpenInstrument no longer supports prompting for the KQ to open. The caller must provide the path.");
        return kArgErr;
    }
    if (context && context->StateFlags() & (kContextCloseBegun | kContextMarked)) {
        DBG_REPORT(kDPrintf, context << " is being deleted. Can not load any KQs into this JQContext");
        return kContextBeingDeletedErr;
    }
    const MgErr err = CodeOf([&] {
        const LinkIdentity identity = IdentityOf(path, context);
        ScopedLoadState scope(identity, flags, true, 0, gLoadState);
        return Open(identity, &unit, flags, scope.Get());
    });
    if (unitOut)
        *unitOut = unit;
    return err;
}
