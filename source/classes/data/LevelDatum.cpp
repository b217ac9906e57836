/*
 * Allocates a cleared block, inflates the type's default value into it, and on clearing deflates
 * that value before freeing the block and forgetting its type.
 */
#include "classes/data/LevelDatum.h"

MgErr LevelDatum::Make(const TDR& type)
{
    Clear();
    const int32_t size = type.DataSize();
    if (size <= 0)
        return kNoErr;
    m_data.Reset(DSNewPClr(size));
    if (!m_data)
        return kMemErr;
    m_type = type;
    const MgErr err = type.InflateDefData(m_data, kForNewDatum, kIsClear);
    if (err)
        Clear();
    return err;
}

void LevelDatum::Clear()
{
    if (m_data)
        (void)m_type.DeflateDatum(m_data, true);
    m_data.Reset();
    m_type = TDR();
}
