/*
 * Turns the description of a unit into a type map, where an entry gives a record its type, flags
 * and place in the data space, and writes the bytes that the saved entries start with. The
 * constructor adds the entries in a fixed order and stores their indexes, which the lookup methods
 * later turn into offsets. WriteDefaults emits bare bytes that don't name their entry, so it must
 * follow the order in which the constructor added the saved entries. A change to one of the two
 * needs the same change to the other.
 */
#include "unitfile/Layout.h"
#include "core/ByteOrder.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/texts/TDPath.h"
#include "unitfile/Sizes.h"
#include "unitfile/VariableRecords.h"
#include <algorithm>

// Sizes of the engine's records, and entry flags of its type maps.
constexpr int32_t kHeaderSize = 516, kStartWords = 54, kElementSize = 76, kStatusSize = 12, kParameterWords = 9, kQueueElementSize = 64;
constexpr int32_t kReferenceSize = 12, kMeasuredSize = 32;
// WriteDefaults has bytes for an entry with kSavedWhole, and none for one with kPlain or with just
// kGivesMemoryBack.
enum {
    kPlain = 0, kSavedWhole = 1, kOperateData = 4, kAllValues = 0x10, kPanelValue = 0x20, kTransferValue = 0x40,
    kGivesMemoryBack = 0x80, kEventStructure = 0x100, kLacksFirst = 0x200,
};

static TDR Words(int32_t size) { return TDRAlignedBlock(size, 4); }

// If the unit has numbers, the record is made of unsigned 32-bit numbers; otherwise it is one
// block aligned to 4. Numbers round the size up to whole words, so 5 bytes become two of them.
TDR UnitLayout::Room(int32_t size) const
{
    constexpr int32_t kMostFields = 16;
    const int32_t words = (size + 3) / 4;
    if (!m_unit.hasNumbers || !words)
        return Words(size);
    // Up to 16 words become a cluster with one field each, and longer records a repeated block. A
    // record of 36 bytes has nine fields, while one of 76 bytes is a block of 19 numbers.
    if (words > kMostFields)
        return TDWRepeatedBlock(words, GetuL(), nullptr).CheckIn();
    TDWCluster record(nullptr);
    for (int32_t i = 0; i < words; i++)
        record << GetuL();
    return words == 1 ? GetuL() : TDR(TDRCluster(record));
}

// Returns the type of a terminal's record: a status record, the value, the value that panels show, and the value that panels set. If the
// values are stored elsewhere (isApart), the record has only the status and the value that panels show.
static TDR TerminalRecord(const TDR& value, bool isApart)
{
    // Terminal() looks up the offsets of the values by their position, so the status must stay
    // element 0.
    TDWCluster record(nullptr);
    record << Words(kStatusSize);
    for (int i = 0; i < (isApart ? 1 : 3); i++)
        record << value;
    return TDRCluster(record);
}

static int32_t RecordFlags(const PanelWays& panel)
{
    // Such a record saves nothing itself, because the saved value has an entry of its own.
    if (panel.isApart)
        return kPlain;
    // panel.saved is the index, so the order must match that enumeration. TimesInRecord has to
    // agree with the flags too, because it decides how many copies of the value are written.
    constexpr int32_t kFlags[] = {kOperateData, kTransferValue, kPanelValue, kAllValues, kOperateData | kLacksFirst};
    return kFlags[panel.saved];
}

// The connector pane has the names of the terminals with a connector, so only the records of other terminals need a named type. No other type
// may have a name, because viewers count the elements of a panel by the named types that aren't part of another type.
static TDR RecordedType(const UnitDatum& terminal, bool hasConnector) { return hasConnector ? terminal.type.td : TypeWithLabel(terminal); }

// Hands the type to the type list and the map and stores its flags in one step, so that the three
// follow the same order.
uint32_t UnitLayout::Add(const TDR& type, int32_t flags)
{
    Check(m_types.AddTD(type.GetTDImpPtr()));
    m_flags.push_back(flags);
    uint32_t index;
    Check(m_map.AddEntry(TypeMapEntry(type, flags), &index));
    return index;
}

// Returns whether the caller needs memory for the terminal's value. Wired inputs that hold handles are used where the caller has them. An
// unwired terminal uses the callee's own value, unless the call would destroy that.
static bool HasPlaceInCaller(const UnitCall& call, uint32_t i)
{
    const UnitDatum& terminal = call.terminals[i];
    if (!call.IsWired(i))
        return call.LosesBuffer(i);
    // An output that shares an input gets no place of its own, because it uses the place of that
    // input.
    return terminal.use == DatumUse::kOutput ? terminal.sharedInput < 0 : !terminal.IsGivenByAddress();
}

