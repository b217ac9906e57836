/*
 * Checks the classes of measurement data, such as waveforms, digital tables, timestamps and
 * dynamic data, and the conversions between them. A flavor picks a class, the class gives the
 * type, and TestDatum holds a value of that type, filled from hex digits and compared as hex
 * digits. Besides the conversions, the tests cover default values, the reports for bad arguments
 * and the way through flattened data. The manager has to be set before types of these classes are
 * used, which the fixture does.
 */
#include "data/waveforms/MeasureClasses.h"
#include "data/space/DataStats.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "types/core/variants/FlexData.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"

// These strings are put together in the order of a waveform's fields: start time in 16 bytes,
// interval as a double, samples behind their count, error, attributes. Dynamic data are an array
// of such waveforms, so a count of signals comes first.
#define NO_TIME "0000000000000000" "0000000000000000"
#define ONE "3FF0000000000000"
// An error is a byte for its status, a code of 4 bytes and a text behind its count. AN_ERROR has
// the status 1, the code 7 and the text "A".
#define NO_ERROR "00" "00000000" "00000000"
#define AN_ERROR "01" "00000007" "0000000141"
#define WITHOUT_ATTRIBUTES "10008000" "00000001" "00040000" "0001" "0000" "00000000"
#define TWO_SAMPLES "00000002" "3FC999999999999A" "3FE6666666666666"  // the samples are 0.2 and 0.7

namespace {
class MeasureClassesTest : public testing::Test {
protected:
    // m_types exists before this body runs and is destroyed after that of the destructor, so the
    // manager is set only while there are types.
    MeasureClassesTest() { SetMDTManagerForTDCore(GetMDTManager()); }
    ~MeasureClassesTest() { SetMDTManagerForTDCore(nullptr); }
    // The flavor has to be one that has a class: GetMDTClass gives null for others, such as 4.
    static const TDR& Type(int16_t flavor) { return GetMDTClass(MeasureDataFlavor(flavor))->GetTDR(); }

    AlignedTypes m_types;
};
}

TEST_F(MeasureClassesTest, KnowsTheFlavorOfSamples)
{
    DebugLines reports;
    for (const int16_t flavor : {0, 4, 6, 7, 8, 9, 21})
        EXPECT_FALSE(IsAnalogWaveformFlavor(flavor)) << flavor;
    // Goes through the number types from the smallest integer to the largest complex number. The
    // type made for a flavor has to have samples of the code that the flavor was found by.
    for (int32_t code = kTCInt8; code <= kTCComplexExt; code++) {
        const int16_t flavor = WaveformFlavorFromTypeCode(TDTypeCode(code));
        EXPECT_TRUE(IsAnalogWaveformFlavor(flavor)) << code;
        EXPECT_EQ(TDRAnalogWaveform(Type(flavor)).GetSampleTD().GetTypeCode(), code);
    }
    EXPECT_EQ(WaveformFlavorFromTypeCode(kTCWithAttribute) + WaveformFlavorFromTypeCode(kTCBoolean), 0);
    EXPECT_TRUE(reports.Take().empty());
    // A number with a unit gets the flavor without it, and a report tells that the unit is lost.
    EXPECT_EQ(WaveformFlavorFromTypeCode(kTCUnitFloat64), kFloat64Waveform);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{3, "Ignoring units in waveform"}}));
    EXPECT_EQ(GetMDTClass(MeasureDataFlavor(4)), nullptr);
    EXPECT_EQ(GetMDTClass(MeasureDataFlavor(-1)), nullptr);
    // One report for each of the two unknown flavors.
    EXPECT_EQ(reports.Take().size(), 2u);
}

