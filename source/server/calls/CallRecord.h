// The record of one call, as the proxy caller's data space has it.
#pragma once
#include "server/calls/CallKQ.h"
#include "types/kinds/containers/TDFunction.h"

class CallRecord {
public:
    CallRecord(DSHeader* header, const TDR& pane) : m_header(header), m_pane(pane) {}

    // Inputs are copied. Terminals that no parameter names get what the unit itself has there.
    [[nodiscard]] MgErr Fill(const KQCallParams& params);
    [[nodiscard]] MgErr TakeOutputs(const KQCallParams& params) const;
    [[nodiscard]] MgErr TakeUnitsInputs();  // all of them

private:
    KQParam* Params() const { return m_header->paramTable->Params(); }
    [[nodiscard]] MgErr Supply(const KQCallParam& param);
    [[nodiscard]] MgErr TakeUnitsValue(uint32_t terminal);

    DSHeader* const m_header;
    const TDRFunction m_pane;
};
