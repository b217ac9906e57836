/*
 * Checks that a measurement type's flavor number alone decides its record, kind, layout and sample
 * type, and that its data survive saving, loading, conversion and comparison. Flat records and
 * data are written as hex digits, read into types or datums, and turned back into digits to be
 * compared. Tests that inflate or convert waveform data first create a MeasureServices, which
 * registers itself as the global manager for as long as it lives. It has to outlive the datums, so
 * it is declared before them. The conversions test then lets it go, to see what happens without a
 * manager.
 */
#include "types/kinds/measurement/TDMeasureData.h"
#include "support/DebugLines.h"
#include "text/times/TimeManager.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/measurement/MeasureServices.h"
#include "types/kinds/numbers/NumericArrayTDs.h"
#include "types/kinds/measurement/TDAnalogWaveform.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/VisitedKind.h"

namespace {
// The version just below 0x07004034. Its waveforms begin with t0 as an eight-byte floating-point
// number instead of a sixteen-byte timestamp.
constexpr uint32_t kVersionWithFloatTimes = 0x07004033;
// Twelve bytes at the end of a waveform of kVersionWithFloatTimes. Once read, such a waveform has
// the same attributes as one that ends in NO_ATTRIBUTES.
#define OLD_ATTRIBUTES "0000000C 00000000 00000000"

// Writes the label and byte offset of each element in cluster order, as "t0 0, dt 16, ". The
// separator also follows the last element, so expected strings must end with a comma and a space.
std::string Fields(const TDR& td)
{
    std::string fields;
    const TDRCluster layout = TDRMeasureData(td).GetMDTElement();
    for (uint32_t i = 0; i < layout.GetNumElts(); i++)
        fields += std::string(TDLabelText(*layout.GetEltTD(i).GetTDImpPtr())) + " " + std::to_string(layout.GetEltOffset(i)) + ", ";
    return fields;
}
}  // namespace

