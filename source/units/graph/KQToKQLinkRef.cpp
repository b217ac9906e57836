/*
 * Binds a caller to the units that its code calls or names, and marks the caller when its code no
 * longer suits them. PatchCore is the centre of both classes: it lets go of the old callee, stores
 * the new one in m_refee and runs Bind, which takes over the callee's state and marks a misfit.
 * Callee() reads m_refee, so the place of a step before or after that assignment decides which
 * unit it sees. Calls also enter both units in each other's lists; static references don't.
 */
#include "units/graph/KQToKQLinkRef.h"
#include "components/IAppServerExec.h"
#include "components/IEditor.h"
#include "components/IKQLinkerCallbacks.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "linker/graph/LoadState.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/kinds/containers/TDCluster.h"
#include "units/KQHealth.h"

// -- Inlining

static bool KQShouldBeInlined(Gexon* unit)
{
    // A class member with this flag isn't inlined by this rule, but may still be by the next one.
    if (unit->m_persistFlags2 & kKQInlined && !unit->IsClassMember())
        return true;
    // The comparison with the whole mask requires all bits of kKQInlinedIfPossible to be set, not
    // just one of them.
    return (unit->m_persistFlags2 & kKQInlinedIfPossible) == kKQInlinedIfPossible && IsStandardFamily(unit->Kind()) && unit->CanInline(nullptr);
}

// The signature that Bind stores and the one it is later compared with both come from here. They
// are comparable only while both are made with the same second argument.
static JQGuidType InlineSignature(const Gexon* unit) { return GetKQSignature(unit, 6); }

bool KQToKQLinkRef::CheckForCompileNeededByInlining(KQLinkObj* refee) const
{
    const bool mayBeInlined = m_kind == kCallRef || m_kind == kInstanceRef;
    if (!mayBeInlined || !IsStandardFamily(Caller()->Kind()) || Caller()->Kind() == kStatechartKQ)
        return false;
    // This works in both directions: the caller may hold a copy of a callee that should now be
    // called, or call one that should now be copied.
    if (m_inlined != KQShouldBeInlined(refee->GetKQ()))
        return true;
    const JQGuidType current = InlineSignature(refee->GetKQ());
    // A null signature stands for any, so it asks for no compile. Once Bind has replaced it with
    // S1, a later callee with signature S2 does.
    return m_inlined && !GuidEquals(&m_inlineSignature, &gNullJQGuid) && !GuidEquals(&m_inlineSignature, &current);
}

// -- Calls

bool KQToKQLinkRef::NeedsMissingCode() const { return !m_inlined && m_refee && Caller()->m_execution.codeBlock && LacksCode(Callee()); }

KQToKQLinkRef* KQToKQLinkRef::Create(MgErr* err, const LinkIdentity& refee, KQLinkObj* refer, const TDR& typeOrNone, QuadChar callKind, bool inlined,
                                     const JQGuidType& signatureOrNone)
{
    *err = kNoErr;
    // A second call of the same unit with the same kind shares the first reference. The type and
    // signature passed in are then dropped.
    if (LinkRef* const found = FindLinkRefInList(refer->GetRefs(), refee, callKind, false)) {
        auto* const call = static_cast<KQToKQLinkRef*>(found);
        if (call->m_inlined != inlined)
            DBG_REPORT(kDWarn, "Cannot have inline & non-inline KQLinkRefs to the same KQ coexisting. From " << refer->Identity() << " to " << refee);
        return call;
    }
    // The library info starts empty; TakeCalleesState fills it in when the reference is bound.
    auto* const call = new KQToKQLinkRef(refee, refer, callKind, typeOrNone, {}, inlined, signatureOrNone);
    *err = CompleteCreation(call, nullptr, false);
    // The pointer isn't null after a failure, so the error shows only in *err.
    return call;
}

