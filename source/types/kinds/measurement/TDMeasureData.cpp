/*
 * Implements the types of timestamps, digital data, waveforms and dynamic data, each as a flavor
 * plus a layout type that holds the fields. Shrinking and runs of data are largely handed to the
 * layout, while default values, copies and conversions between flavors go to the installed
 * manager. NewMeasureDataTD turns a saved flavor into a type object, whose constructor supplies
 * the current layout, and ConstructTD then reads the layout that older versions saved as well.
 * Waveform data of old versions need their own reader, because their start times were plain
 * numbers.
 */
#include "types/kinds/measurement/TDMeasureData.h"
#include "core/DebugStream.h"
#include "text/times/TimeManager.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/kinds/measurement/MeasureDataServices.h"
#include "types/kinds/numbers/PlainWord.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/refnums/TDHeldType.h"
#include <algorithm>
#include <optional>

static constexpr uint32_t kLastVersionWithElement = 0x08006127;     // last version whose type records contain the data's layout
static constexpr uint32_t kLastVersionWithFloatTimes = 0x07004033;  // last version whose waveforms have a number as start time
// First version with timestamps; of several timestamps in a row it saves only one. Data of
// older versions have timestamps only if this engine wrote them.
static constexpr uint32_t kVersionWithOneTimestamp = 0x07004034;
static constexpr uint32_t kSamples = 2;  // index of the samples in a waveform's fields

// Gives 0 for types that aren't measurement data, and the comparisons below use 0 as that mark.
static MeasureDataFlavor FlavorOf(const TDImp& td) { return td.IsMDT() ? static_cast<const TDMeasureDataImp&>(td).GetFlavor() : MeasureDataFlavor(0); }
// Casts without a test, so the caller must already know that td is measurement data.
static const TDR& ElementOf(const TDImp& td) { return static_cast<const TDMeasureDataImp&>(td).GetMDTElement(); }

// The type

void TDMeasureDataImp::SetMDTElement(const TDR& elementOrNone)
{
    // A nonzero result means a difference. So a type that doesn't match the present layout is
    // ignored without an error, and only a matching one, which may differ in its typedefs, takes
    // its place.
    if (!elementOrNone || m_element.CmpTD(elementOrNone, kCmpAnyTypedef))
        return;
    ClearHash();
    m_element = TDR(elementOrNone.GetTDImpPtr()->CheckIn());
}

void TDWMeasureData::SetMDTElement(const TDR& elementOrNone)
{
    if (m_td)
        static_cast<TDMeasureDataImp*>(m_td.Get())->SetMDTElement(elementOrNone);
}

bool TDMeasureDataImp::IsSameAs(const TDImp& other) const
{
    // The flavors must be compared before ElementOf is called. FlavorOf gives 0 for other types,
    // so its cast is reached only for measurement data.
    return this == &other || (TDImp::IsSameAs(other) && m_flavor == FlavorOf(other) && m_element == ElementOf(other));
}

int32_t TDMeasureDataImp::CompareForSorting(const TDImp* other) const { return m_flavor - FlavorOf(*other); }

void TDMeasureDataImp::MemberCloneOrCheckOut(TDImpPtr& instance) const
{
    TDImp::MemberCloneOrCheckOut(instance);
    // A new instance starts with the layout from its constructor, so the one held here has to be
    // carried over.
    if (instance)
        static_cast<TDMeasureDataImp&>(*instance).m_element = m_element;
}

void TDMeasureDataImp::MemberCheckIn(TDImpPtr& instance) const
{
    TDImp::MemberCheckIn(instance);
    if (instance && !(static_cast<TDMeasureDataImp&>(*instance).m_element = m_element))
        instance = nullptr;  // its layout couldn't be created
}

// Returns true for versions whose type records also contain the type of the data's layout.
static bool HasElement(uint32_t version) { return version <= kLastVersionWithElement; }

MgErr TDMeasureDataImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const
{
    *size += sizeof m_flavor;
    if (HasElement(writer->GetVersion()))
        if (const MgErr err = TDHeldType(m_element.GetTDImpPtr()).AddFlatSize(size, writer))
            return err;
    return TDImp::GetFlatSizeForSaving(size, writer, index);
}

