/*
 * Sets up, chains and frees the data spaces in which a unit and its clones run. The first data
 * space of a unit heads a chain; those of its clones hang behind it and borrow its procedures and
 * code base, so only the first may dispose of them. InitDataSpace fills in a header and links it,
 * and DisposeDataSpace undoes this: it waits until the data space is quiet, takes it out of the
 * chain and the link graph, and ends in FreeDataSpaceObject. The order matters in both directions,
 * because a data space that is initialised copies from the first one and a data space that goes
 * must no longer be reachable through it.
 */
#include "units/KQDataSpace.h"
#include "components/IContextProfiler.h"
#include "components/IKQLinkerCallbacks.h"
#include "core/JQExcept.h"
#include "core/signals/Occurrence.h"
#include "exec/calls/ResetList.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpaceChain.h"
#include "exec/interfaces/IJQManager.h"
#include "exec/systems/ESystem.h"
#include "linker/close/CloseOperation.h"
#include "types/kinds/containers/TDBlock.h"
#include "units/clones/ClonePool.h"
#include "units/Gexon.h"
#include "units/graph/DSLinkObj.h"
#include "units/KQImports.h"
#include "units/KQReservation.h"

constexpr int32_t kDataSpaceAlignment = 64;  // the size of the processor's cache lines

// Links the data space behind the first one of its original, whose code it runs.
static void ChainBehind(DataSpace* first, DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    DSHeader* const firstHeader = first->Header();
    // Inserts directly behind the first one and not at the end: with A -> B in the chain, adding C
    // gives A -> C -> B. The first data space therefore stays the head, and the cost doesn't grow
    // with the number of clones.
    header->nextClone = std::exchange(firstHeader->nextClone, dataSpace);
    if (header->nextClone)
        header->nextClone->m_previousClone = dataSpace;
    dataSpace->m_previousClone = first;
    header->cloneSource = first;
    header->procs = firstHeader->procs;
    header->codeBase = firstHeader->codeBase;
    // Replaces the entry that InitPriority has just chosen from the clone's own priority, so a
    // clone runs in the systems of its original. InitDataSpace has to call InitPriority before
    // ChainBehind for this reason.
    header->systemsOfPriority = firstHeader->systemsOfPriority;
    if (!header->procs)
        DBG_REPORT(kDWarn, "cloning an uninitialized DataSpace!");
}

// Code counts only if it was made for this platform; otherwise InitDataSpace leaves the code base
// alone.
static bool HasCode(const Gexon* unit)
{
    const AlignedBlock* code = unit->m_execution.codeBlock;
    return code && reinterpret_cast<const CodeEntry*>(code->data)->platform == kThisPlatform;
}

static void InitPriority(DSHeader* header, int32_t priority)
{
    constexpr int32_t kHighest = 5, kNormal = 1;
    // Accepts 0 to 5 and turns everything else into normal: 5 stays 5, but 6 and -1 both become 1.
    // The check comes before the narrowing to uint8_t, which would turn -1 into 255.
    header->priority = uint8_t(priority < 0 || priority > kHighest ? kNormal : priority);
    header->systemsOfPriority = ESystemIndexEntry(header->priority);
}

// The option to close the panel after a call also holds for a panel that only the caller asks for.
static uint8_t PanelFlagsOf(const Gexon* unit)
{
    return uint8_t((unit->m_persistFlags1 & kKQShowsPanelWhenCalled ? kPanelIsShown : 0) | (unit->m_persistFlags1 & kKQClosesPanelAfterCall ? kPanelOpens : 0) |
                   (unit->m_persistFlags2 & kKQClearsIndicators ? kPanelIsCleared : 0));
}

void UpdatePanelFlags(Gexon* unit)
{
    // Starting from the original, this reaches the data spaces of its clones too, and all of them
    // get the flags of the unit that was passed, not of their own unit.
    for (DataSpace* each = unit->m_execution.dataBlock; each; each = each->Header()->nextClone) {
        each->Header()->panelFlags = PanelFlagsOf(unit);
        DSRecalcNeedsDebugCheck(each->Header());
    }
}

// Initialises the panel state, which each data space has for itself, except for the second one of a proxy.
static void InitPanelState(DSHeader* header, Gexon* unit)
{
    header->panelFlags = PanelFlagsOf(unit);
    header->suspendOnCall = unit->m_persistFlags1 & kKQSuspendOnCall ? 1 : 0;
    header->fpHeapStatus = 0;
    header->panelUpdateLatch = header->wantsNewValues = unit->NeedsDSRecording();
}

