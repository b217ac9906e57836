/*
 * Keeps a list of records, one slot per panel object, and each filled record holds three values of
 * one type: operate, default and old. Init builds the list from a data space, and the copying
 * constructor builds it from another list. Both make a record first and then call FPDCOData::Init,
 * which fixes the type, allocates the values and copies them in. A slot may be null, so the
 * lookups go through GetData, which covers bad indexes and empty slots alike. The methods that
 * edit the list set m_inSync to false.
 */
#include "units/interfaces/FPDCODataInterface.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDataObjects.h"
#include "exec/panel/DCOCopy.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/kinds/containers/TDCluster.h"
#include <cstddef>

FPDCOData::~FPDCOData()
{
    // Without a block no value was ever made, so there is nothing to release.
    if (!m_operate)
        return;
    // The span runs from the first value to the end of the third, padding included. With 20 bytes
    // of data and an alignment of 16 it is 2 * 32 + 20 = 84.
    const size_t size = size_t(static_cast<uint8_t*>(m_old) + m_type.DataSize() - static_cast<uint8_t*>(m_operate));
    Component<IDataObjects>::Get().GMCloseRefnumCopies(m_operate, size);
    for (void* datum : {m_operate, m_default, m_old})
        ReleaseDatum(m_type, datum);
    // Only this pointer is disposed of, because the other two point into the same block.
    DSDisposePtr(m_operate);
}

// Allocates the three values in one block, because each control and indicator of each unit has them.
MgErr FPDCOData::MakeData()
{
    // Rounds the size up to the strictest alignment, so that the second and third value are
    // aligned too: with an alignment of 16, 20 bytes become 32 and the block takes 96. The sum is
    // done in 64 bits, and a negative size turns into a huge one that the next check refuses.
    const uint64_t room = (uint64_t(uint32_t(m_type.DataSize())) + alignof(std::max_align_t) - 1) & -uint64_t(alignof(std::max_align_t));
    if (3 * room > INT32_MAX)
        return kMemErr;
    uint8_t* const block = static_cast<uint8_t*>(DSNewPClr(uint32_t(3 * room)));
    if (!block)
        return kMemErr;
    m_operate = block;  // the destructor releases the block, also after a failure
    m_default = block + room;
    m_old = block + 2 * room;
    // All three pointers are set before the first value is filled. If one fails, the destructor
    // still visits all of them, and those not yet reached are zero because the block was allocated
    // clear.
    for (void* datum : {m_operate, m_default, m_old})
        if (const MgErr err = m_type.InflateDefData(datum, kForNewDatum, kIsClear))
            return err;
    return kNoErr;
}

MgErr FPDCOData::Init(const TDR& type, const void* operate, const void* defaultData, OrNull<JQContext*> context)
{
    return CodeOf([&] {
        m_type = type;
        if (context) {
            // The type is cloned before its context is changed, so the caller's type keeps its
            // own.
            TDW own = type.CloneOrCheckOut();
            own.SetContextRecursive(context);
            m_type = own.CheckIn();
        }
        // m_type must be final here, since MakeData takes the size and the initial contents from
        // it.
        if (!m_operate)
            OrThrow(MakeData());
        // Converts from the caller's type to the stored one, as the two may differ in context. The
        // old value isn't copied and keeps the type's default data.
        OrThrow(type.CopyDataConvert(m_type, operate, m_operate, 0));
        OrThrow(type.CopyDataConvert(m_type, defaultData, m_default, 0));
    });
}

FPDCODataInterface::FPDCODataInterface(const FPDCODataInterface& source, OrNull<JQContext*> context, OrNull<Gexon*> owner) : m_inSync(source.m_inSync)
{
    // Empty slots are copied as null, so that an index means the same object in both lists. A
    // record joins the list before its Init, so the list already owns it if that throws.
    for (FPDCOData* original : source.m_data) {
        m_data.push_back(original ? new FPDCOData(owner) : nullptr);
        if (original)
            OrThrow(m_data.back()->Init(original->Type(), original->Operate(), original->Default(), context));
    }
}

// The unit's file may contain sessions as values. They end with the data space.
static void KeepSessionsOfFile(DSHeader* header, const FPDCOInfoTableEntry& element)
{
    // An offset of 0 means that the element has no such value.
    for (const int32_t offset : {element.dataOffset, element.transferOffset, element.opDataOffset})
        if (offset)
            Component<IDataObjects>::Get().GMKeepReadRefnum(DSData(header, offset));
}