MgErr TDMeasureDataImp::FlattenTDForSaving(TDDataWriter* writer, OrNull<int32_t*> index) const
{
    // The layout's type must be written before this one, because FlattenTDPartsForSaving stores
    // only an index that refers to it.
    if (HasElement(writer->GetVersion()))
        if (const MgErr err = TDHeldType(m_element.GetTDImpPtr()).FlattenForSaving(writer))
            return err;
    return TDImp::FlattenTDForSaving(writer, index);
}

MgErr TDMeasureDataImp::FlattenTDPartsForSaving(TDDataWriter* writer) const
{
    writer->WriteI16(m_flavor);
    // For newer versions the flavor is all that is written here, as the constructor can supply the
    // layout again.
    return !HasElement(writer->GetVersion()) || WriteTDIndex(m_element.GetTDImpPtr().Get(), writer) ? kNoErr : kFailureErr;
}

MgErr TDMeasureDataImp::ConstructTD(TDDataReader* reader)
{
    ClearHash();
    // CreateNewInstance has already consumed the flavor and the constructor has set the layout, so
    // for newer versions nothing is left to read.
    if (!HasElement(reader->GetVersion()))
        return kNoErr;
    const TDR element = reader->ReadTDR();
    // A layout that SetMDTElement ignores is no error here. Only a type that can't be read makes
    // this fail.
    SetMDTElement(element);
    return element ? kNoErr : kFailureErr;
}

template <class Imp> static TDImpPtr New() { return new Imp; }

TDImpPtr NewMeasureDataTD(MeasureDataFlavor flavor)
{
    // The table holds functions rather than objects, so only the requested type is created.
    static constexpr struct {
        MeasureDataFlavor flavor;
        TDImpPtr (*make)();
    } kKinds[] = {
        {kTimestamp, New<TDTimestampImp>},
        {kDigitalTable, New<TDDigitalTableImp>},
        {kDigitalWaveform, New<TDDigitalWaveformImp>},
        {kExpressDynamic, New<TDExpressDynamicImp>},
#define TD_LINE(Kind, GetSample) {k##Kind##Waveform, New<TD##Kind##WaveformImp>},
        TD_ANALOG_WAVEFORMS(TD_LINE)
#undef TD_LINE
    };
    for (const auto& kind : kKinds)
        if (kind.flavor == flavor)
            return kind.make();
    // An unknown flavor, perhaps from damaged data, is reported and gives null, which
    // CreateNewInstance turns into kFailureErr.
    DBG_REPORT(kDWarnInternal, "ConstructEltTD(): MDT flavor " << flavor << " is invalid.");
    return nullptr;
}

TDImpPtr TDMeasureDataFactory::CreateNewInstance(TDDataReader* reader, int16_t, MgErr& err)
{
    const TDImpPtr td = NewMeasureDataTD(MeasureDataFlavor(reader->ReadI16()));
    if (!td)
        err = kFailureErr;
    return td;
}

// Comparison

static std::optional<uint32_t> CompareWithDynamic(const TDImp& other, CmpFlags flags)
{
    // An empty result means that these rules decide nothing. The caller then goes on to its other
    // rules or settles on kDiffType.
    if (flags & kCmpMeasureDataOnly)
        return std::nullopt;
    // A number that IsSingleValue doesn't accept still matches here, but only if no flags are set.
    if (IsSingleValue(&other) || (!flags && IsBasicNumericCode(uint8_t(other.GetTypeCode()))) || other.IsFloat64Waveform())
        return kDiffConvert;
    // The dynamic layout itself holds an array of such waveforms, so an array differs only
    // slightly. A view is a different record and has to be converted.
    if ((flags & kCmpConvertible) && other.IsArrayFloat64Wfms())
        return other.IsSubArrayOnly() ? kDiffConvert : kDiffSlight;
    return std::nullopt;
}