TEST(TDMeasureData, TheFlavorSettlesTheKind)
{
    const AlignedTypes types;
    // Flavor 4 has no entry because it is refused below. A kind without an analog sample type
    // leaves `sample` null, and GetSampleTD() must then return null as well.
    const struct {
        int16_t flavor;
        const char* kind;
        TDR td;
        int32_t size;
        TDR sample = {};
    } cases[] = {
        {1, "OldFloat64Waveform", TDROldFloat64Waveform(nullptr), 56, GetfD()},
        {2, "Int16Waveform", TDRInt16Waveform(nullptr), 48, GetiW()},
        {3, "Float64Waveform", TDRFloat64Waveform(nullptr), 48, GetfD()},
        {5, "Float32Waveform", TDRFloat32Waveform(nullptr), 48, GetfS()},
        {6, "Timestamp", TDRTimestamp(nullptr), 16},
        {7, "DigitalTable", TDRDigitalTable(nullptr), 8},
        {8, "DigitalWaveform", TDRDigitalWaveform(nullptr), 48},
        {9, "ExpressDynamic", TDRExpressDynamic(nullptr), 4},
        {10, "FloatExtWaveform", TDRFloatExtWaveform(nullptr), 48, GetfX()},
        {11, "UInt8Waveform", TDRUInt8Waveform(nullptr), 48, GetuB()},
        {12, "UInt16Waveform", TDRUInt16Waveform(nullptr), 48, GetuW()},
        {13, "UInt32Waveform", TDRUInt32Waveform(nullptr), 48, GetuL()},
        {14, "Int8Waveform", TDRInt8Waveform(nullptr), 48, GetiB()},
        {15, "Int32Waveform", TDRInt32Waveform(nullptr), 48, GetiL()},
        {16, "Complex64Waveform", TDRComplex64Waveform(nullptr), 48, GetcS()},
        {17, "Complex128Waveform", TDRComplex128Waveform(nullptr), 48, GetcD()},
        {18, "ComplexExtWaveform", TDRComplexExtWaveform(nullptr), 48, GetcX()},
        {19, "Int64Waveform", TDRInt64Waveform(nullptr), 48, GetiQ()},
        {20, "UInt64Waveform", TDRUInt64Waveform(nullptr), 48, GetuQ()},
    };
    // Points into `cases`, which outlives the loop. The table has to stay in ascending flavor
    // order for the sorting check to hold.
    const TDR* last = nullptr;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kind);
        // A record is its length, the type code 0054 and the flavor in two bytes. The flavor's low
        // byte is spelled as two hex digits: 10 gives 0 and A, and 16 gives 1 and 0.
        const std::string record = Compact("0006 0054 00") + "0123456789ABCDEF"[c.flavor / 16] + "0123456789ABCDEF"[c.flavor % 16];
        EXPECT_EQ(FlatRecord(c.td), record);
        EXPECT_EQ(ReadRecord(record), c.td);
        EXPECT_EQ(TDRMeasureData(c.td).GetFlavor(), c.flavor);
        EXPECT_EQ(VisitedKind::Of(c.td), c.kind);
        // Checking out a shared type gives a writable one, which visitors see through a separate
        // overload. Checking it in unchanged must lead back to an equal type.
        EXPECT_EQ(VisitedKind::Of(c.td.CloneOrCheckOut()), c.kind + std::string(" writable"));
        EXPECT_EQ(c.td.CloneOrCheckOut().CheckIn(), c.td);
        EXPECT_EQ(c.td.DataSize(), c.size);
        EXPECT_EQ(TDRAnalogWaveform(c.td).GetSampleTD(), c.sample);
        EXPECT_TRUE(!last || last->CompareForSorting(c.td) < 0);
        last = &c.td;
    }
    // Flavors 0 and 4 and the one after the last, 0x15, must give no type at all. The flavor is
    // the sixth byte of the record, so the last case expects "21" in the message.
    for (const char* record : {"0006 0054 0000", "0006 0054 0004", "0006 0054 0015"}) {
        DebugLines lines;
        EXPECT_FALSE(ReadRecord(record));
        const std::string flavor = std::to_string(BytesOf(record)[5]);
        EXPECT_EQ(lines.Take().front(), (DebugLine{kDWarnInternal, "ConstructEltTD(): MDT flavor " + flavor + " is invalid."}));
    }
    // The old kind also counts as a Float64 waveform, but not the other way round. Code that must
    // tell them apart has to ask for the old kind.
    EXPECT_TRUE(TDROldFloat64Waveform(nullptr).IsFloat64Waveform());
    EXPECT_FALSE(TDRFloat64Waveform(nullptr).IsOldFloat64Waveform());
}

TEST(TDMeasureData, HasTheLayoutThatProgramsExpect)
{
    const AlignedTypes types;
    // In the Int16 waveform, t0 takes 16 bytes, dt 8, Y 4, the error cluster 12 and the attributes
    // 4. That ends at 44 and is padded to the size of 48 expected above, because of the eight-byte
    // alignment.
    EXPECT_EQ(Fields(TDRInt16Waveform(nullptr)), "t0 0, dt 16, Y 24, error 28, attributes 40, ");
    // The old waveform keeps t0 as eight bytes and carries the timestamp separately after the
    // error. Its fields end at 52 and are padded to 56.
    EXPECT_EQ(Fields(TDROldFloat64Waveform(nullptr)), "t0 0, dt 8, Y 16, error 20, hi res t0 32, attributes 48, ");
    // A digital waveform's Y is a whole digital table of eight bytes, so the error and the
    // attributes lie four bytes further on than in an analog one.
    EXPECT_EQ(Fields(TDRDigitalWaveform(nullptr)), "t0 0, dt 16, Y 24, error 32, attributes 44, ");
    EXPECT_EQ(Fields(TDRDigitalTable(nullptr)), "transitions 0, data 4, ");
    EXPECT_EQ(GetAbsTimeTD().GetTDImpPtr()->GetAlignment(nullptr), GetiQ().GetTDImpPtr()->GetAlignment(nullptr));
    // Element 3 is the error in waveforms of either layout, as the strings above show.
    EXPECT_TRUE(TDRCluster(TDRMeasureData(TDRUInt8Waveform(nullptr)).GetMDTElement().GetEltTD(3)).IsErrorCluster(0));
}

