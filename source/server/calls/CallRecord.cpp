#include "server/calls/CallRecord.h"
#include "exec/dataspace/DataPlaces.h"
#include "exec/outside/KQEntryPoint.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/OwnValues.h"
#include "units/Gexon.h"

constexpr uint32_t kNotPassed = 0x80000000;

MgErr CallRecord::Supply(const KQCallParam& param)
{
    int32_t terminal = 0;
    if (const MgErr err = MatchKQCallParam(param, m_pane, &terminal))
        return err;
    KQParam& place = Params()[terminal];
    place.size = 0;
    if (param.isOutput || !param.data || !place.value)
        return kNoErr;
    return param.type.CopyDataConvert(m_pane.GetEltTD(uint32_t(terminal)), param.data, place.value, 0);
}

MgErr CallRecord::TakeUnitsValue(uint32_t terminal)
{
    constexpr uint32_t kConnectors = 128;  // the elements of all further terminals have none, but are in the same order
    const DataSpace* const called = reinterpret_cast<DataSpace*>(m_header->callerWord);
    KQParamTable* const own = called ? called->Header()->paramTable : nullptr;
    void* const place = Params()[terminal].value;
    if (!own || int32_t(terminal) >= own->count || !place)
        return kNoErr;
    const OwnValues visit(called->Header());  // locks the unit's own values, and takes in defaults that were set during another call
    const FPDCOInfoTableEntry* const element = terminal < kConnectors ? nullptr : DSFPElement(called->Header(), int32_t(terminal));
    const bool fits = element && HasSameData(m_pane.GetEltTD(terminal), DCOValueType(called->Header(), element));  // a damaged file may have others
    const void* const value = fits ? visit.Find(element) : own->Params()[terminal].value;
    return !value ? kNoErr : m_pane.GetEltTD(terminal).CopyData(value, place, m_header->unit->GetContext(), 0);
}

MgErr CallRecord::TakeUnitsInputs()
{
    MgErr err = kNoErr;
    for (uint32_t i = 0; i < m_pane.NumTerminals() && !err; i++)
        if (m_pane.IsInputTerminal(i))
            err = TakeUnitsValue(i);
    return err;
}

MgErr CallRecord::Fill(const KQCallParams& params)
{
    const uint32_t count = m_pane.NumTerminals();
    if (!m_header->paramTable || m_header->paramTable->count < int32_t(count))
        return kFailureErr;
    for (uint32_t i = 0; i < count; i++)
        Params()[i].size = kNotPassed;
    for (const KQCallParam& param : params)
        if (const MgErr err = Supply(param))
            return err;
    for (uint32_t i = 0; i < count; i++)
        if (Params()[i].size && m_pane.IsInputTerminal(i))
            if (const MgErr err = TakeUnitsValue(i))
                return err;
    return InitParamTableFlags(Params(), m_pane);
}

MgErr CallRecord::TakeOutputs(const KQCallParams& params) const
{
    for (const KQCallParam& param : params) {
        int32_t terminal = 0;
        if (!param.isOutput)
            continue;
        if (const MgErr err = MatchKQCallParam(param, m_pane, &terminal))
            return err;
        const void* const value = Params()[terminal].value;
        if (!param.data || !value)
            return kArgErr;
        if (const MgErr err = m_pane.GetEltTD(uint32_t(terminal)).CopyDataConvert(param.type, value, param.data, 0))
            return err;
    }
    return kNoErr;
}
