/*
 * Tests how properties of channels and groups are written, converted and read back. The fixture
 * opens a file with one channel "a" of three numbers, and small helpers get, set and list
 * properties through it. A property that is missing or doesn't fit the wanted type is no error:
 * the value becomes empty and `m_found` false. Some names aren't stored as they are: they stand
 * for facts about the channel, for settings, or for other properties that describe its axis and
 * unit.
 */
#include "services/vantrel/Properties.h"
#include "services/vantrel/VantrelFixture.h"
#include "services/vantrel/VantrelLibrary.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

namespace {

class VantrelProperties : public VantrelFixture {
protected:
    VantrelProperties() : m_refnum(Open("a.vnt"))
    {
        // These three 16-bit values are why the tests expect a channel length of 3.
        const Values<int16_t> values{1, 2, 3};
        EXPECT_EQ(Write(m_refnum, &values.h, kI16s, "a"), kNoErr);
    }
    // Closes the number that is current at the end. A test that closes the file itself must
    // therefore put a new number into `m_refnum`.
    ~VantrelProperties() { EXPECT_EQ(VNTFileClose(m_refnum), kNoErr); }

    // Returns a zero value if the property is missing, so callers check `m_found` to tell this
    // from a stored 0. `T` must have the size of `type`, since the value is written to its
    // address.
    template <class T> T Get(const char* channel, const char* name, Types type)
    {
        T value{};
        EXPECT_EQ(GetProperty(m_refnum, channel, name, &value, type), kNoErr) << name;
        return value;
    }
    MgErr SetText(const char* channel, const char* name, const char* text)
    {
        const LText value(text);
        return SetProperty(m_refnum, channel, name, &value.h, kString);
    }
    std::string GetText(const char* channel, const char* name)
    {
        // "old" has to disappear even if nothing is found, or a caller would take an earlier text
        // for the property.
        LText text("old");
        EXPECT_EQ(GetProperty(m_refnum, channel, name, &text.h, kString), kNoErr) << name;
        return text.Str();
    }
    // Returns "name value" for each property.
    std::vector<std::string> List(const char* channel)
    {
        Names names;
        TestDatum values(TDRArray(1, GetJqVariantTD()));
        LText channelName(channel);
        EXPECT_EQ(VNTFileGetProperties(m_refnum, &m_group.h, &channelName.h, &names.h, values.Data(), nullptr, &m_map, kVariants), kNoErr);
        std::vector<std::string> list = names.List();
        for (size_t i = 0; i < list.size(); i++) {
            // Contents that aren't numbers leave the -1 untouched, so a text is listed as "text
            // -1".
            double number = -1;
            const JqVariant* const value = reinterpret_cast<JqVariantArray**>(values.Handle())[0]->elements[i];
            (void)value->GetContents(&number, GetfD());
            list[i] += " " + std::to_string(int(number));
        }
        return list;
    }