static std::optional<uint32_t> CompareWithAnalog(const TDImp& waveform, const TDImp& other, CmpFlags flags, bool waveformIsFirst)
{
    if (other.IsAnalogWaveform())
        return kDiffConvert;
    if (flags & kCmpMeasureDataOnly)
        return std::nullopt;
    if (waveform.IsFloat64Waveform() && other.IsExpressDynamic())
        return kDiffConvert;
    const TDR sample = TDRAnalogWaveform(TDR(&waveform)).GetSampleTD();
    const TDRArrayBase array{TDR(&other)};
    // Only arrays of one dimension are compared by their elements. One with two dimensions gets a
    // null element here and goes on to the tests below.
    const TDR element = array.GetNumDims() == 1 ? array.GetEltTD() : TDR();
    // The difference between sample and element is kept, and kDiffConvert is added because a
    // waveform is never stored like a bare array.
    if (element && !element.IsMDT())
        return sample.GetTDImpPtr()->CmpTD(element.GetTDImpPtr().Get(), flags, 0) | kDiffConvert;
    // With flags set, the comparison goes on only if kCmpConvertible is among them and the
    // waveform is the second type. Without flags the order doesn't matter. Fixed-point numbers are
    // refused either way.
    if ((flags && (!(flags & kCmpConvertible) || waveformIsFirst)) || other.IsFixedPoint())
        return kDiffType;
    return CmpTDImp(sample.GetTDImpPtr().Get(), &other, flags) | kDiffConvert;
}

static std::optional<uint32_t> CompareAcrossKinds(const TDImp& td, const TDImp& other, CmpFlags flags, bool tdIsFirst)
{
    if (td.IsExpressDynamic())
        return CompareWithDynamic(other, flags);
    return td.IsAnalogWaveform() ? CompareWithAnalog(td, other, flags, tdIsFirst) : std::nullopt;
}

// Compares two types of which at least one is measurement data.
static uint32_t CompareMeasureData(const TDImp& a, const TDImp& b, CmpFlags flags)
{
    const int16_t flavorA = FlavorOf(a), flavorB = FlavorOf(b);
    // At least one type is measurement data, so equal flavors can't both be 0. The layouts aren't
    // compared.
    if (flavorA == flavorB)
        return 0;
    if (flavorA && flavorB && (flags & kCmpMDTElements))
        return ElementOf(b).CmpTD(ElementOf(a), flags);
    // Under flags without kCmpConvertible, measurement data and another type differ at once. Two
    // kinds of measurement data still go on to the rules below.
    if (flags && !(flags & kCmpConvertible) && !(flavorA && flavorB))
        return kDiffType;
    // Only a is measurement data here, so the rules for its kind decide alone.
    if (!flavorB)
        return CompareAcrossKinds(a, b, flags, true).value_or(kDiffType);
    if ((flags & kCmpConvertible) && a.IsJqVariant())
        return kDiffConvert;
    // From here on b is measurement data and a may be too. The operands are swapped to ask the
    // rules for b's kind, and false records that b came second.
    if (const std::optional<uint32_t> decided = CompareAcrossKinds(b, a, flags, false))
        return *decided;
    // A table followed by a waveform counts as convertible whatever flags are left at this point.
    // The opposite order is refused under kCmpByKind.
    const bool digital = (a.IsDigitalTable() && b.IsDigitalWaveform()) ||
                         (a.IsDigitalWaveform() && b.IsDigitalTable() && !(flags & kCmpByKind));
    return digital ? kDiffConvert : kDiffType;
}

uint32_t TDMeasureDataImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const { return CompareMeasureData(*this, *other, flags); }

int32_t TDMeasureDataImp::CmpTDOverride(const TDImp* other, CmpFlags flags, CmpResult& result) const
{
    // This type is the second operand here, so other is passed first. The order matters because
    // several rules depend on it.
    result |= CompareMeasureData(*other, *this, flags);
    return 1;
}

// Data

int32_t TDMeasureDataImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const
{
    return m_element ? m_element.GetTDImpPtr()->GetAlignment(target) : 0;
}

MgErr TDMeasureDataImp::ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const
{
    // The end is limited to the size of one datum, so the layout doesn't work on memory that
    // follows it.
    return m_element.ShrinkData(datum, std::min<void*>(datumEnd, static_cast<uint8_t*>(datum) + DataSizeCore(nullptr)), keepElements);
}

void TDMeasureDataImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const { m_element.GetTDImpPtr()->ReadRun(reader,
    data, count); }

void TDMeasureDataImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    m_element.GetTDImpPtr()->WriteRun(writer, data, count);
}

// Calls ask with the manager that start-up installs. While there is none, ask isn't called and the
// result is kFailureErr.
template <class Ask> static MgErr AskManager(Ask ask)
{
    if (gMDTManagerForTDCore)
        return ask(*gMDTManagerForTDCore);
    DBG_REPORT(kDAbort, "MDTManager not initialized");
    return kFailureErr;
}

