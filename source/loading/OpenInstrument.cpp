#include "loading/OpenInstrument.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "context/FileTypes.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/memory/AutoDeletor.h"
#include "exec/cleanup/CleanupTable.h"
#include "files/paths/PathFunctions.h"
#include "components/PostWork.h"
#include "loading/containers/ArchiveDirectory.h"
#include "loading/containers/BoundApp.h"
#include "loading/containers/Containers.h"
#include "loading/KQFiles.h"
#include "loading/KQLoad.h"
#include "loading/LoadProgress.h"
#include "loading/TypeResources.h"
#include "text/strings/StringUtils.h"
#include "units/graph/BrokenReasons.h"
#include "units/KQDisposal.h"
#include "units/testset/TestSet.h"
#include <optional>
#include <utility>

// -- When the run has ended

void CleanupCloseKQ(OrNull<void*> unit)
{
    if (unit)
        // If this fails, the unit stays loaded.
        (void)PostWork<RTCleanupCloseKQ>({.unique = true, .disturbs = Disturbs::kCalls}, static_cast<Gexon*>(unit));
}

// Returns false if the engine holds the unit already.
static bool HoldToRun(Gexon* unit)
{
    if (unit->m_flags4 & kKQOpenedToRun)
        return false;
    unit->SetPurgeability(false);
    unit->m_flags4 |= kKQOpenedToRun;
    return true;
}

void LetGoOfOpened(Gexon* unit)
{
    if (!(unit->m_flags4 & kKQOpenedToRun))
        return;
    unit->m_flags4 &= ~kKQOpenedToRun;
    if (!KQHoldCountIsZero(unit))
        unit->SetPurgeability(true);
}

void CleanupRemovePurgeability(void* argument)
{
    if (!ReadSetting("RTTarget.PurgeStartupAppWhenDone"))
        return;
    Gexon* const unit = static_cast<Gexon*>(argument);
    LetGoOfOpened(unit);
    unit->Close(kPurges);
}

// -- Opening

static bool IsToRun(const Gexon* unit, LoadStateFlags flags)
{
    if (flags.Has(LoadStateFlags::kForceIdle))
        return false;
    return flags.Has(LoadStateFlags::kForceRun) || (!flags.Has(LoadStateFlags::kPrint) && unit->m_persistFlags1 & kKQRunsWhenOpened);
}

std::string WhyBad(Gexon* unit)
{
    std::vector<std::string> reasons;
    (void)GetKQBrokenReasons(unit, &reasons);  // the reasons found so far
    std::string text = "it cannot run";
    for (size_t i = 0; i < reasons.size(); i++)
        text += (i ? "; " : ": ") + reasons[i];
    return text;
}

static void RunOpened(Gexon* unit, LoadStateFlags flags, LoadState* load)
{
    const bool stays = flags.Has(LoadStateFlags::kNoCleanupProc);
    const bool isFirst = stays && HoldToRun(unit);
    const Temporarily isLoaded(&gLoadState, nullptr);  // the unit may take long to get ready, and open others for that
    if (const MgErr err = ContextRunKQ(unit, 0, true, 0)) {
        load->NoteProblem(unit->m_identity, err == kKQBadErr ? WhyBad(unit) : "it did not start (error " + std::to_string(err) + ")");
        if (isFirst)
            LetGoOfOpened(unit);
    } else if (stays) {
        RTSetCleanupProcForKey(unit, CleanupRemovePurgeability, unit, kCleanupOnIdle);
    } else if (flags.Has(LoadStateFlags::kIdleClose)) {
        RTSetCleanupProcForKey(unit, CleanupCloseKQ, unit, kCleanupOnIdle);
    }
}

static void HoldUntilSomebodyRuns(Gexon* unit)
{
    (void)HoldToRun(unit);
    RTSetCleanupProcForKey(unit, CleanupRemovePurgeability, unit, kCleanupOnIdle);
}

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
    std::optional<Temporarily<int32_t>> templateMode;
    if (!identity.HasEmptyPath()) {
        QuadChar type = 0;
        if (const MgErr err = GetKQFileType(identity, kAnyKQFileType, &type)) {
            load->NoteProblem(identity, WhyNoUnit(err));
            return err;
        }
        if (type == MakeQuadChar("sKQN") && gTemplate != kInstantiatingTemplate)
            templateMode.emplace(&gTemplate, kOpeningTemplate);
    }
    MgErr err = kNoErr;
    if (!GetInstHandle(identity, unit, flags, nullptr, &err))
        return err ? err : kNotFoundErr;
    if (IsToRun(*unit, flags))
        RunOpened(*unit, flags, load);
    else if (flags.Has(LoadStateFlags::kNoCleanupProc | LoadStateFlags::kIdleClose))
        HoldUntilSomebodyRuns(*unit);
    return err;
}

