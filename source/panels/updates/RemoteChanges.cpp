/*
 * Reduces, writes and carries out the changes that units exchange with their mirrors. For sending,
 * equal keys suggest that two changes may belong together; IsSameUpdate then finds repeats, and
 * JoinRunStates merges changes of the run state. WriteChange looks up the object and writes the
 * change in the form that ReceivedChanges reads back. On receipt, a change is read, checked
 * against the sender's rights, matched with its object, rid of parts that concern nobody, noted,
 * and committed last.
 */
#include "panels/updates/RemoteChanges.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "debugger/DebugMethods.h"
#include "debugger/KQDebugger.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "text/streams/BinDataWriter.h"
#include <algorithm>

using namespace fq::jq::remoteobject;

// Mixes the element into the method's number. The factor is odd, so two elements never give one
// product modulo 2^32: element 1 adds 0x9E3779B1, and element 2 adds 0x3C6EF362 after the
// overflow.
static uint32_t KeyOfElement(const RMethod& method)
{
    const auto* const change = dynamic_cast<const RemoteKQMethod*>(&method);
    return method.ID() + (change ? uint32_t(change->Arguments()[0]) * 0x9E3779B1 : 0);
}

// Returns which part of a unit's run state the method changes, or 0 if it changes something else. Two methods tell whether the unit is
// reserved, and give one result.
static uint32_t RunStateIn(const RMethod& method)
{
    switch (method.ID()) {
    case kKQIsReservedClearPrivate: return kKQIsReservedPrivate;
    case kSetKQExecStatePrivate:
    case kSetKQFreeRunPrivate:
    case kSetSubKQNotReservablePrivate:
    case kIncDecReservedCountPrivate:
    case kKQIsReservedPrivate:
    case kCallCleanupProcsPrivate:
    case kCallResetCleanupProcsPrivate: return method.ID();
    default: return 0;
    }
}

// Tests for emptiness first, because all_of is true for an empty list. A single method of another
// sort makes the whole transaction unfit for joining.
static bool IsRunState(OrNull<const RTransaction*> transaction)
{
    return transaction && !transaction->Methods().empty() && std::ranges::all_of(transaction->Methods(), [](const RMethod* method) { return RunStateIn(*method); });
}

// Adds up the relative changes of the reserved count: +1, +1 and -1 give 1. The cast relies on the
// method's number to tell its class.
static int32_t ChangeOfCount(const RTransaction& transaction)
{
    int32_t change = 0;
    for (const RMethod* method : transaction.Methods())
        if (method->ID() == kIncDecReservedCountPrivate)
            change += static_cast<const RemoteKQMethod*>(method)->Arguments()[0];
    return change;
}

// Counts are relative and are summed; for other parts of the run state, the newer change wins. For
// example, {count +1, state A} and {count -1, state B} become just {state B}.
CountedPtr<RTransaction> JoinRunStates(OrNull<const RTransaction*> queued, OrNull<const RTransaction*> newer)
{
    if (!IsRunState(queued) || !IsRunState(newer) || queued->ServerRef() != newer->ServerRef() || queued->Domain() != newer->Domain())
        return nullptr;
    CountedPtr<RTransaction> joined = new RTransaction(newer->Domain(), newer->TxID(), newer->ServerRef(), queued->LockUI() | newer->LockUI());
    if (const int32_t change = ChangeOfCount(*queued) + ChangeOfCount(*newer))
        joined->Add(new RemoteKQMethod(kIncDecReservedCountPrivate, {change}));
    // Compares parts of the state instead of method numbers, so a newer "is reserved" also
    // replaces a queued "clear reserved", and the reverse.
    const auto isChangedBy = [](const RTransaction& other, const RMethod& method) {
        return std::ranges::any_of(other.Methods(), [&](const RMethod* its) { return RunStateIn(*its) == RunStateIn(method); });
    };
    // What survives of the queued change goes in before the newer methods, which keeps their order
    // in time.
    for (const CountedPtr<RMethod>& method : queued->Methods())
        if (method->ID() != kIncDecReservedCountPrivate && !isChangedBy(*newer, *method))
            joined->Add(method.Get());
    for (const CountedPtr<RMethod>& method : newer->Methods())
        if (method->ID() != kIncDecReservedCountPrivate)
            joined->Add(method.Get());
    // Reached if, say, +1 and -1 were the only methods. The increment of 0 also keeps the result a
    // run state for IsRunState, which refuses empty transactions.
    if (joined->Methods().empty())  // an empty change is still sent, and a later one can be merged into it
        joined->Add(new RemoteKQMethod(kIncDecReservedCountPrivate, {0}));
    return joined;
}

