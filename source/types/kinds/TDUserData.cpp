/*
 * Owns one variant, or none, and saves it as a datum of the variant type. Such a datum is the
 * pointer itself, hence the address of m_data in the calls.
 */
#include "types/kinds/TDUserData.h"
#include "types/core/JQDataReader.h"
#include "types/core/JQDataWriter.h"
#include "types/core/JqVariant.h"
#include <utility>

TDUserData::~TDUserData()
{
    if (m_data)
        JqVariantDestroy(m_data);
}

MgErr TDUserData::Set(const JqVariant* data)
{
    // The copy comes first, so a failure changes nothing, and data may even be the variant held
    // now.
    JqVariant* copy = nullptr;
    if (const MgErr err = JqVariantCopy(data, &copy))
        return err;
    if (JqVariant* const former = std::exchange(m_data, copy))
        JqVariantDestroy(former);
    return kNoErr;
}

// Two without a variant are equal without a call.
int32_t TDUserData::Compare(const TDUserData& other) const { return m_data || other.m_data ? JqVariantCompare(m_data, other.m_data) : 0; }

// It is saved like a datum of the variant type.

int32_t TDUserData::FlatSize(JQDataWriter* writer) const { return GetJqVariantTD().FlatDataSize(writer, &m_data); }

MgErr TDUserData::Flatten(JQDataWriter* writer) const
{
    writer->WriteData(GetJqVariantTD(), &m_data, 1);
    return writer->GetError();
}

MgErr TDUserData::UnFlatten(JQDataReader* reader)
{
    reader->ReadData(GetJqVariantTD(), &m_data, 1);
    return reader->GetError();
}
