#include "units/graph/KQToKQBaseLinkRef.h"
#include "components/IEditor.h"
#include "components/IKQLinkerCallbacks.h"
#include "config/KQDocMods.h"
#include "core/DebugStream.h"
#include "files/paths/PathFunctions.h"
#include "linker/LinkerImports.h"
#include "types/core/descriptors/TDCompare.h"
#include "units/graph/BadRefs.h"
#include "units/graph/CallCycles.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQDisposal.h"
#include <set>

void MarkKQPersistFlags(Gexon* unit, KQPersistFlags1 flags)
{
    unit->m_persistFlags1 |= flags;
    ChgKQState(unit, true);
}

void MarkKQOutdated(Gexon* unit)
{
    if (unit->m_linkObj)
        static_cast<KQLinkObj*>(unit->m_linkObj)->SetOutdated();
    MarkKQLinkChanged(unit);
}

// -- The callee's library

void UpdateKQAccessState(KQLinkRefInfo* info, Gexon* callee, OrNull<Gexon*> caller)
{
    if (callee->m_library) {
        switch (Component<IJQLibrary>::Get().CheckKQAccessScope(caller, callee)) {
        case 0: info->infoVersion = KQLinkRefInfo::kMayUse; break;
        case 1: case 2: case 3: case 4: info->infoVersion = KQLinkRefInfo::kOutOfScope; break;
        case 5: case 7: break;
        default: DBG_REPORT(kDWarn, "Unhandled scope check result");
        }
    } else if (!callee->IsInLibrary()) {
        info->infoVersion = KQLinkRefInfo::kMayUse;
    }
}

void RefreshKQLibVersion(KQLinkRefInfo* info, const Gexon* callee)
{
    if (callee->m_library) {
        info->libVersion = Component<IJQLibrary>::Get().GetVersion(callee->m_library);
        info->fourCC1 = info->fourCC2 = 0;
        info->value = 0;
    } else if (!callee->IsInLibrary()) {
        info->libVersion = {};
    }
}

// -- The callee's type

TDR KQToKQBaseLinkRef::GetRefeeDescriptor() const { return m_refee ? Callee()->GetCPTM() : TDR(); }

uint32_t KQToKQBaseLinkRef::TypedefOptions(const TDR& currentOrNone) const
{
    if (Caller()->m_persistFlags1 & kKQNoDiagram)
        return kCmpAnyTypedef;
    return kCmpLabels | (currentOrNone && currentOrNone.IsFunction() ? kCmpNoTypedefFlags : 0);
}

// Returns whether the call enters a packed library from outside. The types of such a library's units may have been
// narrowed for each other, but callers from outside see the wide types.
static bool CrossesIntoPackedLibrary(const Gexon* caller, const Gexon* callee)
{
    const PathRef library = callee->m_identity.GetPackedLibraryPath(), callers = caller->m_identity.GetPackedLibraryPath();
    return FIsAbsPath(&library) && Component<IJQLibrary>::Get().HasAdaptiveInplaceness(library) &&
           !FPathEqual(&library, &callers);
}

uint32_t KQToKQBaseLinkRef::CompareOptions(const TDR& currentOrNone) const
{
    const uint32_t callable = CrossesIntoPackedLibrary(Caller(), Callee()) ? kCmpCallable : 0;
    return kCmpGeneric | kCmpOverride | kCmpClassesOnly | callable | TypedefOptions(currentOrNone);
}

bool KQToKQBaseLinkRef::DescriptorsEqual(const TDR& currentOrNone, const TDR& storedOrNone) const
{
    if (!currentOrNone || !storedOrNone)
        return !currentOrNone && !storedOrNone;
    return currentOrNone.CmpTD(storedOrNone, int32_t(CompareOptions(currentOrNone))) == 0;
}

// Returns whether the callee now has to be called as a subroutine. Such units are called like C functions, which
// takes other code.
static bool IsSubroutineNow(const Gexon* callee, const Gexon* caller)
{
    return IsStandardFamily(callee->Kind()) && caller->m_persistFlags1 & kKQSubroutine && !(callee->m_persistFlags1 & kKQSubroutine);
}

