/*
 * Gives references a data space from which their unit can be called when no compiled code calls
 * it. AttachPxCaller finds or makes the proxy unit of the callee, adds a data space to it, and
 * ties that to the reference through a ProxyCallerAsyncRef in the header. The proxy's chain of
 * data spaces thus serves as the list of its users: when just the top-level one is left, the unit
 * is purged. PxCallerDone reports the end of a call to the ProxyCallerAsyncRef, and DetachPxCaller
 * undoes the attachment in the reverse direction, reference first.
 */
#include "server/proxy/PxCallers.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "links/dataspace/DSToDSLinkRef.h"
#include "server/proxy/ProxyCallerAsyncRef.h"
#include "server/refs/KQRef.h"
#include "server/refs/Opening.h"
#include "types/core/CallTypeMap.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/clones/ParallelDS.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQDataSpace.h"
#include "units/KQReservation.h"
#include "units/NewUnits.h"
#include <memory>

// -- The unit

static LinkIdentity ProxyIdentity(const Gexon* callee)
{
    // The last part of the callee's name gets a suffix: a callee with the parts Lib and Add has a
    // proxy with the parts Lib and Add.ProxyCaller. The callee's context is part of the identity,
    // so FindKQByIdentity finds the same proxy for later references.
    QualifiedName name = callee->m_identity.GetName();
    const std::string own = name.GetLastPart() + ".ProxyCaller";
    name.RemovePart(kListEnd);
    OrThrow(name.InsertPart(own, kListEnd));
    return LinkIdentity::LinkIdentityOrEmptyPath(name, callee->GetContext(), nullptr);
}

static void LinkToCallee(Gexon* unit, Gexon* callee)
{
    // Two links are needed: one between the units, with the callee's connector pane, and one from
    // callerWord in the proxy's data space. The second needs the data block, so Fill must have
    // created it before.
    MgErr err = kNoErr;
    (void)KQToKQLinkRef::Create(&err, callee->m_identity, static_cast<KQLinkObj*>(unit->m_linkObj), callee->GetCPTM(), kCallRef, false,
                                gNullJQGuid);
    OrThrow(err);
    DSLinkObj* const object = FindOrCreateDSLinkObj(&err, unit->m_execution.dataBlock, unit->m_identity);
    OrThrow(err);
    (void)DSToDSLinkRef::Create(&err, callee->m_identity, object, offsetof(DSHeader, callerWord), false);
    OrThrow(err);
}

static void Fill(Gexon* unit, Gexon* callee)
{
    constexpr int32_t kCacheLine = 64;
    unit->m_persistFlags2 |= kKQSystem | kKQVisible;
    // The pane must be set first, because the data space map below is built from it.
    unit->SetCPTM(callee->GetCPTM());
    MgErr err = kNoErr;
    std::unique_ptr<DSTM> map = CreateCallDSTM(TDRFunction(unit->GetCPTM()));
    OrThrow(map ? kNoErr : kMemErr);
    unit->m_execution.dataBlock = DataSpaceCreate(&err, unit, kCacheLine, 0, map.get());
    OrThrow(err);
    // The unit takes over the map only after the data space exists. If creation throws, the
    // unique_ptr still frees it.
    unit->m_dstm = map.release();
    InitDataSpace(unit->m_execution.dataBlock, kInitNewDataSpace);
    CodeInitCodePtrsMsg(unit->m_execution.dataBlock);
    LinkToCallee(unit, callee);
    OrThrow(CodeSetExecSystemMsg(unit->m_execution.dataBlock));
}

static MgErr FindOrMakeProxy(Gexon* callee, Gexon** unit)
{
    const LinkIdentity identity = ProxyIdentity(callee);
    *unit = FindKQByIdentity(identity);
    if (*unit && (*unit)->m_flags6 & kKQBeingDisposedOf)
        return kWrongStateErr;  // the main thread waits until the proxy's last calls have ended, and then deletes it
    // A unit of another kind can have the proxy's name; it must not be used as one.
    if (*unit)
        return (*unit)->Kind() == kPxCallerKQ ? kNoErr : kArgErr;
    *unit = NewKQCore(kPxCallerKQ, identity);
    if (!*unit)
        return kMemErr;
    // Fill throws at the first failure, and CodeOf turns that into an error code.
    const MgErr err = CodeOf([&] { Fill(*unit, callee); });
    (*unit)->m_flags4 |= kKQProxyMayGo;
    // A partly filled unit must not stay, or the next attempt would find it by name and take it
    // for a finished proxy. *unit must not be used after an error.
    if (err)
        (*unit)->Purge(0, 1);
    return err;
}

