/*
 * Describes the flavors of measurement data and converts values between them. A fixed table holds
 * one class per flavor, and each class supplies its type descriptors, default values and cluster
 * layout. CopyConvertMeasureData sends calls with dynamic data on exactly one side to
 * CopyConvertDynamicData, and handles the rest through the classes of both sides. Dynamic data are
 * handled as an array of kFloat64Waveform signals. Kinds that aren't flavors, such as plain
 * numbers, are passed as negative type codes. GetMDTManager offers the same functions through an
 * interface.
 */
#include "data/waveforms/MeasureClasses.h"
#include "core/DebugStream.h"
#include "core/times/Clock.h"
#include "data/DataImports.h"
#include "data/space/DataStats.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include <algorithm>
#include <iterator>

// GetMDTClass uses the flavor as the index, so each entry must stand at the position of its
// number. A null tag marks a number that has no class.
static constinit MDTClass gMDTClasses[] = {  // by flavor
    {MeasureDataFlavor(0), nullptr}, {kOldFloat64Waveform, "OldWaveform"}, {kInt16Waveform, "I16Waveform"}, {kFloat64Waveform, "DBLWaveform"},
    {MeasureDataFlavor(4), nullptr}, {kFloat32Waveform, "SGLWaveform"}, {kTimestamp, "Timestamp"}, {kDigitalTable, "DigitalData"},
    {kDigitalWaveform, "DigitalWaveform"}, {kExpressDynamic, "DynamicData"}, {kFloatExtWaveform, "EXTWaveform"},
    {kUInt8Waveform, "U8Waveform"}, {kUInt16Waveform, "U16Waveform"}, {kUInt32Waveform, "U32Waveform"}, {kInt8Waveform, "I8Waveform"},
    {kInt32Waveform, "I32Waveform"}, {kComplex64Waveform, "CSGWaveform"}, {kComplex128Waveform, "CDBWaveform"},
    {kComplexExtWaveform, "CXTWaveform"}, {kInt64Waveform, "I64Waveform"}, {kUInt64Waveform, "U64Waveform"},
};

MDTClass* GetMDTClass(MeasureDataFlavor flavor)
{
    // The cast turns a negative flavor into a huge index, so this one comparison also rejects
    // negated type codes.
    if (size_t(flavor) < std::size(gMDTClasses) && gMDTClasses[flavor].GetTag())
        return &gMDTClasses[flavor];
    DBG_REPORT(kDWarn, "Bad flavor " << flavor);
    return nullptr;
}

MeasureDataFlavor WaveformFlavorFromTypeCode(TDTypeCode typeCode)
{
    // The index is the plain type code, so the order must follow that of the codes. A 0 means that
    // there is no waveform of that type.
    static constexpr MeasureDataFlavor kFlavors[] = {MeasureDataFlavor(0), kInt8Waveform, kInt16Waveform, kInt32Waveform, kInt64Waveform, kUInt8Waveform, kUInt16Waveform,
                                           kUInt32Waveform, kUInt64Waveform, kFloat32Waveform, kFloat64Waveform, kFloatExtWaveform,
                                           kComplex64Waveform, kComplex128Waveform, kComplexExtWaveform, MeasureDataFlavor(0)};
    // The test comes first because other codes could lie outside the table.
    const MeasureDataFlavor flavor = IsBasicNumericCode(typeCode) ? kFlavors[PlainTypeCode(typeCode)] : MeasureDataFlavor(0);
    if (flavor && typeCode & kTCWithAttribute)
        DBG_REPORT(kDWarn, "Ignoring units in waveform");
    return flavor;
}

// One flavor

const TDR& MDTClass::GetTDR() const
{
    // One holder per flavor, indexed like gMDTClasses. They need no code to run at startup, so
    // they are ready even while other static objects are being constructed.
    static constinit StaticTDHolder holders[std::size(gMDTClasses)];
    return StaticTD(holders[m_flavor], [this] { return TDR(NewMeasureDataTD(m_flavor)->CheckIn()); });
}

