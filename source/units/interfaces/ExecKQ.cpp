/*
 * Gives callers access to units through the IExecKQ interface, so that they needn't know the
 * layout of Gexon. The methods mostly read a field of the unit or pass the call on to the unit, a
 * free function or another component. The one shared object has no data of its own: a setter
 * changes the unit itself, and the matching getter sees the change at once. Null is accepted where
 * a parameter is marked OrNull.
 */
#include "units/interfaces/ExecKQ.h"
#include "components/IKQLinkerCallbacks.h"
#include "context/ContextApi.h"
#include "context/IKQExecutionState.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkObj.h"
#include "text/strings/PString.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/CallerCalleeIter.h"
#include "units/clones/ClonePool.h"
#include "units/Gexon.h"
#include "units/interfaces/GexonInterface.h"
#include "units/KQDisposal.h"
#include "units/KQImports.h"
#include "units/testset/TestSet.h"

namespace {

void CopyName(OrNull<ConstPStr> text, PStr name)
{
    // The length byte is cleared first, so a missing text gives an empty Pascal string.
    name[0] = 0;
    if (text)
        PStrCpy(name, text);
}

// Changes the given bits and leaves the others. Both arguments set the template type, so the bit
// must have the same type as the flag word.
template <class Flags> void SetBit(Flags& flags, Flags bit, bool on) { flags = on ? flags | bit : flags & ~bit; }

void RerunConstants(Gexon* unit, bool on) { SetBit(unit->m_instrState, kKQRerunConstants, on); }

class ExecKQ final : public IExecKQ {
    void FileName(const Gexon* unit, PStr name) override { CToPStr(unit->m_identity.FileName().c_str(), name); }
    void DelimitedName(const Gexon* unit, PStr name) override { CopyName(unit->m_identity.GetDelimitedNamePStr(), name); }
    std::string QualifiedName(const Gexon* unit) override { return unit->m_identity.GetDelimitedName(); }
    void GetKQDebugString(OrNull<const Gexon*> unit, PStr text) override { KQDebugStringToPStr(unit, text); }
    ConstPath GetKQPath(const Gexon* unit) override { return unit->m_identity.GetPath(); }
    JQContext* GetKQContext(const Gexon* unit) override { return unit->GetContext(); }
    bool IsValidKQ(OrNull<const Gexon*> unit) override { return ::IsValidKQ(unit); }
    bool IsKQAtPathLoading(OrNull<ConstPath> path, JQContext* context) override
    {
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(path, context);
        // An original with this identity is preferred, and another unit is looked up only if there
        // is none. If neither is found, the answer is false.
        const Gexon* const original = FindOriginalKQByIdentity(identity);
        const Gexon* const unit = original ? original : FindKQByIdentity(identity);
        return unit && bool(unit->m_flags3 & kKQLeaving);
    }
    Gexon* FindFromServerKQID(int32_t serverKQIDOrNone, OrNull<JQContext*> context) override { return FindKQFromServerKQID(serverKQIDOrNone, context); }
    uint32_t GetServerKQID(const Gexon* unit) override { return unit->m_serverKQID.PublishedId(); }