MgErr OpenInstrument(OrNull<JQContext*> context, ConstPath path, OrNull<Gexon**> unitOut, LoadStateFlags flags)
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
        return kNoFurtherLoadsErr;
    }
    const MgErr err = CodeOf([&] {
        const LinkIdentity identity = IdentityOf(path, context);
        if (!identity.HasEmptyPath())
            flags.Set(LoadStateFlags::kTopLevelNoQual);  // the unit may turn out to lie in a library
        ScopedLoadState scope(identity, flags, true, 0, gLoadState);
        return Open(identity, &unit, flags, scope.Get());
    });
    if (unitOut)
        *unitOut = unit;
    return err;
}

// -- Program files that hold many units

static MgErr OpenEntry(OrNull<JQContext*> context, const PathRef& file, const std::string& name, bool isTemplate, LoadStateFlags flags)
{
    const Temporarily templateMode(&gTemplate, isTemplate ? int32_t(kInstantiatingTemplate) : gTemplate);
    Gexon* unit = nullptr;
    const MgErr err = CodeOf([&]() -> MgErr {
        PathRef path = file;
        path.Append(PathRef(name, PathRef::kStringPlatformIndependent));
        if (!path.IsWithin(file, kExactCase))
            return kCorruptErr;  // the entry's name leads out of the file
        return OpenInstrument(context, &path, &unit, flags);
    });
    if (unit)
        unit->m_flags5 |= kKQFromProgramFile;
    return unit ? kNoErr : err;
}

// Opens the units that the file lists, top-level ones first.
static MgErr OpenListed(OrNull<JQContext*> context, const PathRef& file, int32_t refnum, LoadStateFlags flags)
{
    AutoDSHandle<CPStrHandle> names(NewHandleOf<CPStr>());
    AutoDSHandle<ContainedFileType**> types(NewHandleOf<ContainedFileType>());
    if (!names || !types)
        return kMemErr;
    if (const MgErr err = ContainerRefNumDirList(refnum, names, types, nullptr, kOrderTopLevelFirst, 0))
        return err;
    MgErr first = kNotFoundErr;
    bool opened = false;
    for (int32_t i = 0; i < (*names.Get())->count && (*types.Get())[i].flags & kListedTopLevel; i++) {
        const QuadChar type = (*types.Get())[i].type;
        const bool isTemplate = type == MakeQuadChar("sKQN") || type == MakeQuadChar("sQCC");
        const MgErr err = OpenEntry(context, file, StdStringFromPStr(CPStrIndex(names, i)), isTemplate, flags);
        opened = opened || !err;
        if (err && first == kNotFoundErr)
            first = err;
    }
    if (!opened && GetBoundApp())
        AlertAboutOpening((*names.Get())->count ? kNothingOpened : kNothingToOpen);
    return opened ? kNoErr : first;
}

MgErr OpenTopLevelKQs(OrNull<JQContext*> context, OrNull<const PathRef*> file, LoadStateFlags flags)
{
    const BoundApp* const app = file ? nullptr : GetBoundApp();
    if (!file && !app)
        return kArgErr;
    int32_t refnum = app ? app->refnum : 0;
    if (!app)
        if (const MgErr err = ROpenFile(file, kFMReadOnly, &refnum, nullptr, nullptr))
            return err;
    const PathRef path = app ? app->path : *file;
    const MgErr err = CodeOf([&] { return OpenListed(context, path, refnum, flags); });
    if (err)
        DBG_REPORT(kDWarnInternal, "No unit of " << path << " could be opened, error " << err);
    if (!app)
        RCloseFile(refnum);
    return err;
}

// -- By the type of a file

enum OpenFileOption : int16_t { kPrintIt = 0x1, kInstantiateIt = 0x8 };

static uint64_t PrintFlag(int16_t options) { return options & kPrintIt ? uint64_t(LoadStateFlags::kPrint) : 0; }

static MgErr OpenKQFile(const PathRef& file, OrNull<JQContext*> context, int16_t options)
{
    const Temporarily templateMode(&gTemplate, options & kInstantiateIt ? kInstantiatingTemplate : kOpeningTemplate);
    return OpenInstrument(context, &file, nullptr, LoadStateFlags::kOpenFP | LoadStateFlags::kIsATopLevelLoad | PrintFlag(options));
}

static MgErr OpenArchiveFile(const PathRef& file, OrNull<JQContext*> context, int16_t options)
{
    return OpenTopLevelKQs(context, &file, LoadStateFlags::kOpenFP | PrintFlag(options));
}

static constexpr std::pair<QuadChar, OpenFileProc> kFileTypes[] = {
    {MakeQuadChar("JQIN"), OpenKQFile}, {MakeQuadChar("sKQN"), OpenKQFile}, {MakeQuadChar("JQCC"), OpenKQFile},
    {MakeQuadChar("sQCC"), OpenKQFile}, {MakeQuadChar("JQLD"), OpenKQFile}, {kArchiveFileType, OpenArchiveFile},
};

void RegisterKQFileTypes()
{
    for (const auto& [type, open] : kFileTypes)
        (void)RegisterFileTypeHandler(type, open);  // a type that has a handler already is reported
}

void UnregisterKQFileTypes()
{
    for (const auto& [type, open] : kFileTypes)
        UnregisterFileTypeHandler(type, open);
}