const TDR& MDTClass::GetTDRArray() const
{
    // Kept apart from the holders in GetTDR, because each flavor has both a descriptor of its own
    // and one of its one-dimensional array.
    static constinit StaticTDHolder holders[std::size(gMDTClasses)];
    return StaticTD(holders[m_flavor], [this] { return TDRArray(1, GetTDR()); });
}

// With kKeepsContent, the value may also be all zeros, as in an array that has grown. It then gets
// its default value.
MgErr MDTClass::InflateDefMeasureData(void* datum, InflateKeep keep)
{
    const TDRCluster cluster = GetMDTCluster();
    const auto* const bytes = static_cast<const uint8_t*>(datum);
    // This must be found out before InflateDefData, which changes the bytes.
    const bool isNew = !keep || std::all_of(bytes, bytes + cluster.DataSize(), [](uint8_t byte) { return byte == 0; });
    const MgErr err = cluster.InflateDefData(datum, keep, kClearsFirst);
    // The general default of a number is 0, but an analog waveform starts with an interval of 1. A
    // waveform with other content keeps its interval, even one of 0.
    if (!err && isNew && IsAnalogWaveformFlavor(m_flavor))
        *static_cast<double*>(cluster.GetEltDataPtr(kInterval, datum)) = 1.0;
    return err;
}

bool MDTClass::IsDefaultMeasureData(const void* datum) const
{
    const TDRCluster cluster = GetMDTCluster();
    for (uint32_t i = 0; i < cluster.GetNumElts(); i++) {
        const void* const field = cluster.GetEltDataPtr(i, datum);
        // Matches InflateDefMeasureData: an interval of 1 is the default, so an analog waveform
        // that is all zeros doesn't count as default.
        const bool isInterval = i == kInterval && IsAnalogWaveformFlavor(m_flavor);
        if (isInterval ? *static_cast<const double*>(field) != 1.0 : !IsDefaultDefaultValue(cluster.GetEltTD(i), field))
            return false;
    }
    return true;
}

// Between flavors

static JQDataPtr Field(const TDRCluster& cluster, uint32_t index, const void* datum)
{
    // JQDataPtr takes an address that isn't const. Fields of a source datum must only be read
    // through it.
    return JQDataPtr(cluster.GetEltTD(index), cluster.GetEltDataPtr(index, const_cast<void*>(datum)));
}

// Converts a waveform of an old version, which begins with a plain number of seconds in place of a
// time stamp.
static MgErr ConvertOldWaveform(const TDRCluster& from, const void* source, const TDRCluster& to, void* destination)
{
    // The start time passes through a double, which lets the same code convert in either direction
    // between a number of seconds and a time stamp.
    Field(to, kStartTime, destination).SetDatumFromDouble(Field(from, kStartTime, source).GetDatumAsDouble());
    // The other fields are matched by name, so they may stand at different positions in the two
    // clusters. The first error ends the loop and leaves the later fields unconverted.
    for (const char* const name : {"dt", "Y", "error", "attributes"})
        if (const MgErr err = Field(to, to.FindEltByName(name), destination).CopyConvertFrom(Field(from, from.FindEltByName(name), source), 0))
            return err;
    return kNoErr;
}

static bool HasStartTime(const MDTClass& kind) { return IsAnalogWaveformFlavor(kind.Flavor()) || kind.Flavor() == kDigitalWaveform; }