void UnitLayout::AddCall(const UnitCall& call)
{
    // The record has nine words, two for each terminal, and one more for a dispatched call. With
    // three terminals that makes 9 + 6 + 1 = 16 words, or 64 bytes, and Call() finds the extra
    // word at offset 60.
    CallEntries entries{Add(Room((kParameterWords + 2 * call.terminals.size() + call.IsDispatched()) * 4), kPlain), {}};
    // The -1 keeps this list as long as the list of terminals. Call() turns it into a place of 0.
    for (uint32_t i = 0; i < call.terminals.size(); i++)
        entries.values.push_back(HasPlaceInCaller(call, i) ? int32_t(Add(call.terminals[i].type.td, kPlain)) : -1);
    m_calls.push_back(std::move(entries));
}

// Adds the tables for debugging: marks for the nodes, places of the values on wires, and the nodes at which the engine stops when a person
// steps into the unit.
void UnitLayout::AddNodes()
{
    // StartBlock and WriteDefaults test m_nodeCount, which stays untouched here, before they
    // describe or write these tables.
    if (m_unit.nodes.empty())
        return;
    // The number that a call behind the last one would get serves as the size of the node tables.
    m_nodeCount = m_unit.CallNumber(m_unit.calls.size());
    m_nodes = Add(Room(8 * m_nodeCount), kPlain);
    // Of these four tables, the wires and the start nodes are saved, and WriteNodes fills them in
    // this order.
    m_wires = Add(Room(8 * (m_unit.Wires().size() + 1)), kSavedWhole);
    m_startNodes = Add(Room(4), kSavedWhole);
    m_stops = Add(Room(kStopSize * m_nodeCount), kPlain);
}

// The points that a chart draws at once: one value, or an array with one value for each plot.
struct ChartPoints {
    explicit ChartPoints(const TDR& value) : type(value.IsArrayOnly() ? TDRArray(value).GetEltTD() : value), dimensions(value.IsArrayOnly() ? 2 : 1) {}
    // The points lie behind a 32-bit size for each dimension, at the next offset that suits their
    // alignment. If the type aligns to 8 bytes, a buffer with one dimension has its first point at
    // 8 instead of 4.
    int32_t FirstPoint() const { return type.AlignDatum(4 * dimensions); }

    TDR type;
    int32_t dimensions;
};

// A chart has two ring buffers: the points that its panel shows, and new points that weren't sent to the panel yet. Only the fields between
// the two are saved.
static TDR ChartRecord(const ChartPoints& points)
{
    const TDR ring = TDRCluster(TDWCluster(nullptr) << GetiL() << GetiL() << GetiL() << TDRArray(points.dimensions, points.type));
    return TDRCluster(TDWCluster(nullptr) << ring << GetiL() << GetiW() << GetiW() << GetuL() << ring);
}

void UnitLayout::AddCharts()
{
    for (uint32_t i = 0; i < m_terminals.size(); i++)
        if (m_terminals[i].isChart) {
            const ChartPoints points(m_terminals[i].type.td);
            const uint32_t record = Add(ChartRecord(points), kAllValues);
            // m_charts has items for charts alone, so i is stored to find the terminal again.
            // Waveform points get another entry, which has a type but no storage; 0 stands for
            // points of another type.
            m_charts.push_back({i, record, points.type.IsAnalogWaveform() ? Add(points.type, kTMENoStorage) : 0});
        }
    // The groups come behind the records of all charts, which is why WriteCharts has two loops.
    if (!m_charts.empty())
        m_chartGroups = Add(Room(16 * m_charts.size()), kSavedWhole);
}

// Returns null if the terminal isn't a chart. The pointer leads into m_charts, so it must not be
// held while AddCharts can still add items.
const UnitLayout::ChartEntries* UnitLayout::FindChart(uint32_t terminal) const
{
    const auto found = std::ranges::find(m_charts, terminal, &ChartEntries::terminal);
    return found == m_charts.end() ? nullptr : &*found;
}

int32_t UnitLayout::Chart(uint32_t i) const
{
    const ChartEntries* const chart = FindChart(i);
    return chart ? m_map.GetDSOffset(chart->record) : 0;
}

uint32_t UnitLayout::WaveformEntry(uint32_t i) const
{
    const ChartEntries* const chart = FindChart(i);
    return chart ? chart->waveform : 0;
}