// Old records also contain the cluster of the data. It isn't used.
TEST(TDMeasureData, ReadsOldRecordsWithTheirCluster)
{
    const AlignedTypes types;
    // A list starts with its number of types and ends with the index of the chosen one. The old
    // timestamp record has one more word, the index of its cluster. The first case names entry 1,
    // a real cluster; the second names entry 0, a plain number, and is still accepted. The third
    // names entry 3 in a list of one, which must fail.
    const struct {
        const char* list;
        bool sound;
    } cases[] = {
        {"00000003 0004 0003  000E 0050 0004 0000 0000 0000 0000  0008 0054 0006 0001  0001 0002", true},
        {"00000002 0004 0003  0008 0054 0006 0000  0001 0001", true},
        {"00000001 0008 0054 0006 0003  0001 0000", false},
    };
    for (const auto& c : cases) {
        DebugLines lines;
        TDR td;
        EXPECT_EQ(UnFlattenOneType(JQDataOptions(0x08006127), FlatHandle(c.list).h, &td, nullptr) == kNoErr, c.sound) << c.list;
        // A failed read must leave the reference null, not half built.
        EXPECT_EQ(td, c.sound ? GetAbsTimeTD() : TDR());
    }
}

TEST(TDMeasureData, IsReadBackByTheVersionItWasWrittenFor)
{
    const AlignedTypes types;
    // 0x08006127 is the version the old records above are read with, and 0x08006128 is the next
    // one, so the round trip is made on both sides of that step.
    for (const TDR& td : {GetAbsTimeTD(), TDR(TDRFloat64Waveform("a")), TDR(TDRDigitalWaveform(nullptr)), TDR(TDRExpressDynamic(nullptr))})
        for (const uint32_t version : {0x07004034u, 0x08006127u, 0x08006128u, kThisVersion}) {
            // The same options serve writing and reading, because the form of the record depends
            // on the version.
            JQDataOptions options(version);
            FlatHandle flat;
            TDR read;
            EXPECT_EQ(FlattenSingleTD(&options, td, &flat.h, nullptr), kNoErr);
            EXPECT_EQ(UnFlattenOneType(options, flat.h, &read, nullptr), kNoErr) << std::hex << version;
            EXPECT_EQ(read, td) << std::hex << version;
        }
}