uint32_t KeyOfUpdate(OrNull<const RTransaction*> transaction)
{
    // The methods don't enter this key, so any two run-state changes of one unit meet and can be
    // offered to JoinRunStates. Setting the lowest bit keeps the key apart from 0, which means "no
    // match".
    if (IsRunState(transaction))
        return transaction->ServerRef() | 1;
    if (!transaction || transaction->TxID() != kUpdateDCOValueRtxID || transaction->Methods().empty())
        return 0;
    // Only the first method counts, so equal keys are no proof: later methods may differ, and the
    // lowest bit of the mix is lost.
    return (KeyOfElement(*transaction->Methods().front()) ^ transaction->ServerRef()) | 1;
}

uint32_t KeyOfUpdate(uint32_t targetRef, OrNull<const AsyncMethod*> method)
{
    return method && method->ID() == kUpdateDCOFromExecData ? (KeyOfElement(*method) ^ targetRef) | 1 : 0;
}

bool IsSameUpdate(OrNull<const RTransaction*> queued, OrNull<const RTransaction*> newer)
{
    return queued && newer && queued->TxID() == kUpdateDCOValueRtxID && newer->TxID() == kUpdateDCOValueRtxID && *queued == *newer;
}

// The targets aren't visible here. The caller must know that both methods go to the same object,
// which equal keys alone don't show.
bool IsSameUpdate(OrNull<const AsyncMethod*> queued, OrNull<const AsyncMethod*> newer)
{
    return queued && newer && queued->ID() == kUpdateDCOFromExecData && *queued == *newer;
}

RemoteObj* WriteChange(BinDataWriter& writer, const RTransaction& transaction, OrNull<const RChannel*> channel)
{
    // The lookup may give null. The change is written all the same, and the caller learns from the
    // result that the object is gone.
    RemoteObj* const object = RemoteObj::Find(transaction.ServerRef(), transaction.Domain());
    transaction.Flatten(writer, object, channel);
    return object;
}

RemoteObj* WriteChange(BinDataWriter& writer, uint32_t targetRef, const AsyncMethod& method, const JQContext* context,
                       OrNull<const RChannel*> channel)
{
    RemoteObj* const object = RemoteObj::Find(targetRef, reinterpret_cast<uint32_t>(context));
    // The target precedes the method because TakeMethod reads them in this order.
    writer.WriteU32(targetRef);
    method.Serialize(writer, object, channel);
    return object;
}

bool IsValue(const RMethod& method, int32_t* element)
{
    const bool hasOne = method.ID() == kUpdateDCOFromOpData || method.ID() == kUpdateDCOFromExecData;
    // The number alone isn't enough: a method of another class has no arguments to read here, so
    // it counts as no value, and the element becomes 0.
    const auto* const change = hasOne ? dynamic_cast<const RemoteKQMethod*>(&method) : nullptr;
    *element = change ? change->Arguments()[0] : 0;
    return change;
}

// Keeps the unit's own run state, because hosts and debuggers can claim that a unit is reserved or unusable.
static void KeepOwnState(RemoteObj* object, const RMethod& method)
{
    // The suspend-on-call method is named separately because RunStateIn doesn't count it as run
    // state. Mirrors are left alone; only the engine's own unit has a state to keep.
    const auto* const unit = RunStateIn(method) || method.ID() == kSetSuspendOnCallPrivate ? dynamic_cast<const RemoteKQObj*>(object) : nullptr;
    if (unit && unit->IsServer())
        KeepOwnStateOf(unit->OwnerKQ());
}

// Call before the change is committed, as both callers do, so that the unit's own state is kept
// before the sender's claim arrives. If there is a filter, that step is skipped, and the filter
// alone decides which methods get this far.
void ReceivedChanges::Note(uint32_t ref, RemoteObj* object, const RMethod& method)
{
    if (!m_maySend)
        KeepOwnState(object, method);
    if (int32_t element; IsValue(method, &element))
        m_values.push_back({ref, element});
}