void UnitLayout::AddCopies()
{
    // Each terminal gets an item, 0 if it has no copies, so that Terminal() can use its own index
    // here.
    for (const UnitDatum& terminal : m_terminals) {
        const bool isHandle = !terminal.type.flat && terminal.type.Size() == 4 && !terminal.type.td.IsUDClassInst();
        if (terminal.use != DatumUse::kInput || !isHandle || terminal.isChanged || terminal.panel.isView) {
            m_copies.push_back(0);
            continue;
        }
        // A copy is the handle and two words. There is one for each clump and one more, behind a
        // leading word, so two clumps need 4 + 3 * 12 = 40 bytes.
        const TDR copy = TDRCluster(TDWCluster(nullptr) << terminal.type.td << GetuL() << GetuL());
        const TDR copies = TDWRepeatedBlock(m_unit.clumps.size() + 1, copy, nullptr).CheckIn();
        m_copies.push_back(Add(TDRCluster(TDWCluster(nullptr) << GetuL() << copies), kPlain));
    }
}

// The record in which the linker finds the names of a function's helper functions, and stores their addresses.
static const TDR& FunctionPlaceTD()
{
    static constinit StaticTDHolder holder;
    // WriteFunctions writes two numbers and then the helpers' names into these fields. As there
    // are three texts, a function must list three helpers, or the bytes of everything behind them
    // would shift.
    return StaticTD(holder, [] { return TDRCluster(TDWCluster(nullptr) << GetiL() << GetiL() << GetStringTD() << GetStringTD() << GetStringTD()); });
}

int32_t OutsideCallSize(const OutsideFunction& function) { return kOutsideCallSize + 8 * int32_t(function.takes.size()); }

// Returns the type of a function's record. Some compilers describe the path in it, so that the data space owns that.
static TDR OutsideCallRecord(int32_t size, bool ownsPath)
{
    constexpr int32_t kWordsBeforePath = 6, kWords = 8;
    if (!ownsPath)
        return TDRAlignedBlock(size, 8);
    // The first 32 bytes are spelled out as words so that the one at offset 24 can be a path. The
    // rest begins at a multiple of 8, so its alignment adds no gap. The size must be at least 32.
    TDWCluster record(nullptr);
    for (int32_t i = 0; i < kWords; i++)
        record << (i == kWordsBeforePath ? GetPathTD() : GetuL());
    return TDRCluster(record << TDRAlignedBlock(size - 4 * kWords, 8));
}

void UnitLayout::AddLinks()
{
    if (!m_unit.globals.empty())
        m_globals = Add(Room(8 * m_unit.globals.size()), kPlain);
    if (!m_unit.references.empty())
        m_references = Add(Room(kReferenceSize * m_unit.references.size()), kPlain);
    for (const OutsideFunction& function : m_unit.functions) {
        // Just the index of this entry is stored. The function's record is the entry right behind
        // it, so nothing may be added between the two.
        m_functions.push_back(Add(FunctionPlaceTD(), kSavedWhole));
        // A unit without clumps still needs room for one call.
        const int32_t clumps = std::max<int32_t>(m_unit.clumps.size(), 1);
        Add(OutsideCallRecord(kOutsideFunctionSize + clumps * OutsideCallSize(function), m_unit.hasNumbers), kPlain);
    }
}

ReferencePlace UnitLayout::Reference(uint32_t i) const
{
    // A reference has three words, so those of reference 2 are at 24, 28 and 32 in the table.
    const int32_t place = m_map.GetDSOffset(m_references) + kReferenceSize * int32_t(i);
    return {place, place + 4, place + 8};
}

// Goes through nested records and adds the offset of each field to the place of the record around
// it. If a record at 100 has a 32-bit number, a text and an inner record with one text, the
// handles are at 104 and 108.
std::vector<HandlePlace> HandlesIn(const TDR& type, int32_t place)
{
    if (!type.DataShapeOne())
        return {};
    const TDRCluster record = type.IsMDT() ? TDRMeasureData(type).GetMDTElement() : TDRCluster(type);
    // A type that passed the first test but has no fields is a handle itself, which ends the
    // recursion.
    if (!record.GetNumElts())
        return {{place, type}};
    std::vector<HandlePlace> handles;
    for (uint32_t i = 0; i < record.GetNumElts(); i++)
        for (const HandlePlace& handle : HandlesIn(record.GetEltTD(i), place + record.GetEltOffset(i)))
            handles.push_back(handle);
    return handles;
}

bool IsFixedArray(const TDR& type) { return type.IsArray() && IsFixedSize(TDRArray(type).GetDimSize(0)); }