TEST(TDTimestamp, IsSecondsAndAFraction)
{
    const AlignedTypes types;
    // The first eight bytes are whole seconds in two's complement and the last eight a binary
    // fraction. 1.5 becomes 1 and 0x8000000000000000, which is one half; -1.0 becomes all ones and
    // a zero fraction.
    const ATime128 times[3] = {ATime128(1.5), ATime128(-1.0), ATime128(2.0)};
    const char* const flat = "0000000000000001 8000000000000000 FFFFFFFFFFFFFFFF 0000000000000000 0000000000000002 0000000000000000";
    EXPECT_EQ(FlatData(GetAbsTimeTD(), times, 3), Compact(flat));
    // Swapping reverses the sixteen bytes as one unit, so the fraction ends up in front of the
    // seconds.
    EXPECT_EQ(FlatData(GetAbsTimeTD(), times, 1, kThisVersion, GetSwappingEndianizer()), "00000000000000800100000000000000");
    // Data of version 0x07004034 hold a single time however many are asked for, so only 16 bytes
    // are used. The versions before and after it give all three and use 48.
    const struct {
        uint32_t version;
        int32_t count;
    } cases[] = {{0x04008000, 3}, {0x07004034, 1}, {0x07004035, 3}};
    for (const auto& c : cases) {
        ATime128 read[3];
        int32_t used = 0;
        EXPECT_EQ(ReadFlatData(GetAbsTimeTD(), flat, read, 3, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(used, 16 * c.count);
        // Times that weren't in the data must keep their default value.
        for (int32_t i = 0; i < 3; i++)
            EXPECT_EQ(read[i], i < c.count ? times[i] : ATime128());
        // A null destination skips the data and must use exactly as many bytes as reading them, or
        // whatever follows would be read from the wrong place.
        EXPECT_EQ(ReadFlatData(GetAbsTimeTD(), flat, nullptr, 3, GetNonSwappingEndianizer(), &used, c.version), kNoErr);
        EXPECT_EQ(used, 16 * c.count);
    }
    // Skipping also checks the length: four bytes can't hold a time.
    EXPECT_NE(ReadFlatData(GetAbsTimeTD(), "00000000", nullptr, 1), kNoErr);
}

TEST(TDWaveform, DataSurviveTheStream)
{
    const AlignedTypes types;
    MeasureServices services;
    // t0 is the timestamp 1.5 and dt the double 1.0.
    const char* const kTimes = "0000000000000001 8000000000000000 3FF0000000000000";
    // The Int16 case holds the samples 1 and -2, then an error with status true, code 7 and source
    // "A". The dynamic case starts with its count of one waveform. In the old waveform, t0 and the
    // later timestamp hold different values, so neither can be derived from the other unnoticed.
    const struct {
        TDR td;
        std::string flat;
    } cases[] = {
        {TDRInt16Waveform(nullptr), std::string(kTimes) + "00000002 0001 FFFE 01 00000007 00000001 41" NO_ATTRIBUTES},
        {TDRDigitalWaveform(nullptr), std::string(kTimes) + "00000001 00000009 00000001 00000002 0304 00 00000000 00000000" NO_ATTRIBUTES},
        {TDRExpressDynamic(nullptr), "00000001" + std::string(kTimes) + "00000000 00 00000000 00000000" NO_ATTRIBUTES},
        {TDROldFloat64Waveform(nullptr), "3FF0000000000000 3FF0000000000000 00000000 00 00000000 00000000"
                                         "4000000000000000 4000000000000000" NO_ATTRIBUTES},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.td, c.flat.c_str()), copy(c.td);
        EXPECT_EQ(datum.Digits(), Compact(c.flat.c_str()));
        ASSERT_EQ(c.td.CopyData(datum.Data(), copy.Data(), nullptr, 0), kNoErr);
        // The source is released before the copy is looked at, so a copy that merely shared its
        // handles would fail here.
        c.td.DeflateDatum(datum.Data(), true);
        EXPECT_EQ(copy.Digits(), Compact(c.flat.c_str()));

        const std::string bytes = BytesOf(c.flat.c_str());
        // Every shorter length must fail, from no bytes at all to one byte missing, so no field
        // may be read without checking what is left. Each round has its own datum, which keeps the
        // remains of one failed read out of the next.
        for (uint32_t length = 0; length < bytes.size(); length++) {
            TestDatum cut(c.td);
            EXPECT_NE(ReadFlatData(c.td, DigitsOf(bytes.data(), length).c_str(), cut.Data(), 1), kNoErr) << length;
        }
    }
}

TEST(TDWaveform, ReadsDataFromBeforeTimestamps)
{
    const AlignedTypes types;
    MeasureServices services;
    // Reads the old type description of the attributes. It has to take its word from the stream,
    // as the bytes used are checked below.
    SetReadOldTDProc([](JQDataReader* reader) {
        reader->ReadU32();
        return GetVoidTD();
    });
    // Here t0 is the double 1.5 and dt is 2.0. The sixteen bytes between the error and the
    // attributes have no counterpart in `newEnd`, so they must be read past and dropped.
    const std::string start = "3FF8000000000000 4000000000000000", end = "01 00000007 00000001 41 4000000000000000 4000000000000000" OLD_ATTRIBUTES;
    // The double 1.5 has to arrive as the timestamp with 1 second and a fraction of one half,
    // while dt stays as it was.
    const std::string newStart = "0000000000000001 8000000000000000 4000000000000000", newEnd = "01 00000007 00000001 41" NO_ATTRIBUTES;
    const struct {
        TDR td;
        std::string samples;
    } cases[] = {
        {TDRInt32Waveform(nullptr), "00000002 00000005 00000006"},
        {TDRDigitalWaveform(nullptr), "00000001 00000009 00000001 00000002 0304"},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.td);
        const std::string flat = start + c.samples + end;
        int32_t used = 0;
        EXPECT_EQ(ReadFlatData(c.td, flat.c_str(), datum.Data(), 1, GetNonSwappingEndianizer(), &used, kVersionWithFloatTimes), kNoErr);
        EXPECT_EQ(datum.Digits(), Compact((newStart + c.samples + newEnd).c_str()));
        EXPECT_EQ(used, int32_t(BytesOf(flat.c_str()).size()));
        // Waveforms vary in length, so skipping two of them means walking through both; no fixed
        // size could be multiplied.
        const std::string two = flat + flat;
        EXPECT_EQ(ReadFlatData(c.td, two.c_str(), nullptr, 2, GetNonSwappingEndianizer(), &used, kVersionWithFloatTimes), kNoErr);
        EXPECT_EQ(used, int32_t(BytesOf(two.c_str()).size()));

        DebugLines lines;
        HandleOutputBuf buffer(0);
        JQDataWriter writer(&buffer, kVersionWithFloatTimes, GetNonSwappingEndianizer());
        // The return value is only a byte count. A caller learns of the failure from the writer's
        // GetError().
        EXPECT_EQ(writer.WriteData(c.td, datum.Data(), 1), 0u);
        EXPECT_EQ(writer.GetError(), kFlattenedDataErr);
        EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "TDMeasureDataImp::WriteDataForWaveformsBeforeTimestamps unimplemented"}}));
    }
}