// Accepts marks in a running unit only from a connection that observes the unit's debugger: the marks of others would remain after they
// disconnect.
static bool MayChange(OrNull<RemoteObj*> object, RChannel& channel)
{
    return !object || !object->IsServer() || !object->InheritsFrom(ISetDebuggerState::kType) || object->ObservedByRChannel(&channel);
}

// Returns whether a change must be dropped, because other clients would be told of it, too: a value for an element that the unit doesn't
// have, or the end of a clump's wait, since only this engine knows which clumps wait.
static bool IsForNobody(const RMethod& method, OrNull<RemoteObj*> object)
{
    if (method.ID() == kEnQPendingNode)
        return object && object->IsServer();
    int32_t element;
    const auto* const unit = IsValue(method, &element) ? dynamic_cast<const RemoteKQObj*>(object) : nullptr;
    DataSpace* const dataSpace = unit && unit->IsServer() ? unit->DataBlock() : nullptr;
    // Without a data space of our own, the element can't be checked, so the value passes.
    if (!dataSpace || DSFPElement(dataSpace->Header(), element))
        return false;
    DBG_REPORT(kDWarnInternal, "a value was refused: there is no element " << element);
    return true;
}

static void DropWhatIsForNobody(CountedPtr<RTransaction>* transaction, OrNull<RemoteObj*> object)
{
    // This reference is into the transaction that the last statement replaces, so it must not be
    // used after that.
    const RTransaction& all = **transaction;
    const auto isForNobody = [&](const CountedPtr<RMethod>& method) { return IsForNobody(*method, object); };
    // Usually nothing is dropped, and then the transaction stays as it is, without a copy.
    if (std::ranges::none_of(all.Methods(), isForNobody))
        return;
    CountedPtr<RTransaction> kept = new RTransaction(all.Domain(), all.TxID(), all.ServerRef(), all.LockUI());
    for (const CountedPtr<RMethod>& method : all.Methods())
        if (!isForNobody(method))
            kept->Add(method.Get());
    *transaction = kept;
}

MgErr ReceivedChanges::TakeTransaction()
{
    static const bool hasOneChannel = ReadSetting("RemoteObjHasOneRemoteChannel");
    CallReturned result;
    // This path notes nothing, so Values() stays empty for such changes. It is closed to senders
    // with a filter, because their methods must be looked at first.
    if (hasOneChannel && !m_maySend)
        return RTransaction::ExecuteFlattened(m_domain, m_reader, nullptr, &result);
    CountedPtr<RTransaction> transaction;
    if (const MgErr err = RTransaction::UnFlatten(m_domain, m_reader, &transaction))
        return err;
    if (transaction->Methods().empty())
        return kNoErr;
    // One forbidden method refuses the whole transaction, before any part of it takes effect.
    if (m_maySend && !std::ranges::all_of(transaction->Methods(), [this](const CountedPtr<RMethod>& method) { return m_maySend(*method); }))
        return kForbiddenErr;
    RemoteObj* const object = RemoteObj::Find(transaction->ServerRef(), m_domain);
    if (!MayChange(object, m_channel))
        return kArgErr;
    DropWhatIsForNobody(&transaction, object);
    for (const RMethod* method : transaction->Methods())
        Note(transaction->ServerRef(), object, *method);
    // If every method was dropped, that is a success with nothing to commit, not an error of the
    // sender.
    return transaction->Methods().empty() ? kNoErr : m_channel.ReceiveCommit(*transaction, m_channel.GetSelfRef());
}

MgErr ReceivedChanges::TakeMethod()
{
    const uint32_t target = m_reader.ReadU32();
    CountedPtr<RMethod> method;
    if (MgErr err = RMethodDeSerializers::QueryUnFlatten(m_reader, &method))
        return err;
    if (m_maySend && !m_maySend(*method))
        return kForbiddenErr;
    // Only asynchronous methods are accepted in this form; for others the lookup is skipped, and
    // the result below is kArgErr.
    const auto* const async = dynamic_cast<const AsyncMethod*>(method.Get());
    RemoteObj* const object = async ? RemoteObj::Find(target, m_domain) : nullptr;
    if (!MayChange(object, m_channel))
        return kArgErr;
    // A missing object isn't an error, since it may have been deleted while the message was on its
    // way.
    if (!object || IsForNobody(*async, object))
        return async ? kNoErr : kArgErr;
    Note(target, object, *async);
    object->Commit(*async, m_channel.GetSelfRef());
    return kNoErr;
}
