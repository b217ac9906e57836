// A polymorphic program unit in a list of types. It has no data: functions that need data report the call and do
// nothing.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"

// Two of these types are the same if the base class agrees and the stamps match. If only the
// stamps differ, CmpTD reports a slight difference, not another type.
class TDPolyKQImp : public TDImp {
public:
    explicit TDPolyKQImp(uint32_t timeStamp = 0) : m_timeStamp(timeStamp) {}

    uint32_t GetTimeStamp() const { return m_timeStamp; }  // of the unit
    void SetTimeStamp(uint32_t timeStamp);

    // Types that are the same have equal stamps, so adding the stamp keeps their hashes equal.
    uint32_t ComputeHashValue() const override { return TDImp::ComputeHashValue() + m_timeStamp; }
    TDTypeCode GetTypeCode() const override { return kTCPolyKQ; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    // Passes the stamp on, so that the new instance doesn't start with the default 0.
    TDImpPtr NewInstance() const override { return new TDPolyKQImp(m_timeStamp); }
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;  // returns 1 if the time stamps differ
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsPolyKQ() const override { return true; }

    // Zero bytes on each target: a datum of this type takes no room.
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 0; }
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;

private:
    uint32_t m_timeStamp;
};

class TDWPolyKQ : public TDWOfKind<TDW, &TDImp::IsPolyKQ> {
public:
    using TDWOfKind::TDWOfKind;
    // Does nothing for a null reference.
    void SetTimeStamp(uint32_t timeStamp);
};

class TDRPolyKQ : public TDROfKind<TDR, &TDImp::IsPolyKQ> {
public:
    using TDROfKind::TDROfKind;
    // Builds the descriptor through a writable reference, then keeps it in this one, which has no
    // setter for the stamp.
    explicit TDRPolyKQ(uint32_t timeStamp) : TDROfKind(TDW(TDImpPtr(new TDPolyKQImp(timeStamp)))) {}
    // A result of 0 can mean a null reference as well as a type whose stamp is 0.
    uint32_t GetTimeStamp() const { return m_td ? static_cast<const TDPolyKQImp*>(m_td.Get())->GetTimeStamp() : 0; }
};

using TDPolyKQFactory = TDFactoryOf<TDPolyKQImp>;
// constinit rules out initialization at run time, so the factory is ready before dynamic
// initializers of any source file run. inline makes it one object for the whole program.
inline constinit TDPolyKQFactory gPolyKQFactory;