// Returns whether the caller's code doesn't fit the callee. A probe never fits: its data have no place for a caller,
// whatever its terminals are.
bool KQToKQBaseLinkRef::CheckInstInstMismatch() const
{
    if (Callee()->Kind() == kProbeKQ)
        return true;
    const bool hasRunTypes = IsStandardFamily(Callee()->Kind()) && InheritsFrom(kProgramReturnRef);
    const TDR current = hasRunTypes ? GetRefeeDescriptor() : TDR(Callee()->GetCPTM());
    return !DescriptorsEqual(current, m_compiledFor) || IsSubroutineNow(Callee(), Caller());
}

// -- What the caller is told

bool KQToKQBaseLinkRef::PatchStatusBad() const
{
    if (!m_refee)
        return m_lostCallee || KQToXLinkRef::PatchStatusBad();
    return m_isForOtherTerminals || (HasAccess() != m_hadAccess && Caller()->Kind() != kPxCallerKQ);
}

static bool IsMarked(const Gexon* unit) { return bool(unit->m_persistFlags1 & kKQBadSubKQLink); }

// Checks callers again that were marked for being on an illegal circle of calls, as that circle may no longer exist.
static void RecheckCallers(Gexon* callee)
{
    std::set<Gexon*> seen{callee};
    for (std::vector<Gexon*> todo{callee}; !todo.empty();) {
        Gexon* const unit = todo.back();
        todo.pop_back();
        for (Gexon* caller : unit->m_callers)
            if (seen.insert(caller).second)
                todo.push_back(caller);
        if (unit != callee && IsMarked(unit))
            RecheckKQBaseRefs(unit, false);
    }
}

void KQToKQBaseLinkRef::TellCaller()
{
    if (PatchStatusBad())
        return MarkKQLinkChanged(Caller());
    if (!IsMarked(Caller()))
        return;
    RecheckKQBaseRefs(Caller(), false);
    if (!IsMarked(Caller()))
        RecheckCallers(Caller());
}

bool KQToKQBaseLinkRef::TakeCalleesState()
{
    m_lostCallee = false;
    m_isForOtherTerminals = !FitsCallee();
    m_type = GetRefeeDescriptor();
    UpdateKQAccessState(&m_info, Callee(), Caller());
    RefreshKQLibVersion(&m_info, Callee());
    TellCaller();
    return !m_isForOtherTerminals;
}

void KQToKQBaseLinkRef::LoseCallee()
{
    m_lostCallee = true;
    MarkKQLinkChanged(Caller());
}

// -- News about the callee

MgErr KQToKQBaseLinkRef::RefeeChanged()
{
    const TDR current = GetRefeeDescriptor();
    if (!DescriptorsEqual(current, m_type)) {
        m_isForOtherTerminals = !FitsCallee();
        TellCaller();
    }
    if (ShouldCheckForRecursionInRefeeChanged())
        // The call marks the units on the circle.
        (void)Component<IKQLinkerCallbacks>::Get().DetectIllegalRecursiveCycles(Caller(), m_refee, kPropAll, nullptr);
    m_type = current;
    RefreshKQLibVersion(&m_info, Callee());
    return kNoErr;
}

MgErr KQToKQBaseLinkRef::RefeeAccessScopeChanged()
{
    const bool couldUse = HasAccess();
    UpdateKQAccessState(&m_info, Callee(), Caller());
    if (HasAccess() != couldUse)
        TellCaller();
    return kNoErr;
}

void KQToKQBaseLinkRef::UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action)
{
    const bool onlyMoved = newIdentity.GetName().EqualsExact(Identity().GetName());
    if (action != LinkObj::kRefsFollow)
        Component<IEditor>::Get().KQDocMod(Caller(), dmKQFileSystemChgMask | (onlyMoved ? KQDocMods() : dmKQConPaneChgMask), 0);
    LinkRef::UpdateNameCore(newIdentity, action);
}