// Collects the handles in kept data and in the values of calls. A handle belongs to exactly one of
// the two answers: arrays with a fixed first dimension if areFixed is set, and other handles if it
// isn't.
std::vector<int32_t> UnitLayout::OwnedHandles(bool areFixed) const
{
    std::vector<int32_t> places;
    const auto add = [&](const UnitDatum& datum, int32_t place) {
        for (const HandlePlace& handle : HandlesIn(datum.type.td, place))
            if (IsFixedArray(handle.type) == areFixed)
                places.push_back(handle.place);
    };
    const std::vector<UnitDatum> kept = m_unit.Kept();
    for (uint32_t i = 0; i < kept.size(); i++)
        if (kept[i].use != DatumUse::kEvents)
            add(kept[i], Kept(i));
    for (uint32_t n = 0; n < m_calls.size(); n++) {
        // m_calls has the calls of the first clump, then those of the next. With three calls, n =
        // 7 is call 1 of clump 2. Without calls the loop doesn't run, so there is no division by
        // 0.
        const uint32_t call = n % m_unit.calls.size();
        const std::vector<int32_t> values = Call(call, n / m_unit.calls.size()).values;
        for (uint32_t i = 0; i < values.size(); i++)
            if (values[i])
                add(m_unit.calls[call].terminals[i], values[i]);
    }
    return places;
}

// Adds entries for a type and the types inside it, once for each C type. The parts are visited
// even if the type itself is already known.
void UnitLayout::AddTypesInC(const DatumType& type)
{
    if (type.flat)
        return;
    if (!m_typesInC.contains(type.cType)) {
        const TDR ofAnySize = OfAnySize(type);
        // The entries of the handles follow that of the type directly, in the order of HandlesIn,
        // so no other entry may be added between them.
        const uint32_t entry = Add(ofAnySize, kTMENoStorage);
        for (const HandlePlace& handle : HandlesIn(ofAnySize))
            Add(Unnamed(handle.type), kTMENoStorage);
        // A type with fields that loses sizes in OfAnySize gets a second entry that still has
        // them. Otherwise one index serves for both.
        const bool hasSizes = !type.fields.empty() && ofAnySize != type.td;
        m_typesInC.emplace(type.cType, TypeInC{entry, hasSizes ? Add(type.td, kTMENoStorage) : entry});
    }
    for (const std::vector<DatumType>* const parts : {&type.fields, &type.elements})
        for (const DatumType& part : *parts)
            AddTypesInC(part);
}

// The clumps share the two callee words of a call, but each has its own record and values for it.
CallPlace UnitLayout::Call(uint32_t i, uint32_t clump) const
{
    const UnitCall& call = m_unit.calls[i];
    const CallEntries& entries = m_calls[clump * m_unit.calls.size() + i];
    const int32_t record = m_map.GetDSOffset(entries.record), behind = record + 4 * int32_t(kParameterWords + 2 * call.terminals.size());
    CallPlace place{m_map.GetDSOffset(m_callees) + 8 * int32_t(i), record, call.IsDispatched() ? behind : 0, {}};
    for (const int32_t entry : entries.values)
        place.values.push_back(entry < 0 ? 0 : m_map.GetDSOffset(entry));
    return place;
}

// Spare data isn't saved, so WriteDefaults skips it. The other kinds have kSavedWhole and must get
// a value there.
static int32_t KeptFlags(DatumUse use)
{
    if (use == DatumUse::kSpare)
        return kGivesMemoryBack;
    return use == DatumUse::kEvents ? kSavedWhole | kEventStructure : kSavedWhole;
}

void UnitLayout::AddTerminals()
{
    // The records need a loop of their own, because Terminal() expects record i at m_firstTerminal
    // + i.
    for (uint32_t i = 0; i < m_terminals.size(); i++) {
        const PanelWays& panel = m_terminals[i].panel;
        Add(TerminalRecord(RecordedType(m_terminals[i], HasConnector(i)), panel.isApart), RecordFlags(panel));
    }
    for (const UnitDatum& terminal : m_terminals) {
        const int32_t dimensions = terminal.panel.isView ? TDRArray(terminal.type.td).GetNumDims() : 0;
        // A view of an array with two dimensions takes 8 + 2 * 8 = 24 bytes. The three lists get a
        // 0 where a terminal lacks the entry, so they can be indexed by terminal.
        m_views.push_back(dimensions ? Add(Words(8 + 8 * dimensions), kPlain) : 0);
        m_values.push_back(terminal.panel.isApart ? Add(terminal.type.td, kSavedWhole) : 0);
        m_panelValues.push_back(terminal.panel.isApart ? Add(terminal.type.td, kPlain) : 0);
    }
    // Sessions wait until the values of all terminals are added, because WriteDefaults writes them
    // in that order.
    for (const UnitDatum& terminal : m_terminals)
        m_sessions.push_back(terminal.HasSessionAsDefault() ? Add(terminal.type.td, kSavedWhole) : 0);
}

