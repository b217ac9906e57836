#include "types/kinds/refnums/TDUserData.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include "types/core/variants/JqVariantInterface.h"
#include <utility>

static MgErr FlattenTo(std::string& flat, OrNull<const JqVariant*> data)
{
    if (!data)
        return kNoErr;
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, GetPersistTDDataCurrentVersion()->version, GetNonSwappingEndianizer());
    writer.WriteData(GetJqVariantTD(), &data, 1);
    if (const MgErr err = writer.GetError())
        return err;
    const UHandle handle = buffer.GetHandle(false);
    if (!handle)
        return kMemErr;
    return CodeOf([&] { flat.assign(*handle, *handle + DSGetHandleSize(handle)); });
}

TDUserData::~TDUserData() { JqVariantDestroy(m_data); }

MgErr TDUserData::Take(OrNull<JqVariant*> dataGivenAway)
{
    std::string flat;
    const MgErr err = FlattenTo(flat, dataGivenAway);
    if (!err) {
        std::swap(m_data, dataGivenAway);
        m_flat = std::move(flat);
    }
    JqVariantDestroy(dataGivenAway);
    return err;
}

MgErr TDUserData::Set(OrNull<const JqVariant*> data)
{
    JqVariant* copy = nullptr;
    const MgErr err = JqVariantCopy(data, &copy);
    return err ? err : Take(copy);
}

int32_t TDUserData::Compare(const TDUserData& other) const { return m_data || other.m_data ? JqVariantCompare(m_data, other.m_data) : 0; }

// Saving. User data are saved like a datum of the variant type.

int32_t TDUserData::FlatSize(JQDataWriter* writer) const { return GetJqVariantTD().FlatDataSize(writer, &m_data); }

MgErr TDUserData::Flatten(JQDataWriter* writer) const
{
    writer->WriteData(GetJqVariantTD(), &m_data, 1);
    return writer->GetError();
}

MgErr TDUserData::UnFlatten(JQDataReader* reader)
{
    JqVariant* data = nullptr;
    reader->ReadData(GetJqVariantTD(), &data, 1);
    if (const MgErr err = reader->GetError()) {
        JqVariantDestroy(data);
        return err;
    }
    return Take(data);
}
