#include "exec/debugging/Debuggee.h"
#include "components/IDebugger.h"
#include "components/IJQMain.h"
#include "components/IRTProtocol.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/Callers.h"
#include "exec/calls/Turns.h"
#include "exec/dataspace/DSTables.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/running/ExecEvents.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ExecObserver.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include <algorithm>
#include <new>

bool gNewStyleNodeDebug;

namespace {

// Indexes of the bytes in a node's entry of the data space's debug table.
enum EntryByte { kHilited, kStepTaken, kProbes = 4, kFlags, kStepPending };

constexpr int32_t kUnitNode = 1;                                        // this node stands for the whole unit

uint8_t* EntryOf(const DSHeader* header, int32_t node)  // returns null if there is no such node
{
    const bool exists = header->debugTable && node < header->debugNodeCount;
    return exists ? DSGetTableEntryByIdx(header->debugTable, node) : nullptr;
}

uint8_t Read(const uint8_t& byte) { return __atomic_load_n(&byte, __ATOMIC_RELAXED); }

NodeDebugFlags FlagsOf(const DSHeader* header, int32_t node)
{
    const uint8_t* const entry = EntryOf(header, node);
    return entry ? NodeDebugFlags(Read(entry[kFlags])) : kNodeUnmarked;
}

// Sets or clears flags atomically: the main thread sets break points while execution threads clear others.
void Change(uint8_t& byte, NodeDebugFlags mask, bool on)
{
    if (on)
        __atomic_fetch_or(&byte, mask, __ATOMIC_RELAXED);
    else
        __atomic_fetch_and(&byte, uint8_t(~mask), __ATOMIC_RELAXED);
}

IDebugger* DebuggerOf(const DSHeader* header) { return header->unit ? ExecUnits().GetDebugger(header->unit) : nullptr; }

uint32_t Word(const void* pointer) { return uint32_t(reinterpret_cast<uintptr_t>(pointer)); }

// The place from which a running unit was called.
struct CallSite {
    explicit CallSite(const DSHeader* header)
    {
        if (const QElement* const clump = GetCallingElement(header)) {
            caller = clump->dataSpace;
            call = CallOf(clump);
        }
    }
    int32_t Node() const { return call ? call->callerNode : 0; }
    bool IsWatched() const { return caller && FlagsOf(caller, Node()) & (kNodeStep | kNodeHilite); }

    DSHeader* caller = nullptr;
    KQParamTable* call = nullptr;
};

// Posts the start or end of a call as an event. The caller may be deleted before the event is handled, so the event
// names it by its number.
void PostSubKQCall(DSHeader* header, const CallSite& site, bool starts)
{
    const uint32_t callerID = site.caller ? ExecUnits().GetServerKQID(site.caller->unit) : 0;
    const uint32_t args[8] = {Word(header->unit), Word(header), callerID, uint32_t(site.Node()), starts};
    if (Component<IJQMain>::Get().PostUserEvent(kSubKQCallEvent, args, 1))
        DBG_REPORT(kDWarnInternal, "The debugger wasn't notified of a call, because memory is short");
}

// -- Before and after a node

constexpr NodeDebugFlags kBreaks[] = {kNodeTempBreak | kNodeBreak | kNodePauseLater,
                               kNodeTempBreak | kNodeSignalBreak | kNodeBreak | kNodePause};

// What a node's marks mean for a clump that has reached the node.
struct Stop {
    Stop(OrNull<uint8_t*> entry, const SStepArgs& args) : found(entry ? Read(entry[kFlags]) : 0)
    {
        if (args.stage == 2)
            After(entry);
        else
            Before(entry, args);
    }

    int32_t found;
    int32_t breaks = 0, step = 0, node = 0;
    bool pauses = false, stops = false;

private:
    void Before(uint8_t* entry, const SStepArgs& args)
    {
        breaks = found & kBreaks[args.stage];
        pauses = breaks || found & (kNodeStep | kNodeHilite);
        stops = breaks || found & kNodeStep;
        if (!stops)
            return;
        step = found & kNodeStep ? 1 : found & kBreaks[0];
        node = step ? args.nodeToReport : args.node;
        // The next clump that reaches the node would stop there, too.
        Change(entry[kFlags], NodeDebugFlags(found & (kNodeTempBreak | kNodePause | kNodePauseLater)), false);
    }

