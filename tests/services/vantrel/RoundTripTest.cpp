// Programs read what they have written, also as another type and from the middle.
#include "core/memory/MemoryManager.h"
#include "services/vantrel/Listing.h"
#include "services/vantrel/VantrelFixture.h"
#include "services/vantrel/WaveformFields.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

namespace {

// Values are written to a data file, read back and compared, often as another type, in part or
// through a view. This class keeps one file, a.vnt, open for the length of a test, and the tests
// pass its m_refnum to the calls of VantrelFixture, which add the group and the type map. Where a
// test calls CloseAndOpen between writing and reading, the values must have reached the disk; the
// other tests read through the file that is still open. VantrelWaveforms builds on this class for
// data whose fields are filled in place.
class VantrelData : public VantrelFixture {
protected:
    // The base's constructor has already run here and installed the module, so the file can be
    // opened in the initializer list.
    VantrelData() : m_refnum(Open("a.vnt")) {}
    // This runs before the base's destructor, which expects the module to be unloaded and so needs
    // the file closed.
    ~VantrelData() { EXPECT_EQ(VNTFileClose(m_refnum), kNoErr); }
    // After the close, the module may be loaded anew, so all later calls read from the disk.
    void CloseAndOpen(int32_t format = 0)
    {
        EXPECT_EQ(VNTFileClose(m_refnum), kNoErr);
        m_refnum = Open("a.vnt", format);
    }
    // CloseAndOpen replaces this number, so a copy taken before that call must not be used after
    // it.
    uint32_t m_refnum;
};

TEST_F(VantrelData, AreReadAsOtherNumbersAndFromTheMiddle)
{
    // Two writes of -1, 2, 3 make one channel of six values: -1, 2, 3, -1, 2, 3. The reads below
    // count their offsets in values of this joined list.
    const Values<int16_t> written{-1, 2, 3};
    ASSERT_EQ(Write(m_refnum, &written.h, kI16s, "a"), kNoErr);
    ASSERT_EQ(Write(m_refnum, &written.h, kI16s, "a"), kNoErr) << "appending to the channel failed";
    CloseAndOpen();
    Values<double> numbers;
    const uint64_t two = 2;
    // Offset 2 and count 2 take the last value of the first write and the first of the second, so
    // the read must cross the border between the two.
    EXPECT_EQ(Read(m_refnum, &numbers.h, kDoubles, {"a"}, 2, &two), kNoErr);
    EXPECT_EQ(numbers.List(), (std::vector<double>{3, -1}));
    // m_isEnd starts as 0xEE, which counts as true, so this also shows that the call has set it.
    // Four of six values have been passed by now.
    EXPECT_FALSE(m_isEnd);
    // Offset 4 plus 2 values reaches exactly the sixth and last one, and that already counts as
    // the end.
    EXPECT_EQ(Read(m_refnum, &numbers.h, kDoubles, {"a"}, 4, &two), kNoErr);
    EXPECT_TRUE(m_isEnd);
    // The low 32 bits of this count are all zero, so a count cut to 32 bits would read nothing. A
    // count beyond the channel's size is no error: the read gives the six values there are.
    const uint64_t beyond32Bits = uint64_t(1) << 32;
    EXPECT_EQ(Read(m_refnum, &numbers.h, kDoubles, {"a"}, 0, &beyond32Bits), kNoErr);
    EXPECT_EQ(numbers.List(), (std::vector<double>{-1, 2, 3, -1, 2, 3}));
    Names texts;
    // Numbers convert to other numbers but not to texts, and a refused read must leave the
    // caller's handle null.
    EXPECT_EQ(Read(m_refnum, &texts.h, kNames, {"a"}), kVntOtherTypeErr);
    EXPECT_EQ(texts.h, nullptr);
}

TEST_F(VantrelData, OfEachSizeBecomeAnother)
{
    std::vector<double> numbers(3000);
    // The values run from -1000 to 1999. They fit both int16_t and double exactly, so neither
    // direction of the conversion may change one.
    std::iota(numbers.begin(), numbers.end(), -1000);
    const Values<double> doubles({int32_t(numbers.size())}, numbers);
    const Values<int16_t> words({int32_t(numbers.size())}, {numbers.begin(), numbers.end()});
    ASSERT_EQ(Write(m_refnum, &doubles.h, kDoubles, "doubles"), kNoErr);
    ASSERT_EQ(Write(m_refnum, &words.h, kI16s, "words"), kNoErr);
    Values<double> wider;
    Values<int16_t> narrower;
    // The words grow from 2 to 8 bytes each here, and the next read shrinks doubles from 8 to 2.
    // With 3000 values that is 6000 bytes against 24000, so sizes taken from the wrong side would
    // show.
    EXPECT_EQ(Read(m_refnum, &wider.h, kDoubles, {"words"}), kNoErr);
    EXPECT_EQ(Read(m_refnum, &narrower.h, kI16s, {"doubles"}), kNoErr);
    EXPECT_EQ(wider.List(), numbers);
    EXPECT_EQ(narrower.List(), words.List());
}

TEST_F(VantrelData, OfOtherKindsComeBack)
{
    const Values<uint8_t> booleans{1, 0, 1};
    const Values<ATime128> times{ATime128(1.5), k1970Time};
    // An empty text and one with a zero byte inside show that lengths are kept: code that stopped
    // at the zero would return "t" instead of three characters.
    const Names texts{"one", "", std::string("t\0o", 3)};
    ASSERT_EQ(Write(m_refnum, &booleans.h, kBooleans, "booleans"), kNoErr);
    ASSERT_EQ(Write(m_refnum, &times.h, kTimes, "times"), kNoErr);
    // This error is a warning: texts cannot be interleaved, yet the values must be in the file, as
    // the read of "texts" below confirms.
    ASSERT_EQ(Write(m_refnum, &texts.h, kNames, "texts", kVntInterleaved), kVntNotInterleavedErr) << "the values were written, but not interleaved";
    // A single number, not an array, makes a channel with one value, which is later read as an
    // array of doubles.
    const int32_t one = 5;
    ASSERT_EQ(Write(m_refnum, &one, kNumber, "one"), kNoErr);
    CloseAndOpen();
    Values<uint8_t> readBooleans;
    Values<ATime128> readTimes;
    Values<double> numbers;
    Names readTexts;
    EXPECT_EQ(Read(m_refnum, &readBooleans.h, kBooleans, {"booleans"}), kNoErr);
    EXPECT_EQ(Read(m_refnum, &readTimes.h, kTimes, {"times"}), kNoErr);
    EXPECT_EQ(Read(m_refnum, &readTexts.h, kNames, {"texts"}), kNoErr);
    EXPECT_EQ(readBooleans.List(), booleans.List());
    EXPECT_EQ(readTimes.List(), times.List());
    EXPECT_EQ(readTexts.List(), texts.List());
    EXPECT_EQ(Read(m_refnum, &numbers.h, kDoubles, {"one"}), kNoErr);
    EXPECT_EQ(numbers.List(), std::vector<double>{5});
    // The handle still holds the 5 from the read above. The refused reads must empty it, so that a
    // program cannot take old values for new ones.
    for (const char* const name : {"times", "texts"})
        EXPECT_EQ(Read(m_refnum, &numbers.h, kDoubles, {name}), kVntOtherTypeErr) << name;
    EXPECT_EQ(numbers.h, nullptr);
}

TEST_F(VantrelData, OfTablesHaveChannels)
{
    const Values<double> table({2, 3}, {1, 2, 3, 4, 5, 6});
    const Values<double> single{7};
    // Without interleaving, each row is a channel: "row" gets 1, 2, 3 and the second one gets 4,
    // 5, 6. The empty name is replaced, and the read below finds that channel as "Untitled 1".
    ASSERT_EQ(WriteNamed(m_refnum, &table.h, kDoubleTable, {"row", ""}), kNoErr);
    // Interleaved, each column is a channel: x gets 1, 4, y gets 2, 5 and z gets 3, 6. The single
    // 7 written next makes x longer than y.
    ASSERT_EQ(WriteNamed(m_refnum, &table.h, kDoubleTable, {"x", "y", "z"}, kVntInterleaved), kNoErr);
    ASSERT_EQ(Write(m_refnum, &single.h, kDoubles, "x"), kNoErr);
    CloseAndOpen();
    Values<double> back;
    EXPECT_EQ(Read(m_refnum, &back.h, kDoubleTable, {"row", "Untitled 1"}), kNoErr);
    EXPECT_EQ(back.List(2), table.List(2));
    // The names are given as y, x, but the rows come back as x, y. The longest channel sets the
    // row length of 3, so y becomes 2, 5, 0.
    EXPECT_EQ(Read(m_refnum, &back.h, kDoubleTable, {"y", "x"}), kNoErr);
    EXPECT_EQ(back.Sizes(2), (std::vector<int32_t>{2, 3}));
    EXPECT_EQ(back.List(2), (std::vector<double>{1, 4, 7, 2, 5, 0})) << "values must be in the file's order, and short rows filled with zeros";
    int32_t column = -1;
    // The column is counted from zero, so z, the third, has 2. It starts as -1 to show that the
    // call has set it.
    EXPECT_EQ(GetProperty(m_refnum, "z", "FQ_ArrayColumn", &column, kNumber), kNoErr);
    EXPECT_EQ(column, 2);
    Names names;
    LText group;
    // With neither a group nor channels named, a one-dimensional read takes the first channel of
    // the first group, and both names are returned. The offset, the count and the end flag may be
    // null.
    EXPECT_EQ(VNTFileRead(m_refnum, &back.h, &m_map, kDoubles, &group.h, nullptr, &names.h, kNames, 0, nullptr, nullptr, nullptr), kNoErr);
    EXPECT_EQ(back.List(), (std::vector<double>{1, 2, 3}));
    EXPECT_EQ(names.List(), std::vector<std::string>{"row"});
    EXPECT_EQ(group.Str(), "G");
    // Two rows of no values still create their channels. Reading one of them is then no error but
    // gives an empty list.
    const Values<double> emptyRows({2, 0}, {});
    ASSERT_EQ(WriteNamed(m_refnum, &emptyRows.h, kDoubleTable, {"none", "nothing"}), kNoErr);
    EXPECT_EQ(Read(m_refnum, &back.h, kDoubles, {"nothing"}), kNoErr);
    EXPECT_EQ(back.List(), std::vector<double>());
}

// Programs may also write a part of an array, and numbers with a unit.
TEST_F(VantrelData, OfViewsAndUnitsComeBack)
{
    const Values<double> table({2, 3}, {1, 2, 3, 4, 5, 6});
    // The two sizes take 4 bytes each, so the first double lies 8 bytes into the handle's data.
    auto* const first = reinterpret_cast<uint8_t*>(*table.h + 8);
    // Each dimension is a count and a step in bytes. A row has three doubles, so 24 bytes lead to
    // the next row: the column starts at the second value and is 2, 5, and the corner is 1, 2 over
    // 4, 5.
    const struct { void* data; StridedDimension dimensions[2]; } column{first + 8, {{2, 24}, {}}}, corner{first, {{2, 24}, {2, 8}}};
    TDWFloat64 seconds;
    ASSERT_EQ(seconds.SetUnits(TDRUnits(TDWUnits() << std::pair(2, 1))), kNoErr);
    // The type numbers in the calls below are positions in this map, not the fixture's Types: 0
    // and 1 are the views, 2 is the array with a unit and 3 is the list of names.
    const SomeMap map{TDRSubArray(1, GetfD()), TDRSubArray(2, GetfD()), TDRArray(1, TDRFloat64(seconds)), TDRArray(1, GetStringTD())};
    const Names names{"a", "b"}, time{"time"};
    // A one-dimensional view fills one channel, so only the first name is used and a starts with
    // 2, 5.
    ASSERT_EQ(VNTFileWrite(m_refnum, &column, &map, 0, &names.h, nullptr, 3, &m_group.h, 0), kNoErr);
    // By rows, a gets 1, 2 and b gets 4, 5. Interleaved, a gets 1, 4 and b gets 2, 5. With the
    // column before them, a ends as 2, 5, 1, 2, 1, 4.
    for (const int32_t layout : {0, int32_t(kVntInterleaved)})
        ASSERT_EQ(VNTFileWrite(m_refnum, &corner, &map, 1, &names.h, nullptr, 3, &m_group.h, layout), kNoErr);
    const Values<double> values{5};
    ASSERT_EQ(VNTFileWrite(m_refnum, &values.h, &map, 2, &time.h, nullptr, 3, &m_group.h, 0), kNoErr);
    Values<double> back;
    EXPECT_EQ(Read(m_refnum, &back.h, kDoubles, {"a"}), kNoErr);
    EXPECT_EQ(back.List(), (std::vector<double>{2, 5, 1, 2, 1, 4}));
    EXPECT_EQ(Read(m_refnum, &back.h, kDoubles, {"b"}), kNoErr);
    EXPECT_EQ(back.List(), (std::vector<double>{4, 5, 2, 5}));
    LText unit;
    // The unit was never written as a property: it comes from the type of the array.
    EXPECT_EQ(GetProperty(m_refnum, "time", "unit_string", &unit.h, kString), kNoErr);
    EXPECT_EQ(unit.Str(), "s");
}

TEST_F(VantrelData, HaveNamesFromPartsOfLists)
{
    const Names names{"a", "b", "c"};
    const Values<double> table({2, 2}, {1, 2, 3, 4});
    // The names are 4-byte handles, so a step of -4 from the third reads c, then b. The first
    // column steps over rows of 16 bytes and holds 1, 3. The views only point into the arrays
    // above and must not outlive them.
    const struct View { void* data; StridedDimension dimension; } backwards{&(*names.h)->elements[2], {2, -4}}, second{&(*names.h)->elements[1], {1, 4}},
        firstColumn{*table.h + 8, {2, 16}};
    const SomeMap map{TDRSubArray(1, GetStringTD()), TDRArray(2, GetfD()), TDRArray(1, GetfD()), TDRSubArray(1, GetfD())};
    // The reversed names go with the rows in order: c gets 1, 2 and b gets 3, 4.
    ASSERT_EQ(VNTFileWrite(m_refnum, &table.h, &map, 1, &backwards, nullptr, 0, &m_group.h, 0), kNoErr);
    Values<double> back;
    EXPECT_EQ(Read(m_refnum, &back.h, kDoubles, {"c"}), kNoErr);
    EXPECT_EQ(back.List(), (std::vector<double>{1, 2}));
    EXPECT_EQ(VNTFileRead(m_refnum, &back.h, &map, 2, &m_group.h, &second, nullptr, 0, 0, nullptr, nullptr, nullptr), kNoErr);
    EXPECT_EQ(back.List(), (std::vector<double>{3, 4}));
    // Names and values are paired by position through both views, so c becomes 1 and b becomes 3.
    // With no channel given, they are properties of the group.
    EXPECT_EQ(VNTFileSetProperties(m_refnum, m_group.h, nullptr, nullptr, nullptr, &backwards, &firstColumn, &map, 3, 0), kNoErr);
    int32_t number = 0;
    EXPECT_EQ(GetProperty(m_refnum, nullptr, "b", &number, kNumber), kNoErr);
    EXPECT_EQ(number, 3);
}

TEST_F(VantrelData, AreListed)
{
    const Values<double> values{1};
    for (const char* const name : {"a", "b"})
        ASSERT_EQ(Write(m_refnum, &values.h, kDoubles, name), kNoErr);
    const LText none("none");
    LText other("H");
    // Neither a channel name nor a list of names is given here, only another group, so that the
    // file has two groups to list.
    ASSERT_EQ(VNTFileWrite(m_refnum, &values.h, &m_map, kDoubles, nullptr, nullptr, kString, &other.h, 0), kNoErr);
    CloseAndOpen();
    Names groups, contents;
    EXPECT_EQ(VNTFileListContents(m_refnum, kVntAllGroups, &groups.h, nullptr), kNoErr);
    EXPECT_EQ(groups.List(), (std::vector<std::string>{"G", "H"}));
    TestDatum table(GetStr2DTD());
    EXPECT_EQ(VNTFileListContents(m_refnum, kVntAllGroups, nullptr, table.Data()), kNoErr);
    EXPECT_EQ(table.Digits(), TestDatum(GetStr2DTD(), "00000002 00000005 0000000147 0000000147 0000000147 0000000148 0000000148"
                                                      "00000000 0000000161 0000000162 00000000 00000008 556E7469746C6564").Digits());
    EXPECT_EQ(VNTFileListContents(m_refnum, m_group.h, nullptr, &contents.h), kNoErr);
    EXPECT_EQ(contents.List(), (std::vector<std::string>{"a", "b"}));
    // Without a group there is nothing to list. The handle that held a and b must become null, not
    // keep them.
    EXPECT_EQ(VNTFileListContents(m_refnum, nullptr, nullptr, &contents.h), kNoErr);
    EXPECT_EQ(contents.h, nullptr);
}

// -- Waveforms

class VantrelWaveforms : public VantrelData {
protected:
    // The enumerators are positions in m_map, so this gives the same type that the calls use for
    // that number.
    const TDR& Type(Types type) const { return m_map.GetTME(type).GetTD(); }
};

TEST_F(VantrelWaveforms, KeepTheirTimeAndAttributes)
{
    CloseAndOpen();
    TestDatum written(Type(kWaveform)), read(Type(kWaveform));
    // The fields refer to the data of the two objects, so setting one through `from` changes
    // `written` itself.
    const WaveformFields from(Type(kWaveform), written.Data()), to(Type(kWaveform), read.Data());
    Values<double> samples{1, 2, 3, 4};
    from.StartTime().SetDatumFromTimestamp(ATime128(100.0));
    from.Interval().SetDatumFromDouble(0.5);
    // The swap hands the samples to the waveform. The waveform's former handle goes to `samples`,
    // whose destructor disposes of it, so no handle has two owners.
    std::swap(*static_cast<UHandle*>(from.Samples().GetData()), samples.h);
    // No channel name is passed to the writes below. The channel takes its name from this
    // attribute, and the read finds it as "speed".
    EXPECT_EQ(JqVariantCStrSetStringAttr(&from.Attributes(), "name", LText("speed").h), kNoErr);
    EXPECT_EQ(JqVariantCStrSetDoubleAttr(&from.Attributes(), "gain", 2.5), kNoErr);
    ASSERT_EQ(VNTFileWrite(m_refnum, written.Data(), &m_map, kWaveform, nullptr, nullptr, kString, &m_group.h, 0), kNoErr);
    // The second write appends four samples with another start. The channel keeps the first start,
    // which the read below checks.
    from.StartTime().SetDatumFromTimestamp(ATime128(500.0));
    ASSERT_EQ(VNTFileWrite(m_refnum, written.Data(), &m_map, kWaveform, nullptr, nullptr, kString, &m_group.h, kVntInterleaved), kVntNotInterleavedErr);
    CloseAndOpen();
    // Skipping 3 of the 8 samples leaves 5. At a step of 0.5 the start moves from 100 to 100 + 3 *
    // 0.5 = 101.5.
    ASSERT_EQ(Read(m_refnum, read.Data(), kWaveform, {"speed"}, 3), kNoErr);
    ATime128 start;
    to.StartTime().GetDatumAsTimestamp(&start);
    EXPECT_EQ(start, ATime128(101.5)) << "the start must be that of the first values plus three steps";
    EXPECT_EQ(to.Interval().GetDatumAsDouble(), 0.5);
    EXPECT_EQ(to.Samples().NumElts(), 5);
    double gain = 0;
    EXPECT_EQ(JqVariantCStrGetDoubleAttr(&to.Attributes(), "gain", &gain), kNoErr);
    EXPECT_EQ(gain, 2.5);
    EXPECT_EQ(to.Attributes()->GetAttributes().size(), 2u) << "attributes that describe the channel's values must not be returned";
}

TEST_F(VantrelWaveforms, WithoutSamplesHaveATime)
{
    TestDatum written(Type(kWaveform)), read(Type(kWaveform));
    Values<double> none({0}, {});
    const WaveformFields from(Type(kWaveform), written.Data());
    from.Interval().SetDatumFromDouble(0.5);
    // The array has a size of zero, so the interval can only come back if it is kept apart from
    // the samples.
    std::swap(*static_cast<UHandle*>(from.Samples().GetData()), none.h);
    ASSERT_EQ(Write(m_refnum, written.Data(), kWaveform, "a"), kNoErr);
    EXPECT_EQ(Read(m_refnum, read.Data(), kWaveform, {"a"}), kNoErr);
    EXPECT_EQ(WaveformFields(Type(kWaveform), read.Data()).Interval().GetDatumAsDouble(), 0.5);
}

TEST_F(VantrelWaveforms, InArraysHaveAChannelEach)
{
    TestDatum written(Type(kWaveforms)), read(Type(kWaveforms));
    const TDR element = TDRArray(Type(kWaveforms)).GetEltTD();
    // The array needs its two elements before the view is made, since the resize may move the data
    // that the view points to.
    ASSERT_EQ(Set1DArraySizeFromTDR(element, &written.Handle(), 2), kNoErr);
    const StridedData waveforms(*TDRArray(Type(kWaveforms)).Imp(), written.Data());
    for (int32_t i = 0; i < 2; i++) {
        // The stride leads from one waveform to the next, so the fields of each are set inside the
        // array.
        const WaveformFields fields(element, waveforms.data + i * waveforms.dims[0].stride);
        // The first waveform gets one sample, 0.5, and the second two, 1.5 and 1.5. Their lengths
        // differ, and neither may be padded as the rows of a table are.
        Values<double> samples({i + 1}, std::vector<double>(i + 1, i + 0.5));
        fields.Interval().SetDatumFromDouble(i + 1);
        std::swap(*static_cast<UHandle*>(fields.Samples().GetData()), samples.h);
    }
    ASSERT_EQ(VNTFileWrite(m_refnum, written.Data(), &m_map, kWaveforms, nullptr, nullptr, kString, &m_group.h, 0), kNoErr);
    CloseAndOpen();
    // No names are given, so the read takes the channels of the whole group.
    ASSERT_EQ(Read(m_refnum, read.Data(), kWaveforms), kNoErr);
    EXPECT_EQ(read.Digits(), written.Digits());
}

TEST_F(VantrelWaveforms, OfDigitalLinesKeepTheProgramsTable)
{
    // One case has no transitions and the other has one for each of the three rows of states.
    for (const std::vector<int32_t>& transitions : {std::vector<int32_t>(), std::vector<int32_t>{0, 4, 9}}) {
        TestDatum written(Type(kTable)), read(Type(kTable));
        const DigitalFields from(Type(kTable), written.Data()), to(Type(kTable), read.Data());
        Values<uint8_t> states({3, 2}, {1, 0, 1, 1, 0, 1});
        Values<int32_t> changes({int32_t(transitions.size())}, transitions);
        std::swap(*static_cast<UHandle*>(from.States().GetData()), states.h);
        if (!transitions.empty())
            std::swap(*static_cast<UHandle*>(from.Transitions().GetData()), changes.h);
        // This is taken after the swaps, so it is what the program hands over. It serves both to
        // show that writing left the data alone and to check what is read.
        const std::string before = written.Digits();
        // The file is kept between the two cases, so each needs its own group, or the second read
        // would also meet the channels of the first.
        LText group(transitions.empty() ? "plain" : "compressed");
        ASSERT_EQ(VNTFileWrite(m_refnum, written.Data(), &m_map, kTable, nullptr, nullptr, kString, &group.h, 0), kNoErr);
        EXPECT_EQ(written.Digits(), before) << "writing has changed the program's own data";
        CloseAndOpen();
        ASSERT_EQ(VNTFileRead(m_refnum, read.Data(), &m_map, kTable, &group.h, nullptr, nullptr, kString, 0, nullptr, nullptr, nullptr), kNoErr);
        EXPECT_EQ(read.Digits(), before);
    }
}

TEST_F(VantrelWaveforms, OfDigitalLinesNameThem)
{
    TestDatum written(Type(kLines)), read(Type(kLines));
    const WaveformFields from(Type(kLines), written.Data()), to(Type(kLines), read.Data());
    Values<uint8_t> states({3, 2}, {1, 0, 1, 1, 0, 1});
    // The samples of a digital waveform are themselves a digital table, so the states lie one
    // level deeper than in the test above.
    std::swap(*static_cast<UHandle*>(DigitalFields(from.Samples().GetTD(), from.Samples().GetData()).States().GetData()), states.h);
    from.Interval().SetDatumFromDouble(0.25);
    // The states have two columns, one for each line, and each line gets one of the names.
    ASSERT_EQ(WriteNamed(m_refnum, written.Data(), kLines, {"a", "b"}), kNoErr);
    CloseAndOpen();
    ASSERT_EQ(Read(m_refnum, read.Data(), kLines), kNoErr);
    LText names;
    EXPECT_EQ(JqVariantCStrGetStringAttr(&to.Attributes(), "FQ_LineNames", &names.h), kNoErr);
    EXPECT_EQ(names.Str(), "a,b");
    // The line names were added by reading and are not in `written`, so they are removed before
    // the two are compared.
    EXPECT_EQ(JqVariantSetToEmpty(&to.Attributes()), kNoErr);
    EXPECT_EQ(read.Digits(), written.Digits());
}

// The tables in an array have no names that could tell them apart.
TEST_F(VantrelWaveforms, RefuseArraysOfDigitalTables)
{
    TestDatum tables(Type(kTables), "00000001 00000000 00000001 00000001 01");
    EXPECT_EQ(VNTFileWrite(m_refnum, tables.Data(), &m_map, kTables, nullptr, nullptr, kString, &m_group.h, 0), kVntChannelTypeErr);
}

}  // namespace