MgErr TDMeasureDataImp::InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const
{
    // With keep set, the old content must stay for the manager to work on, so nothing is cleared.
    if (!keep)
        ClearDatumIfRequested(datum, this, clear);
    return AskManager([&](IMDTManagerForTDCore& manager) {
        IMDTBase* const services = manager.ToMDT(m_flavor);
        return services ? services->InflateDefMeasureData(datum, keep) : kFailureErr;
    });
}

// The fields aren't reset one by one, because the default interval of a waveform isn't that of a plain number.
MgErr TDMeasureDataImp::ResetToDefaultData(void* datum) const
{
    // The old value is deflated first. InflateDefData overwrites the datum, and handles still held
    // in it would be lost.
    m_element.DeflateDatum(datum, true);
    return InflateDefData(datum, kForNewDatum, kClearsFirst);
}

MgErr TDMeasureDataImp::CopyData(const void* source, void* destination, int32_t, OrNull<const JQContext*> context) const
{
    return AskManager([&](IMDTManagerForTDCore& manager) {
        // A copy is a conversion from a flavor to itself, without flags.
        return manager.CopyConvertMeasureData(source, destination, m_flavor, m_flavor, 0);
    });
}

// Converts to a single number, which gets the value of the last sample.
static MgErr ConvertLastSample(const TDArrayBaseImp& samplesTD, UHandle samples, const TDImp& destinationTD, void* destination, ConvertFlags flags)
{
    // The array's data begin with its dimension sizes, from which the count is computed. With 100
    // samples the element at index 99 is converted, and with none the destination gets its
    // default.
    const int32_t count = NArrayElts(samplesTD.NumDims(), reinterpret_cast<const int32_t*>(*samples), nullptr);
    if (!count)
        return destinationTD.ResetToDefaultData(destination);
    const ArrayBlock elts(samplesTD);
    return elts.td->CopyDataConvert(&destinationTD, elts.At(samples, count - 1), destination, flags);
}

// The manager knows types only by their codes. So it converts to a plain boolean or number,
// which is then converted to the destination's type.
static MgErr ConvertDynamic(const TDMeasureDataImp& td, const void* source, const TDImp& destinationTD, void* destination, ConvertFlags flags)
{
    // The signals are the first field of the dynamic layout, so source is also the address of
    // their array and can be passed on as it is.
    if (destinationTD.IsArrayFloat64Wfms())
        return SignalsTD(TDR(&td)).CopyDataConvert(TDR(&destinationTD), source, destination, flags);
    if (!destinationTD.IsBool() && !destinationTD.IsBasicNumeric())
        return RefuseConversion(&td, &destinationTD);
    const TDR& plainTD = destinationTD.IsBool() ? GetBoolTD() : GetfD();
    // Holds either result: a number fills it, and a boolean uses only its first bytes. An integer
    // destination therefore also gets its value by way of a double.
    double value = 0;
    const MgErr err = AskManager([&](IMDTManagerForTDCore& manager) {
        return manager.CopyConvertDynamicData(source, &value, kExpressDynamic, MeasureDataFlavor(int16_t(-plainTD.GetTypeCode())), flags);
    });
    return err ? err : plainTD.GetTDImpPtr()->CopyDataConvert(&destinationTD, &value, destination, flags);
}

MgErr TDMeasureDataImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination,
                                            ConvertFlags flags) const
{
    // This test comes first, so dynamic data converted to another flavor also go to the manager.
    // ConvertDynamic sees only destinations that aren't measurement data.
    if (destinationTD->IsMDT())
        return AskManager([&](IMDTManagerForTDCore& manager) {
            return manager.CopyConvertMeasureData(source, destination, m_flavor, FlavorOf(*destinationTD), flags);
        });
    if (IsExpressDynamic())
        return ConvertDynamic(*this, source, *destinationTD, destination, flags);
    const TDImpPtr samplesTD = GetWaveformWave();
    if (!samplesTD)
        return RefuseConversion(this, destinationTD);
    // In an analog waveform this field is the handle of the sample array. In a digital one it is a
    // table, whose first field is the handle of the transitions, so the null test below looks at
    // that handle.
    const auto* const samples = static_cast<const UHandle*>(TDRCluster(m_element).GetEltDataPtr(kSamples, source));
    if (!*samples)
        return destinationTD->ResetToDefaultData(destination);
    // A single number can take only one sample. For other destinations the whole samples field is
    // converted by its own type.
    if (IsAnalogWaveform() && destinationTD->IsBasicNumeric())
        return ConvertLastSample(static_cast<const TDArrayBaseImp&>(*samplesTD), *samples, *destinationTD, destination, flags);
    return samplesTD->CopyDataConvert(destinationTD, samples, destination, flags);
}