TEST_F(MeasureClassesTest, GivesEveryFlavorItsDefaultValue)
{
    for (int16_t flavor = kOldFloat64Waveform; flavor <= kUInt64Waveform; flavor++) {
        // No class has this flavor, so the next line would use a null pointer.
        if (flavor == 4)
            continue;
        SCOPED_TRACE(GetMDTClass(MeasureDataFlavor(flavor))->GetTag());
        TestDatum datum(Type(flavor));
        EXPECT_TRUE(IsDefaultDefaultValue(Type(flavor), datum.Data()));
        if (IsAnalogWaveformFlavor(flavor)) {
            // Counted in doubles: the old waveform has a start time of 8 bytes before the
            // interval, so the index is 1. The others have 16 bytes, so it is 2.
            double* const interval = static_cast<double*>(datum.Data()) + (flavor == kOldFloat64Waveform ? 1 : 2);
            // The default interval is 1 and not 0, so clearing the bytes of a waveform doesn't
            // give its default value.
            EXPECT_EQ(*interval, 1.0);
            *interval = 2.0;
            EXPECT_FALSE(IsDefaultDefaultValue(Type(flavor), datum.Data()));
            // Without a source, and with 0 as its flavor, the destination gets its default value.
            // The interval was set to 2 to show that.
            EXPECT_EQ(CopyConvertMeasureData(nullptr, datum.Data(), MeasureDataFlavor(0), MeasureDataFlavor(flavor), 0), kNoErr);
            EXPECT_EQ(*interval, 1.0);
            *interval = 2.0;
            EXPECT_EQ(Type(flavor).ResetToDefaultData(datum.Data()), kNoErr);
            EXPECT_EQ(*interval, 1.0);
        }
    }
}

TEST_F(MeasureClassesTest, ConvertsBetweenFlavors)
{
    // Source and result are hex digits. "samples" turns the 16-bit number 0001 into the double
    // 1.0; "no signal" shows that an empty array gives a default waveform and no error.
    const struct {
        const char* name;
        int16_t from;
        const char* source;
        int16_t to;
        const char* result;
    } cases[] = {
        {"copy", kFloat64Waveform, NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES, kFloat64Waveform,
         NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES},
        {"samples", kInt16Waveform, NO_TIME ONE "00000001" "0001" NO_ERROR WITHOUT_ATTRIBUTES, kFloat64Waveform,
         NO_TIME ONE "00000001" ONE NO_ERROR WITHOUT_ATTRIBUTES},
        {"one signal", kFloat64Waveform, NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES, kExpressDynamic,
         "00000001" NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES},
        {"first signal", kExpressDynamic, "00000001" NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES, kFloat64Waveform,
         NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES},
        {"no signal", kExpressDynamic, "00000000", kFloat64Waveform, NO_TIME ONE "00000000" NO_ERROR WITHOUT_ATTRIBUTES},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        TestDatum from(Type(c.from), c.source), to(Type(c.to));
        for (int32_t i = 0; i < 2; i++)  // the second conversion writes over the result of the first
            EXPECT_EQ(CopyConvertMeasureData(from.Data(), to.Data(), MeasureDataFlavor(c.from), MeasureDataFlavor(c.to), 0), kNoErr);
        EXPECT_EQ(to.Digits(), Compact(c.result));
    }
}

TEST_F(MeasureClassesTest, KeepsErrorsAndSamplesOfOldWaveforms)
{
    // The old type holds the start time in 8 bytes instead of 16. Here the time is zero, so the
    // way there and back has to give the same digits.
    TestDatum now(Type(kFloat64Waveform), NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES), old(Type(kOldFloat64Waveform)), back(Type(kFloat64Waveform));
    EXPECT_EQ(CopyConvertMeasureData(now.Data(), old.Data(), kFloat64Waveform, kOldFloat64Waveform, 0), kNoErr);
    EXPECT_EQ(CopyConvertMeasureData(old.Data(), back.Data(), kOldFloat64Waveform, kFloat64Waveform, 0), kNoErr);
    EXPECT_EQ(back.Digits(), now.Digits());
}

TEST_F(MeasureClassesTest, ChangesOnlyTheTableOfADigitalWaveform)
{
    TestDatum table(Type(kDigitalTable)), waveform(Type(kDigitalWaveform));
    *reinterpret_cast<UHandle*>(table.Data()) = nullptr;
    // Skips the start time of 16 bytes, that is two doubles.
    auto* const interval = static_cast<double*>(waveform.Data()) + 2;
    *interval = 5.0;
    EXPECT_EQ(CopyConvertMeasureData(table.Data(), waveform.Data(), kDigitalTable, kDigitalWaveform, 0), kNoErr);
    // A table has no interval, so the waveform keeps the 5.0 that it had.
    EXPECT_EQ(*interval, 5.0);
    EXPECT_EQ(CopyConvertMeasureData(waveform.Data(), table.Data(), kDigitalWaveform, kDigitalTable, 0), kNoErr);
    EXPECT_TRUE(IsDefaultDefaultValue(Type(kDigitalTable), table.Data()));
}