    KQTypes KQType(const Gexon* unit) override { return unit->Kind(); }
    int16_t KQPriority(const Gexon* unit) override { return unit->m_priority; }
    int32_t KQPrefEClass(const Gexon* unit) override { return unit->m_prefExecSystem; }
    KQPersistFlags1 GetFlags1(const Gexon* unit) override { return unit->m_persistFlags1; }
    KQPersistFlags2 GetFlags2(const Gexon* unit) override { return unit->m_persistFlags2; }
    KQFlags6 GetFlags6(const Gexon* unit) override { return unit->m_flags6; }
    // Without a unit this is a value-initialized state, so callers can test bits with no null
    // check of their own.
    KQInstrState GetInstrState(OrNull<const Gexon*> unit) override { return unit ? unit->m_instrState : KQInstrState(); }
    bool IsSystemKQ(const Gexon* unit) override
    {
        // The flag is read from the original, so a clone answers as its original does. A unit for
        // which GetOriginal returns null doesn't count as a system unit.
        const Gexon* const original = unit->GetOriginal();
        return original && original->m_persistFlags2 & kKQSystem;
    }
    bool IsADialogResourceKQ(const Gexon* unit) override { return unit->Kind() == 0 && IsSystemKQ(unit); }
    bool RemoteClientPanel(const Gexon* unit) override { return bool(unit->m_persistFlags2 & kKQRemotePanel); }
    bool HasClearIndMask(const Gexon* unit) override { return bool(unit->m_persistFlags2 & kKQClearsIndicators); }
    bool IndicatorConstantsEnabled(const Gexon* unit) override { return IndicatorConstantsEnabledForKQ(unit); }
    // The relaxed load gives the present value but orders no other memory access, so a true result
    // doesn't make data written by another thread visible.
    bool KQHasRemoteClients(const Gexon* unit) override { return unit->m_remoteViewers.load(std::memory_order_relaxed); }
    // NeedsDSRecording can't be called on a const unit, so the const of the interface is cast away
    // here.
    bool KQNeedsDSRecording(const Gexon* unit) override { return const_cast<Gexon*>(unit)->NeedsDSRecording(); }
    bool MemberOfUDClass(const Gexon* unit) override { return unit->IsClassMember(); }

    IKQExecutionState* GetKQExecutionInterface(OrNull<Gexon*> unit) override { return unit ? &unit->m_execution : nullptr; }
    DSHeader* GetDSHeader(OrNull<Gexon*> unit) override
    {
        // There are two reasons for a null header: no unit, or a unit that has no data block at
        // present.
        const DataSpace* const dataSpace = unit ? unit->m_execution.dataBlock : nullptr;
        return dataSpace ? dataSpace->Header() : nullptr;
    }
    bool IsKQBad(Gexon* unit) override { return unit->IsBad(); }
    bool IsKQPaused(OrNull<Gexon*> unit) override
    {
        return unit && unit->m_execution.IsKQPaused();
    }
    bool HasBadSubKQLink(const Gexon* unit) override { return bool(unit->m_persistFlags1 & kKQBadSubKQLink); }
    void ChgKQState(Gexon* unit, bool bad) override { ::ChgKQState(unit, bad); }
    void SetKQWasActive(Gexon* unit, bool on) override { SetBit(unit->m_flags5, kKQWasActive, on); }
    void SetKQRerunConstProcMask(Gexon* unit, bool on) override { RerunConstants(unit, on); }
    void SetKQRerunConstProcMaskForAllCallers(Gexon* unit) override
    {
        // This only turns the bit on. To clear it, SetKQRerunConstProcMask has to be called for
        // the units one by one.
        for (CallerListIter it(unit); it.GetKQ(); it.NextKQ())
            RerunConstants(it.GetKQ(), true);
    }
    IDebugger* GetDebugger(Gexon* unit) override { return unit->GetDebugger(); }
    void SetCloneCaller(Gexon* clone, Gexon* caller) override { clone->m_clone.caller = caller; }

    bool IsCloneKQ(const Gexon* unit) override { return unit->IsClone(); }
    Gexon* RealKQ(Gexon* unit) override { return unit->GetOriginal(); }
    bool CloneListInstances(const Gexon* unit) override { return unit->m_clonePool; }
    void PropagatePriority(Gexon* unit) override
    {
        if (unit->m_clonePool)
            unit->m_clonePool->PropagatePriority();
    }
    // A walk over the clones that a caller has called starts here and goes on with
    // NextCalledClone. The link is a field of the clone, so code that unlinks or disposes of a
    // clone on the way must fetch the next one first.
    Gexon* FirstCalledClone(Gexon* caller) override { return caller->m_calledClones; }
    Gexon* NextCalledClone(Gexon* clone) override { return clone->m_clone.next; }
    Gexon* MyClnCaller(Gexon* unit) override { return unit->m_clone.caller; }