// Timestamps

static const TDR& TimestampLayout()
{
    static constinit StaticTDHolder typeContainer;
    // Four integers make up the 16 bytes that ReadDatum and WriteDatum transfer as one value.
    return StaticTD(typeContainer, [] { return TDRCluster(TDWCluster(nullptr) << GetiL() << GetiL() << GetiL() << GetiL()); });
}

TDTimestampImp::TDTimestampImp() : TDMeasureDataImp(kTimestamp, TimestampLayout()) {}

// A timestamp is aligned like a 64-bit integer, not like the smaller integers of its layout, so
// the base's rule doesn't fit.
int32_t TDTimestampImp::GetAlignment(OrNull<ITargetPlatformAlignment*> target) const { return TDInt64Imp().GetAlignment(target); }

void TDTimestampImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    // Calls TDImp directly, because TDMeasureDataImp would hand the run to the layout with its
    // four separate integers. For the one special version a count of 5 becomes 1, and the other
    // four timestamps in data stay as they were. A count of 0 stays 0.
    TDImp::ReadRun(reader, data, reader->GetVersion() == kVersionWithOneTimestamp ? std::min(count, 1) : count);
}

void TDTimestampImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const { TDImp::WriteRun(writer, data, count); }

void TDTimestampImp::ReadDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    // The bytes are read even without a datum, and only the reordering in place is left out then,
    // as it needs memory to write to.
    reader->ReadBytes(datum, sizeof(ATime128));
    if (datum)
        reader->GetEndianizer()->Read16ByteVal(datum, datum);
}

void TDTimestampImp::WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const
{
    static constexpr ATime128 kNoTime;
    uint8_t flat[sizeof kNoTime];
    // The conversion goes into a buffer because the datum is const. Without a datum a default time
    // is written, so the number of bytes stays the same.
    writer->GetEndianizer()->Write16ByteVal(datum ? datum : &kNoTime, flat);
    writer->WriteBytes(flat, sizeof flat);
}

const TDR& GetAbsTimeTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRTimestamp(nullptr); });
}

// Digital data

static const TDR& DigitalTableLayout()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] {
        return TDRCluster(TDWCluster(nullptr) << TDRArray(1, GetuL(), "transitions") << TDRArray(2, GetuB(), "data"));
    });
}

TDDigitalTableImp::TDDigitalTableImp() : TDMeasureDataImp(kDigitalTable, DigitalTableLayout()) {}

static const TDR& DigitalWaveformLayout()
{
    static constinit StaticTDHolder typeContainer;
    // The table takes the place that an analog waveform gives to its sample array, so kSamples
    // finds the samples in both.
    return StaticTD(typeContainer, [] { return TDWaveformImp::Layout(TDRTimestamp("t0"), TDRDigitalTable("Y")); });
}

TDDigitalWaveformImp::TDDigitalWaveformImp() : TDWaveformImp(kDigitalWaveform, DigitalWaveformLayout()) {}

// Waveforms

// Returns the type of a waveform's data. If the start time is a plain number, it is stored a second time, as two numbers.
TDR TDWaveformImp::Layout(const TDR& startTime, const TDR& samples)
{
    TDWCluster error(GetErrorIOCTD()), layout(nullptr);
    // A nonzero result is an error, and the caller gets a null type instead of a layout.
    if (error.SetName("error"))
        return TDR();
    // The order fixes the indices used elsewhere: start time 0, interval 1, samples 2, error 3.
    // With a timestamp the attributes are field 4. With a plain number the repeated start time is
    // field 4 and the attributes are field 5.
    TDWMultiContainer* fields = &(layout << startTime << TDWFloat64("dt") << samples << error);
    if (!startTime.IsTimestamp())
        fields = &(*fields << TDRCluster(TDWCluster("hi res t0") << GetfD() << GetfD()));
    return (*fields << TDWJQVariant("attributes")).CheckIn();
}

TDImpPtr TDWaveformImp::GetWaveformWave() const { return TDRCluster(GetMDTElement()).GetEltTD(kSamples).GetTDImpPtr(); }