    uint32_t m_refnum;
};

TEST_F(VantrelProperties, HaveTheTypesOfTheirValues)
{
    const int32_t number = 1000;
    const uint8_t yes = 1;
    const ATime128 time(12.5);
    const TDR choice = TDR(TDWUInt16(TDWEnum() << "one" << "two", nullptr));
    // The indexes 0 and 1 passed with this map select the type of the value and the type of its
    // name.
    const SomeMap enumMap{choice, GetStringTD()};
    // The items count from 0, so 1 is "two". It is later read back as a plain 16-bit number.
    const uint16_t two = 1;
    const LText choiceName("choice"), channel("a");
    EXPECT_EQ(SetProperty(m_refnum, "a", "number", &number, kNumber), kNoErr);
    EXPECT_EQ(SetProperty(m_refnum, "a", "yes", &yes, kBoolean), kNoErr);
    EXPECT_EQ(SetProperty(m_refnum, "a", "time", &time, kTime), kNoErr);
    EXPECT_EQ(VNTFileSetProperties(m_refnum, m_group.h, channel.h, nullptr, nullptr, &choiceName.h, &two, &enumMap, 0, 1), kNoErr);
    EXPECT_EQ(SetText("a", "text", "some"), kNoErr);
    // Closing and opening again makes the checks below read what the file has kept.
    EXPECT_EQ(VNTFileClose(m_refnum), kNoErr);
    m_refnum = Open("a.vnt");

    EXPECT_EQ(Get<int32_t>("a", "number", kNumber), 1000);
    EXPECT_EQ(Get<uint16_t>("a", "choice", kWord), 1);
    EXPECT_EQ(Get<uint8_t>("a", "yes", kBoolean), 1);
    EXPECT_EQ(Get<ATime128>("a", "time", kTime), time);
    EXPECT_EQ(GetText("a", "text"), "some");
    EXPECT_TRUE(m_found);
    // A number or a time isn't turned into text. It looks just like the property "none", which
    // doesn't exist: no error, an empty text, not found.
    for (const char* const name : {"number", "time", "none"}) {
        EXPECT_EQ(GetText("a", name), "") << name;
        EXPECT_FALSE(m_found) << name;
    }
    EXPECT_EQ(Get<int32_t>("a", "text", kNumber), 0);
    EXPECT_FALSE(m_found);
    // The two facts about the channel come first, then the properties in the order in which they
    // were set.
    EXPECT_EQ(List("a"), (std::vector<std::string>{"FQ_ChannelLength 3", "FQ_DataType 2", "number 1000", "yes -1", "time -1", "choice 1", "text -1"}));
    EXPECT_EQ(List(""), std::vector<std::string>());
    JqVariant* variant = nullptr;
    EXPECT_EQ(GetProperty(m_refnum, "a", "text", &variant, kVariant), kNoErr);
    EXPECT_TRUE(variant && variant->GetType().IsStringOnly());
    EXPECT_EQ(JqVariantSetToEmpty(&variant), kNoErr);
    // A missing channel is an error, unlike a missing property of a channel that exists.
    EXPECT_EQ(GetProperty(m_refnum, "unknown", "text", &variant, kVariant), kVntNoObjectErr);
}

TEST_F(VantrelProperties, ComeBackIntoNumbersWithTheirUnit)
{
    TDWFloat64 seconds;
    ASSERT_EQ(seconds.SetUnits(TDRUnits(TDWUnits() << std::pair(2, 1))), kNoErr);
    // The same type with a unit is used for writing and reading, so 2.5 must come back unchanged.
    const SomeMap map{TDRFloat64(seconds), GetStringTD()};
    const double length = 2.5;
    double back = 0;
    const LText name("length");
    LText channel("a");
    EXPECT_EQ(VNTFileSetProperties(m_refnum, m_group.h, channel.h, nullptr, nullptr, &name.h, &length, &map, 0, 1), kNoErr);
    EXPECT_EQ(VNTFileGetProperties(m_refnum, &m_group.h, &channel.h, &m_found, &back, name.h, &map, 0), kNoErr);
    EXPECT_TRUE(m_found);
    EXPECT_EQ(back, length);
}

TEST_F(VantrelProperties, CanBeFactsAndSettings)
{
    const int32_t size = 100000;
    EXPECT_EQ(Get<int32_t>("a", "FQ_ChannelLength", kNumber), 3);
    EXPECT_TRUE(m_found);
    // Only a channel has a length. Without one, the answer is 0 and not found, but no error.
    EXPECT_EQ(Get<int32_t>(nullptr, "FQ_ChannelLength", kNumber), 0);
    EXPECT_FALSE(m_found);
    // Facts follow from the values and can't be set, while the settings below can be both set and
    // read.
    EXPECT_EQ(SetProperty(m_refnum, "a", "FQ_DataType", &size, kNumber), kVntReadOnlyErr);
    EXPECT_EQ(SetProperty(m_refnum, "a", "FQ_MinimumBufferSize", &size, kNumber), kNoErr);
    EXPECT_EQ(SetProperty(m_refnum, nullptr, "FQ_DiskGapSize", &size, kNumber), kNoErr);
    EXPECT_EQ(Get<int32_t>("a", "FQ_MinimumBufferSize", kNumber), size);
    EXPECT_EQ(Get<int32_t>(nullptr, "FQ_DiskGapSize", kNumber), size);
    // The two that remain are the length and the data type.
    EXPECT_EQ(List("a").size(), 2u) << "these properties must not be stored with the channel";
}

TEST_F(VantrelProperties, DescribeTheAxis)
{
    const ATime128 start(10.5);
    const uint8_t relative = 1;
    // The start is set before the axis changes, since the test follows what becomes of it.
    EXPECT_EQ(SetProperty(m_refnum, "a", "wf_start_time", &start, kTime), kNoErr);
    EXPECT_EQ(SetText("a", "FQ_ExpXDimension", "t"), kNoErr);
    // The name "Time" and the unit "s" are joined to check both at once.
    EXPECT_EQ(GetText("a", "wf_xname") + GetText("a", "wf_xunit_string"), "Times");
    EXPECT_EQ(Get<ATime128>("a", "wf_start_time", kTime), start);
    for (int32_t i = 0; i < 2; i++)
        EXPECT_EQ(SetText("a", "FQ_ExpXDimension", "f"), kNoErr) << "each appended waveform must have the attribute, so it must be accepted again";
    EXPECT_EQ(GetText("a", "wf_xname") + GetText("a", "wf_xunit_string"), "FrequencyHz");
    // A frequency axis has no start time. The value moves to the offset, where 10.5 reads as the
    // integer 10.
    EXPECT_EQ(Get<ATime128>("a", "wf_start_time", kTime), ATime128());
    EXPECT_EQ(Get<int32_t>("a", "wf_start_offset", kNumber), 10);
    EXPECT_EQ(SetText("a", "FQ_UnitDescription", "V"), kNoErr);
    // The unit is stored under another name than the one it was set with.
    EXPECT_EQ(GetText("a", "unit_string"), "V");
    EXPECT_EQ(SetProperty(m_refnum, "a", "FQ_ExpIsRelativeTime", &relative, kBoolean), kNoErr);
    // The Boolean is stored as a word: true becomes "relative".
    EXPECT_EQ(GetText("a", "wf_time_pref"), "relative");
}

TEST_F(VantrelProperties, AreSetInPairs)
{
    const Names names{"x", "y"};
    // There are three values for two names. The third has no partner and must be ignored.
    TestDatum values(TDRArray(1, GetfD()), "00000003 3FF0000000000000 4000000000000000 4008000000000000");
    const LText channel("b");
    LText group, made;
    // No group is given, so one named "Untitled" is used, and the names of group and channel are
    // returned.
    EXPECT_EQ(VNTFileSetProperties(m_refnum, nullptr, channel.h, &group.h, &made.h, &names.h, values.Data(), &m_map, kDoubles, kNames), kNoErr);
    EXPECT_EQ(group.Str() + made.Str(), "Untitledb");
    LText untitled("Untitled");
    // `List` looks into `m_group`, so it gets the new name. The old handle goes to `untitled`,
    // which frees it.
    std::swap(m_group.h, untitled.h);
    EXPECT_EQ(List("b"), (std::vector<std::string>{"x 1", "y 2"}));
}

}  // namespace