TEST_F(MeasureClassesTest, ConvertsNumbers)
{
    TestDatum dynamic(Type(kExpressDynamic), "00000001" NO_TIME ONE TWO_SAMPLES NO_ERROR WITHOUT_ATTRIBUTES), none(Type(kExpressDynamic));
    double number = 0;
    uint8_t truth = 0;
    // A negative flavor means a plain value with that type code. Of the samples 0.2 and 0.7, the
    // last one becomes the number.
    EXPECT_EQ(CopyConvertDynamicData(dynamic.Data(), &number, kExpressDynamic, MeasureDataFlavor(-kTCFloat64), 0), kNoErr);
    EXPECT_EQ(number, 0.7);
    EXPECT_EQ(CopyConvertDynamicData(dynamic.Data(), &truth, kExpressDynamic, MeasureDataFlavor(-kTCBoolean), 0), kNoErr);
    EXPECT_EQ(truth, 1);
    // Without signals the result is 0, which also has to replace the 1 from before.
    EXPECT_EQ(CopyConvertDynamicData(none.Data(), &truth, kExpressDynamic, MeasureDataFlavor(-kTCBoolean), 0), kNoErr);
    EXPECT_EQ(truth, 0);

    const int16_t three = 3;
    // A number becomes one signal with one sample, which the next conversion turns back into 3.0.
    EXPECT_EQ(CopyConvertDynamicData(&three, none.Data(), MeasureDataFlavor(-kTCInt16), kExpressDynamic, 0), kNoErr);
    EXPECT_EQ(CopyConvertDynamicData(none.Data(), &number, kExpressDynamic, MeasureDataFlavor(-kTCFloat64), 0), kNoErr);
    EXPECT_EQ(number, 3.0);
    TestDatum former(Type(kExpressDynamic), "00000001" NO_TIME ONE TWO_SAMPLES AN_ERROR WITHOUT_ATTRIBUTES);
    EXPECT_EQ(CopyConvertDynamicData(&three, former.Data(), MeasureDataFlavor(-kTCInt16), kExpressDynamic, 0), kNoErr);
    // The former two samples and the error have to be gone: one sample, 3.0, and no error remain.
    // The comparison starts at the interval and so leaves out the count of signals and the start
    // time.
    EXPECT_TRUE(former.Digits().ends_with(Compact(ONE "00000001" "4008000000000000" NO_ERROR WITHOUT_ATTRIBUTES)));

    TestDatum time(Type(kTimestamp));
    number = 2.25;
    EXPECT_EQ(CopyConvertDynamicData(&number, time.Data(), MeasureDataFlavor(-kTCFloat64), kTimestamp, 0), kNoErr);
    // The first 8 bytes are the whole seconds, 2. The last 8 are the fraction in units of 2^-64,
    // and 0.25 * 2^64 is 4000000000000000 in hex.
    EXPECT_EQ(time.Digits(), "00000000000000024000000000000000");
    number = 0;
    EXPECT_EQ(CopyConvertDynamicData(time.Data(), &number, kTimestamp, MeasureDataFlavor(-kTCFloat64), 0), kNoErr);
    EXPECT_EQ(number, 2.25);
}

