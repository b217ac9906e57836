// Computes where a unit's data are in its data space, and writes the tables that describe them. All places
// are offsets in the data space.
#pragma once
#include "types/core/DSTM.h"
#include "types/core/saved/TMTypeList.h"
#include "unitfile/Description.h"
#include <algorithm>
#include <map>

struct TerminalPlace {
    int32_t value;      // the value that the code uses
    int32_t transfer;   // the value that panels show
    int32_t operate;    // the value that panels set
    int32_t pointer;    // pointer to the value that the code must read
    int32_t status;     // a struct FPDCOStatus
    int32_t copies;     // for a text or array that panels set: a struct TextCopies; 0 if the terminal has none
    int32_t view;       // view of an array; 0 if the terminal has none
    int32_t session;    // the default of an output whose HasSessionAsDefault is true; 0 for others
};

struct EntryPoints {  // offsets in the unit's code block
    int32_t begin, resume;
    std::function<int32_t(const std::string& name)> routine;
};

struct CallPlace {
    int32_t callee;               // filled by the linker
    int32_t record;               // the call's record, a KQParamTable
    // Number of the called method plus 1; 0 if the called unit isn't a method.
    int32_t method;
    std::vector<int32_t> values;  // the terminals' values; 0 if the caller has the value elsewhere
};

// A text, an array or the like in a value: its place, and its own type.
struct HandlePlace {
    int32_t place;
    TDR type;
};
bool IsFixedArray(const TDR& type);
// Lists the handles in a value at this place, also those in its clusters, but not those in its arrays.
std::vector<HandlePlace> HandlesIn(const TDR& type, int32_t place = 0);

struct VariablePlace {
    int32_t record;  // a struct UnitVariable; the linker fills its first word
    uint32_t type;   // its entry in the type map
};

struct FunctionPlace {
    // Read by the linker: the place of the record, and the helper functions.
    int32_t place;
    int32_t record;  // a struct OutsideFunction; filled by the linker
};

struct ReferencePlace {
    int32_t dataSpace;  // the referenced unit's data space; filled by the linker
    int32_t number;     // number of the reference, valid while the unit is ready to run
    int32_t call;       // filled by the linker for references that are called
};

int32_t OutsideCallSize(const OutsideFunction& function);  // of the record that each clump has for its calls

class UnitLayout {
public:
    explicit UnitLayout(const UnitDescription& unit);  // throws an MgErr or std::bad_alloc

    const TMTypeList& Types() const { return m_types; }           // types of all entries, followed by void and further types
    const std::vector<int32_t>& Flags() const { return m_flags; }  // flags of the entries and of void
    const TDR& ConnectorPane() const { return m_pane; }

    TerminalPlace Terminal(uint32_t i) const;
    int32_t Kept(uint32_t i) const { return m_map.GetDSOffset(m_kept + i); }
    uint32_t PathEntry() const { return m_pathType; }
    uint32_t KeptEntry(uint32_t i) const { return m_kept + i; }  // its entry in the type map
    uint32_t TerminalEntry(uint32_t i) const { return m_terminalTypes + i; }
    // For each clump, words with one bit for each line "call" and "function". The unit's struct UnitSignals follows.
    int32_t MadeCalls() const { return m_map.GetDSOffset(m_signals); }
    int32_t MadeCallsSize() const { return 4 * int32_t((m_unit.calls.size() + m_unit.functions.size() + 31) / 32); }
    int32_t Signals() const { return MadeCalls() + MadeCallsSize() * int32_t(m_unit.clumps.size()); }
    int32_t Clump(uint32_t i) const { return m_map.GetDSOffset(m_clumps) + 64 * int32_t(i); }
    CallPlace Call(uint32_t i, uint32_t clump = 0) const;  // each clump has its own record and values for a call
    uint32_t CallCopies() const { return m_calls.size() / std::max<size_t>(m_unit.calls.size(), 1); }
    // Places of the handles in kept values and in the values of calls: those of arrays of a fixed size, or all others.
    std::vector<int32_t> OwnedHandles(bool areFixed) const;
    // Entries for the types of all values with handles, and of their fields and elements, by the names that C has for them.
    // Behind each entry are those for the types of its HandlesIn.
    struct TypeInC {
        uint32_t entry;     // of any size
        uint32_t declared;  // with the sizes that the fields of a cluster have
    };
    const std::map<std::string, TypeInC>& TypesInC() const { return m_typesInC; }
    VariablePlace Variable(uint32_t i) const;
    int32_t Firsts() const { return m_firsts ? m_map.GetDSOffset(m_firsts) : 0; }        // one byte for each line "first"
    int32_t Measured() const { return m_measured ? m_map.GetDSOffset(m_measured) : 0; }  // one record for each line "measure"
    int32_t Global(uint32_t i) const { return m_map.GetDSOffset(m_globals) + 8 * int32_t(i); }  // filled by the linker
    FunctionPlace Function(uint32_t i) const { return {m_map.GetDSOffset(m_functions[i]), m_map.GetDSOffset(m_functions[i] + 1)}; }
    ReferencePlace Reference(uint32_t i) const;
    int32_t Chart(uint32_t i) const;  // the terminal's chart; 0 if it has none
    // Entry for the type of the waveforms in the terminal's chart; 0 if the chart shows numbers.
    uint32_t WaveformEntry(uint32_t i) const;
    // the record by which the code tells the engine about the node
    int32_t Stop(int32_t node) const { return m_map.GetDSOffset(m_stops) + kStopSize * node; }

