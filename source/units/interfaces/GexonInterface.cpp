/*
 * Gives code that knows only IGexon access to program units. The methods read a unit's fields
 * directly or pass the call on to the unit, to free functions or to the execution component. The
 * object has no state of its own, so one static instance serves all callers.
 */
#include "units/interfaces/GexonInterface.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "text/strings/PString.h"
#include "units/CallerCalleeIter.h"
#include "units/Gexon.h"
#include "units/instances/InstanceNames.h"
#include "units/KQDisposal.h"
#include "units/KQImports.h"

void KQDebugStringToPStr(OrNull<const Gexon*> unit, PStr text)
{
    // The stream only formats here. CToPStr then turns its C string into a Pascal string, whose
    // first byte is the length.
    DebugStream stream("", 0, "", kDPrintf);
    CToPStr((stream << unit).Text(), text);
}

namespace {

class GexonInterface final : public IGexon {
    JQContext* GetContext(const Gexon* unit) override { return unit->GetContext(); }
    IKQExecutionState* GetExecutionInterface(OrNull<Gexon*> unit) override { return unit ? &unit->m_execution : nullptr; }
    KQExecState GetKQExecState(const Gexon* unit) override { return unit->m_execution.GetKQExecState(); }
    // The leading :: selects the free function. Without it the method would call itself without
    // end.
    bool RunsItself(const Gexon* unit) override { return ::RunsItself(unit); }
    int16_t GetReservedCount(const Gexon* unit) override
    {
        return int16_t(unit->m_execution.reservedCount + unit->m_execution.reservedCount2);
    }
    int32_t CountKQRefs(const Gexon* unit) override
    {
        // The count comes back through the pointer, and the direct result isn't needed. The
        // const_cast only fits the parameter's type.
        int32_t count = 0;
        (void)Component<IAppServerExec>::Get().KQHasReferences(const_cast<Gexon*>(unit), &count);
        return count;
    }
    int32_t CountCallers(Gexon* unit) override { return CallerListIter(unit).CountKQs(); }
    void GetKQName(const Gexon* unit, PStr name) override
    {
        const ConstPStr text = unit->m_identity.GetDelimitedNamePStr();
        // A length of 0 makes the name empty, which is the result for a unit that has no name.
        name[0] = 0;
        if (text)
            PStrCpy(name, text);
    }
    void GetKQDebugString(OrNull<const Gexon*> unit, PStr text) override { KQDebugStringToPStr(unit, text); }
    Gexon* GetDataSpaceKQ(DataSpace* dataSpace) override { return dataSpace->Header()->unit; }

    Gexon* GetNextInstrument(const Gexon* unit) override { return unit->m_testSet.next; }
    Gexon* GetPreviousInstrument(const Gexon* unit) override { return unit->m_testSet.previous; }
    bool OnTestSetCheap(const Gexon* unit, OrNull<const Gexon*> first) override
    {
        // A unit without neighbours can only be in the set as its sole member, and is then also
        // the first. So `first` must come from the unit's own context. Nothing is walked, whatever
        // the size of the set.
        return unit->m_testSet.next || unit->m_testSet.previous || unit == first;
    }

    bool IsEmbeddedInstanceIdentity(const LinkIdentity& identity) override { return ::IsEmbeddedInstanceIdentity(identity); }
    bool InstanceMatchByName(const LinkIdentity& reference, const LinkIdentity& candidate, const LinkIdentity& refer) override
    {
        // The reference must have a plain name of one part that parses as an instance name. The
        // identity which that name gets under `refer` is computed last, after the simpler tests
        // have passed, and must equal the candidate's.
        const QualifiedName& name = reference.GetName();
        return name.GetNumParts() == 1 && ParseUniqueInstanceName(name.GetPart(0), nullptr, nullptr) &&
               ::IsEmbeddedInstanceIdentity(candidate) && ComputeInstanceIdentity(refer, name.GetPart(0)) == candidate;
    }
    void PhasedCloseDisconnectResetAndRemove(Gexon* unit, int32_t request) override
    {
        unit->PhasedCloseDisconnectResetAndRemove(request);
    }
};

}  // namespace

IGexon* GetGexonInterface()
{
    static constinit GexonInterface gexons;
    return &gexons;
}