void UnitLayout::AddLists()
{
    // The top bit marks a conditional terminal in a list, and the bits below still give its index.
    constexpr uint32_t kConditional = 0x80000000;
    for (uint32_t i = 0; i < m_terminals.size(); i++) {
        const UnitDatum& terminal = m_terminals[i];
        if (terminal.isSynchronous)
            m_lists[kAwaited].push_back(i);
        if (terminal.use == DatumUse::kInput) {
            m_lists[terminal.isLocal ? kAlwaysShown : kShown].push_back(i);
            m_lists[kInputs].push_back(i);
        } else if (terminal.isCopiedOut) {
            m_lists[kCopiedOut].push_back(terminal.isConditional ? i | kConditional : i);
        }
    }
    const auto addOutputs = [this](bool conditional) {
        for (uint32_t i = 0; i < m_terminals.size(); i++)
            if (m_terminals[i].use == DatumUse::kOutput && m_terminals[i].sharedInput < 0 && m_terminals[i].isConditional == conditional)
                m_lists[kOutputs].push_back(conditional ? i | kConditional : i);
    };
    // Conditional outputs go first, so that their count is enough to tell them from the others. If
    // output 0 is plain and output 1 conditional, the list is 0x80000001, 0 and m_conditional is
    // 1.
    addOutputs(true);
    m_conditional = m_lists[kOutputs].size();
    addOutputs(false);
    size_t words = 0;
    for (const std::vector<uint32_t>& list : m_lists)
        words += list.size();
    // The lists lie one behind the other in a single entry. Without terminals it still has one
    // word, for which WriteDefaults writes a zero.
    m_listWords = Add(Room(4 * std::max<int32_t>(1, words)), kSavedWhole);
}