    // Called when the node has run: a break then happens at the beginning of the next node that wants it. If the
    // marks are cleared at this very moment, there is no break: otherwise it would be left over for the next
    // debugger.
    void After(uint8_t* entry)
    {
        pauses = found & kNodeHilite;
        for (auto marks = NodeDebugFlags(uint8_t(found)); marks & (kNodeTempBreak | kNodeSignalBreak | kNodePause);) {
            const auto later = ((marks & ~(kNodeTempBreak | kNodePause)) | kNodePauseLater);
            if (__atomic_compare_exchange_n(&entry[kFlags], &marks, later, true, __ATOMIC_RELAXED, __ATOMIC_RELAXED))
                return;
        }
    }
};

void ReportCaller(const CallSite& site)
{
    if (site.Node())
        DBG_REPORT(kDPrintf, "caller = " << DbgFmtPtr(site.caller->unit) << " caller nodeIdx = " << site.Node());
    else
        DBG_REPORT(kDPrintf, "caller = " << DbgFmtPtr(site.caller->unit) << " caller nodeIdx = NO INDEX PASSED");
}

// -- The initialisation block's tables

class TableFinder {
public:
    TableFinder(DSHeader* header, DSInit* init) : m_header(header), m_init(init) {}

    void Find()
    {
        m_header->debugNodeCount = m_header->startNodeCount = 0;
        m_header->debugTable = nullptr;
        m_header->startNodes = nullptr;
        if (m_init->startNodeCount)
            FindStartNodes();
        if (m_init->debugNodeCount)
            FindNodes();
    }

private:
    int32_t Locate(const DSTableKind& kind) { return DSLocateTable(m_header, m_init, kind); }

    void FindStartNodes()
    {
        m_init->startNodes = Locate(kStartNodes);
        m_header->startNodeCount = m_init->startNodeCount;
        m_header->startNodes = DSData(m_header, m_init->startNodes);
    }

    void FindNodes()
    {
        const int32_t count = m_init->debugNodeCount;
        m_init->debugTable = Locate(kDebugTable);
        const int32_t* const map = m_init->debugIndexPlace ? DSDatum<int32_t>(m_header, Locate(kDebugIndex)) : nullptr;
        m_header->debugTable = new (std::nothrow) DSTable{count, DSDatum<uint8_t[8]>(m_header, m_init->debugTable), map};
        m_header->debugNodeCount = m_header->debugTable ? count : 0;  // without memory for the table the unit can't be debugged
        const uint8_t ownProbes = m_header->probeUnits ? 1 : 0;
        // Marks that were saved or cloned with the data space belong to another debugger.
        for (int32_t node = 0; node < m_header->debugNodeCount; node++) {
            uint8_t* const entry = EntryOf(m_header, node);
            entry[kFlags] = 0;
            entry[kProbes] &= ownProbes;
        }
    }

    DSHeader* const m_header;
    DSInit* const m_init;
};

class Debuggee final : public IDebuggee {
public:
    void ChangeNodeDebugSettings(DSHeader* header, int32_t nodeOrAll, NodeDebugFlags flags, bool on) override
    {
        const int32_t count = header->debugNodeCount;
        if (nodeOrAll != -1 && (nodeOrAll < 1 || nodeOrAll >= count))
            return;
        const int32_t first = nodeOrAll == -1 ? 1 : nodeOrAll;
        for (int32_t i = first; i < (nodeOrAll == -1 ? count : nodeOrAll + 1); i++)
            Change(EntryOf(header, i)[kFlags], flags, on);
        if (first == kUnitNode)
            DSRecalcNeedsDebugCheck(header);
    }

    void ChangeTempBreakPoint(DSHeader* header, int32_t nodeOrAll, bool on) override
    {
        ChangeNodeDebugSettings(header, nodeOrAll, kNodeTempBreak, on);
    }

    void ChangeProbeFlag(DSHeader* header, int32_t node, uint8_t probeFlags, bool on) override
    {
        if (uint8_t* const entry = node > 0 ? EntryOf(header, node) : nullptr)
            Change(entry[kProbes], NodeDebugFlags(probeFlags), on);
    }

    uint8_t ProbeFlag(DSHeader* header, const SStepArgs* args) override
    {
        const uint8_t* const entry = EntryOf(header, args->node);
        return entry ? entry[kProbes] : 0;
    }

    NodeDebugFlags SStepFlag(DSHeader* header, int32_t node) override { return FlagsOf(header, node); }

    void SetNodeHState(DSHeader* header, int32_t node, uint8_t isHilited) override
    {
        if (gNewStyleNodeDebug)
            DBG_REPORT(kDWarnInternal, "In SetNodeHState with new-style node debugging, which shouldn't happen! Fix calling code.");
        if (uint8_t* const entry = EntryOf(header, node))
            entry[kHilited] = isHilited;
    }

