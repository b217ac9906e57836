#include "unitfile/Layout.h"
#include "core/ByteOrder.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/numbers/TDVoid.h"
#include "unitfile/DatumTypes.h"
#include "unitfile/VariableRecords.h"
#include <algorithm>

// Sizes of the engine's records, and entry flags of its type maps.
constexpr int32_t kHeaderSize = 516, kStartWords = 54, kElementSize = 76, kStatusSize = 12, kParameterWords = 9, kQueueElementSize = 64, kVariableSize = 28;
enum { kPlain = 0, kSavedWhole = 1, kOperateData = 4 };

static void Check(MgErr err)
{
    if (err)
        throw err;
}

static TDR Words(int32_t size) { return TDRAlignedBlock(size, 4); }

// A status record, the value, what panels see of it and what they set.
static TDR TerminalRecord(const TDR& value)
{
    TDWCluster record(nullptr);
    record << Words(kStatusSize);
    for (int i = 0; i < 3; i++)
        record << value;
    return TDRCluster(record);
}

uint32_t UnitLayout::Add(const TDR& type, int32_t flags)
{
    Check(m_types.AddTD(type.GetTDImpPtr()));
    m_flags.push_back(flags);
    uint32_t index;
    Check(m_map.AddEntry(TypeMapEntry(type, flags), &index));
    return index;
}

// Callers from outside of compiled code find terminals by their labels.
static TDR Labelled(const UnitDatum& terminal)
{
    TDW type = FindDatumType(terminal.type).Type().CloneOrCheckOut();
    Check(type.SetName(terminal.name));
    return type.CheckIn();
}

TDR UnitLayout::AddPane(const std::vector<UnitDatum>& terminals, const std::string& library)
{
    TDWFunction pane(nullptr);
    const int32_t dispatched = DispatchTerminal(terminals, library);
    for (int32_t i = 0; i < int32_t(terminals.size()); i++) {
        pane << Labelled(terminals[i]);
        const uint32_t flags = terminals[i].use == DatumUse::kOutput ? uint32_t(kTerminalOutput) : 0;
        Check(pane.AppendTerminalFlags(i == dispatched ? uint32_t(kTerminalDynamicDispatch) : flags));
    }
    const TDRFunction type(pane);
    Check(m_types.AddTD(type.GetTDImpPtr()));
    return type;
}

// Inputs that hold handles stay where the caller has them, for the callee only reads them.
void UnitLayout::AddCall(const UnitCall& call)
{
    CallEntries entries{Add(Words((kParameterWords + 2 * call.terminals.size()) * 4), kPlain), {}, {}};
    for (const UnitDatum& terminal : call.terminals) {
        const DatumType& type = FindDatumType(terminal.type);
        const bool isHere = type.flat || terminal.use == DatumUse::kOutput;
        entries.values.push_back(isHere ? int32_t(Add(type.Type(), kPlain)) : -1);
    }
    m_calls.push_back(std::move(entries));
}

CallPlace UnitLayout::Call(uint32_t i) const
{
    CallPlace place{m_map.GetDSOffset(m_callees) + 8 * int32_t(i), m_map.GetDSOffset(m_calls[i].record), {}};
    for (const int32_t entry : m_calls[i].values)
        place.values.push_back(entry < 0 ? 0 : m_map.GetDSOffset(entry));
    return place;
}