UnitLayout::UnitLayout(const UnitDescription& unit) : m_unit(unit), m_terminals(unit.Terminals()), m_pane(unit.ConnectorPane())
{
    const int32_t terminals = m_terminals.size();
    // The header takes the first entry, so that an index of 0 can mean "no entry" for the records
    // that follow.
    Add(TDRBlock(TDWBlock(kHeaderSize, nullptr)), kPlain);
    Add(Room(kStartWords * 4), kSavedWhole);
    m_elements = Add(Room(terminals * kElementSize), kSavedWhole);
    AddLists();
    // The size of the map is the index that the next entry gets, so item i of the following loop
    // is found at this index plus i. m_kept and m_terminalTypes work the same way.
    m_firstTerminal = m_map.GetSize();
    AddTerminals();
    m_pointers = Add(Room(terminals * 4), kPlain);
    m_parameters = Add(Room((kParameterWords + 2 * terminals) * 4), kPlain);
    m_clumps = Add(Room(unit.clumps.size() * kQueueElementSize), kPlain);
    m_kept = m_map.GetSize();
    for (const UnitDatum& kept : unit.Kept())
        Add(kept.type.td, KeptFlags(kept.use));
    m_terminalTypes = m_map.GetSize();
    for (const UnitDatum& terminal : m_terminals)
        Add(terminal.type.td, kTMENoStorage);
    if (!unit.calls.empty())
        m_callees = Add(TDRRepeatedBlock(TDWRepeatedBlock(unit.calls.size() * 2, GetiL(), nullptr)), kSavedWhole);
    // These are the calls of the first clump, or those of the whole unit if it has no clumps.
    for (const UnitCall& call : unit.calls)
        AddCall(call);
    if (!unit.variables.empty())
        m_variables = Add(Room(unit.variables.size() * kVariableRecordSize), kPlain);
    for (const UnitVariable& variable : unit.variables)
        m_variableTypes.push_back(Add(variable.type.td, kPlain));
    AddNodes();
    AddCharts();
    AddCopies();
    AddLinks();
    // There is one clump state more than there are clumps, so even a unit without clumps has one.
    m_signals = Add(Words(MadeCallsSize() * int32_t(unit.clumps.size()) + kSignalsSize + kClumpStateSize * int32_t(unit.clumps.size() + 1)), kPlain);
    if (!unit.firsts.empty())
        m_firsts = Add(Room(unit.firsts.size()), kPlain);
    if (!unit.measured.empty())
        m_measured = Add(TDRAlignedBlock(kMeasuredSize * int32_t(unit.measured.size()), 8), kPlain);  // they hold 64-bit numbers
    m_pathType = Add(GetPathTD(), kTMENoStorage);
    std::vector<UnitDatum> data = unit.data;
    for (const UnitCall& call : unit.calls)
        data.insert(data.end(), call.terminals.begin(), call.terminals.end());
    for (const UnitDatum& datum : data)
        if (datum.use != DatumUse::kEvents)
            AddTypesInC(datum.type);
    if (!m_typesInC.empty())
        AddTypesInC(FindDatumType("String"));  // the engine's own records contain texts
    // Further clumps get their own records and values for the calls. They must be added clump by
    // clump, because Call() computes the index from that order.
    for (uint32_t clump = 1; clump < unit.clumps.size(); clump++)
        for (const UnitCall& call : unit.calls)
            AddCall(call);
    // From here on, types go into the type list without an entry in the map, so they take no room
    // in the data space. Of these, just the void type also gets flags.
    Check(m_types.AddTD(GetVoidTD().GetTDImpPtr()));
    m_flags.push_back(std::ranges::find(unit.data, DatumUse::kSpare, &UnitDatum::use) == unit.data.end() ? 0 : kGivesMemoryBack);
    Check(m_types.AddTD(m_pane.GetTDImpPtr()));
    for (const UnitCall& call : unit.calls)
        Check(m_types.AddTD(call.pane.GetTDImpPtr()));
    for (const UsedGlobal& global : unit.globals)
        Check(m_types.AddTD(global.pane.GetTDImpPtr()));
    // A reference adds two types, first the pane and then the type of the unit.
    for (const StaticReference& reference : unit.references)
        for (const TDR& type : {reference.pane, reference.TypeOfUnit()})
            Check(m_types.AddTD(type.GetTDImpPtr()));
    // Links without a valid pane add nothing, so the number of links doesn't tell how many types
    // they have here.
    for (const OtherLink& link : unit.otherLinks)
        if (link.pane.IsValid())
            Check(m_types.AddTD(link.pane.GetTDImpPtr()));
    for (const TypeDefinition& definition : unit.definitions)
        Check(m_types.AddTD(definition.type.td.GetTDImpPtr()));
    for (const UnitVariable& variable : unit.variables)
        Check(m_types.AddTD(VariableConfigTD(variable).GetTDImpPtr()));
}

TerminalPlace UnitLayout::Terminal(uint32_t i) const
{
    const TypeMapEntry& entry = m_map.GetTME(m_firstTerminal + i);
    const TDRCluster record(entry.GetTD());
    const int32_t start = entry.GetDSOffset();
    // An output that shares an input also gets its pointer: terminal 5 with sharedInput 2 uses the
    // word at 4 * 2 = 8 in the table of pointers.
    TerminalPlace place{start + record.GetEltOffset(1), start + record.GetEltOffset(2), start + record.GetEltOffset(3),
                        m_map.GetDSOffset(m_pointers) + 4 * (m_terminals[i].sharedInput < 0 ? int32_t(i) : m_terminals[i].sharedInput), start,
                        m_copies[i] ? m_map.GetDSOffset(m_copies[i]) : 0, 0, m_sessions[i] ? m_map.GetDSOffset(m_sessions[i]) : 0};
    if (m_values[i]) {
        // If the values are apart, the first value in the record is the one that panels show. Its
        // place must move to transfer before value is replaced, or it would be lost.
        place.transfer = place.value;
        place.value = m_map.GetDSOffset(m_values[i]);
        place.operate = m_map.GetDSOffset(m_panelValues[i]);
    }
    // A view has a pointer word of its own, used instead of the one in the table, and the rest of
    // the view starts 4 bytes behind it.
    if (m_views[i]) {
        place.pointer = m_map.GetDSOffset(m_views[i]);
        place.view = place.pointer + 4;
    }
    return place;
}

VariablePlace UnitLayout::Variable(uint32_t i) const { return {m_map.GetDSOffset(m_variables) + kVariableRecordSize * int32_t(i), m_variableTypes[i]}; }

// Writes the high byte first on any machine, so 1 becomes 00 00 00 01 and -1 becomes FF FF FF FF.
static std::string BytesOf(std::initializer_list<int32_t> words)
{
    std::string bytes;
    for (int32_t word : words) {
        char digits[4];
        WriteBE32(digits, word);
        bytes.append(digits, 4);
    }
    return bytes;
}