// Reads old data: the start time is a number, and is repeated as two numbers after the error.
MgErr TDWaveformImp::ReadOldDatum(JQDataReader* reader, OrNull<void*> datum) const
{
    const TDRCluster layout(GetMDTElement());
    const auto readField = [&](uint32_t field) { reader->ReadData(layout.GetEltTD(field), layout.GetEltDataPtr(field, datum), 1); };
    // The old start time takes 8 bytes but its field in memory takes 16, so it is converted here
    // and can't be read through the layout.
    const ATime128 startTime(reader->ReadF64());
    if (datum)
        *static_cast<ATime128*>(datum) = startTime;
    readField(1);
    readField(kSamples);
    readField(3);
    // The repeated start time, 2 * 8 = 16 bytes, has no field in this layout. It must be skipped
    // to reach the attributes, which are field 4.
    reader->Skip(2 * sizeof(double));
    readField(4);
    return reader->GetError();
}

void TDWaveformImp::ReadRun(JQDataReader* reader, OrNull<void*> data, int32_t count) const
{
    // The old kind still has a plain number as its start time, so its layout fits the old data and
    // needs no special reader.
    if (reader->GetVersion() > kLastVersionWithFloatTimes || GetFlavor() == kOldFloat64Waveform)
        return TDMeasureDataImp::ReadRun(reader, data, count);
    // Stops at the first error. Without data the pointer stays null, and the loop only consumes
    // the run.
    for (auto* datum = static_cast<uint8_t*>(data); count > 0 && !reader->GetError(); --count) {
        reader->SetError(ReadOldDatum(reader, datum));
        datum += datum ? DataSizeCore(nullptr) : 0;
    }
}

void TDWaveformImp::WriteRun(JQDataWriter* writer, OrNull<const void*> data, int32_t count) const
{
    if (writer->GetVersion() > kLastVersionWithFloatTimes || !data)
        return TDMeasureDataImp::WriteRun(writer, data, count);
    DBG_REPORT(kDWarn, "TDMeasureDataImp::WriteDataForWaveformsBeforeTimestamps unimplemented");
    writer->SetError(kFlattenedDataErr);
}

// Dynamic data

static const TDR& ExpressDynamicLayout()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRCluster(TDWCluster(nullptr) << TDRArray(1, TDRFloat64Waveform(nullptr))); });
}

// Field 0 is the only field of the dynamic layout, an array of Float64 waveforms.
TDR SignalsTD(const TDR& dynamicTD) { return TDRMeasureData(dynamicTD).GetMDTElement().GetEltTD(0); }

TDExpressDynamicImp::TDExpressDynamicImp() : TDMeasureDataImp(kExpressDynamic, ExpressDynamicLayout()) {}

int32_t TDExpressDynamicImp::CopyDataConvertDestOverride(const TDImp* sourceTD, const void* source, void* destination, ConvertFlags flags,
                                                         MgErr& err) const
{
    // Returns 1 with the outcome in err for the sources handled here, and otherwise 0 with err
    // left alone.
    if (sourceTD->IsArrayFloat64Wfms()) {
        // The signals start at the beginning of the datum, so destination needs no offset.
        err = sourceTD->CopyDataConvert(SignalsTD(TDR(this)).GetTDImpPtr().Get(), source, destination, flags);
        return 1;
    }
    if (!IsSingleValue(sourceTD))
        return 0;
    err = AskManager([&](IMDTManagerForTDCore& manager) {
        return manager.CopyConvertDynamicData(source, destination, MeasureDataFlavor(int16_t(-sourceTD->GetTypeCode())), GetFlavor(), flags);
    });
    return 1;
}

// References

IMDTBase* TDRMeasureData::ToMDT() const { return m_td && gMDTManagerForTDCore ? gMDTManagerForTDCore->ToMDT(GetFlavor()) : nullptr; }

// Each kind names its own pair of reference classes for the dispatch, so a new kind needs its own
// Accept as well.
void TDTimestampImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRTimestamp, TDWTimestamp>(this, visitor); }
void TDDigitalTableImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRDigitalTable, TDWDigitalTable>(this, visitor); }
void TDDigitalWaveformImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRDigitalWaveform, TDWDigitalWaveform>(this, visitor); }
void TDExpressDynamicImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRExpressDynamic, TDWExpressDynamic>(this, visitor); }
