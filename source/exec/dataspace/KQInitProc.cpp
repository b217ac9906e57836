// Prepares a data space for its first run: the header learns from the initialisation block where everything lies.
//
// The block's offsets were checked when the unit was read, see TableCheck.h.
#include "context/IKQExecutionState.h"
#include "components/IProbeRuntime.h"
#include "core/DebugStream.h"
#include "exec/ClumpCode.h"
#include "exec/calls/SubKQCalls.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DSTables.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IDebuggee.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOCopy.h"
#include "exec/systems/ExecObserver.h"
#include <algorithm>
#include <array>
#include <cstring>

namespace {

class KQInitializer {
public:
    explicit KQInitializer(DSHeader* header)
        : m_header(header), m_init(DSInitBlock(header)), m_unit(header->unit), m_state(DSExecutionState(header))
    {
    }

    MgErr Initialize();

private:
    bool IsForOtherCode() const { return m_state && m_state->IsKQCompiledForDifferentCodeID(); }
    bool HasBlock() const { return DSOffsetInBounds(m_header->owner, sizeof(DSHeader), sizeof(DSInit)); }

    int32_t Locate(const DSTableKind& kind) { return DSLocateTable(m_header, m_init, kind); }
    template <class T> T* Table(int32_t* offset, const DSTableKind& kind)
    {
        *offset = Locate(kind);
        return *offset ? DSDatum<T>(m_header, *offset) : nullptr;
    }

    void FindNodeFlags();
    void FindAfterProbes();
    void FindCode();
    void FindElements();
    void FindListH();
    void FindLists();
    void FindClumps();
    void FindProfilerResults();
    void BuildParamTable();
    void FillParam(KQParam* param, int32_t position);
    const FPDCOInfoTableEntry* ElementOfParam(int32_t position);

    MgErr PrepareElements();
    MgErr PrepareElement(FPDCOInfoTableEntry* element);
    bool PointSlotAtValue(const FPDCOInfoTableEntry* element);
    void PrepareQElements();

