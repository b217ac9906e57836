/*
 * Creates proxy units, picks unused names for new units, and gives units made from templates a
 * name of their own. A proxy is built in fixed steps by MakeProxy; a step that fails throws,
 * CodeOf turns that into an error code, and NewKQCore disposes of the partly built unit. Both
 * sorts of names come from FreeName, which tries candidates until one is unused. The name counters
 * and the count of template loads are static, so all contexts share them.
 */
#include "units/NewUnits.h"
#include "config/CfgTokens.h"
#include "config/KQDocMods.h"
#include "config/Settings.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "exec/systems/ESystem.h"
#include "files/resources/ResourceManager.h"
#include "files/resources/ResourceNames.h"
#include "linker/graph/LinkTable.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/variants/TagDataTable.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQDisposal.h"
#include "units/KQFactory.h"
#include "units/KQImports.h"
#include "units/RenameUnit.h"
#include "units/testset/TestSet.h"

// -- Proxies

static void PrepareProxy(Gexon* unit)
{
    // A caller proxy gets the null type as its terminal type, a callee proxy the function type.
    const bool isCaller = unit->Kind() == kPxCallerKQ;
    unit->m_priority = 1;
    unit->m_prefExecSystem = -1;
    unit->m_instrState = kKQDebugCapable;
    unit->m_auxiliary.Reset(DSNewHClr(4));
    OrThrow(unit->m_auxiliary ? kNoErr : kMemErr);
    unit->SetExecState(kKQIdle, false);
    unit->SetCPTM(isCaller ? GNullTD() : GetFctnTD());
}

static bool AutoPreallocateDefault(const Gexon* unit)
{
    // The unit may have no context, and then only the settings decide. kPreallocationSetting must
    // be on in either case; after that, "autoPreallocate" or the target's own choice is enough.
    const JQTarget* const target = unit->GetContext() ? unit->GetContext()->GetJQTarget() : nullptr;
    return GetSetting(kPreallocationSetting) && (GetSetting("autoPreallocate") || (target && target->PreallocateEnabled()));
}

static void FinishProxy(Gexon* unit)
{
    if (AutoPreallocateDefault(unit))
        unit->m_persistFlags1 |= kKQPreallocates;
    if (unit->Kind() == kPxCallerKQ) {
        unit->m_persistFlags1 |= kKQReentrant;
    } else {
        // Replaces the -1 from PrepareProxy, for callees only. It has to happen before
        // MarkExecSystem, which runs when the unit's fields are final.
        unit->m_prefExecSystem = 0;
        OrThrow(Component<IRemotePanel>::Get().PxCalleeCompile(unit));
    }
    MarkExecSystem(unit);
}

// Once the unit exists, *unit stays set even if a later step fails, so the caller must dispose of
// it. After a wrong kind *unit is untouched, and after a failed creation it is null.
static MgErr MakeProxy(KQTypes kind, const LinkIdentity& identity, Gexon** unit)
{
    if (kind != kPxCallerKQ && kind != kPxCalleeKQ) {
        DBG_REPORT(kDWarn, "Incompatible kqType");
        return kArgErr;
    }
    MgErr err = kNoErr;
    *unit = CreateKQOfKind(kind, identity, &err);
    // A null unit counts as a failure even if no error was given, so success guarantees a unit.
    if (!*unit)
        return err ? err : kMemErr;
    return CodeOf([&] {
        PrepareProxy(*unit);
        (void)CreateKQLinkObj(&err, nullptr, *unit, kKQLinkObjType, identity, false);
        // CreateKQLinkObj reports through err, and its result is ignored. Throwing here keeps a
        // unit without a link object out of the test set.
        OrThrow(err);
        AddKQToTestSet(*unit);
        FinishProxy(*unit);
    });
}

Gexon* NewKQCore(KQTypes proxyKind, const LinkIdentity& identity)
{
    const JQContext* const context = identity.GetContext();
    // This only reports; the unit is created all the same.
    if (context && context->StateFlags() & (kContextCloseBegun | kContextMarked))
        DBG_REPORT(kDWarn, "You cannot create new instrument into a context that is being destroyed. "
                           "All KQs are supposed to be gone by this point.");
    Gexon* unit = nullptr;
    if (MakeProxy(proxyKind, identity, &unit) == kNoErr)
        return unit;
    DBG_REPORT(kDPrintf, "NewKQCore Failed");
    // Null if the failure came before there was a unit. Otherwise the unit may have failed at any
    // step, also before it had a link object.
    if (unit)
        DisposeInstrument(unit, unit->m_linkObj);
    return nullptr;
}