    int32_t LoadSStepFlags(DSHeader* header, int32_t count, const uint8_t* flags) override
    {
        if (count != header->debugNodeCount) {
            DBG_REPORT(kDWarn, "dsp->nHiliteTableEntries == nNodes");
            return 0;
        }
        for (int32_t i = 0; i < count; i++)
            EntryOf(header, i)[kFlags] = flags[i];
        DSRecalcNeedsDebugCheck(header);
        return 0;
    }

    int32_t RemoveBreakPoints(DSHeader* header) override
    {
        int32_t breaks = 0;
        for (int32_t node = 1; node < header->debugNodeCount; node++)
            breaks += (FlagsOf(header, node) & kNodeBreak) != 0;
        return breaks;
    }

    void CopyHiliteTableInfo(DSHeader* clone, const DSHeader* source) override
    {
        for (int32_t node = 1; node < clone->debugNodeCount; node++)
            EntryOf(clone, node)[kFlags] = FlagsOf(source, node) & (kNodeSignalBreak | kNodeBreak);
    }

    void PrimeNodes(DSHeader* header, int32_t firstNodeOrAll, int32_t count) override
    {
        if (gNewStyleNodeDebug)
            return PrimeAllQElements(header, firstNodeOrAll);
        firstNodeOrAll = firstNodeOrAll == -1 ? 1 : std::max(firstNodeOrAll, 0);
        for (int32_t left = std::min(count, header->debugNodeCount - firstNodeOrAll); left > 0; left--)
            SetNodeHState(header, firstNodeOrAll++, 1);
    }

    void PrimeQElements(DSHeader* header, const std::set<int32_t>& clumpIndexes) override
    {
        if (!gNewStyleNodeDebug) {
            DBG_REPORT(kDWarnInternal, "This should never be called if !newStyleNodeDebug");
            return;
        }
        for (const int32_t index : clumpIndexes)
            if (QElement* const clump = QEFromIdx(header, index))
                clump->codeWords[0] = 0;
    }

    void SetOpenFPWhenSteppedIn(DSHeader* header, int32_t node) override
    {
        KQParamTable* call = header->paramTable;
        while (call && call->callerNode != node)
            call = call->next;
        if (call)
            ChangeWishes(call, kCallPausesAtStart, true);
    }

    void ForgetStepsInto(DSHeader* header) override
    {
        for (KQParamTable* call = header->paramTable; call; call = call->next)
            ChangeWishes(call, kCallPausesAtStart, false);
    }

    void SetTmpBreakPtAtCallerNIdx(DSHeader* header) override
    {
        Gexon* caller = nullptr;
        int32_t node = 0;
        if (IDebugger* const debugger = DebuggerOf(header); !debugger || !debugger->GetCallerNIdx(&caller, &node) || !caller)
            return;
        DSHeader* const calling = ExecUnits().KQType(caller) == kPxCallerKQ ? nullptr : ExecUnits().GetDSHeader(caller);
        if (calling)
            ChangeTempBreakPoint(calling, node, true);
    }

    int32_t Fire(DSHeader* header, uint32_t index) override
    {
        QElement* const clump = QEFromIdx(header, index);
        if (!clump) {
            DBG_REPORT(kDWarn, "Debuggee::Start Invalid qeIndex = " << index);
            return 1;
        }
        if (Component<IRTProtocol>::Get().IsRemoteExecution(header))
            return 0;
        int32_t token = 0;
        TellObservers(&IExecutionObserver::PrepareToSuspendElement, clump, &token);
        if (clump->runner)
            EnqESystemRunQ(clump->runner->system, clump);
        else
            EnQRunQ(clump);
        TellObservers(&IExecutionObserver::SuspendElement, token);
        return 0;
    }

    bool GetCallerNIdx(DSHeader* header, OrNull<Gexon**> unit, OrNull<int32_t*> node) override { return ::GetCallerNIdx(header, unit, node); }

    void GetKQCallStack(DSHeader* header, std::vector<std::pair<uint32_t, int32_t>>& callers) override
    {
        for (CallSite site(header); site.caller; site = CallSite(site.caller))
            callers.emplace_back(ExecUnits().GetServerKQID(site.caller->unit), site.Node());
    }

    MgErr KQInitProcStage(DSHeader* header, DSInit* init) override
    {
        TableFinder(header, init).Find();
        IDebugger* const debugger = DebuggerOf(header);
        return debugger ? debugger->KQInitProcStage(init->debugNodeCount) : kNoErr;
    }