static void InitLocks(DSHeader* header, Gexon* unit)
{
    const bool isSubroutine = bool(unit->m_persistFlags1 & kKQSubroutine);
    // There is no error to return here, so a failure is recorded in the unit itself, which then
    // counts as badly compiled.
    if (InitKQEntryRec(&header->entry, !isSubroutine, isSubroutine))
        unit->m_persistFlags1 |= kKQCompileBad;
    // FreeDataSpaceObject gives this occurrence back. A second call for the same data space would
    // lose the first one, which is why InitDataSpace makes the locks only the first time.
    header->panelActivity = int32_t(AllocOccur());
}

void InitDataSpace(DataSpace* dataSpace, DataSpaceInit mode)
{
    DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    Gexon* const unit = header ? header->unit : nullptr;
    if (!unit) {
        DBG_REPORT(kDWarn, "InitDataSpace: no ds/kq!");
        return;
    }
    const bool isFirstTime = mode != kInitUsedDataSpace;
    DataSpace* const main = unit->m_execution.dataBlock;
    // A proxy callee can have several data spaces of its own without being a clone; each one other
    // than the main one is chained and shares the main one's update queue.
    const bool isSecondOfProxy = unit->Kind() == kPxCalleeKQ && main && dataSpace != main;
    header->initPending = 1;
    header->initialized = 0;
    header->running = 0;
    header->owner = dataSpace;
    header->tag = kDSHeaderTag;

    InitPriority(header, unit->m_priority);
    // The first two cases take the code base from the head of the chain, so that one must have
    // been initialised before. A used data space is in the chain already and only refreshes its
    // code base, if the unit has code for this platform.
    if (isFirstTime && isSecondOfProxy)
        ChainBehind(main, dataSpace);
    else if (isFirstTime && unit->IsClone())
        ChainBehind(unit->GetOriginal()->m_execution.dataBlock, dataSpace);
    else if (HasCode(unit))
        header->codeBase = unit->m_execution.codeBlock->data;

    // Both data spaces now name the same queue. Unchain clears the pointer again, or
    // FreeDataSpaceObject would dispose of the queue twice.
    if (isSecondOfProxy)
        header->updateQueue = main->Header()->updateQueue;
    else
        InitPanelState(header, unit);
    if (isFirstTime)
        InitLocks(header, unit);
    // Comes last, because the check is worked out from the header that the steps above have filled
    // in.
    DSRecalcNeedsDebugCheck(header);
}

MgErr InitMinimalDataSpace(Gexon* unit)
{
    return CodeOf([&] {
        auto map = std::make_unique<DSTM>();
        OrThrow(map->IsInitialized() ? kNoErr : kMemErr);
        // The map has a single entry, a block as large as the header at offset 0, so the data
        // space consists of nothing else.
        OrThrow(map->AddEntry(TypeMapEntry(TDWAlignedBlock(sizeof(DSHeader), 4, nullptr).CheckIn(), 0)));
        MgErr err = kNoErr;
        DataSpace* const dataSpace = DataSpaceCreate(&err, unit, kDataSpaceAlignment, 0, map.get());
        OrThrow(err);
        // The unit is changed only after every step that can fail. On an error the map is freed by
        // its unique_ptr, and the unit keeps the data space and map that it had.
        unit->m_execution.dataBlock = dataSpace;
        unit->m_dstm = map.release();
    });
}

static void Unchain(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    // Closes the gap that the data space leaves: taking C out of A -> C -> B joins A and B in both
    // directions. Without a predecessor the neighbours stay untouched, as for a data space that
    // was never chained.
    DataSpace* const before = std::exchange(dataSpace->m_previousClone, nullptr);
    if (before)
        before->Header()->nextClone = header->nextClone;
    if (before && header->nextClone)
        header->nextClone->m_previousClone = before;
    header->nextClone = header->cloneSource = nullptr;
    header->procs = nullptr;  // the procedures belong to the first data space
    if (header->unit->Kind() == kPxCalleeKQ)
        header->updateQueue = nullptr;
}

// Removes the data space from the unit's references, which write their refees into the data spaces of clones, too.
static void LeaveReferences(OrNull<DataSpace*> first, DataSpace* dataSpace)
{
    auto* const object = first ? static_cast<DSLinkObj*>(Component<IKQLinkerCallbacks>::Get().GetLinkObj(first)) : nullptr;
    if (object && object->HasParallelDS(dataSpace))
        object->RemoveParallelDS(dataSpace);
}

