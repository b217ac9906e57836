/*
 * Carries the one setting of the marker, whether the data may be resized, through hashing,
 * comparing, copying, saving and reading. SetResizable is the only function that changes it, and
 * it clears the hash each time. Computing the size, writing and reading all ask HasResizable
 * whether the version stores the setting, so that they agree on one extra byte.
 */
#include "types/kinds/containers/TDInterfaceToData.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/variants/DataVersion.h"

// The cast is unchecked, so callers must already know that the type is an interface marker.
static bool IsResizable(const TDImp& td) { return static_cast<const TDInterfaceToDataImp&>(td).IsResizable(); }
static bool HasResizable(uint32_t version) { return !VersionShouldMutate(version, 0x10002237); }

void TDInterfaceToDataImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRInterfaceToData, TDWInterfaceToData>(this, visitor); }

TDWInterfaceToData::TDWInterfaceToData(bool resizable) : TDWOfKind(TDImpPtr(new TDInterfaceToDataImp))
{
    static_cast<TDInterfaceToDataImp&>(*m_td).SetResizable(resizable);
}

void TDInterfaceToDataImp::SetResizable(bool resizable)
{
    ClearHash();
    m_resizable = resizable;
}

void TDInterfaceToDataImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDImp::MemberCloneOrCheckOut(instance);
    if (instance)
        static_cast<TDInterfaceToDataImp&>(*instance).SetResizable(m_resizable);
}

void TDInterfaceToDataImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDImp::MemberCheckIn(instance);
    if (instance)
        static_cast<TDInterfaceToDataImp&>(*instance).SetResizable(m_resizable);
}

// A number and its complement always differ, so the setting alone is enough to change the hash.
uint32_t TDInterfaceToDataImp::ComputeHashValue() const { return m_resizable ? TDImp::ComputeHashValue() : ~TDImp::ComputeHashValue(); }
bool TDInterfaceToDataImp::IsSameAs(const TDImp& other) const { return TDImp::IsSameAs(other) && m_resizable == ::IsResizable(other); }
// The type that can't be resized sorts first: 0 - 1 = -1.
int32_t TDInterfaceToDataImp::CompareForSorting(const TDImp* other) const { return m_resizable - ::IsResizable(*other); }

uint32_t TDInterfaceToDataImp::CmpTD(const TDImp* other, int32_t, uint32_t) const
{
    // The kind is tested first because the cast in the helper depends on it.
    return other->IsInterfaceToData() && m_resizable == ::IsResizable(*other) ? 0 : uint32_t(kDiffType);
}

MgErr TDInterfaceToDataImp::CopyDataConvertCore(const TDImp* destinationTD, const void*, void*, int32_t) const
{
    // There is nothing to convert, so a marker with the other setting is accepted too.
    if (destinationTD->IsInterfaceToData())
        return kNoErr;
    DBG_REPORT(kDWarn, "TDInterfaceToDataImp::CopyDataConvert: Currently cannot convert interface type to non void type");
    return kArgErr;
}

MgErr TDInterfaceToDataImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    if (HasResizable(writer->GetVersion()))
        *size += 1;
    return TDImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDInterfaceToDataImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    const MgErr err = TDImp::FlattenTDPartsForSaving(writer);
    if (!err && HasResizable(writer->GetVersion()))
        writer->WriteBool(m_resizable);
    return err;
}

MgErr TDInterfaceToDataImp::ConstructTD(TDDataReader* reader)
{
    // Versions without the setting give true, and the short circuit keeps ReadBool from taking a
    // byte that belongs to what follows.
    SetResizable(!HasResizable(reader->GetVersion()) || reader->ReadBool());
    return kNoErr;
}
