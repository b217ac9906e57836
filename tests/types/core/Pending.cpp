// Stand-ins for operations that are still being written, so that this program links. Whoever lands one of
// them deletes it here, and in the end the file.
#include "core/MemoryManager.h"
#include "text/PString.h"
#include "types/core/TDAttributes.h"
#include "types/core/FlatTypeCache.h"
#include "types/core/TDDataWriter.h"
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
JQDataOptions* GetPersistTDDataCurrentVersion()
{
    static JQDataOptions current(0x10008000);
    return &current;
}

TDNameImp::TDNameImp(const uint8_t* text, int32_t length) { SetLabel(text, length); }
TDNameImp::~TDNameImp() { free(m_label); }
uint32_t TDNameImp::ComputeHashValue() const { return m_label[0]; }
bool TDNameImp::IsSameAs(const TDAttributeImp& other) const { return !CmpTD(static_cast<const TDNameImp*>(&other)); }
MgErr TDNameImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter*, int32_t*) const
{
    *size += (m_label[0] + 2) & ~1;
    return kNoErr;
}
MgErr TDNameImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WritePStr(m_label, 2);
    return kNoErr;
}
MgErr TDNameImp::ConstructAttr(TDDataReader* reader)
{
    uint8_t text[256];
    reader->ReadPStr(text, 2);
    return SetLabel(text + 1, text[0]);
}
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
MgErr TDTypedefImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter*, int32_t*) const
{
    *size += 12;
    return kNoErr;
}
MgErr TDTypedefImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteI32(0);
    writer->WriteI32(0);
    return kNoErr;
}
MgErr TDTypedefImp::ConstructAttr(TDDataReader* reader)
{
    reader->Skip(8);
    return reader->GetError();
}
uint32_t TDTypedefImp::CmpTD(const TDTypedefImp* other, int32_t) const { return other == this ? 0 : 0x100; }
int32_t TDTypedefImp::CompareForSorting(const TDTypedefImp* other) const { return other != this; }
void TDTypedefImp::ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const { cursor->Skip(8); }
TDTypedefImpPtr TDTypedefImp::CheckIn() const { return const_cast<TDTypedefImp*>(this); }
TDTypedefImpPtr TDTypedefImp::CloneOrCheckOut() const { return const_cast<TDTypedefImp*>(this); }