static void RemoveLinkObjOf(OrNull<DataSpace*> dataSpace, Gexon* unit)
{
    LinkObj* const object = Component<IKQLinkerCallbacks>::Get().GetLinkObj(dataSpace);
    if (!object)
        return;
    // Has to live until RemoveRecurse is done. The unit becomes the principal object only if the
    // operation was started here; one that was already going on keeps its own.
    AutoCloseOperation closing;
    if (closing.Started() && unit->m_linkObj)
        LinkObj::CloseOperation::GCloseOp().SetPrincipalObject(unit->m_linkObj);
    object->RemoveRecurse();
}

static int32_t EventSpeaksOfDataSpace(const int32_t* event, void* dataSpace)
{
    return PurgeDSHeaderEvents(event, static_cast<DataSpace*>(dataSpace));
}

// Waits for callbacks that were to wake the unit: they may still be on their way back into its code.
static void WaitForCallbacks(const Gexon* unit)
{
    const AlignedBlock* const code = unit->m_execution.codeBlock;
    // Proxies are left out here, just as DisposeKQCore doesn't free their code block.
    if (code && unit->Kind() != kPxCallerKQ && unit->Kind() != kPxCalleeKQ)
        WaitForOccurCallbacksIn(code->data, uint32_t(code->size));
}

void DisposeDataSpace(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    Gexon* const unit = header->unit;
    Component<IFrontPanelExec>::Get().ProcessUpdateQueue(dataSpace, unit, 0);
    ResetDSRemove(dataSpace);
    // First the threads must leave the data space, then the callbacks must leave the unit's code.
    // Only after both can the event queue be emptied for good, since either could still post
    // something.
    WaitForDataSpaceIdle(header);
    WaitForCallbacks(unit);
    Component<IJQManager>::Get().WPurgeEvents(EventSpeaksOfDataSpace, dataSpace);  // also events that a clump posted as it ended
    CodeDisposeMsg(dataSpace);
    if (!header->typeMap)
        DBG_REPORT(kDWarn, "No typemap for dataspace");
    DataSpace* const first = unit->GetOriginal()->m_execution.dataBlock;
    // Only the head of the chain takes the clone pool with it. Any other data space must leave the
    // references and the chain first, or its neighbours would point to freed memory.
    if (dataSpace == first)
        DisposeClonePool(unit);
    else
        LeaveReferences(first, dataSpace), Unchain(dataSpace);
    RemoveLinkObjOf(dataSpace, unit);
    FreeDataSpaceObject(dataSpace);
}

void FreeDataSpaceObject(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    Gexon* const unit = header->unit;
    Component<IProbeRuntime>::Get().DisposeAfterProbeFields(dataSpace);
    Component<IProbeRuntime>::Get().DisposeProbeList(dataSpace);
    (void)Component<IContextProfiler>::Get().DisposeProfStats(dataSpace);
    Component<IAppServerExec>::Get().ForgetDSInKQRefList(dataSpace);
    ForgetReservations(header);
    ForgetReserved(dataSpace);
    if (header->panelActivity)
        DeallocOccur(uint32_t(std::exchange(header->panelActivity, 0)));
    // Proxies and remote panels don't own the procedures that their header names. For clones
    // Unchain has already set the pointer to null, so the shared procedures are disposed of once,
    // with the first data space.
    const bool ownsProcs = unit->Kind() != kPxCallerKQ && unit->Kind() != kPxCalleeKQ && !(unit->m_persistFlags2 & kKQRemotePanel);
    if (header->procs && ownsProcs)
        CodeDisposeCodePtrs(header);
    // Not true for the further data spaces of a proxy, whose unit goes on using its main one.
    if (dataSpace == unit->m_execution.dataBlock) {
        if (header->nextClone) {
            DBG_REPORT(kDWarnInternal, "Parallel Dataspaces not disposed");
            // The rest of the chain stays allocated, so it must at least not point back to the
            // data space that is about to go.
            header->nextClone->m_previousClone = nullptr;
        }
        unit->m_execution.dataBlock = nullptr;
        unit->m_execution.ForgetCharts();
    }
    if (header->updateQueue)
        Component<IFrontPanelExec>::Get().DisposeUpdateQueue(std::exchange(header->updateQueue, nullptr));
    DisposeKQEntryRec(&header->entry);
    // Must stay the last step, because everything above still reads the header.
    DataSpaceDispose(dataSpace);
}