TEST(TDWaveform, ConvertsByItsSamples)
{
    const AlignedTypes types;
    MeasureServices services;
    const TDR td = TDRInt16Waveform(nullptr);
    TestDatum three(td), none(td), empty(td);
    // Element 2 is Y. These are references to the handles inside the datums, so whatever is
    // assigned belongs to the datum.
    auto& samples = *static_cast<UHandle*>(TDRMeasureData(td).GetMDTElement().GetEltDataPtr(2, three.Data()));
    auto& emptied = *static_cast<UHandle*>(TDRMeasureData(td).GetMDTElement().GetEltDataPtr(2, empty.Data()));
    ASSERT_EQ(Set1DArraySizeFromTDR(GetiW(), &samples, 3), kNoErr);
    // The samples start after the array's four-byte count and become 1, 2 and 3.
    for (int16_t i = 0; i < 3; i++)
        reinterpret_cast<int16_t*>(*samples + 4)[i] = i + 1;
    // Four zero bytes are an array with a count of zero. `none` keeps its default data instead,
    // and both must convert like a waveform without samples.
    emptied = DSNewHClr(4);

    // Starting from 9 shows that the conversion writes its result, even when that is 0.
    double number = 9;
    EXPECT_EQ(td.CopyDataConvert(GetfD(), three.Data(), &number, 0), kNoErr);
    EXPECT_EQ(number, 3);
    for (TestDatum* datum : {&none, &empty}) {
        number = 9;
        EXPECT_EQ(td.CopyDataConvert(GetfD(), datum->Data(), &number, 0), kNoErr);
        EXPECT_EQ(number, 0);
    }
    // The array starts with one element, 7, which has to be replaced and the array resized. The
    // samples are widened from two bytes to four on the way.
    TestDatum array(GetLong1DTD(), "00000001 00000007");
    EXPECT_EQ(td.CopyDataConvert(GetLong1DTD(), three.Data(), array.Data(), 0), kNoErr);
    EXPECT_EQ(array.Digits(), Compact("00000003 00000001 00000002 00000003"));
    EXPECT_EQ(td.CopyDataConvert(GetLong1DTD(), none.Data(), array.Data(), 0), kNoErr);
    EXPECT_EQ(array.Digits(), "00000000");
}

