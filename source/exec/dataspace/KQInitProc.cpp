// A data space's first preparation for running: the header learns from the initialisation block where everything is.
//
// The block comes from a file. So each table that it names is checked to lie in the data space before anybody uses it; a
// unit whose tables don't is marked bad, and its data space stays uninitialised.
#include "context/IKQExecutionState.h"
#include "components/IProbeRuntime.h"
#include "core/DebugStream.h"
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
    int32_t CodeSize() const { return AlignedBlockRecordSize(m_state ? m_state->CodeBlock() : nullptr); }
    bool HasBlock() const { return DSOffsetInBounds(m_header->owner, sizeof(DSHeader), sizeof(DSInit)); }

    // The offset of a type-map entry with room for so many records; 0: there are none, or the block is damaged.
    int32_t Locate(int32_t place, int32_t count, int32_t recordSize);
    int32_t Locate(const DSTableKind& kind) { return Locate(m_init->*kind.place, m_init->*kind.count, kind.recordSize); }
    void Claim(int32_t offset, int32_t size);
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
    bool NamesCodeOutside(const FPDCOInfoTableEntry& element) const;
    MgErr PrepareElement(FPDCOInfoTableEntry* element);
    bool PointSlotAtValue(const FPDCOInfoTableEntry* element);
    void PrepareQElements();

    DSHeader* m_header;
    DSInit* m_init;
    Gexon* m_unit;
    IKQExecutionState* m_state;
    bool m_isDamaged = false;
    std::array<DSRange, 12> m_tables{{{0, int32_t(sizeof(DSHeader) + sizeof(DSInit))}}};  // more than there are kinds of them
    size_t m_tableCount = 1;
};

void PrepareQElement(QElement* clump, DSHeader* header, uint32_t index)
{
    // What the scheduler notes may have been saved or cloned with the rest, from the middle of a run.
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
    const MgErr debugErr = Component<IDebuggee>::Get().KQInitProcStage(m_header, m_init);
    m_isDamaged |= debugErr == kArgErr;
    m_header->isSubroutine = IsSubroutineKQ(m_header);
    FindNodeFlags();
    FindAfterProbes();
    FindCode();
    FindElements();
    FindListH();
    FindLists();
    FindClumps();
    FindProfilerResults();
    MgErr err = m_isDamaged ? kMemErr : debugErr ? debugErr : PrepareElements();
    if (!err)
        BuildParamTable();
    if (m_isDamaged) {
        SetCompiledBad(m_header);
        err = kMemErr;
    }
    if (err) {
        Component<IDebuggee>::Get().KQDisposeProcStage(m_header);
        return err;
    }
    m_header->hookFlags = 0;
    DSRecalcNeedsDebugCheck(m_header);
    PrepareQElements();
    m_header->subKQCallClass = GetSubKQCallClass(m_header);
    m_header->initialized = 1;
    TellObservers(&IExecutionObserver::NormalKQInit, m_header);
    return kNoErr;
}

int32_t KQInitializer::Locate(int32_t place, int32_t count, int32_t recordSize)
{
    const int32_t offset = DSLocateTable(m_header, place, count, recordSize);
    m_isDamaged |= count && !offset;
    if (offset)
        Claim(offset, count * recordSize);
    return offset;
}

// Each table is written in its own way: one that lies over another would change what was found sound there.
void KQInitializer::Claim(int32_t offset, int32_t size)
{
    const DSRange table{offset, offset + size};
    m_isDamaged |= std::ranges::any_of(m_tables, [&](const DSRange& other) { return table.Overlaps(other); });
    m_tables[m_tableCount++] = table;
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
    if (m_header->afterProbeCount && !m_isDamaged && probes.IsAfterProbesOn(m_unit) && probes.EnableAfterProbes(m_unit) != kNoErr)
        probes.AfterProbesOff(m_unit);
}

void KQInitializer::FindCode()
{
    m_header->entryAddress = nullptr;
    if (!m_header->codeBase)
        return;
    const int32_t size = CodeSize();
    for (const int32_t offset : {m_init->entryCode, m_init->resumeCode, m_init->retryCode})
        m_isDamaged |= size && uint32_t(offset) >= uint32_t(size);
    m_header->entryAddress = m_header->codeBase + m_init->entryCode;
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
    for (const List& list : lists)
        m_isDamaged |= list.count < 0;
    const int64_t total = WordsOfLists(*m_init);
    m_isDamaged |= m_init->copyOutCountD < 0 || m_init->copyOutCountD > m_init->countD || total > INT32_MAX;
    int32_t next = m_isDamaged ? 0 : Locate(m_init->listsPlace, int32_t(total), 4);
    if (!m_isDamaged) {
        for (const List& list : lists) {
            *list.start = list.count ? next : 0;
            next += list.count * 4;
        }
        m_init->cleared[0] = m_init->cleared[1] = 0;
    }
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
    const int32_t size = sizeof(KQParamTable) + known * int32_t(sizeof(KQParam));
    m_init->paramTable = Locate(m_init->paramTablePlace, 1, size);
    if (m_isDamaged)
        return;
    KQParamTable* const table = m_header->paramTable = DSDatum<KQParamTable>(m_header, m_init->paramTable);
    table->tag = kKQParamTableTag;
    table->count = count;
    table->next = nullptr;
    table->unit = m_unit;
    for (int32_t position = 0; position < known; position++)
        FillParam(&table->Params()[position], position);
}

// The element whose value the parameter is; null: none.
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
        m_isDamaged |= !InitFPDCOInfoEntry(m_header, &elements[i]) || NamesCodeOutside(elements[i]);
    if (m_isDamaged) {
        m_header->fpElementTable = 0;  // no status record can be trusted
        return kMemErr;
    }
    for (int32_t i = 0; i < m_header->fpElementCount; i++)
        if (const MgErr err = PrepareElement(&elements[i]))
            return err;
    return kNoErr;
}

bool KQInitializer::NamesCodeOutside(const FPDCOInfoTableEntry& element) const
{
    const uint32_t size = CodeSize();
    const auto isOutside = [=](int32_t offset) { return size && uint32_t(offset) >= size; };
    return isOutside(element.toOperateHook) || isOutside(element.fromOperateHook) ||
           (element.copyProcIdx == kCustomCopyProc && isOutside(element.customCopyOffset));
}

MgErr KQInitializer::PrepareElement(FPDCOInfoTableEntry* element)
{
    FPDCOStatus* const status = DSFPStatus(m_header, element);
    status->lock = 0;  // it may have been saved or cloned while somebody held it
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

// False: the code doesn't find the element's value through a pointer.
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

int32_t GetSubKQCallClass(DSHeader* header)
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
