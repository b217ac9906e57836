// Where a unit's data lie in its data space, and the tables about them that its code brings along.
#pragma once
#include "types/core/DSTM.h"
#include "types/core/saved/TMTypeList.h"
#include "unitfile/Description.h"

struct TerminalPlace {
    int32_t value;      // that the code computes with
    int32_t transfer;   // that panels see
    int32_t operate;    // that panels set
    int32_t pointer;    // to whichever the code has to read
};

struct CallPlace {
    int32_t callee;               // what the linker fills in
    int32_t record;               // of the call: a KQParamTable
    std::vector<int32_t> values;  // of the terminals; 0: the caller has it elsewhere
};

struct VariablePlace {
    int32_t record;  // what the linker fills in: the first word of a struct UnitVariable
    uint32_t type;   // entry of the type map
};

class UnitLayout {
public:
    explicit UnitLayout(const UnitDescription& unit);  // throws an MgErr or std::bad_alloc

    const TMTypeList& Types() const { return m_types; }           // of all entries, then void, then others
    const std::vector<int32_t>& Flags() const { return m_flags; }  // for the entries and void
    const TDR& ConnectorPane() const { return m_pane; }
    const TDR& CalleesPane(uint32_t call) const { return m_calls[call].pane; }

    TerminalPlace Terminal(uint32_t i) const;
    int32_t Kept(uint32_t i) const { return m_map.GetDSOffset(m_kept + i); }
    uint32_t KeptEntry(uint32_t i) const { return m_kept + i; }  // in the type map
    int32_t Clump(uint32_t i) const { return m_map.GetDSOffset(m_clumps) + 64 * int32_t(i); }
    CallPlace Call(uint32_t i) const;
    VariablePlace Variable(uint32_t i) const;

    // The defaults of all entries, flattened. entry: where the code starts the unit, in its block.
    std::string FlatDefaults(int32_t entry) const;

private:
    struct CallEntries {
        uint32_t record;
        std::vector<int32_t> values;  // -1: none
        TDR pane;
    };

    uint32_t Add(const TDR& type, int32_t flags);
    void AddCall(const UnitCall& call);
    TDR AddPane(const std::vector<UnitDatum>& terminals, const std::string& library);
    std::string StartBlock(int32_t entry) const;
    std::string ElementRecord(uint32_t i) const;

    const UnitDescription& m_unit;
    const std::vector<UnitDatum> m_terminals;
    TMTypeList m_types;
    std::vector<int32_t> m_flags;
    DSTM m_map;
    uint32_t m_elements, m_lists, m_firstTerminal, m_pointers, m_parameters, m_clumps, m_kept;
    std::vector<int32_t> m_inputs;  // their terminals, which a run takes in
    uint32_t m_variables = 0;
    std::vector<uint32_t> m_variableTypes;
    int32_t m_callees = -1;         // the entry with all places that the linker fills
    std::vector<CallEntries> m_calls;
    TDR m_pane;
};