    void KQDisposeProcStage(DSHeader* header) override
    {
        header->debugNodeCount = 0;
        delete std::exchange(header->debugTable, nullptr);
    }

    void CodeResetStage(DSHeader* header) override
    {
        if (IDebugger* const debugger = DebuggerOf(header))
            debugger->ClearHiliteQueue();
    }

    void SubKQStartUpStage(DSHeader* header) override
    {
        const CallSite site(header);
        if (header->debugTable && site.call && site.call->flags & kCallPausesAtStart)
            PauseAtStart(header);
        if (!site.IsWatched() && !(FlagsOf(header, kUnitNode) & kNodeStep))
            return;
        DSSetHook(header, kHookSubKQStarted, true);
        PostSubKQCall(header, site, true);
    }

    void SubKQFinishStage(DSHeader* header) override
    {
        const CallSite site(header);
        const bool wasReported = header->callerRecord && site.Node() && header->hookFlags & kHookSubKQStarted;
        if (wasReported || site.IsWatched() || FlagsOf(header, kUnitNode) & kNodeStep)
            PostSubKQCall(header, site, false);
    }

    bool SingleNodeExec(QElement* clump, const SStepArgs* args) override;
    bool HighlightsAllKQs() override { return GetSetting("ExecHiliteTracing"); }

    void SStepCallStage(DSHeader* header, const SStepArgs* args) override
    {
        uint8_t* const entry = EntryOf(header, args->node);
        if (!entry || !entry[kStepPending])
            return;
        entry[kStepTaken] = 1;
        entry[kStepPending] = 0;
    }

    void SStepProbesCompleteStage(DSHeader* header, QElement* clump) override
    {
        const auto* const args = static_cast<const SStepArgs*>(clump->savedResumePoint);
        if (args->stage != 2 && args->nextCall && FlagsOf(header, args->nextCall) & (kNodeStep | kNodeHilite))
            ChangeWishes(DSDatum<KQParamTable>(header, args->callOffset), kCallOptionsAreNew, true);
    }

    void SStepCompleteStage(DSHeader* header, const SStepArgs* args) override
    {
        if (args->stage == 2 && header->unit)
            (void)Component<IJQMain>::Get().PostUserEvent(kStepDoneEvent, {Word(header->unit)}, 1);  // the event only updates the display
    }

private:
    static void PrimeAllQElements(DSHeader* header, int32_t first)
    {
        if (first != -1) {
            DBG_REPORT(kDWarnInternal, "This should never happen (remove this case if we use newStyleNodeDebug)");
            return;
        }
        for (uint32_t i = kQEGo; QElement* const clump = QEFromIdx(header, i); i++)
            clump->codeWords[0] = 0;
    }

    void PauseAtStart(DSHeader* header)
    {
        const auto* const nodes = static_cast<const int32_t*>(header->startNodes);
        for (int32_t i = 0; i < header->startNodeCount; i++)
            ChangeNodeDebugSettings(header, nodes[i], nodes[i] == kUnitNode ? kNodePauseLater : kNodeTempBreak, true);
        if (!header->startNodeCount)
            ChangeTempBreakPoint(header, kUnitNode, true);
    }
};

bool Debuggee::SingleNodeExec(QElement* clump, const SStepArgs* args)
{
    DSHeader* const header = clump->dataSpace;
    if (args->stage > 2) {
        DBG_REPORT(kDWarn, "SingleNodeExec() bad whenCalled value!!");
        return false;
    }
    IDebugger* const debugger = DebuggerOf(header);
    if (!debugger)
        return false;
    const Stop stop(EntryOf(header, args->node), *args);
    SingleNodeExecRec record = {header->unit, clump->index, stop.step, stop.found, stop.node, args, 0, 0, stop.stops, stop.breaks};
    if (stop.pauses) {
        if (EContext* const runner = GetCurrentECTX(); runner && args->stage != 2 && !GetPauseWord(runner))
            SetPauseWord(runner, 1);
        TellObservers(&IExecutionObserver::SuspendProfiling, clump);
        if (const CallSite site(header); site.caller) {
            ReportCaller(site);
            record.callerID = ExecUnits().GetServerKQID(site.caller->unit);
            record.callerNode = site.Node();
        }
    }
    TellObservers(&IExecutionObserver::EnqueuedElement, clump);
    if (stop.pauses)
        debugger->SingleNodeExecEvent(record);
    return stop.pauses;
}

}  // namespace

IDebuggee* GetDebuggee()
{
    static constinit Debuggee debuggee;
    return &debuggee;
}