MgErr FPDCODataInterface::Init(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    DSInit* const init = DSInitBlock(header);
    return CodeOf([&] {
        m_inSync = true;
        m_data.clear();
        // A negative place means that there is no table. The offset then becomes 0, and so does
        // the count below.
        init->fpElementTable = init->fpElementTablePlace < 0 ? 0 : header->typeMap->GetDSOffset(init->fpElementTablePlace);
        const int32_t count = init->fpElementTable > 0 ? init->fpElementCount : 0;
        // All slots exist, as null, before the first is filled, so NumDCOs gives the full count
        // even after an error.
        m_data.resize(count);
        for (int32_t i = 0; i < count; i++) {
            FPDCOInfoTableEntry& element = DSDatum<FPDCOInfoTableEntry>(header, init->fpElementTable)[i];
            InitFPDCOInfoEntry(header, &element);
            // Without a type index of its own, the value has the type of element 1 in the
            // container that tmi describes.
            const TDR type = element.valueTmi == -1 ? TDRMultiContainer(header->typeMap->GetTME(element.tmi).GetTD()).GetEltTD(1)
                                                    : header->typeMap->GetTME(element.valueTmi).GetTD();
            if (element.copyProcIdx == kSessionCopyProc && type.IsAnyUserDefinedRefKind())
                KeepSessionsOfFile(header, element);
            // The data space supplies one value, which becomes both the operate and the default
            // value.
            const void* const value = DSData(header, element.dataOffset);
            m_data[i] = new FPDCOData(header->unit);
            OrThrow(m_data[i]->Init(type, value, value, nullptr));
        }
        return kNoErr;
    });
}

void FPDCODataInterface::Clear()
{
    // Must come before the list is emptied. Clearing an empty list changes nothing, so only then
    // can m_inSync stay true.
    m_inSync = m_inSync && m_data.empty();
    m_data.clear();
}

FPDCOData* FPDCODataInterface::GetData(int32_t element) const
{
    // The cast turns a negative index into a large number, so one comparison refuses both ends: -1
    // becomes 4294967295.
    return uint32_t(element) < m_data.size() ? m_data[element].Get() : nullptr;
}

// Returns the element's data. An invalid index is an error in the calling code, as callers know the number of
// elements.
FPDCOData* FPDCODataInterface::DataFor(const char* operation, int32_t element) const
{
    FPDCOData* const data = GetData(element);
    if (!data)
        DBG_REPORT(kDAbort, "FPDCODataInterface::" << operation << " invalid dcoIdx " << element << ", m_dataArr.size() = " << NumDCOs());
    return data;
}

void* FPDCODataInterface::GetOperateDataPtr(int32_t element) const
{
    FPDCOData* const data = DataFor("GetOperateDataPtr", element);
    return data ? data->Operate() : nullptr;
}

void* FPDCODataInterface::GetDefaultDataPtr(int32_t element) const
{
    FPDCOData* const data = DataFor("GetDefaultDataPtr", element);
    return data ? data->Default() : nullptr;
}

void* FPDCODataInterface::GetOldDataPtr(int32_t element) const
{
    FPDCOData* const data = DataFor("GetOldDataPtr", element);
    return data ? data->Old() : nullptr;
}

TDR* FPDCODataInterface::GetOpDataTDR(int32_t element) const
{
    FPDCOData* const data = DataFor("GetOpDataTDR", element);
    return data ? &data->Type() : nullptr;
}

void FPDCODataInterface::AddDCO(int32_t element, FPDCOData* data)
{
    if (element < 0)
        return;
    // Index 5 in a list of 3 makes the size 6 and leaves slots 3 and 4 null.
    if (element >= NumDCOs())
        m_data.resize(element + 1);
    if (m_data[element])
        DBG_REPORT(kDWarn, "FPDCODataInterface::AddDCO adding dco at pos " << element << " that's already populated.");
    m_data[element] = data;
    m_inSync = false;
}

void FPDCODataInterface::InsertDCO(int32_t position, FPDCOData* data)
{
    // A position equal to the size is allowed and appends.
    if (uint32_t(position) > m_data.size()) {
        DBG_REPORT(kDWarn, "FPDCODataInterface::InsertDCO: pos " << position << " > m_dataArr.size() " << NumDCOs());
        return;
    }
    m_data.insert(m_data.begin() + position, data);
    m_inSync = false;
}

void FPDCODataInterface::RemoveDCO(int32_t element)
{
    if (uint32_t(element) >= m_data.size())
        return;
    m_data.erase(m_data.begin() + element);
    m_inSync = false;
}

void FPDCODataInterface::ClearDCO(int32_t element)
{
    if (uint32_t(element) >= m_data.size())
        return;
    // Only the slot is emptied, so later objects keep their indexes, unlike in RemoveDCO.
    m_data[element] = nullptr;
    m_inSync = false;
}