TEST(TDMeasureData, AsksTheServicesForOtherConversions)
{
    const AlignedTypes types;
    DebugLines lines;
    const TDR dynamic = TDRExpressDynamic(nullptr), table = TDRDigitalTable(nullptr);
    // Zeroed and large enough for any datum in the table, since its largest kind takes 48 bytes.
    uint64_t from[8] = {}, to[8] = {};
    {
        MeasureServices services;
        // A plain type is passed to the services as its negated type code: int32 has code 3 and is
        // asked for as -3, a double as -0x0A. Measurement types go by their flavor.
        const struct {
            TDR from, to;
            std::pair<int16_t, int16_t> asked;  // no flavors if the conversion is refused
        } cases[] = {
            {GetBoolTD(), dynamic, {-0x21, 9}},
            {GetiL(), dynamic, {-3, 9}},
            {dynamic, GetfD(), {9, -0x0A}},
            {dynamic, GetLong1DTD(), {}},
            {table, TDRDigitalWaveform(nullptr), {7, 8}},
            {GetAbsTimeTD(), GetfD(), {}},
            {table, GetLong1DTD(), {}},
        };
        for (const auto& c : cases) {
            // Cleared for each case, so that a refused conversion proves it never reached the
            // services.
            services.asked = {};
            EXPECT_EQ(c.from.CopyDataConvert(c.to, from, to, 0), c.asked.first ? kNoErr : kArgErr);
            EXPECT_EQ(services.asked, c.asked);
        }
        EXPECT_EQ(TDRMeasureData(dynamic).ToMDT(), services.ToMDT(kExpressDynamic));
    }
    // Drops what the cases above have logged. By now the services are gone and the manager is
    // null, so default data can't be made any more.
    lines.Take();
    EXPECT_EQ(dynamic.InflateDefData(to, kForNewDatum, kClearsFirst), kFailureErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDAbort, "MDTManager not initialized"}}));
    EXPECT_FALSE(TDRMeasureData(dynamic).ToMDT());
}

TEST(TDMeasureData, IsComparedByWhatConverts)
{
    const AlignedTypes types;
    const TDR wave = TDRFloat64Waveform(nullptr), shorts = TDRInt16Waveform(nullptr), dynamic = TDRExpressDynamic(nullptr);
    const TDR table = TDRDigitalTable(nullptr), digital = TDRDigitalWaveform(nullptr), time = GetAbsTimeTD();
    // Arrays are judged by their elements, so the expected value includes whatever a double and an
    // int32 differ in.
    const uint32_t numbers = GetfD().CmpTD(GetiL(), 0);
    constexpr uint32_t kConvert = kDiffConvert;
    // The order of the pair matters. By kind, a table converts to a digital waveform but not back;
    // with kCmpConvertible, a number converts to a waveform but a waveform not to a number. Labels
    // are ignored unless kCmpLabels asks for them, and an array of two dimensions adds kDiffType
    // to the differences.
    const struct {
        TDR a, b;
        int32_t flags;
        uint32_t result;
    } cases[] = {
        {wave, TDRFloat64Waveform("x"), 0, 0},
        {wave, shorts, 0, kConvert},
        {wave, shorts, kCmpMeasureDataOnly, kConvert},
        {wave, dynamic, 0, kConvert},
        {dynamic, wave, 0, kConvert},
        {shorts, dynamic, 0, kDiffType},
        {time, wave, kCmpMeasureDataOnly, kDiffType},
        {time, GetfD(), 0, kDiffType},
        {GetfD(), time, 0, kDiffType},
        {digital, table, 0, kConvert},
        {digital, table, kCmpByKind, kDiffType},
        {table, digital, kCmpByKind, kConvert},
        {wave, GetLong1DTD(), 0, numbers | kConvert},
        {wave, TDRArray(2, GetiL()), 0, kDiffType | kConvert},
        {wave, GetLong1DTD(), kCmpLabels, kDiffType},
        {wave, GetfD(), 0, kConvert},
        {wave, GetfD(), kCmpConvertible, kDiffType},
        {GetfD(), wave, kCmpConvertible, kConvert},
        {GetJqVariantTD(), wave, kCmpConvertible, kConvert},
        {dynamic, GetBoolTD(), 0, kConvert},
        {dynamic, GetcD(), 0, kConvert},
        {dynamic, GetcD(), kCmpConvertible, kDiffType},
        {dynamic, GetBoolTD(), kCmpConvertible | kCmpMeasureDataOnly, kDiffType},
        {dynamic, TDRArray(1, wave), kCmpConvertible, kDiffSlight},
        {dynamic, GetStringTD(), 0, kDiffType},
    };
    // The number printed on failure is the index of the case in the table.
    for (const auto& c : cases)
        EXPECT_EQ(c.a.CmpTD(c.b, c.flags), c.result) << &c - cases;
    // With this flag the differing sample types must show up; which bits report them is left open.
    EXPECT_NE(wave.CmpTD(shorts, kCmpMDTElements), 0u);
}
