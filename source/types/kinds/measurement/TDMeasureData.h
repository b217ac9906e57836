// Measurement data: timestamps, waveforms, digital and dynamic data. They share one type code. The flavor
// distinguishes them: it determines the class of the descriptor and the cluster that lays out the data.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDCluster.h"

class IMDTBase;

// These numbers are stored in files and sent to peers, so they never change.
enum MeasureDataFlavor : int16_t {
    kOldFloat64Waveform = 1,  // the start time is a plain number of seconds
    kInt16Waveform = 2,
    kFloat64Waveform = 3,
    kFloat32Waveform = 5,
    kTimestamp = 6,
    kDigitalTable = 7,
    kDigitalWaveform = 8,
    kExpressDynamic = 9,
    kFloatExtWaveform = 10,
    kUInt8Waveform = 11,
    kUInt16Waveform = 12,
    kUInt32Waveform = 13,
    kInt8Waveform = 14,
    kInt32Waveform = 15,
    kComplex64Waveform = 16,
    kComplex128Waveform = 17,
    kComplexExtWaveform = 18,
    kInt64Waveform = 19,
    kUInt64Waveform = 20,
};

constexpr bool IsAnalogWaveformFlavor(int32_t flavor)  // accepts any number
{
    return (kOldFloat64Waveform <= flavor && flavor <= kFloat32Waveform && flavor != 4) || (kFloatExtWaveform <= flavor && flavor <= kUInt64Waveform);
}

class TDMeasureDataImp : public TDImp {
public:
    MeasureDataFlavor GetFlavor() const { return m_flavor; }
    const TDR& GetMDTElement() const { return m_element; }  // the checked-in cluster that lays out the data
    // Replaces the cluster with one that has other labels and typedefs. A cluster with another layout is ignored,
    // because it would not fit the data.
    void SetMDTElement(const TDR& elementOrNone);
    virtual TDImpPtr GetWaveformWave() const { return nullptr; }  // the type of a waveform's samples

    uint32_t ComputeHashValue() const override { return TDImp::ComputeHashValue() + m_flavor; }
    TDTypeCode GetTypeCode() const override { return kTCMeasureData; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;  // call after the flavor was read
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsMDT() const override { return true; }

    // A datum has the layout of the cluster. Its default value and conversions come from the measurement data
    // services (MeasureDataServices.h).
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return m_element.DataSize(target); }
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr ResetToDefaultData(void* datum) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override { return m_element.DeflateData(datum, datumEnd, dispose); }
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override { return m_element.FlatDataSize(writer, datum); }
    bool IsFlatDataFixedSize() const override { return m_element.IsFlatDataFixedSize(); }
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

protected:
    TDMeasureDataImp(MeasureDataFlavor flavor, const TDR& element) : m_flavor(flavor), m_element(element) {}

private:
    const MeasureDataFlavor m_flavor;
    TDR m_element;
};

// A timestamp has 128 bits: the seconds since 1904 and a binary fraction.
class TDTimestampImp : public TDMeasureDataImp {
public:
    TDTimestampImp();

    TDImpPtr NewInstance() const override { return new TDTimestampImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsTimestamp() const override { return true; }

    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;  // aligned like a 64-bit integer
    int32_t DataShape(ShapeType shape) const override { return 0; }
    int32_t PlainSize() const override { return DataSizeCore(nullptr); }
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override { return 0; }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    // Reads only one timestamp in kVersionWithOneTimestamp.
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;
};

// The states of digital lines, with one row for each sample, and the times at which they change.
class TDDigitalTableImp : public TDMeasureDataImp {
public:
    TDDigitalTableImp();

    TDImpPtr NewInstance() const override { return new TDDigitalTableImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsDigitalTable() const override { return true; }
    bool IsAnyWaveform() const override { return true; }
};

// Samples with their start time, interval, error and attributes. Data from versions without timestamps are converted
// when they are read; that old format can't be written.
class TDWaveformImp : public TDMeasureDataImp {
public:
    TDImpPtr GetWaveformWave() const override;
    bool IsAnyWaveform() const override { return true; }
    void ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const override;
    void WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const override;

    static TDR Layout(const TDR& startTime, const TDR& samples);

protected:
    using TDMeasureDataImp::TDMeasureDataImp;

private:
    MgErr ReadOldDatum(JQDataReader* reader, OrNull<void*> datum) const;
};

class TDDigitalWaveformImp : public TDWaveformImp {
public:
    TDDigitalWaveformImp();

    TDImpPtr NewInstance() const override { return new TDDigitalWaveformImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsDigitalWaveform() const override { return true; }
};

// Any number of waveforms, which can also stand for single values.
class TDExpressDynamicImp : public TDMeasureDataImp {
public:
    TDExpressDynamicImp();

    TDImpPtr NewInstance() const override { return new TDExpressDynamicImp; }
    void Accept(ITDVisitor* visitor) override;
    bool IsExpressDynamic() const override { return true; }
    int32_t CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                        MgErr& err) const override;
};

class TDRMeasureData : public TDROfKind<TDR, &TDImp::IsMDT> {
public:
    using TDROfKind::TDROfKind;
    MeasureDataFlavor GetFlavor() const { return m_td ? Imp()->GetFlavor() : MeasureDataFlavor(0); }
    TDRCluster GetMDTElement() const { return m_td ? TDRCluster(Imp()->GetMDTElement()) : TDRCluster(); }
    IMDTBase* ToMDT() const;  // also null if the measurement data services are missing

protected:
    const TDMeasureDataImp* Imp() const { return static_cast<const TDMeasureDataImp*>(m_td.Get()); }
};

class TDWMeasureData : public TDWOfKind<TDW, &TDImp::IsMDT> {
public:
    using TDWOfKind::TDWOfKind;
    void SetMDTElement(const TDR& elementOrNone);
};

// Declares TDRTimestamp and TDWTimestamp, and the same for the other kinds; see TDR.h.
#define TD_MEASURE_DATA(Kind)                                                                     \
    class TDW##Kind : public TDWOfKind<TDWMeasureData, &TDImp::Is##Kind> {                        \
    public:                                                                                       \
        using TDWOfKind::TDWOfKind;                                                               \
        explicit TDW##Kind(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TD##Kind##Imp, label)) {} \
    };                                                                                            \
    class TDR##Kind : public TDROfKind<TDRMeasureData, &TDImp::Is##Kind> {                        \
    public:                                                                                       \
        using TDROfKind::TDROfKind;                                                               \
        explicit TDR##Kind(OrNull<const char*> label) : TDROfKind(TDW##Kind(label)) {}                    \
    };
TD_MEASURE_DATA(Timestamp)
TD_MEASURE_DATA(DigitalTable)
TD_MEASURE_DATA(DigitalWaveform)
TD_MEASURE_DATA(ExpressDynamic)
#undef TD_MEASURE_DATA

const TDR& GetAbsTimeTD();  // the type of timestamps
TDR SignalsTD(const TDR& dynamicTD);  // returns the array of waveforms that makes up dynamic data

// Returns a writable descriptor, or null, and reports it, if the number is not a flavor.
TDImpPtr NewMeasureDataTD(MeasureDataFlavor flavor);

// Reads the flavor, which comes first in a record, and creates the class that belongs to it.
class TDMeasureDataFactory final : public TDTypeFactory {
public:
    TDImpPtr CreateNewInstance(TDDataReader* reader, int16_t typeCode, MgErr& err) override;
};
inline constinit TDMeasureDataFactory gMeasureDataFactory;