    void WriteDefaults(JQDataWriter& writer, const EntryPoints& code) const;  // writes the default values of all entries in flattened form

private:
    static constexpr int32_t kStopSize = 52;

    struct ChartEntries {
        uint32_t terminal, record;
        uint32_t waveform;  // entry for the type of a waveform; 0 if the chart shows numbers
    };
    struct CallEntries {
        uint32_t record;
        std::vector<int32_t> values;  // -1 if there is none
    };

    bool HasConnector(int32_t terminal) const { return terminal < 128 && m_unit.kind != UnitKind::kGlobal; }
    uint32_t Add(const TDR& type, int32_t flags);
    void AddCall(const UnitCall& call);
    void AddLists();
    void AddNodes();
    void AddCharts();
    void AddCopies();
    void AddLinks();
    void WriteFunctions(JQDataWriter& writer) const;
    std::string StartBlock(const EntryPoints& code) const;
    void WriteNodes(JQDataWriter& writer) const;
    const ChartEntries* FindChart(uint32_t terminal) const;  // returns null if the terminal has no chart
    void WriteCharts(JQDataWriter& writer) const;
    std::string ElementRecord(uint32_t i, const EntryPoints& code) const;
    void AddTerminals();
    void AddTypesInC(const DatumType& type);
    TDR Room(int32_t size) const;  // type of memory that the engine or the linker fills

    const UnitDescription& m_unit;
    const std::vector<UnitDatum> m_terminals;
    const TDR m_pane;
    TMTypeList m_types;
    std::vector<int32_t> m_flags;
    DSTM m_map;
    uint32_t m_elements, m_listWords, m_firstTerminal, m_pointers, m_parameters, m_clumps, m_kept, m_terminalTypes;
    enum List { kAlwaysShown, kShown, kCopiedOut, kOutputs, kInputs, kAwaited, kLists };
    std::vector<uint32_t> m_lists[kLists];  // lists of terminals, one for each way in which the engine treats them
    // Number of outputs that some runs don't set. They are at the beginning of their list.
    uint32_t m_conditional = 0;
    // Entries of the pointers to inputs with a view, which follows the pointer; 0 for terminals without a
    // view.
    std::vector<uint32_t> m_views;
    // Entries of values that are stored separately from the terminal's record; 0 for other terminals.
    std::vector<uint32_t> m_values, m_panelValues;
    std::vector<uint32_t> m_copies;    // entries for TerminalPlace::copies; 0 for other terminals
    std::vector<uint32_t> m_sessions;  // entries of the outputs' defaults that are sessions; 0 for other terminals
    uint32_t m_globals = 0, m_references = 0;
    // For each function, the entry for FunctionPlace::place; the next entry is its record.
    std::vector<uint32_t> m_functions;
    uint32_t m_signals;
    uint32_t m_firsts = 0, m_measured = 0, m_pathType = 0;
    std::map<std::string, TypeInC> m_typesInC;
    uint32_t m_variables = 0;
    std::vector<uint32_t> m_variableTypes;
    int32_t m_callees = -1;         // the entry with all places that the linker fills
    std::vector<CallEntries> m_calls;  // the calls of the first clump, followed by those of the others
    // Number of nodes, including one for the unit as a whole and an unused one; 0 if the unit has no
    // debugging support.
    int32_t m_nodeCount = 0;
    uint32_t m_nodes = 0, m_wires = 0, m_startNodes = 0, m_stops = 0;
    std::vector<ChartEntries> m_charts;
    uint32_t m_chartGroups = 0;
};