static MgErr CopyFromMDT(const MDTClass& from, const void* source, const MDTClass& to, void* destination, ConvertFlags flags)
{
    const TDRCluster sourceTD = from.GetMDTCluster(), destinationTD = to.GetMDTCluster();
    const bool fromDigital = from.Flavor() == kDigitalWaveform, toDigital = to.Flavor() == kDigitalWaveform;
    // A digital waveform contains a digital table as its samples, so only that field takes part.
    // Going to a table drops the rest of the waveform, and going to a waveform leaves its other
    // fields as they were.
    if (fromDigital != toDigital && (from.Flavor() == kDigitalTable || to.Flavor() == kDigitalTable)) {
        const JQDataPtr table = toDigital ? Field(destinationTD, kSamples, destination) : JQDataPtr(to.GetTDR(), destination);
        return table.CopyConvertFrom(fromDigital ? Field(sourceTD, kSamples, source) : JQDataPtr(from.GetTDR(), const_cast<void*>(source)), 0);
    }
    // Applies only if exactly one side is the old waveform. Two old ones have the same layout and
    // are copied below.
    if ((from.Flavor() == kOldFloat64Waveform) != (to.Flavor() == kOldFloat64Waveform) && HasStartTime(from) && HasStartTime(to))
        return ConvertOldWaveform(sourceTD, source, destinationTD, destination);
    // The conversion of the clusters gets the general flag in place of the one for measurement
    // data. As flags isn't 0 then, equal flavors also go through CopyDataConvert and not through
    // the plain copy.
    if (flags & kConvertNoArraysOfMDT)
        flags = (flags & ~kConvertNoArraysOfMDT) | kConvertNoArrays;
    if (!flags && from.Flavor() == to.Flavor())
        return sourceTD.CopyData(source, destination, nullptr, 0);
    return sourceTD.CopyDataConvert(destinationTD, source, destination, flags);
}

MgErr CopyConvertMeasureData(OrNull<const void*> source, void* destination, FlavorOrCode sourceFlavorOrCode,
                             FlavorOrCode destinationFlavorOrCode, ConvertFlags flags)
{
    if (sourceFlavorOrCode < 0 || destinationFlavorOrCode < 0)
        DBG_REPORT(kDWarnInternal, "Outdated CopyConvertMeasureData call");
    // If both sides are dynamic, the call goes on below as a copy within one flavor.
    if (source && (sourceFlavorOrCode == kExpressDynamic) != (destinationFlavorOrCode == kExpressDynamic))
        return CopyConvertDynamicData(source, destination, sourceFlavorOrCode, destinationFlavorOrCode, flags);
    if (!destinationFlavorOrCode || (source && !sourceFlavorOrCode)) {
        DBG_REPORT(kDWarnInternal, "Not a flavor in CopyConvertMeasureData call" << (source ? "" : " without pSrc"));
        return kArgErr;
    }
    MDTClass* const to = GetMDTClass(destinationFlavorOrCode);
    // A null source asks for the default value of the destination. Using the same class for both
    // sides lets that case pass the check below.
    MDTClass* const from = source ? GetMDTClass(sourceFlavorOrCode) : to;
    if (!from || !to)
        return kFailureErr;
    return source ? CopyFromMDT(*from, source, *to, destination, flags) : to->GetTDR().ResetToDefaultData(destination);
}

// Dynamic data: the handle of an array of waveforms

static const MDTClass& Signal() { return gMDTClasses[kFloat64Waveform]; }

static uint8_t* FirstSignal(const void* dynamic)
{
    // The array starts with a four-byte count, and AlignDatum gives the offset of the first
    // element after it, for example 8 if the waveform needs an alignment of 8. The result points
    // into the block of the handle, so it must be fetched again after the array is resized. It is
    // null for a null handle or an empty array.
    const UHandle signals = *static_cast<const UHandle*>(dynamic);
    return signals && *reinterpret_cast<int32_t*>(*signals) > 0 ? *signals + Signal().GetTDR().AlignDatum(4) : nullptr;
}

static double LastSample(const void* dynamic)
{
    uint8_t* const signal = FirstSignal(dynamic);
    if (!signal)
        return 0;
    const UHandle samples = *static_cast<UHandle*>(Field(Signal().GetMDTCluster(), kSamples, signal).GetData());
    const int32_t count = samples ? *reinterpret_cast<int32_t*>(*samples) : 0;
    // The samples start at byte 8, because doubles are aligned after the four-byte count. With
    // three samples the last one is at byte 24. Without samples the number is 0.
    return count > 0 ? reinterpret_cast<double*>(*samples + 8)[count - 1] : 0;
}