    DSHeader* m_header;
    DSInit* m_init;
    Gexon* m_unit;
    IKQExecutionState* m_state;
};

void PrepareQElement(QElement* clump, DSHeader* header, uint32_t index)
{
    // The scheduler's notes in a clump may have been saved or cloned in the middle of a run.
    clump->link = nullptr;
    clump->runner = clump->waitingRunner = nullptr;
    clump->queuedLevel = clump->state = clump->isBeingStopped = 0;
    clump->dataSpace = header;
    clump->index = index;
    if (index >= kQECallee)
        clump->shortCount = 1;
}

MgErr KQInitializer::Initialize()
{
    if (!HasBlock()) {
        SetCompiledBad(m_header);
        return kMemErr;
    }
    m_header->initPending = 0;
    if (m_header->callerWord == 0)
        m_header->callerRecord = 1;
    MgErr err = Component<IDebuggee>::Get().KQInitProcStage(m_header, m_init);
    m_header->isSubroutine = IsSubroutineKQ(m_header);
    FindNodeFlags();
    FindAfterProbes();
    FindCode();
    FindElements();
    FindListH();
    FindLists();
    FindClumps();
    FindProfilerResults();
    if (!err)
        err = PrepareElements();
    if (err) {
        Component<IDebuggee>::Get().KQDisposeProcStage(m_header);
        return err;
    }
    BuildParamTable();
    m_header->hookFlags = 0;
    DSRecalcNeedsDebugCheck(m_header);
    PrepareQElements();
    m_header->subKQCallClass = GetSubKQCallClass(m_header);
    m_header->initialized = 1;
    TellObservers(&IExecutionObserver::NormalKQInit, m_header);
    return kNoErr;
}

void KQInitializer::FindNodeFlags()
{
    m_header->nodeFlagCount = m_init->nodeFlagCount;
    m_header->nodeFlags = nullptr;
    if (m_init->nodeFlagCount == 0)
        return;
    m_header->nodeFlags = Table<uint8_t>(&m_init->nodeFlags, kNodeFlags);
    if (m_header->nodeFlags)
        std::memset(m_header->nodeFlags, 1, m_init->nodeFlagCount);
}

void KQInitializer::FindAfterProbes()
{
    const bool any = m_init->afterProbes != 0;
    m_header->afterProbeCount = any ? m_init->afterProbeCount : 0;
    m_header->signals = nullptr;
    if (any) {
        m_init->afterProbes = Locate(kSignals);
        m_header->signals = DSDatum<DSSignal>(m_header, m_init->afterProbes);
    }
    m_header->afterProbeOffsets = nullptr;
    m_header->afterProbeBuffer = nullptr;
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    if (m_header->afterProbeCount && probes.IsAfterProbesOn(m_unit) && probes.EnableAfterProbes(m_unit) != kNoErr)
        probes.AfterProbesOff(m_unit);
}

// Stops a program that calls a global. It was compiled for a unit without terminals that had the global's name, and
// would wait for ever. The call ends when the stop has reached it.
static void* StopCallerOfGlobal(DSHeader* header, QElement*)
{
    QElement& own = header->entry.callee;
    if (!own.isBeingStopped) {
        DBG_REPORT(kDWarn, header->unit << " was called, but a global has no code to run");
        own.resumePoint = reinterpret_cast<void*>(Skidoodle);
        own.state = kQESuspended;
        NormalKQErrorStopProc(header, 0, kWrongKQKindErr, header->unit);
        return nullptr;
    }
    const QElement* const caller = KQExit(&header->entry);
    const bool goesOnHere = reinterpret_cast<uintptr_t>(caller) > 1;
    return goesOnHere ? caller->resumePoint : nullptr;
}

void KQInitializer::FindCode()
{
    m_header->entryAddress = m_header->codeBase ? m_header->codeBase + m_init->entryCode : nullptr;
    if (DSUnitKind(m_header) != kGlobalKQ || !m_header->procs)
        return;
    m_header->procs[kProcRun] = AsCodeProc(StopCallerOfGlobal);
    m_header->entryAddress = reinterpret_cast<void*>(Skidoodle);
}

void KQInitializer::FindElements()
{
    m_header->fpElementCount = m_init->fpElementCount;
    m_header->fpElementTable = m_init->fpElementTable =
        m_init->fpElementTablePlace < 0 ? 0 : Locate(kPanelElements);
}

void KQInitializer::FindListH()
{
    m_header->listHCount = m_init->countH;
    m_header->listH = m_init->listH = m_init->listHPlace < 0 ? 0 : Locate(kListH);
}

void KQInitializer::FindLists()
{
    struct List { int32_t count; int32_t* start; };
    const List lists[] = {
        {m_init->countA, &m_init->listA}, {m_init->countB, &m_init->listB}, {m_init->countC, &m_init->listC},
        {m_init->countD, &m_init->listD}, {m_init->countE, &m_init->listE}, {m_init->countF, &m_init->listF},
    };
    m_header->hasListA = m_init->countA != 0;
    m_header->hasListC = m_init->countC != 0;
    int32_t next = WordsOfLists(*m_init) ? m_header->typeMap->GetDSOffset(m_init->listsPlace) : 0;
    for (const List& list : lists) {
        *list.start = list.count ? next : 0;
        next += list.count * 4;
    }
    m_init->cleared[0] = m_init->cleared[1] = 0;
    if (m_init->charts)
        m_init->charts = Locate(kCharts);
    if (m_init->callOffsetsPlace >= 0)
        m_init->callOffsets = Locate(kCallOffsets);
}

void KQInitializer::FindClumps()
{
    m_header->clumpCount = m_init->clumpCount;
    m_header->clumps = nullptr;
    if (m_init->clumpCount)
        m_header->clumps = Table<QElement>(&m_init->clumps, kClumps);
}

void KQInitializer::FindProfilerResults()
{
    const bool any = m_init->profilerResultsPlace >= 0;
    m_header->profilerResultCount = any ? m_init->profilerResultCount : 0;
    m_header->profilerResults = nullptr;
    if (any)
        m_header->profilerResults = DSData(m_header, Locate(kProfilerResults));
}

// -- The call record

void KQInitializer::BuildParamTable()
{
    m_header->paramTable = nullptr;
    if (m_init->paramTable <= 0)
        return;
    const int32_t count = ExecUnits().CPTMNumParams(m_unit);
    int32_t known = 0;
    if (IsCallableKind(m_header) || DSUnitKind(m_header) == kPxCallerKQ || ExecUnits().IsADialogResourceKQ(m_unit)) {
        known = m_init->paramCount;
        if (known != count) {
            m_init->paramTable = -1;
            return;
        }
    }
    m_init->paramTable = m_header->typeMap->GetDSOffset(m_init->paramTablePlace);
    KQParamTable* const table = m_header->paramTable = DSDatum<KQParamTable>(m_header, m_init->paramTable);
    table->tag = kKQParamTableTag;
    table->count = count;
    table->next = nullptr;
    table->unit = m_unit;
    for (int32_t position = 0; position < known; position++)
        FillParam(&table->Params()[position], position);
}

// Returns the panel element whose value is the parameter; null if there is none.
const FPDCOInfoTableEntry* KQInitializer::ElementOfParam(int32_t position)
{
    const FPDCOInfoTableEntry* const element = DSFPElementOfConnector(m_header, position);
    if (!element || IsOwnParent(element))
        return element;
    const int32_t slot = element->flags & kFPDCOBoundSlot;
    const FPDCOInfoTableEntry* const parent = DSFPElementOfConnector(m_header, slot);
    if (!parent)
        DBG_REPORT(kDWarn, "WHY no dco with conNum #" << slot << "??");
    return parent;
}

void KQInitializer::FillParam(KQParam* param, int32_t position)
{
    const FPDCOInfoTableEntry* const element = ElementOfParam(position);
    param->value = element ? DSData(m_header, element->dataOffset) : nullptr;
    const uint32_t size = ExecUnits().CPTMParamDataSize(m_unit, position);
    param->size = size < kKQParamSizeUnknown ? size : uint32_t(kKQParamSizeUnknown);
    if (element && element->isConstant && IsOwnParent(element) && ExecUnits().IndicatorConstantsEnabled(m_unit))
        param->size |= kKQParamOwnParent;
}

// -- Panel elements

MgErr KQInitializer::PrepareElements()
{
    FPDCOInfoTableEntry* const elements = DSFPElements(m_header);
    if (!elements)
        return kNoErr;
    for (int32_t i = 0; i < m_header->fpElementCount; i++)
        InitFPDCOInfoEntry(m_header, &elements[i]);
    for (int32_t i = 0; i < m_header->fpElementCount; i++)
        if (const MgErr err = PrepareElement(&elements[i]))
            return err;
    return kNoErr;
}

MgErr KQInitializer::PrepareElement(FPDCOInfoTableEntry* element)
{
    FPDCOStatus* const status = DSFPStatus(m_header, element);
    status->lock = 0;  // it may have been saved or cloned while a thread held the lock
    if (ExecUnits().RemoteClientPanel(m_unit) || KQUsesDialogCodePtrs(m_header)) {
        if (element->copyProcIdx == kCustomCopyProc)
            element->copyProcIdx = 0;
        element->valueSlot = 0;
        status->isPanelClient = 1;
    }
    status->isIndicator = element->isIndicator != 0;
    const bool reachesValue = PointSlotAtValue(element);
    if (!m_header->isSubroutine || !reachesValue || element->opDataOffset == 0)
        return kNoErr;
    return NormalKQDCOCopyProcCore(m_header, element, DSData(m_header, element->dataOffset),
                                    DSData(m_header, OperateOffset(element)));
}

// Returns false if the code doesn't find the element's value through a pointer.
bool KQInitializer::PointSlotAtValue(const FPDCOInfoTableEntry* element)
{
    if (element->flags & kFPDCOBound || element->valueSlot <= 0 || IsForOtherCode() ||
        !(IsCallableKind(m_header) || DSUnitKind(m_header) == kPolyKQ))
        return false;
    void*& pointer = *DSDatum<void*>(m_header, element->valueSlot);
    if (element->isConstant && pointer)
        return true;
    pointer = DSData(m_header, element->arrayView ? element->arrayView : OperateOffset(element));
    if (element->arrayView && !element->isConstant)
        FillArrayView(m_header, element);
    return true;
}

// -- Queue elements

void KQInitializer::PrepareQElements()
{
    PrepareQElement(&m_header->goElement, m_header, kQEGo);
    PrepareQElement(&m_header->invariantElement, m_header, kQEInvariant);
    PrepareQElement(&m_header->entry.callee, m_header, kQECallee);
    m_header->invariantMayEnter = m_header->setByInit = 1;
    if (ExecUnits().RemoteClientPanel(m_unit) || IsForOtherCode())
        return;
    for (uint32_t i = 0; i < m_header->clumpCount; i++)
        PrepareQElement(&m_header->clumps[i], m_header, kQEFirstClump + i);
}

}  // namespace

