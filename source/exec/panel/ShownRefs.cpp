/*
 * Runs the panel's values through a data writer whose output nobody reads, just so that the writer
 * reports their refnums to Sent, and then looks up received refnums in the set gathered that way.
 */
#include "exec/panel/ShownRefs.h"
#include "data/space/FlatString.h"
#include "types/core/variants/JQDataWriter.h"

ShownRefs::ShownRefs(DSHeader* header)
{
    for (int32_t i = 0; i < header->fpElementCount; i++)
        if (const OperateValue value = OperateValueOf(header, i))
            m_values.push_back(value);
}

void ShownRefs::List()
{
    // Must come before the writer runs, because Sent adds to the set without checking that it
    // exists.
    m_shown.emplace();
    PreflightOutputBuf nowhere;
    JQDataWriter writer(&nowhere, kFlatDataVersion, GetNonSwappingEndianizer());
    writer.GetDataOptions()->refnums = this;
    for (const OperateValue& value : m_values)
        writer.WriteData(value.type, value.datum, 1);
}

uint32_t ShownRefs::Received(const TDR& refnumType, uint32_t refnum)
{
    if (!m_shown)
        List();
    return m_shown->Has(refnumType, refnum) ? refnum : 0;
}
