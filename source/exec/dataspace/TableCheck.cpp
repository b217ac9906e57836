#include "exec/dataspace/TableCheck.h"
#include "context/IKQExecutionState.h"
#include "exec/charts/ChartTransfer.h"
#include "exec/charts/StripChart.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DSTables.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/panel/DCOCopy.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDSubArray.h"
#include <algorithm>
#include <set>

namespace {

class TableCheck {
public:
    explicit TableCheck(DataSpace* dataSpace) : m_space(dataSpace), m_header(dataSpace->Header()), m_map(*m_header->typeMap), m_init(DSInitBlock(m_header)) {}

    std::string Find()
    {
        constexpr size_t kMostlyEnough = 32;
        m_claims.reserve(kMostlyEnough);
        // Each step relies on the steps before it.
        for (const auto step : {&TableCheck::CheckMap, &TableCheck::CheckStart, &TableCheck::CheckTables, &TableCheck::CheckCode, &TableCheck::CheckElements,
                                &TableCheck::CheckLists, &TableCheck::CheckWires, &TableCheck::CheckCharts, &TableCheck::CheckClaims})
            if ((this->*step)(); !m_misfit.empty())
                break;
        return m_misfit;
    }

private:
    void Expect(bool fits, const char* what)
    {
        if (!fits && m_misfit.empty())
            m_misfit = what;
    }
    void ExpectOfElement(bool fits, int32_t element, const char* what)
    {
        Expect(fits, what);
        if (!fits && m_misfit == what)
            m_misfit += " of panel element " + std::to_string(element);
    }
    bool IsEntry(int32_t index) const { return index > 0 && uint32_t(index) < m_map.GetSize(); }
    bool IsPlain(int32_t offset, int64_t size) const { return offset % 4 == 0 && IsPlainBlockAt(m_space, offset, size); }
    // Claims a range that nothing else may overlap.
    bool Claim(int32_t offset, int64_t size, const char* what, int32_t element = kNoElement)
    {
        const bool fits = IsPlain(offset, size);
        if (fits)
            m_claims.push_back({{offset, int32_t(offset + size)}, what, element, m_claims.size()});
        return fits;
    }
    // An output that uses the storage of an input.
    static bool SharesStorage(const FPDCOInfoTableEntry& element) { return element.flags & kFPDCOBound; }
    template <class T> std::span<T> Table(int32_t place, int32_t count) const
    {
        return count > 0 && IsEntry(place) ? std::span(DSDatum<T>(m_header, m_map.GetDSOffset(place)), count) : std::span<T>();
    }
    std::span<FPDCOInfoTableEntry> Elements() const { return Table<FPDCOInfoTableEntry>(m_init->fpElementTablePlace, m_init->fpElementCount); }

    bool IsAlignment(int32_t alignment) const;
    void CheckMap();
    void CheckStart();
    void CheckTables();
    void CheckCode();
    void CheckElements();
    void CheckRecord(const FPDCOInfoTableEntry& element);
    void CheckValues(const FPDCOInfoTableEntry& element);
    bool FitsTerminal(int32_t terminal, const TDR& type) const;
    void CheckLists();
    void CheckWires();
    void CheckCharts();
    bool IsChart(const ChartEntry& entry) const;
    void CheckClaims();

    static constexpr int32_t kNoElement = -1;
    struct PlaceClaim {
        DSRange range;
        const char* what;
        int32_t element;
        size_t number;
        bool isValue = false;  // a value of a panel element with its own type-map entry; other elements may use the same one
    };
    const PlaceClaim* FindOverlap() const;