MgErr KQToKQLinkRef::LoadRefeeInternal(LoadState* load)
{
    return LoadKQRefee(m_kind == kControlRef ? kControlKQLinkObjType : kKQLinkObjType, load);
}

int32_t KQToKQLinkRef::LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const
{
    const QuadChar type = object->GetType();
    // Calls other than those of controls also accept a polymorphic unit, although
    // LoadRefeeInternal asks for kKQLinkObjType.
    const bool fits = m_kind == kControlRef ? type == kControlKQLinkObjType : type == kKQLinkObjType || type == kPolyKQLinkObjType;
    return fits ? KQToKQBaseLinkRef::LinkObjMatch(object, load) : kNoMatch;
}

bool KQToKQLinkRef::IsDependencyForDownload() const
{
    // The setting is read once, at the first call; a later change has no effect while the program
    // runs.
    static const bool deploysTypedefs = ReadSetting("RT.DeployTypedefs");
    return m_kind == kControlRef ? deploysTypedefs : m_kind != kPolyRef;
}

TDR KQToKQLinkRef::GetRefeeDescriptor() const
{
    if (m_kind != kProgramReturnRef || !m_refee)
        return KQToKQBaseLinkRef::GetRefeeDescriptor();
    // The callee may not know the type of its runs' results, because files don't contain it. Then the type that the
    // caller knows is used.
    const TDR& known = Callee()->GetSecondaryTD();
    // m_type may itself be a cluster made below, in which case element 0 is the run's type from
    // the last check. This is why the run's type has to stay first.
    const TDR ofRun = known ? known : TDRCluster(m_type).GetEltTD(0);
    if (!ofRun)
        return KQToKQBaseLinkRef::GetRefeeDescriptor();
    TDWCluster both(nullptr);
    both << ofRun << Callee()->GetCPTM();
    return TDRCluster(both);
}

// Marks the caller if it has to be compiled again: it may contain the old callee's name or code.
void KQToKQLinkRef::NoteOtherCallee(KQLinkObj* refee)
{
    const bool otherName = !(Identity() == refee->Identity());
    if (otherName)
        MarkKQOutdated(Caller());
    // Compiling is also needed under an unchanged name if the copied code is out of date or the
    // choice to inline has changed.
    if (otherName || CheckForCompileNeededByInlining(refee))
        Component<IEditor>::Get().SetKQCompileNeeded(Caller(), 0);
}

// Call while m_refee is still the old callee, because its flags are read here.
void KQToKQLinkRef::Unbind(Gexon* oldCallee)
{
    // Another call of the same callee may still need the entries in the lists, so the remaining
    // calls are counted in.
    UnlinkCallerFromCallee(oldCallee, Caller(), CallsBeside(this, oldCallee->m_linkObj));
    // The caller has lost its callee only if the callee goes away and this reference stays. If a
    // new callee follows at once, TakeCalleesState clears m_lostCallee again.
    if (m_refee->HasFlags(kObjBeingRemoved) && !IsBeingRemoved())
        LoseCallee();
}

bool KQToKQLinkRef::ClosesIllegalCircle() const
{
    return m_refee && Component<IKQLinkerCallbacks>::Get().ThisCallCreatesIllegalRecursion(Caller(), m_refee);
}

void KQToKQLinkRef::Bind()
{
    Gexon* const caller = Caller();
    Gexon* const callee = Callee();
    CheckLinkErrs(nullptr);
    if (m_inlined && GuidEquals(&m_inlineSignature, &gNullJQGuid))
        m_inlineSignature = InlineSignature(callee);
    const bool isIllegal = ClosesIllegalCircle();
    LinkCallerToCallee(caller, callee);
    callee->m_execution.AdjustPriorityFor(caller);
    // TakeCalleesState stands first so that it runs for an illegal call too. The flag is only
    // cleared here, never set, as one fitting callee says nothing about the others.
    if (!TakeCalleesState() || isIllegal)
        caller->m_persistFlags2 &= ~kKQFitsItsCallees;
    // This comes after TakeCalleesState, which may check the caller again and clear the mark.
    if (isIllegal)
        MarkKQLinkChanged(caller);
}