// Returns how many entries each table has, and which entry of the type map holds the table; -1 stands for no table.
std::string UnitLayout::StartBlock(const EntryPoints& code) const
{
    // The words start as 0, and those that aren't set below are written like that.
    std::vector<int32_t> words(kStartWords);
    words[6] = m_terminals.size(), words[8] = m_elements;
    if (!m_unit.IsWithoutClumps())
        words[9] = m_unit.clumps.size(), words[11] = m_clumps;
    words[12] = m_terminals.size(), words[13] = 1, words[14] = m_parameters;
    words[20] = m_listWords, words[26] = m_conditional;
    // The index is the number of the list in m_lists, and the value is the word that gets its
    // length.
    constexpr int32_t kCounts[kLists] = {18, 21, 23, 25, 28, 32};
    for (int32_t list = 0; list < kLists; list++)
        words[kCounts[list]] = m_lists[list].size();
    // The entries of methods and of copied code stay empty, so none are needed behind the last other call.
    const auto lastPlain = std::find_if(m_unit.calls.rbegin(), m_unit.calls.rend(), [](const UnitCall& call) { return !call.IsDispatched(); });
    // The distance to rend() is the index of the last plain call plus one. If calls 0 and 2 of
    // four are plain, the result is 3; if none is, it is 0.
    words[34] = m_unit.calls.rend() - lastPlain, words[36] = m_callees;
    words[37] = m_unit.firsts.size(), words[39] = m_firsts;
    words[44] = -1;
    words[49] = m_unit.measured.size(), words[50] = m_measured ? int32_t(m_measured) : -1;
    if (m_nodeCount) {
        words[0] = m_nodeCount, words[2] = m_nodes;
        words[3] = m_unit.Wires().size() + 1, words[4] = 1, words[5] = m_wires;
        words[45] = 1, words[47] = m_startNodes;
    }
    if (!m_charts.empty())
        words[15] = m_charts.size(), words[16] = 1, words[17] = m_chartGroups;
    words[51] = code.begin, words[52] = words[53] = code.resume;
    std::string bytes;
    for (int32_t word : words)
        bytes += BytesOf({word});
    return bytes;
}

std::string UnitLayout::ElementRecord(uint32_t i, const EntryPoints& code) const
{
    const UnitDatum& terminal = m_terminals[i];
    const DatumType& type = terminal.type;
    const PanelWays& panel = terminal.panel;
    const TerminalPlace place = Terminal(i);
    // The connector is the low byte of the kinds. A flat output with connector 3 gets 1 << 24 | 1
    // << 8 | 3 = 0x01000103.
    constexpr uint32_t kNoConnector = 0xFF;
    constexpr int32_t kBound = 0x400, kCopiedByCode = 15;
    // Whether the code writes the value, whether it has no handles, and its connector.
    const int32_t kinds = (terminal.use == DatumUse::kOutput) << 24 | type.flat << 8 | (HasConnector(i) ? i : kNoConnector);
    const auto routine = [&](bool exists, const char* what) { return exists ? code.routine(what + terminal.name) : 0; };
    const int32_t isAlwaysShown = panel.isAlwaysShown || terminal.isLocal || terminal.isConditional;  // the code reads the panel's value, so that must always be up to date
    // A shared input is marked by a bit above its number. For terminal 5 and input 2, the first
    // word of the record is 5 << 16 | 0x400 | 2 = 0x00050402.
    const int32_t shared = terminal.sharedInput, flags = shared < 0 ? 0 : kBound | shared;
    const bool isHandedBack = panel.isKept || terminal.isChanged || std::ranges::find(m_terminals, int32_t(i), &UnitDatum::sharedInput) != m_terminals.end();
    // The lists have 0 for a missing entry, but the record uses -1.
    const int32_t valueEntry = m_values[i] ? m_values[i] : -1, panelEntry = m_panelValues[i] ? m_panelValues[i] : -1;
    const int32_t copyRoutine = panel.isCopiedByCode ? kCopiedByCode : type.copyRoutine;
    // These must stay 19 words, the 76 bytes of kElementSize, because the records follow each
    // other without a gap.
    return BytesOf({int32_t(i) << 16 | flags, kinds, m_map.GetDSOffset(m_firstTerminal + i), int32_t(m_firstTerminal + i), valueEntry, panelEntry, type.Size(),
                    (terminal.isCopiedOut || shared >= 0) << 8,  // the caller also receives a value that a person sets while the call is suspended
                    place.value, place.transfer, place.operate, place.pointer, 0, isHandedBack << 24 | isAlwaysShown << 16,
                    copyRoutine << 24 | (terminal.isChart ? 4 << 8 : 0), place.view, routine(panel.isCopiedByCode, "Copy_"), routine(panel.hasHooks, "ToPanel_"),
                    routine(panel.hasHooks, "FromPanel_")});
}

