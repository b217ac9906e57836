// The record of one call, in the data space of the proxy caller.
#pragma once
#include "server/calls/CallKQ.h"
#include "types/kinds/containers/TDFunction.h"

class CallRecord {
public:
    CallRecord(DSHeader* header, const TDR& pane) : m_header(header), m_pane(pane) {}

    // Copies the inputs to the record. Terminals without a parameter get the unit's own values.
    [[nodiscard]] MgErr Fill(const KQCallParams& params);
    [[nodiscard]] MgErr TakeOutputs(const KQCallParams& params) const;
    [[nodiscard]] MgErr TakeUnitsInputs();  // copies the unit's own values for all inputs

private:
    KQParam* Params() const { return m_header->paramTable->Params(); }
    [[nodiscard]] MgErr Supply(const KQCallParam& param);
    [[nodiscard]] MgErr TakeUnitsValue(uint32_t terminal);

    DSHeader* const m_header;
    const TDRFunction m_pane;
};