MgErr NormalKQInitProc(DSHeader* header) { return header->initialized ? kNoErr : KQInitializer(header).Initialize(); }

int32_t NormalKQDisposeProc(DSHeader* header)
{
    if (!header->initialized)
        return 0;
    TellObservers(&IExecutionObserver::NormalKQDispose, header);
    header->initialized = 0;
    const IKQExecutionState* const state = DSExecutionState(header);
    const bool forOtherCode = state && state->IsKQCompiledForDifferentCodeID();
    for (int32_t i = 0; i < header->fpElementCount; i++) {
        const FPDCOInfoTableEntry* const element = DSFPElement(header, i);
        if (element && element->valueSlot > 0 && !forOtherCode)
            *DSDatum<void*>(header, element->valueSlot) = nullptr;
    }
    delete[] std::exchange(header->elementCleanups, nullptr);
    Component<IDebuggee>::Get().KQDisposeProcStage(header);
    Component<IProbeRuntime>::Get().DisposeAfterProbeFields(header->owner);
    return 0;
}

SubKQCallClass GetSubKQCallClass(DSHeader* header)
{
    if (!IsCallableKind(header))
        return kCallOther;
    const bool isSubroutine = IsSubroutineKQ(header);
    if (header->isReentrantInstance)
        return isSubroutine ? kCallReentrantSubroutine : kCallReentrant;
    if (IsPooledReentrantKQ(header))
        return kCallPooled;
    return isSubroutine ? kCallSerialSubroutine : kCallSerial;
}
