#include "server/calls/CallRecord.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/outside/KQEntryPoint.h"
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
    const DataSpace* const called = reinterpret_cast<DataSpace*>(m_header->callerWord);
    const KQParamTable* const own = called ? called->Header()->paramTable : nullptr;
    const void* const value = own && int32_t(terminal) < own->count ? const_cast<KQParamTable*>(own)->Params()[terminal].value : nullptr;
    void* const place = Params()[terminal].value;
    if (!value || !place)
        return kNoErr;
    const OwnValues visit(called->Header());  // locks the unit's own values, and takes in defaults that were set during another call
    return m_pane.GetEltTD(terminal).CopyData(value, place, m_header->unit->GetContext(), 0);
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