// The destination's type code doesn't say enough: the flags of its type count, too.
TEST_F(MeasureClassesTest, DynamicDataBecomeWhatTheDestinationIs)
{
    const TDR& dynamicTD = Type(kExpressDynamic);
    constexpr char kSignals[] = "00000001" NO_TIME ONE "00000001" "401C000000000000" NO_ERROR WITHOUT_ATTRIBUTES;  // 7
    const TDR enumTD(TDWUInt16(TDWEnum() << "a" << "b" << "c", nullptr));
    const struct {
        const char* name;
        TDR type;
        const char* result;  // null: refused
    } cases[] = {
        {"signals", TDRArray(1, Type(kFloat64Waveform)), kSignals},
        {"old signals", TDRArray(1, Type(kOldFloat64Waveform)),
         "00000001" "0000000000000000" ONE "00000001" "401C000000000000" NO_ERROR "0000000000000000" "0000000000000000" WITHOUT_ATTRIBUTES},
        {"numbers", TDRArray(1, GetiL()), nullptr},
        {"rows", TDRArray(2, GetfD()), nullptr},
        {"text", GetStringTD(), nullptr},
        {"item", enumTD, "0002"},
        {"number", GetiL(), "00000007"},
        {"truth", GetBoolTD(), "01"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        DebugLines reports;
        TestDatum dynamic(dynamicTD, kSignals), to(c.type);
        const std::string before = to.Digits();
        EXPECT_EQ(dynamicTD.CopyDataConvert(c.type, dynamic.Data(), to.Data(), 0) == kNoErr, bool(c.result));
        // A refused conversion mustn't change the destination.
        EXPECT_EQ(to.Digits(), c.result ? Compact(c.result) : before);
    }
    // The way back: an array of waveforms becomes dynamic data with the same digits.
    TestDatum signals(TDRArray(1, Type(kFloat64Waveform)), kSignals), dynamic(dynamicTD);
    EXPECT_EQ(TDRArray(1, Type(kFloat64Waveform)).CopyDataConvert(dynamicTD, signals.Data(), dynamic.Data(), 0), kNoErr);
    EXPECT_EQ(dynamic.Digits(), Compact(kSignals));
}

TEST_F(MeasureClassesTest, RefusesWhatHasNoWay)
{
    DebugLines reports;
    TestDatum time(Type(kTimestamp)), dynamic(Type(kExpressDynamic));
    // Flavor 0 is allowed for the source when there are no source data, but not for the
    // destination. The next call has data without a flavor. Both fail, with different reports.
    EXPECT_EQ(CopyConvertMeasureData(nullptr, time.Data(), MeasureDataFlavor(0), MeasureDataFlavor(0), 0), kArgErr);
    EXPECT_EQ(CopyConvertMeasureData(time.Data(), time.Data(), MeasureDataFlavor(0), kTimestamp, 0), kArgErr);
    EXPECT_EQ(reports.Take(), (std::vector<DebugLine>{{2, "Not a flavor in CopyConvertMeasureData call without pSrc"},
                                                      {2, "Not a flavor in CopyConvertMeasureData call"}}));
    EXPECT_EQ(CopyConvertMeasureData(dynamic.Data(), time.Data(), kExpressDynamic, kTimestamp, 0), kFailureErr);
    // The start time is 2.0, so a conversion that took it over before failing would show in the
    // digits of time.
    TestDatum old(Type(kOldFloat64Waveform), "4000000000000000" ONE "00000000" NO_ERROR "0000000000000000" "0000000000000000" WITHOUT_ATTRIBUTES);
    EXPECT_NE(CopyConvertMeasureData(old.Data(), time.Data(), kOldFloat64Waveform, kTimestamp, 0), kNoErr);
    EXPECT_EQ(time.Digits(), NO_TIME);
}

// A waveform and the cluster that it consists of have the same bytes. Only the flavor in front of them tells which it is.
TEST_F(MeasureClassesTest, TravelsAsFlexDataWithItsFlavor)
{
    for (const int16_t flavor : {kTimestamp, kFloat64Waveform, kInt16Waveform, kDigitalWaveform, kExpressDynamic}) {
        TestDatum datum(Type(flavor)), back(Type(flavor));
        CFQLBlobNoDispose blob;
        ASSERT_EQ(JqVariantFlattenHelper(&blob, Type(flavor), datum.Data(), kFlexType | kFlexData), kNoErr);
        TDR read;
        // Points to an existing value, so the data are read into back, while the type found in the
        // blob goes to read.
        void* place = back.Data();
        EXPECT_EQ(UnFlattenFromKQFlexData(&read, &place, {static_cast<const uint8_t*>(blob.GetReadPtr()), blob.GetSize()}, kFlexReadAll, nullptr), kNoErr);
        EXPECT_TRUE(read == Type(flavor)) << flavor;
        EXPECT_EQ(back.Digits(), datum.Digits()) << flavor;
        // The blob doesn't dispose of its memory, as its type says, so each round has to do it.
        DSDisposePtr(blob.GetWritePtr());
    }
}