// -- Names

constexpr int32_t kNameKinds = 34;
constexpr size_t kMaxNameBytes = 255, kMaxCounterBytes = 24;

static int32_t* GetLastAssignedNameNumber(KQTypes kind)
{
    // Starts at zero and is raised before use, so the first number tried for a kind is 1. Poly
    // units count together with standard ones, so the two don't produce the same number in turn.
    static int32_t numbers[kNameKinds];
    return &numbers[kind == kPolyKQ ? kStandardKQ : kind];
}

static std::string BaseName(KQTypes kind)
{
    constexpr int32_t kBaseNames = 301;
    std::string name;
    // A nonzero result means that the string couldn't be read. The kind is the index into the
    // string list.
    if (!gMGApp || RGetIndStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &name, kBaseNames, kind) || name.empty())
        name = "Untitled";
    return name;
}

// Tries names with a rising counter until one is free.
template <class MakeName> static std::string FreeName(JQContext* context, MakeName makeName)
{
    for (;;) {
        const std::string name = makeName();
        if (!IsLinkNameInUse(LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), context, nullptr), false))
            return name;
    }
}

std::string NewUntitledName(KQTypes kind, JQContext* context, OrNull<int32_t*> number, std::string probeNameOrDefault)
{
    // The kind is used as an index into the counters and the string list, so an invalid one must
    // be replaced before either is read.
    if (kind < 0 || kind >= kNameKinds) {
        DBG_REPORT(kDWarn, "Invalid kqType passed to NewUntitledName");
        kind = KQTypes(0);
    }
    // A name that was passed in counts for probes only; other kinds use their base name.
    if (probeNameOrDefault.empty() || kind != kProbeKQ)
        probeNameOrDefault = BaseName(kind);
    // The counter has to fit behind the name.
    probeNameOrDefault.resize(std::min(probeNameOrDefault.size(), kMaxNameBytes - kMaxCounterBytes));
    int32_t* const last = GetLastAssignedNameNumber(kind);
    // The counter continues from the last name given, in whatever context that was. If it stands
    // at 4 and "Untitled 5" is in use, the result is "Untitled 6", or "[6] Untitled" for a probe.
    // The unsigned addition and the mask make 2147483647 wrap to 0 instead of overflowing.
    std::string name = FreeName(context, [&] {
        *last = int32_t((uint32_t(*last) + 1) & 0x7FFFFFFF);
        const std::string counter = std::to_string(*last);
        return kind == kProbeKQ ? "[" + counter + "] " + probeNameOrDefault : probeNameOrDefault + " " + counter;
    });
    if (number)
        *number = *last;
    return name;
}

LinkIdentity NewUntitledIdentity(KQTypes kind, JQContext* context, OrNull<int32_t*> number)
{
    const std::string name = NewUntitledName(kind, context, number);
    return LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(name), context, nullptr);
}

// -- Templates

static QuadChar ExtensionOf(const Gexon* unit)
{
    switch (unit->Kind()) {
    case kControlKQ: return kControlKQLinkObjType;
    case kLadderKQ: return MakeQuadChar("JQLD");
    default: return kKQLinkObjType;
    }
}

static std::string NameFromTemplate(const Gexon* unit, uint32_t load)
{
    // Leaves 59 of the 255 bytes that a Pascal string can hold for the load number, the attempt
    // number and the extension.
    constexpr size_t kMaxStem = 196;
    uint8_t stem[256];
    CToPStr(unit->m_identity.GetDelimitedName().c_str(), stem);
    PStrStripRezExt(stem, 0);
    const std::string base = std::string(reinterpret_cast<char*>(stem + 1), std::min<size_t>(stem[0], kMaxStem)) + " " + std::to_string(load);
    // For a template "Pump" in load 3, the candidates are "Pump 3", "Pump 3-1", "Pump 3-2" and so
    // on, each with its extension. The attempt number lives in the lambda, so it starts again at 0
    // for each unit.
    return FreeName(unit->GetContext(), [&, attempt = 0]() mutable {
        uint8_t name[256];
        CToPStr((attempt ? base + "-" + std::to_string(attempt) : base).c_str(), name);
        attempt++;
        (void)PStrAppendRezExt(name, ExtensionOf(unit));  // a kind without an extension gets none
        return std::string(reinterpret_cast<char*>(name + 1), name[0]);
    });
}