static void Write(JQDataWriter& writer, const std::string& bytes) { writer.WriteBytes(bytes.data(), bytes.size()); }

// A datum without a value still has to fill its entry, so it gets the default of its type.
static void WriteDatum(JQDataWriter& writer, const UnitDatum& datum)
{
    if (datum.value.empty())
        WriteDefault(writer, datum.type);
    else
        Write(writer, FlatValue(datum.type, datum.value));
}

// Values that are apart count as 0 here, because WriteDefaults writes them in a later loop.
static int32_t TimesInRecord(const PanelWays& panel)
{
    if (panel.isApart || panel.saved == PanelWays::kNothing)
        return 0;
    return panel.saved == PanelWays::kAll ? 3 : 1;
}

void UnitLayout::WriteNodes(JQDataWriter& writer) const
{
    writer.WriteZeros(8);  // wires count from 1, so the first entry is unused
    const std::vector<UnitDatum> kept = m_unit.Kept();
    // The pairs and the zeros above must fill the room for Wires().size() + 1 pairs that AddNodes
    // reserved.
    for (uint32_t i = 0; i < kept.size(); i++)
        if (kept[i].use == DatumUse::kWire)
            Write(writer, BytesOf({Kept(i), int32_t(KeptEntry(i))}));
    writer.WriteI32(m_unit.NodeNumber(0));
}

void UnitLayout::WriteCharts(JQDataWriter& writer) const
{
    for (const ChartEntries& chart : m_charts) {
        const ChartPoints points(m_terminals[chart.terminal].type.td);
        // These words fill the 32-bit field and the two 16-bit fields behind the first ring. The
        // high half comes first, so two dimensions and a first point at 8 give 0x00020008.
        Write(writer, BytesOf({points.type.DataSize(), points.dimensions << 16 | points.FirstPoint()}));
    }
    for (const ChartEntries& chart : m_charts)
        Write(writer, BytesOf({int32_t(chart.terminal) << 16 | 1, 0, int32_t(chart.record), m_map.GetDSOffset(chart.record)}));
}

void UnitLayout::WriteFunctions(JQDataWriter& writer) const
{
    for (uint32_t i = 0; i < m_functions.size(); i++) {
        writer.WriteI32(Function(i).record);
        writer.WriteI32(0);
        for (const std::string& helper : m_unit.functions[i].helpers)
            writer.WriteLStrFromNarrow(helper);
    }
}

void UnitLayout::WriteDefaults(JQDataWriter& writer, const EntryPoints& code) const
{
    Write(writer, StartBlock(code));
    for (uint32_t i = 0; i < m_terminals.size(); i++)
        Write(writer, ElementRecord(i, code));
    for (const std::vector<uint32_t>& list : m_lists)
        for (const uint32_t terminal : list)
            writer.WriteU32(terminal);
    if (m_terminals.empty())
        writer.WriteI32(0);
    // The copies of one terminal lie in one record, so they are written together before the next
    // terminal's.
    for (const UnitDatum& terminal : m_terminals)
        for (int32_t times = TimesInRecord(terminal.panel); times > 0; times--)
            WriteDatum(writer, terminal);
    for (const UnitDatum& terminal : m_terminals)
        if (terminal.panel.isApart)
            WriteDatum(writer, terminal);
    for (const UnitDatum& terminal : m_terminals)
        if (terminal.HasSessionAsDefault())
            WriteDatum(writer, terminal);
    for (const UnitDatum& kept : m_unit.Kept())
        if (kept.use != DatumUse::kSpare)
            WriteDatum(writer, kept);
    constexpr int32_t kFormerCallee = 0x10EDCAFC;  // compilers save the address that the called unit had in their own memory
    // There is one pair for each call, no matter how many clumps the unit has, because the clumps
    // share these words.
    for (uint32_t i = 0; i < m_unit.calls.size(); i++)
        Write(writer, BytesOf({kFormerCallee, m_unit.hasNumberedCalls ? m_unit.CallNumber(i) : 0}));
    if (m_nodeCount)
        WriteNodes(writer);
    // Without charts or functions these two write nothing, so they need no condition. WriteNodes
    // needs one, because it writes its first and last words in any case.
    WriteCharts(writer);
    WriteFunctions(writer);
}
