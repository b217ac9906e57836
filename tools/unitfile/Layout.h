// Where a unit's data lie in its data space, and the tables about them that its code brings along.
#pragma once
#include "types/core/DSTM.h"
#include "types/core/saved/TMTypeList.h"
#include "unitfile/Description.h"
#include <algorithm>

struct TerminalPlace {
    int32_t value;      // that the code computes with
    int32_t transfer;   // that panels see
    int32_t operate;    // that panels set
    int32_t pointer;    // to whichever the code has to read
    int32_t status;     // a struct FPDCOStatus
    int32_t formers;    // of an input that is a handle: the values before; 0: it needs none
    int32_t users;      // behind them, what each clump uses
    int32_t view;       // of an array; 0: it has none
};

struct EntryPoints {  // in the unit's code block
    int32_t begin, resume;
    std::function<int32_t(const std::string& name)> routine;
};

struct CallPlace {
    int32_t callee;               // what the linker fills in
    int32_t record;               // of the call: a KQParamTable
    int32_t method;               // the number of the one that it calls, and 1; 0: the unit is none
    std::vector<int32_t> values;  // of the terminals; 0: the caller has it elsewhere
    std::vector<uint32_t> entries;  // of the type map, for the same
};

struct VariablePlace {
    int32_t record;  // what the linker fills in: the first word of a struct UnitVariable
    uint32_t type;   // entry of the type map
};

struct FunctionPlace {
    int32_t place;   // what the linker reads: where the record lies, and who else is to be called
    int32_t record;  // what it fills in: a struct OutsideCall
};

struct ReferencePlace {
    int32_t dataSpace;  // what the linker fills in: the unit's
    int32_t number;     // of the reference, while the unit is ready to run
    int32_t call;       // what the linker fills in for calls
};

class UnitLayout {
public:
    explicit UnitLayout(const UnitDescription& unit);  // throws an MgErr or std::bad_alloc

    const TMTypeList& Types() const { return m_types; }           // of all entries, then void, then others
    const std::vector<int32_t>& Flags() const { return m_flags; }  // for the entries and void
    const TDR& ConnectorPane() const { return m_pane; }

    TerminalPlace Terminal(uint32_t i) const;
    int32_t Kept(uint32_t i) const { return m_map.GetDSOffset(m_kept + i); }
    uint32_t PathEntry() const { return m_pathType; }
    uint32_t KeptEntry(uint32_t i) const { return m_kept + i; }  // in the type map
    uint32_t TerminalEntry(uint32_t i) const { return m_terminalTypes + i; }
    int32_t Signals() const { return m_map.GetDSOffset(m_signals); }  // the unit's struct UnitSignals
    int32_t Clump(uint32_t i) const { return m_map.GetDSOffset(m_clumps) + 64 * int32_t(i); }
    CallPlace Call(uint32_t i, uint32_t clump = 0) const;  // each clump has a record and values of its own for it
    uint32_t CallCopies() const { return m_calls.size() / std::max<size_t>(m_unit.calls.size(), 1); }
    std::vector<int32_t> KeptHandles() const;  // where they lie, also within records
    bool IsKeptKnown(uint32_t i) const;        // whether these are all that the value has
    VariablePlace Variable(uint32_t i) const;
    int32_t Firsts() const { return m_firsts ? m_map.GetDSOffset(m_firsts) : 0; }        // a byte for each
    int32_t Measured() const { return m_measured ? m_map.GetDSOffset(m_measured) : 0; }  // a record for each
    int32_t Global(uint32_t i) const { return m_map.GetDSOffset(m_globals) + 8 * int32_t(i); }  // what the linker fills in
    FunctionPlace Function(uint32_t i) const { return {m_map.GetDSOffset(m_functions[i]), m_map.GetDSOffset(m_functions[i] + 1)}; }
    ReferencePlace Reference(uint32_t i) const;
    int32_t Chart(uint32_t i) const;  // of that terminal; 0: it has none
    uint32_t WaveformEntry(uint32_t i) const;  // of the type of what that terminal's chart draws; 0: those are numbers
    int32_t Stop(int32_t node) const { return m_map.GetDSOffset(m_stops) + kStopSize * node; }  // what the code tells the engine there

    void WriteDefaults(JQDataWriter& writer, const EntryPoints& code) const;  // of all entries, flattened

private:
    static constexpr int32_t kStopSize = 52;

    struct ChartEntries {
        uint32_t terminal, record;
        uint32_t waveform;  // the type of one; 0: the chart is of numbers
    };
    struct CallEntries {
        uint32_t record;
        std::vector<int32_t> values;  // -1: none
    };

    bool HasConnector(int32_t terminal) const { return terminal < 128 && m_unit.kind != UnitKind::kGlobal; }
    uint32_t Add(const TDR& type, int32_t flags);
    void AddCall(const UnitCall& call);
    void AddLists();
    void AddNodes();
    void AddCharts();
    void AddFormers();
    void AddLinks();
    void WriteFunctions(JQDataWriter& writer) const;
    std::string StartBlock(const EntryPoints& code) const;
    void WriteNodes(JQDataWriter& writer) const;
    const ChartEntries* FindChart(uint32_t terminal) const;  // null: it has none
    void WriteCharts(JQDataWriter& writer) const;
    std::string ElementRecord(uint32_t i, const EntryPoints& code) const;
    void AddTerminals();
    TDR Room(int32_t size) const;  // for what the engine or the linker writes

    const UnitDescription& m_unit;
    const std::vector<UnitDatum> m_terminals;
    const TDR m_pane;
    TMTypeList m_types;
    std::vector<int32_t> m_flags;
    DSTM m_map;
    uint32_t m_elements, m_listWords, m_firstTerminal, m_pointers, m_parameters, m_clumps, m_kept, m_terminalTypes;
    enum List { kAlwaysShown, kShown, kCopiedOut, kOutputs, kInputs, kAwaited, kLists };
    std::vector<uint32_t> m_lists[kLists];  // of terminals: what the engine does for them
    uint32_t m_conditional = 0;  // how many of the outputs not every run sets. They come first
    std::vector<uint32_t> m_views;    // the pointers of inputs that have a view, which lies behind; 0: it has none
    std::vector<uint32_t> m_values, m_panelValues;  // of terminals whose values lie apart; 0: they don't
    std::vector<uint32_t> m_formers;  // the first of the values that inputs had before; 0: none is kept
    uint32_t m_globals = 0, m_references = 0;
    std::vector<uint32_t> m_functions;  // of each, the place; the record is the next one
    uint32_t m_signals;
    uint32_t m_firsts = 0, m_measured = 0, m_pathType = 0;
    uint32_t m_variables = 0;
    std::vector<uint32_t> m_variableTypes;
    int32_t m_callees = -1;         // the entry with all places that the linker fills
    std::vector<CallEntries> m_calls;  // of the first clump, then of the others
    int32_t m_nodeCount = 0;        // with the unit as a whole, and one that is none; 0: the unit has no debugging support
    uint32_t m_nodes = 0, m_wires = 0, m_startNodes = 0, m_stops = 0;
    std::vector<ChartEntries> m_charts;
    uint32_t m_chartGroups = 0;
};