// -- Data spaces of proxy callers

static MgErr MakeClient(Gexon* callee, Gexon** unit, DataSpace** dataSpace)
{
    // This is checked before anything is made, so the error leaves nothing to undo.
    if (callee->m_instrState & kKQNotReady) {
        DBG_REPORT(kDPrintf, "PxCallerNew: subKQ (" << callee << ") needs to be recompiled!!");
        return kKQBadErr;
    }
    if (const MgErr err = FindOrMakeProxy(callee, unit))
        return err;
    *dataSpace = CreateParallelDS(*unit, nullptr, (*unit)->m_identity, 0, false);
    if (*dataSpace)
        return kNoErr;
    // Without clones no reference uses the proxy, so it is deleted again. If it has other data
    // spaces, it stays for them.
    if (!(*unit)->m_execution.dataBlock->Header()->nextClone)
        (*unit)->Purge(0, 1);
    return kMemErr;
}

// Deletes a data space of the proxy, and with the last one the proxy unit itself.
static void DisposeClient(Gexon* unit, DataSpace* dataSpace)
{
    // The caller clears this field first, as DetachPxCaller does; the data space doesn't delete
    // the object.
    if (dataSpace->Header()->proxyCallerRef)
        DBG_REPORT(kDWarn, "DisposePxCallerClient: pxRef is non-NULL!!!");
    DisposeParallelDS(dataSpace, nullptr);
    // With data spaces A and B after the top-level one, disposing of A leaves the unit, and
    // disposing of B purges it. If the unit is already being disposed of, it must not be purged a
    // second time.
    if (!unit->m_execution.dataBlock->Header()->nextClone && !(unit->m_flags6 & kKQBeingDisposedOf))
        unit->Purge(0, 1);
}

static ProxyCallerAsyncRef* AsyncRefOf(const DataSpace* dataSpace)
{
    return static_cast<ProxyCallerAsyncRef*>(dataSpace->Header()->proxyCallerRef);
}

// Returns null if no reference uses the proxy.
static const ProxyCallerAsyncRef* AnyAsyncRefOf(const Gexon* unit)
{
    // The top-level data space gets no ProxyCallerAsyncRef from AttachPxCaller, so the search
    // normally ends at a clone or runs off the chain.
    const DataSpace* each = unit->m_execution.dataBlock;
    while (each && !AsyncRefOf(each))
        each = each->Header()->nextClone;
    return each ? AsyncRefOf(each) : nullptr;
}

// -- References

MgErr AttachPxCaller(KQRef* ref)
{
    Gexon* unit = nullptr;
    DataSpace* dataSpace = nullptr;
    if (const MgErr err = CodeOf([&] { return MakeClient(ref->targetKQ, &unit, &dataSpace); }))
        return err;
    const MgErr err = CodeOf([&] {
        // The new data space has no object of its own at this point, so the search gives that of
        // another reference, or null for the first one.
        dataSpace->Header()->proxyCallerRef = new ProxyCallerAsyncRef(ref->app, ref->selfRef, dataSpace, AnyAsyncRefOf(unit));
    });
    // The reference hasn't been changed yet, so removing the data space undoes everything.
    if (err) {
        DisposeClient(unit, dataSpace);
        return err;
    }
    // The slow work is done by now. The lock covers just the fields that other threads read, such
    // as proxyCaller in IsPxCalled.
    const ThMutexHolder holder(gKQRefMutex);
    ref->proxyArgument = unit;
    ref->proxyCaller = dataSpace;
    ref->targetDS.SetProxyCaller(dataSpace, ref->targetKQ);
    return kNoErr;
}