// Undoes the negation by which a type code is passed as a flavor.
static TDR PlainTD(MeasureDataFlavor flavor) { return TDR(MakeDefault(TDTypeCode(-flavor))); }

static MgErr StoreNumber(double value, void* destination, MeasureDataFlavor flavor, ConvertFlags flags)
{
    // A Boolean is true from 0.5 upwards, so 0.4 gives 0. NaN also gives 0, because the comparison
    // fails.
    if (flavor == -kTCBoolean) {
        *static_cast<uint8_t*>(destination) = value >= 0.5;
        return kNoErr;
    }
    return GetfD().CopyDataConvert(PlainTD(flavor), &value, destination, flags);
}

// Sets the number of signals to one, so any further signals in the destination are lost.
// FirstSignal doesn't return null after this succeeds.
static MgErr MakeOneSignal(void* dynamic) { return Set1DArraySizeFromTDR(Signal().GetTDR(), static_cast<UHandle*>(dynamic), 1); }

static MgErr NumberToDynamic(const void* source, MeasureDataFlavor flavor, void* destination)
{
    // A Boolean is read as its one byte.
    const TDTypeCode code = flavor == -kTCBoolean ? kTCUInt8 : PlainTypeCode(TDTypeCode(-flavor));
    // Only codes from kTCInt8 to kTCFloatExt can be read as one double. Others fail before the
    // destination is changed.
    if (code < kTCInt8 || code > kTCFloatExt) {
        DBG_REPORT(kDWarn, "");
        return kFailureErr;
    }
    const double value = JQDataPtr(TDR(MakeDefault(code)), const_cast<void*>(source)).GetDatumAsDouble();
    if (const MgErr err = MakeOneSignal(destination))
        return err;
    uint8_t* const signal = FirstSignal(destination);
    if (const MgErr err = Signal().GetTDR().ResetToDefaultData(signal))  // removes the attributes of the signal that was here before
        return err;
    const TDRCluster cluster = Signal().GetMDTCluster();
    ATime128 now;
    GetCurrentATime128(&now);
    // A plain number has no time of its own, so the signal starts at the current time.
    Field(cluster, kStartTime, signal).SetDatumFromTimestamp(now);
    auto* const samples = static_cast<UHandle*>(Field(cluster, kSamples, signal).GetData());
    const MgErr err = Set1DArraySizeFromTDR(GetfD(), samples, 1);
    // The address is taken from the handle only after the resizing, which may have moved the
    // block.
    if (!err)
        *reinterpret_cast<double*>(**samples + 8) = value;
    return err;
}

static MgErr DynamicToWaveform(const void* source, const TDR& type, void* destination)
{
    const uint8_t* const signal = FirstSignal(source);
    // Dynamic data without signals give a default waveform. Otherwise only the first signal is
    // used.
    return signal ? Signal().GetTDR().CopyDataConvert(type, signal, destination, 0) : type.ResetToDefaultData(destination);
}

static bool IsNumberFlavor(MeasureDataFlavor flavor) { return IsBasicNumericCode(-flavor) || flavor == -kTCBoolean; }

