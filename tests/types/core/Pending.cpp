// Stand-ins for operations that are still being written, so that this program links. Whoever lands one of
// them deletes it here, and in the end the file.
#include "core/MemoryManager.h"
#include "text/PString.h"
#include "types/core/TDAttributes.h"
#include "types/core/JQDataOptions.h"
#include "types/core/TDR.h"
#include <cstdlib>

TDImpPtr TDImp::CheckIn() const
{
    TDImpPtr instance = NewInstance();
    MemberCheckIn(instance);
    return instance;
}

JQDataOptions::JQDataOptions(uint32_t version) : version(version) { ComputeCurrentFormatFlag(); }
JQDataOptions::JQDataOptions(TMTypeList* sharedTypes, const JQContext* context, uint32_t version, bool noTypes, bool collectIndices)
    : sharedTypes(sharedTypes), context(context), version(version), noTypes(noTypes), collectIndices(collectIndices)
{
    ComputeCurrentFormatFlag();
}
void JQDataOptions::ComputeCurrentFormatFlag() { currentFormat = version >= 0x08602039; }
bool JQDataOptions::UsesTypeIndices() const
{
    return currentFormat && !suppressIndices && (sharedTypes || collectIndices || noTypes);
}

TDNameImp::TDNameImp(const uint8_t* text, int32_t length) { SetLabel(text, length); }
TDNameImp::~TDNameImp() { free(m_label); }
uint32_t TDNameImp::ComputeHashValue() const { return m_label[0] + m_label[1]; }
bool TDNameImp::IsSameAs(const TDAttributeImp& other) const { return !CmpTD(static_cast<const TDNameImp*>(&other)); }
MgErr TDNameImp::GetFlatSizeForSaving(int32_t*, TDDataWriter*, int32_t*) const { abort(); }
MgErr TDNameImp::FlattenTDPartsForSaving(TDDataWriter*) const { abort(); }
MgErr TDNameImp::ConstructAttr(TDDataReader*) { abort(); }
ConstPStr TDNameImp::GetLabel() const { return m_label; }
MgErr TDNameImp::GetLabelAsString(std::string* text) const
{
    text->assign(reinterpret_cast<const char*>(m_label + 1), m_label[0]);
    return kNoErr;
}
MgErr TDNameImp::SetLabel(const uint8_t* text, int32_t length)
{
    m_label = static_cast<PStr>(malloc(length + 1));
    m_label[0] = length;
    MoveBlock(text, m_label + 1, length);
    return kNoErr;
}
int32_t TDNameImp::CmpTD(const TDNameImp* other) const { return PStrCmp(m_label, other->m_label) ? 2 : 0; }
int32_t TDNameImp::CompareForSorting(const TDNameImp* other) const { return PStrCmp(m_label, other->m_label); }
TDNameImpPtr TDNameImp::CheckIn() const { return CloneOrCheckOut(); }
TDNameImpPtr TDNameImp::CloneOrCheckOut() const { return new TDNameImp(m_label + 1, m_label[0]); }
TDRName::TDRName(const TDNameImpPtr& name) : m_name(name) {}

TDTypedefImp::TDTypedefImp(int32_t) {}
TDTypedefImp::~TDTypedefImp() = default;
uint32_t TDTypedefImp::ComputeHashValue() const { return 1; }
bool TDTypedefImp::IsSameAs(const TDAttributeImp& other) const { return &other == this; }
MgErr TDTypedefImp::GetFlatSizeForSaving(int32_t*, TDDataWriter*, int32_t*) const { abort(); }
MgErr TDTypedefImp::FlattenTDPartsForSaving(TDDataWriter*) const { abort(); }
MgErr TDTypedefImp::ConstructAttr(TDDataReader*) { abort(); }
uint32_t TDTypedefImp::CmpTD(const TDTypedefImp* other, int32_t) const { return other == this ? 0 : 0x100; }
int32_t TDTypedefImp::CompareForSorting(const TDTypedefImp* other) const { return other != this; }
void TDTypedefImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper*) const {}
TDTypedefImpPtr TDTypedefImp::CheckIn() const { return const_cast<TDTypedefImp*>(this); }
TDTypedefImpPtr TDTypedefImp::CloneOrCheckOut() const { return const_cast<TDTypedefImp*>(this); }