static void SetTag(Gexon* unit, const char* name, OrNull<const void*> data, const TDR& type)
{
    // A tag is not essential: if it can't be stored, this is reported and the unit goes on without
    // it. The table is created with the first tag.
    const MgErr err = CodeOf([&] {
        if (!unit->m_tagData)
            unit->m_tagData = new TagDataTable;
        JqVariant value;
        OrThrow(value.SetContents(data, type));
        OrThrow(unit->m_tagData->Set(name, nullptr, &value));
    });
    if (err)
        DBG_REPORT(kDWarn, "no room for the tag " << name << " of " << unit);
}

// Stores the template's path in a tag, where hosts look for the source of a unit that has no file of its own yet.
static void RememberTemplate(Gexon* unit)
{
    if (unit->m_identity.HasEmptyPath())
        return;
    const ConstPath path = unit->m_identity.GetPath();
    SetTag(unit, "SourceTemplateKQPath", &path, GetPathTD());
}

// Marks a unit that has no file, so that no host looks for one.
static void MarkAsExpectedBad(Gexon* unit)
{
    AutoDSHandle<LStrHandle> text(NewLStrFromStdString("_fq_expected_bad_kq_"));
    SetTag(unit, "MarkerText", text.Slot(), GetStringTD());
}

void RenameTemplates(JQContext* context)
{
    static uint32_t loads = 0;
    // Raised once per call, so all units renamed together carry the same number.
    loads++;
    std::vector<Gexon*> units;  // collected first, because a rename moves the unit in the list
    for (Gexon* unit = context->FirstKQ(); unit; unit = unit->m_testSet.next)
        if (IsTemplate(unit) && unit->m_flags4 & kKQNewFromTemplate)
            units.push_back(unit);
    for (Gexon* unit : units) {
        // Cleared for clones too, so that a later call doesn't pick up the same unit again. Clones
        // then keep their names.
        unit->m_flags4 &= ~kKQNewFromTemplate;
        unit->m_persistFlags2 &= ~kKQTemplate;
        if (unit->IsClone())
            continue;
        // Must precede the rename, because it reads the template's path from the identity that the
        // rename replaces.
        RememberTemplate(unit);
        const LinkIdentity identity = LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName(NameFromTemplate(unit, loads)), context, nullptr);
        ChangeKQName(unit, identity, 0, 0);
        MarkAsExpectedBad(unit);
        Component<IEditor>::Get().KQDocMod(unit, dmKQFileSystemChgMask, 0);
    }
}

// -- Small things

MgErr SetKQTitle(Gexon* unit, OrNull<ConstPStr> text, OrNull<bool*> changed)
{
    // The title is kept as a Pascal string, a length byte followed by the text, although the
    // handle's type says otherwise; hence the casts.
    const LStrHandle old = unit->m_title;
    const auto* const oldText = old ? reinterpret_cast<ConstPStr>(*old) : nullptr;
    // If either is null, comparing the pointers suffices: they are equal only when both are null.
    // An empty text therefore differs from no title.
    const bool differs = text && oldText ? !PStrEqual(text, oldText) : text != oldText;
    if (changed)
        *changed = differs;
    if (!differs)
        return kNoErr;
    UHandle copy = nullptr;
    if (text) {
        // One byte more than the text, for the length byte: "abc" takes 4. The copy is made before
        // the old title is replaced, so running out of memory leaves that title in place.
        copy = DSNewHClr(text[0] + 1);
        if (!copy)
            return kMemErr;
        PStrCpy(*copy, text);
    }
    // With a null text, copy is still null and the unit ends up without a title.
    unit->m_title.Reset(reinterpret_cast<LStrHandle>(copy));
    return kNoErr;
}

bool UseDefaultErrorHandling(Gexon* unit)
{
    // A subroutine never uses it, whatever its other flag says. The target is asked only if the
    // unit's own flag is off.
    return !(unit->m_persistFlags1 & kKQSubroutine) && (unit->m_persistFlags2 & kKQHandlesErrors || unit->CheckTargetSupport());
}