MgErr CopyConvertDynamicData(const void* source, void* destination, FlavorOrCode sourceFlavorOrCode, FlavorOrCode destinationFlavorOrCode,
                             ConvertFlags flags)
{
    // Arrays must be recognized before the last branch below, which takes any remaining negative
    // source for a number. Dynamic data have the same layout as the array, so both sides use one
    // descriptor.
    if (sourceFlavorOrCode == -kTCArray || destinationFlavorOrCode == -kTCArray)
        return Signal().GetTDRArray().CopyDataConvert(Signal().GetTDRArray(), source, destination, flags);
    if (sourceFlavorOrCode == -kTCSubArray)
        return TDRSubArray(1, Signal().GetTDR()).CopyDataConvert(Signal().GetTDRArray(), source, destination, flags);
    if (sourceFlavorOrCode == kExpressDynamic && IsNumberFlavor(destinationFlavorOrCode))
        return StoreNumber(LastSample(source), destination, destinationFlavorOrCode, flags);
    // Time stamps and numbers meet only in direct calls of this function, since
    // CopyConvertMeasureData passes on only calls with one dynamic side.
    if (sourceFlavorOrCode == kTimestamp && IsNumberFlavor(destinationFlavorOrCode))
        return StoreNumber(JQDataPtr(gMDTClasses[kTimestamp].GetTDR(), const_cast<void*>(source)).GetDatumAsDouble(), destination, destinationFlavorOrCode, flags);
    if (IsAnalogWaveformFlavor(sourceFlavorOrCode) && destinationFlavorOrCode == kExpressDynamic) {
        const MgErr err = MakeOneSignal(destination);
        // The address of the signal is fetched after MakeOneSignal, because the array may have
        // been empty or may have moved.
        return err ? err : gMDTClasses[sourceFlavorOrCode].GetTDR().CopyDataConvert(Signal().GetTDR(), source, FirstSignal(destination), 0);
    }
    if (sourceFlavorOrCode == kExpressDynamic && IsAnalogWaveformFlavor(destinationFlavorOrCode))
        return DynamicToWaveform(source, gMDTClasses[destinationFlavorOrCode].GetTDR(), destination);
    if (IsNumberFlavor(sourceFlavorOrCode) && destinationFlavorOrCode == kTimestamp) {
        const double seconds = JQDataPtr(PlainTD(sourceFlavorOrCode), const_cast<void*>(source)).GetDatumAsDouble();
        JQDataPtr(gMDTClasses[kTimestamp].GetTDR(), destination).SetDatumFromDouble(seconds);
        return kNoErr;
    }
    if (sourceFlavorOrCode < 0 && destinationFlavorOrCode == kExpressDynamic)
        return NumberToDynamic(source, sourceFlavorOrCode, destination);
    // Pairs that no branch accepts leave the destination unchanged.
    DBG_REPORT(kDWarnInternal, "Measurement data can't be converted from kind " << sourceFlavorOrCode << " to " << destinationFlavorOrCode);
    return kFailureErr;
}

TDR GetClusterForClustUDClassOrMeasData(const TDR& type)
{
    // Measurement data give the cluster that they consist of; any other type is left to the
    // component for class data.
    return type.IsMDT() ? TDR(TDRMeasureData(type).GetMDTElement()) : Component<IUDClassData>::Get().OMUDClass_OneLvlTDRIfNeeded(type);
}

IMDTManagerForTDCore* GetMDTManager()
{
    // Has no data members, so a single instance can serve all callers.
    struct Manager final : IMDTManagerForTDCore {
        IMDTBase* ToMDT(MeasureDataFlavor flavor) override { return GetMDTClass(flavor); }
        MgErr CopyConvertMeasureData(const void* source, void* destination, MeasureDataFlavor from, MeasureDataFlavor to, ConvertFlags flags) override
        {
            // Without the leading colons, the name would mean this method itself, and the call
            // would never end.
            return ::CopyConvertMeasureData(source, destination, from, to, flags);
        }
        MgErr CopyConvertDynamicData(const void* source, void* destination, MeasureDataFlavor from, MeasureDataFlavor to, ConvertFlags flags) override
        {
            return ::CopyConvertDynamicData(source, destination, from, to, flags);
        }
        TDR GetMeasureFlavoredTDR(MeasureDataFlavor flavor) override
        {
            const MDTClass* const found = GetMDTClass(flavor);
            // An unknown flavor gives an empty descriptor, so callers must test the result.
            return found ? found->GetTDR() : TDR();
        }
    };
    static constinit Manager manager;
    return &manager;
}