UnitLayout::UnitLayout(const UnitDescription& unit) : m_unit(unit), m_terminals(unit.Terminals())
{
    const int32_t terminals = m_terminals.size();
    Add(TDRBlock(TDWBlock(kHeaderSize, nullptr)), kPlain);
    Add(Words(kStartWords * 4), kSavedWhole);
    m_elements = Add(Words(terminals * kElementSize), kSavedWhole);
    for (int32_t i = 0; i < terminals; i++)
        if (m_terminals[i].use == DatumUse::kInput)
            m_inputs.push_back(i);
    m_lists = Add(Words(4 * std::max<int32_t>(1, m_inputs.size())), kSavedWhole);
    m_firstTerminal = m_map.GetSize();
    for (const UnitDatum& terminal : m_terminals)
        Add(TerminalRecord(FindDatumType(terminal.type).Type()), kOperateData);
    m_pointers = Add(Words(terminals * 4), kPlain);
    m_parameters = Add(Words((kParameterWords + 2 * terminals) * 4), kPlain);
    m_clumps = Add(Words(unit.clumps.size() * kQueueElementSize), kPlain);
    m_kept = m_map.GetSize();
    for (const UnitDatum& kept : unit.Kept())
        Add(FindDatumType(kept.type).Type(), kSavedWhole);
    if (!unit.calls.empty())
        m_callees = Add(Words(unit.calls.size() * 8), kPlain);
    for (const UnitCall& call : unit.calls)
        AddCall(call);
    if (!unit.variables.empty())
        m_variables = Add(Words(unit.variables.size() * kVariableSize), kPlain);
    for (const UnitVariable& variable : unit.variables)
        m_variableTypes.push_back(Add(FindDatumType(variable.type).Type(), kPlain));
    Check(m_types.AddTD(GetVoidTD().GetTDImpPtr()));
    m_flags.push_back(0);
    for (const UnitVariable& variable : unit.variables)
        Check(m_types.AddTD(VariableConfigTD(!variable.address.empty()).GetTDImpPtr()));
    m_pane = AddPane(m_terminals, unit.library);
    for (uint32_t i = 0; i < m_calls.size(); i++)
        m_calls[i].pane = AddPane(unit.calls[i].terminals, unit.calls[i].library);
}

TerminalPlace UnitLayout::Terminal(uint32_t i) const
{
    const TypeMapEntry& entry = m_map.GetTME(m_firstTerminal + i);
    const TDRCluster record(entry.GetTD());
    const int32_t start = entry.GetDSOffset();
    return {start + record.GetEltOffset(1), start + record.GetEltOffset(2), start + record.GetEltOffset(3),
            m_map.GetDSOffset(m_pointers) + 4 * int32_t(i)};
}

VariablePlace UnitLayout::Variable(uint32_t i) const { return {m_map.GetDSOffset(m_variables) + kVariableSize * int32_t(i), m_variableTypes[i]}; }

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

// Counts of tables and the entries that hold them; -1 where there is none.
std::string UnitLayout::StartBlock(int32_t entry) const
{
    std::vector<int32_t> words(kStartWords);
    words[6] = m_terminals.size(), words[8] = m_elements;
    words[9] = m_unit.clumps.size(), words[11] = m_clumps;
    words[12] = m_terminals.size(), words[13] = 1, words[14] = m_parameters;
    words[20] = m_lists, words[28] = m_inputs.size();
    words[34] = m_calls.size(), words[36] = m_callees;
    words[44] = words[50] = -1;
    words[51] = words[52] = words[53] = entry;
    std::string bytes;
    for (int32_t word : words)
        bytes += BytesOf({word});
    return bytes;
}

std::string UnitLayout::ElementRecord(uint32_t i) const
{
    const DatumType& type = FindDatumType(m_terminals[i].type);
    const TerminalPlace place = Terminal(i);
    const bool output = m_terminals[i].use == DatumUse::kOutput;
    const int32_t kinds = output << 24 | type.flat << 8 | int32_t(i);  // written by the code, no handle, connector number
    const int32_t headerSize = type.flat || !type.copyRoutine ? 0 : 4; // of a string's handle
    return BytesOf({int32_t(i) << 16, kinds, m_map.GetDSOffset(m_firstTerminal + i), int32_t(m_firstTerminal + i), -1, -1, type.size, 0,
                    place.value, place.transfer, place.operate, place.pointer, 0, headerSize << 8, type.copyRoutine << 24, 0, 0, 0, 0});
}

std::string UnitLayout::FlatDefaults(int32_t entry) const
{
    std::string bytes = StartBlock(entry);
    for (uint32_t i = 0; i < m_terminals.size(); i++)
        bytes += ElementRecord(i);
    for (const int32_t input : m_inputs)
        bytes += BytesOf({input});
    if (m_inputs.empty())
        bytes += BytesOf({0});
    for (const UnitDatum& terminal : m_terminals)
        bytes += FlatValue(FindDatumType(terminal.type), terminal.value);
    for (const UnitDatum& kept : m_unit.Kept())
        bytes += FlatValue(FindDatumType(kept.type), kept.value);
    return bytes;
}
