#include "types/kinds/refnums/TDHeldType.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/kinds/containers/TDContainer.h"
#include <new>

MgErr TDHeldType::Set(const TDImpPtr& td)
{
    if (!td)
        return kArgErr;
    const TDImpPtr kept = td->IsCheckedIn() ? td : td->CloneOrCheckOut();
    if (!kept)
        return kMemErr;
    m_td = kept;
    return kNoErr;
}

static TDHeldType Present(const TDImpPtr& td) { return td ? TDHeldType(td) : throw std::bad_alloc(); }

TDHeldType TDHeldType::CloneOrCheckOut() const { return m_td ? Present(m_td->CloneOrCheckOut()) : TDHeldType(); }
TDHeldType TDHeldType::CheckIn() const { return m_td ? Present(m_td->CheckIn()) : TDHeldType(); }

int32_t TDHeldType::Unephemeralize(bool onlyAsk) { return m_td ? TDContainerImp::UnephemeralizeElement(m_td, onlyAsk) : 0; }

TDTraverseValue TDHeldType::Traverse(TDTraverseProc visit, OrNull<void*> argument, TDShouldRecurseProc shouldRecurse)
{
    if (!m_td)
        return kTDTraverseOn;
    TDImpPtr replacement;
    const TDTraverseValue result = m_td->TraverseTD(visit, argument, shouldRecurse, &replacement);
    if (replacement)
        if (const MgErr err = Set(replacement))
            return err;
    return result == kTDTraverseSkip ? kTDTraverseOn : result;
}

int32_t TDHeldType::CompareForSorting(const TDHeldType& other) const
{
    return m_td && other.m_td ? CompareTDImpForSorting(m_td.Get(), other.m_td.Get()) : m_td.IsValid() - other.m_td.IsValid();
}

MgErr TDHeldType::FlattenForSaving(TDDataWriter* writer) const
{
    return !m_td || writer->GetTypeIndex(m_td.Get()) >= 0 ? kNoErr : TDR(m_td).FlattenTDForSaving(writer, nullptr);
}

MgErr TDHeldType::AddFlatSize(int32_t* sizeInOut, TDDataWriter* writer) const
{
    int32_t record = 0;
    if (writer->GetTypeIndex(m_td.Get()) < 0)
        if (const MgErr err = TDR(m_td).GetFlatSizeForSaving(&record, writer))
            return err;
    *sizeInOut += record + TDDataWriter::GetVariableSizeFieldSize(writer->GetTypeIndex(m_td.Get()));
    return kNoErr;
}