MgErr KQToKQLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    auto* const refee = static_cast<KQLinkObj*>(newRefee);
    if (refee)
        NoteOtherCallee(refee);
    if (const MgErr err = KQToKQBaseLinkRef::PatchCore(newRefee))
        return err;
    // Patching with the same refee skips this but still runs Bind, which refreshes the state. Null
    // for a reference that was already unbound means that no callee was found.
    if (Gexon* const old = Callee(); old && refee != m_refee)
        Unbind(old);
    else if (!old && !refee)
        LoseCallee();
    m_refee = refee;
    if (refee)
        Bind();
    return kNoErr;
}

// -- References without a call

MgErr KQToStaticKQLinkRef::LoadRefeeInternal(LoadState* load)
{
    if (m_staticFlags & kNoSearch)
        load->flags.Set(LoadStateFlags::kNoSearch);
    return LoadKQRefee(kAnyKQLinkObjType, load);
}

// A reference that only names the unit has the class of references to that unit as its type. Without a server it
// can't be known whether that class has changed, so the old type is kept.
TDR KQToStaticKQLinkRef::GetRefeeDescriptor() const
{
    if (Calls() || !m_refee)
        return KQToKQBaseLinkRef::GetRefeeDescriptor();
    TDR type;
    return Component<IAppServerExec>::Get().GetJQObjClassTDR(Callee(), &type) ? type : m_type;
}

uint32_t KQToStaticKQLinkRef::CompareOptions(const TDR&) const
{
    // These options replace those of the base class instead of adding to them. For example,
    // kCmpCallable is set for each caller here, not just for calls into a packed library.
    return kCmpSkipTags | kCmpNoElementSizes | kCmpCallable | (Caller()->m_persistFlags1 & kKQNoDiagram ? kCmpAnyTypedef : 0);
}

bool KQToStaticKQLinkRef::DoesBadRefeeCauseBadRefer() const
{
    return Calls() && !IsLenient() && !IsInUse(Caller()->m_execution.GetKQExecState());
}

bool KQToStaticKQLinkRef::FitsCallee() const
{
    // A unit that is only named is compared by type alone; the checks for probes and subroutines
    // matter only to calls.
    return Calls() ? IsLenient() || KQToKQBaseLinkRef::FitsCallee() : FitsDescriptor();
}

void KQToStaticKQLinkRef::Bind()
{
    Gexon* const caller = Caller();
    CheckLinkErrs(nullptr);
    if (!TakeCalleesState() && Calls())
        caller->m_persistFlags2 &= ~kKQFitsItsCallees;
    // The test of the caller's flag avoids computing its state again when the flag is already set.
    if (Calls() && !(caller->m_persistFlags1 & kKQSubKQNotReservable) && !Callee()->MayPatchNow() && !(m_staticFlags & kNoSearch))
        MarkKQPersistFlags(caller, kKQSubKQNotReservable);
}

MgErr KQToStaticKQLinkRef::PatchCore(OrNull<LinkObj*> newRefee)
{
    if (const MgErr err = KQToKQBaseLinkRef::PatchCore(newRefee))
        return err;
    // The old callee has to be fetched before m_refee changes, but is dealt with afterwards, when
    // this reference no longer leads to it.
    Gexon* const old = m_refee != newRefee ? Callee() : nullptr;
    const bool waited = !m_refee;
    m_refee = static_cast<KQLinkObj*>(newRefee);
    if (old) {
        old->m_execution.AdjustPriority();
        ReconsiderAfterUnlink(Caller(), old);
    }
    // Taking away a bound callee doesn't mark the caller; only null for a reference that was
    // already unbound does.
    if (newRefee)
        Bind();
    else if (waited)
        LoseCallee();
    return kNoErr;
}