    DSTM* GetDSTM(OrNull<const Gexon*> unit) override { return unit ? unit->m_dstm : nullptr; }
    DSTM* GetDSTMSrc(const Gexon* unit) override { return unit->m_dstmSrc; }
    uint32_t GetSrcAPIVersion(const Gexon* unit) override { return unit->m_versions.saved; }
    uint32_t GetObjAPIVersion(const Gexon* unit) override { return unit->m_versions.object; }
    TMTypeList* GetConsolidatedObjTypes(const Gexon* unit) override { return unit->m_objTypes; }
    // This is the address of a list inside the unit, while GetConsolidatedObjTypes returns a
    // pointer that the unit stores. The address is valid only as long as the unit exists.
    TMTypeList* GetConsolidatedSrcTypes(Gexon* unit) override { return &unit->m_srcTypes; }
    FPObserver* GetFPObservers(const Gexon* unit) override { return unit->m_fpObservers; }
    const TDR* GetCPTM(Gexon* unit) override { return &unit->GetCPTM(); }
    int32_t CPTMNumParams(Gexon* unit) override { return int32_t(TDRFunction(unit->GetCPTM()).GetNumElts()); }
    int32_t CPTMParamDataSize(Gexon* unit, int32_t terminal) override
    {
        // The index goes to GetEltTD unchecked by this method; CPTMNumParams gives the number of
        // elements of the same type.
        return TDRFunction(unit->GetCPTM()).GetEltTD(terminal).DataSize();
    }
    bool GetIsDSInSync(Gexon* unit) override { return unit->m_fpData.GetIsDSInSync(); }
    void* GetOperateDataPtr(Gexon* unit, int32_t element) override { return unit->m_fpData.GetOperateDataPtr(element); }
    TDR GetOpDataTDR(Gexon* unit, int32_t element) override
    {
        // A missing type becomes a default TDR, since the interface returns a value and not a
        // pointer.
        const TDR* const type = unit->m_fpData.GetOpDataTDR(element);
        return type ? *type : TDR();
    }

    int32_t SetPurgeability(Gexon* unit, bool purgeable) override { return unit->SetPurgeability(purgeable); }
    bool IsPurgeable(Gexon* unit) override { return unit->IsPurgeable(); }
    void Close(Gexon* unit) override { unit->Close(kMarksAndPurges); }

    // Callers and Callees give out the unit's own lists, not copies, so a change made through the
    // pointer changes the unit.
    GenericList<Gexon*>* Callers(Gexon* unit) override { return &unit->m_callers; }
    GenericList<Gexon*>* Callees(Gexon* unit) override { return &unit->m_callees; }
    ICallerCalleeListIter* GetCallerListIter(Gexon* unit, bool skipDisabled) override
    {
        // Returns null if memory runs out, where a plain new would throw. The iterator isn't
        // recorded here, so it belongs to the receiver.
        return new (std::nothrow) CallerListIter(unit, skipDisabled);
    }
    ICallerCalleeListIter* GetCalleeListIter(Gexon* unit, bool skipDisabled) override
    {
        return new (std::nothrow) CalleeListIter(unit, skipDisabled);
    }
    void PxCallerDone(DataSpace* dataSpace, bool wasReset) override { Component<IAppServerExec>::Get().PxCallerDone(dataSpace, wasReset); }
    void ResetPxCaller(DataSpace* dataSpace) override { Component<IAppServerExec>::Get().ResetPxCaller(dataSpace); }

    LinkObjWatcher* GetLinkObjWatcherForKQ(OrNull<Gexon*> unit) override
    {
        // Null means either no unit or no memory. The receiver owns the watcher and returns it
        // through DeleteLinkObjWatcher, which also takes null.
        return unit ? new (std::nothrow) LinkObjWatcher(unit->m_linkObj) : nullptr;
    }
    void DeleteLinkObjWatcher(OrNull<LinkObjWatcher*> watcher) override { delete watcher; }
    Gexon* WatchedKQ(OrNull<const LinkObjWatcher*> watcher) override
    {
        // The unit is looked up from the watched object at each call, so a caller can keep the
        // watcher instead of a pointer to the unit. The result is null if there is no watcher or
        // it has no object.
        const LinkObj* const object = watcher ? watcher->Get() : nullptr;
        return object ? Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(object) : nullptr;
    }
};

}  // namespace

IExecKQ* GetExecKQ()
{
    // constinit makes the compiler reject an object that needs initialization at run time, so the
    // first call needs no setup and the order of static initialization doesn't matter. Callers
    // share this object and must not delete it.
    static constinit ExecKQ units;
    return &units;
}