    DataSpace* const m_space;
    DSHeader* const m_header;
    const DSTM& m_map;
    DSInit* const m_init;
    std::vector<PlaceClaim> m_claims;
    std::string m_misfit;
};

// Returns whether the number is a possible alignment. No datum can have a stricter alignment than the data space
// itself.
bool TableCheck::IsAlignment(int32_t alignment) const { return alignment <= int32_t(m_space->m_alignment) && !(alignment & (alignment - 1)); }

// Checks the type map. A panel's copies of a value lie in one record with it.
void TableCheck::CheckMap()
{
    for (uint32_t i = 1; i < m_map.GetSize(); i++) {
        const TypeMapEntry& entry = m_map.GetTME(i);
        const TDR type = entry.GetTD();
        Expect(!(entry.GetFlags() & kTMEOperateData) || TDRCluster(type).GetNumElts(), "the type map");
        // Check only types with data: others, such as those of connector panes, log a report when they are asked for
        // their alignment.
        Expect(!entry.HasStorage() || !type || IsAlignment(type.GetTDImpPtr()->GetAlignment(nullptr)), "the type map");
    }
}

// Checks the start block. Its place is fixed, but compilers describe it in different ways: as an array of numbers, or
// as a record.
void TableCheck::CheckStart()
{
    constexpr int32_t kEntry = 1, kBegin = sizeof(DSHeader);
    const TDR type = IsEntry(kEntry) ? m_map.GetTME(kEntry).GetTD() : TDR();
    const DSTableUse start{"the start block", kEntry, sizeof(DSInit)};
    Expect(HasRoomFor(m_map, start) && m_map.GetDSOffset(kEntry) == kBegin && !type.DataShapeOne(), start.name);
    const uint32_t flags = m_map.GetTME(kEntry).GetFlags();
    Expect(flags & kTMEWhole && !(flags & kTMENotSaved), start.name);  // otherwise the file would not contain the code's tables
    m_claims.push_back({{kBegin, kBegin + int32_t(start.size)}, start.name, kNoElement, m_claims.size()});
}

void TableCheck::CheckTables()
{
    for (const DSTableUse& table : TablesOf(m_header))
        Expect(HasRoomFor(m_map, table) && Claim(m_map.GetDSOffset(table.place), table.size, table.name), table.name);
    // If the block counts no clumps, the code has them in its own tables. Only subroutines may have none: they run in their callers' clumps.
    Expect(m_init->clumpCount || IsSubroutineKQ(m_header) || !HasRoomFor(m_map, {"", m_init->clumpsPlace, sizeof(QElement)}), "the clumps");
}

void TableCheck::CheckCode()
{
    const IKQExecutionState* const state = DSExecutionState(m_header);
    const uint32_t size = uint32_t(AlignedBlockRecordSize(state ? state->CodeBlock() : nullptr));
    const auto isInside = [=](int32_t offset) { return !size || uint32_t(offset) < size; };
    // -1 stands for none: not every unit can be suspended.
    const auto isInsideOrNone = [=](int32_t offset) { return offset == -1 || isInside(offset); };
    Expect(isInside(m_init->entryCode) && isInsideOrNone(m_init->resumeCode) && isInsideOrNone(m_init->retryCode), "the places in its code");
    const auto isRoutine = [=](int32_t offset) { return offset % 4 == 0 && offset >= int32_t(sizeof(CodeEntry)) && isInside(offset); };
    for (const FPDCOInfoTableEntry& element : Elements())
        ExpectOfElement((!element.toOperateHook || isRoutine(element.toOperateHook)) && (!element.fromOperateHook || isRoutine(element.fromOperateHook)) &&
                            (element.copyProcIdx != kCustomCopyProc || isRoutine(element.customCopyOffset)),
                        element.dcoIdx, "the routines");
}

// -- Panel elements

void TableCheck::CheckElements()
{
    int32_t number = 0;
    for (FPDCOInfoTableEntry& element : Elements()) {
        ExpectOfElement(element.dcoIdx == number, number, "the number");
        number++;
        CheckRecord(element);
        if (!m_misfit.empty())
            return;
        InitFPDCOInfoEntry(m_header, &element);
        CheckValues(element);
    }
}

// Checks an element's record, which begins with the status; the values follow.
void TableCheck::CheckRecord(const FPDCOInfoTableEntry& element)
{
    const auto isType = [&](int32_t index) { return index == -1 || IsEntry(index); };
    ExpectOfElement(IsEntry(element.tmi) && isType(element.valueTmi) && isType(element.opTmi), element.dcoIdx, "the types");
    if (!m_misfit.empty())
        return;
    const TDR type = m_map.GetTME(element.tmi).GetTD();
    const TDRCluster record(type);
    const bool hasStatus = record.GetNumElts() > 1 && record.GetEltTD(0).DataSize() >= int32_t(sizeof(FPDCOStatus)) && !record.GetEltTD(0).DataShapeOne();
    ExpectOfElement(hasStatus && element.statusOffset % 4 == 0 && HasDatumAt(m_space, element.statusOffset, type), element.dcoIdx, "the record");
    if (m_misfit.empty() && !SharesStorage(element))
        m_claims.push_back({{element.statusOffset, element.statusOffset + type.DataSize()}, "the record", element.dcoIdx, m_claims.size()});
}

void TableCheck::CheckValues(const FPDCOInfoTableEntry& element)
{
    const TDR type = DCOValueType(m_header, &element);
    const auto holds = [&](int32_t offset) { return HasDatumAt(m_space, offset, type); };
    ExpectOfElement(holds(element.dataOffset) && holds(element.transferOffset) && (!element.opDataOffset || holds(element.opDataOffset)),
                    element.dcoIdx, "the values");
    for (const int32_t entry : {element.valueTmi, element.opTmi})
        if (const int32_t begin = m_map.GetDSOffset(entry); entry > 0)
            m_claims.push_back({{begin, begin + type.DataSize()}, "the values", element.dcoIdx, m_claims.size(), true});
    ExpectOfElement(FitsDCOCopyRoutine(element.copyProcIdx, type), element.dcoIdx, "the copy routine");
    ExpectOfElement(element.connNum < 0 || FitsTerminal(element.connNum, type), element.dcoIdx, "the terminal");
    const auto fits = [&](int32_t offset, int64_t size, const char* what) {
        return SharesStorage(element) ? IsPlain(offset, size) : Claim(offset, size, what, element.dcoIdx);
    };
    ExpectOfElement(!element.valueSlot || fits(element.valueSlot, sizeof(void*), "the pointer"), element.dcoIdx, "the pointer");
    const int64_t viewSize = sizeof(void*) + element.nDims * sizeof(StridedDimension);
    const auto isView = [&] { return type.IsArrayOnly() && HasDatumAt(m_space, element.arrayView, TDRSubArray(TDRArrayBase(type))); };
    ExpectOfElement(!element.arrayView || isView() || (element.hdrSize && fits(element.arrayView, viewSize, "the array view")), element.dcoIdx, "the array view");
}

// Returns whether a terminal fits its type in the connector pane, by which callers pass their values. A unit whose
// code has another pane gets no call record, so it can't be called.
bool TableCheck::FitsTerminal(int32_t terminal, const TDR& type) const
{
    if (m_init->paramTable <= 0 || m_init->paramCount != ExecUnits().CPTMNumParams(m_header->unit))
        return true;
    const TDR* const pane = ExecUnits().GetCPTM(m_header->unit);
    const TDRFunction terminals(pane ? *pane : TDR());
    return uint32_t(terminal) < terminals.GetNumElts() && HasSameData(terminals.GetEltTD(terminal), type);
}

void TableCheck::CheckLists()
{
    const DSInit& init = *m_init;
    for (const int32_t count : {init.countA, init.countB, init.countC, init.countD, init.countE, init.countF})
        Expect(count >= 0, "the lists");
    Expect(init.copyOutCountD >= 0 && init.copyOutCountD <= init.countD, "the lists");
    if (!m_misfit.empty())
        return;
    const auto words = Table<const uint32_t>(init.listsPlace, int32_t(WordsOfLists(init)));
    if (words.empty())
        return;
    const auto elements = words.subspan(init.countA + init.countB, init.countC + init.countD + init.countE);
    for (const uint32_t entry : elements)
        Expect((entry & ~kConditionalElement) < Elements().size(), "the lists");
    // A run finds its first clumps through these pointers alone. Globals and subroutines never begin a run, and need
    // none.
    const bool runsByItself = IsCallableKind(m_header) && !IsSubroutineKQ(m_header);
    for (size_t i = init.countC + init.countD; runsByItself && m_misfit.empty() && i < elements.size(); i++)
        ExpectOfElement(Elements()[elements[i] & ~kConditionalElement].valueSlot > 0, int32_t(elements[i] & ~kConditionalElement), "the pointer");
}

// Checks the tables of wires, which only probes read. A wire whose value has another type than the data at its place isn't shown:
// compilers may keep a converted value in the memory of the former one.
void TableCheck::CheckWires()
{
    const auto isThere = [this](int32_t place, const TDR& type) {
        return type.DataShapeOne() ? HasDatumAt(m_space, place, type) : DSOffsetInBounds(m_space, place, type.DataSize());
    };
    for (DSSignal& signal : Table<DSSignal>(m_init->afterProbesPlace, m_init->afterProbes ? m_init->afterProbeCount : 0)) {
        if (!signal.storage)
            continue;
        const int32_t type = int32_t(signal.type & INT32_MAX), place = int32_t(signal.storage & kSignalOffset);
        const bool isPointer = signal.storage & kSignalIsPointer;
        if (!IsEntry(type) || !(isPointer ? IsPlain(place, sizeof(void*)) : isThere(place, m_map.GetTME(type).GetTD())))
            signal.storage = 0;
    }
}

// Returns whether the chart's record fits. Points are copied by the size that it names; 0 if the code learns that
// size only as it runs.
bool TableCheck::IsChart(const ChartEntry& entry) const
{
    const TDR record = IsEntry(entry.tmi) ? m_map.GetTME(entry.tmi).GetTD() : TDR();
    if (!record || entry.offset % 4 != 0 || record.DataSize() < int32_t(sizeof(StripChart)) || !HasDatumAt(m_space, entry.offset, record))
        return false;
    const int32_t eltSize = DSDatum<StripChart>(m_header, entry.offset)->eltSize;
    const TDR point = eltSize ? ArrayTDRFromHistoryTMI(&m_map, entry.tmi).GetEltTD() : TDR();
    return !point || eltSize == point.DataSize();
}

void TableCheck::CheckCharts()
{
    if (!m_init->charts)
        return;
    int32_t offset = m_map.GetDSOffset(m_init->chartsPlace);
    std::set<int32_t> drawn;
    for (int32_t i = 0; i < m_init->chartCount && m_misfit.empty(); i++) {
        auto* const group = DSDatum<ChartGroup>(m_header, offset);
        Expect(IsPlain(offset, sizeof(ChartGroup)) && group->count >= 0 && IsPlain(offset, group->Size()) &&
                   uint32_t(group->element) < Elements().size(), "the charts");
        for (int32_t chart = 0; m_misfit.empty() && chart < group->count; chart++)
            Expect(IsChart(group->Entries()[chart]), "the charts");
        if (m_misfit.empty() && group->count)
            drawn.insert(group->element);
        offset += m_misfit.empty() ? group->Size() : 0;
    }
    for (const FPDCOInfoTableEntry& element : Elements())
        Expect(!(element.displayFlags & kFPDCOHasCharts) || drawn.contains(element.dcoIdx), "the charts");
}

// Returns the newer of two claims that overlap; null if none do. The claims are sorted by their places.
const TableCheck::PlaceClaim* TableCheck::FindOverlap() const
{
    const PlaceClaim* longest[2] = {};  // the earlier claims that reach furthest: [0] of those that aren't values, [1] of values
    for (const PlaceClaim& claim : m_claims) {
        for (const PlaceClaim* const before : longest)
            if (before && before->range.Overlaps(claim.range) && !(before->isValue && claim.isValue))
                return before->number < claim.number ? &claim : before;
        const PlaceClaim*& its = longest[claim.isValue];
        if (!its || its->range.end < claim.range.end)
            its = &claim;
    }
    return nullptr;
}

// Checks that no tables overlap: each is written in its own way, and would damage another one that has already been
// checked.
void TableCheck::CheckClaims()
{
    std::ranges::sort(m_claims, {}, [](const PlaceClaim& claim) { return std::pair(claim.range.begin, claim.range.end); });
    const PlaceClaim* const later = FindOverlap();
    if (later && later->element == kNoElement)
        Expect(false, later->what);
    else if (later)
        ExpectOfElement(false, later->element, later->what);
}

}  // namespace

std::string FindMisfit(DataSpace* dataSpace) { return TableCheck(dataSpace).Find(); }