static bool IsCalling(OrNull<const DataSpace*> proxyCaller)
{
    const ProxyCallerAsyncRef* const async = proxyCaller ? AsyncRefOf(proxyCaller) : nullptr;
    return async && async->Stage() == ProxyCallerAsyncRef::kNNRunning;
}

bool IsPxCalling(const KQRef* ref) { return IsCalling(ref->proxyCaller); }
bool IsPxCalled(const KQRef* ref) { return ref->proxyCaller && AsyncRefOf(ref->proxyCaller) && AsyncRefOf(ref->proxyCaller)->IsCalled(); }

void DetachPxCaller(KQRef* ref)
{
    DataSpace* const dataSpace = ref->proxyCaller;
    Gexon* const unit = static_cast<Gexon*>(ref->proxyArgument);
    // A reference without a proxy caller is left as it is, so detaching twice does no harm.
    if (!dataSpace)
        return;
    // This owns the object until the function returns, so it is deleted after the data space that
    // pointed to it.
    const std::unique_ptr<ProxyCallerAsyncRef> async(AsyncRefOf(dataSpace));
    {
        // The reference lets go first. Once the lock is released, other threads can't reach the
        // data space through it, and it can be taken apart below.
        const ThMutexHolder holder(gKQRefMutex);
        ref->proxyArgument = nullptr;
        ref->proxyCaller = nullptr;
        // The reference goes back to the top-level data space of its unit.
        ref->targetDS = ref->targetKQ->m_execution.dataBlock;
    }
    GetKQReservationInterface()->ReserveUnreserveDS(dataSpace, false);
    // DisposeClient warns if this is still set.
    dataSpace->Header()->proxyCallerRef = nullptr;
    DisposeClient(unit, dataSpace);
}

void DetachAllFrom(Gexon* proxyCaller)
{
    // The numbers are collected first, because freeing the reservations deletes data spaces of the
    // chain that this loop follows.
    std::vector<uint32_t> refs;
    for (DataSpace* each = proxyCaller->m_execution.dataBlock; each; each = each->Header()->nextClone)
        if (const ProxyCallerAsyncRef* const async = AsyncRefOf(each))
            refs.push_back(async->Ref());
    // All runs are told to stop before the first wait, so they can end side by side and not one
    // after the other.
    StopRunsOf(refs);
    for (const uint32_t ref : refs) {
        EndRunOf(ref);  // its data space is about to be deleted, so this waits however long it takes
        (void)KQRefSetRefReservation(ref, kKQRefFree);
    }
}

// -- Notifications from execution

void PxCallerDone(DataSpace* proxyCaller, bool wasReset)
{
    Gexon* const unit = proxyCaller->Header()->unit;
    ProxyCallerAsyncRef* const async = AsyncRefOf(proxyCaller);
    // Only the number is kept for the last step, which therefore needs neither the data space nor
    // the object. It is 0 if no reference is attached.
    const uint32_t ref = async ? async->Ref() : 0;
    // This must come before the check below, or the call that just ended would still count as
    // running.
    if (async)
        (void)async->TransitionTo(wasReset ? ProxyCallerAsyncRef::kKQRefDoneReset : ProxyCallerAsyncRef::kKQRefDoneSuccessful, kNoErr, "");
    // The references share the unit, so it becomes idle only when none of them is running it.
    if (const ProxyCallerAsyncRef* const any = AnyAsyncRefOf(unit); !any || !any->IsUnitRunning())
        unit->SetExecState(kKQIdle, false);
    // This comes last, because a release that waited for the end of the call may now delete what
    // was used above.
    GoOnWithRelease(ref);
}

void ResetPxCaller(DataSpace* proxyCaller)
{
    const Gexon* const unit = proxyCaller->Header()->unit;
    // Calls run in the clones, so there is none to reset in the top-level data space.
    if (proxyCaller == unit->m_execution.dataBlock)
        DBG_REPORT(kDWarnInternal, "ResetPxCaller: on top level data space??? " << unit);
    else
        ContextResetDataSpace(proxyCaller, 0);
}
