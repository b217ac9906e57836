/*
 * Converts typed data in memory to its XML text and back, and checks both directions against
 * tables of cases. A case gives a type, the datum as hexadecimal digits and often the expected
 * text or error; TestDatum turns the digits into memory and the memory back into digits. XMLOf and
 * Read carry data and text through the flatten and unflatten calls, and the small builders make
 * the types and text pieces that the tables share. The cases go from exact output through round
 * trips and foreign or outdated text to refusals and randomly damaged text. The fixture's services
 * must be set up before a test body makes types or paths.
 */
#include "core/memory/MemoryManager.h"
#include "data/interfaces/JQDataInterface.h"
#include "data/waveforms/MeasureClasses.h"
#include "data/xml/XMLDataReader.h"
#include "data/xml/XMLDataWriter.h"
#include "files/paths/PathFunctions.h"
#include "files/paths/PathRef.h"
#include "support/DebugLines.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDArrayInterface.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDTag.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDPict.h"
#include "types/kinds/texts/TDString.h"
#include <random>

// The pieces join by concatenation of adjacent literals, so the argument must be a string literal,
// with its < and & already escaped.
#define NAMED(text) "<Name>" text "</Name>\n"
#define VAL(text) "<Val>" text "</Val>\n"

namespace {
// googletest builds a new fixture for each test, so the setup and teardown here run once per test
// and no path service state is meant to pass from one test to the next.
class XMLDataTest : public testing::Test {
protected:
    XMLDataTest()
    {
        SetMDTManagerForTDCore(GetMDTManager());
        EXPECT_EQ(PathManager_Service::Instance()->Init(), kNoErr);
        PathRef::SetNotAPathText("<Not A Path>");
    }
    // Undoes the constructor in reverse order: the path service ends while the manager for the
    // type code is still set.
    ~XMLDataTest()
    {
        EXPECT_EQ(PathManager_Service::Instance()->Uninit(), kNoErr);
        SetMDTManagerForTDCore(nullptr);
    }

    // As a member it is built before the constructor body runs and destroyed after the destructor
    // body, so it spans the whole test.
    AlignedTypes m_types;
};

// A null datum is a legal call here: it must give kArgErr, and the text handle, still null, then
// reads as an empty string.
std::string XMLOf(const TDR& type, const void* datum)
{
    LStrHandle text = nullptr;
    EXPECT_EQ(FlattenJQXML(&text, type, datum), datum ? kNoErr : kArgErr);
    return StdStringFromLStr(text, true);
}

// Owns the temporary handle and disposes of it whether or not the read succeeded. The error is
// returned rather than checked, so tests of refusals can compare it. A null datum has the text
// parsed without storing a value.
MgErr Read(const std::string& text, const TDR& type, void* datum, const void* variantTemplate = nullptr)
{
    LStrHandle handle = NewLStrFromStdString(text);
    const MgErr err = UnFlattenJQXML(handle, type, datum, variantTemplate, nullptr);
    DSDisposeHandle(reinterpret_cast<UHandle>(handle));
    return err;
}

// The items have the numbers 0, 1 and 2. The second contains a < so that escaping of choices is
// covered too.
TDR Colors()
{
    TDWEnum items;
    for (const char* const item : {"red", "a<b", "blue"})
        EXPECT_EQ(items.AppendString(item), kNoErr);
    return TDRUInt16(TDREnum(items), "color");
}

// The word length limits the range, not the storage: a datum is given as 64 bits even for 8-bit
// numbers. The integer length may be zero or negative, as in FixedPoint(0, 40, -3).
TDR FixedPoint(int32_t isSigned, int32_t wordLength, int32_t integerWordLength)
{
    TDWFixedPoint type;
    type.SetEncoding(isSigned, wordLength, integerWordLength, 0);
    return TDR(type.CheckIn());
}

// A number, a text and an array, so a read must deal with both plain and allocated fields. The
// digits 00000009 0000000141 00000001 07 mean a = 9, the text "A" and one array element 7. The
// label b&c must be escaped in XML.
TDR Record() { return TDRCluster(TDWCluster("r") << TDRInt32("a") << TDRString("b&c") << TDRArray(1, GetuB(), "d")); }

// Builds an unnamed element for any simple type, texts and Booleans included. The text goes in as
// it stands, so callers escape it themselves, as in A&lt;B. Returning a std::string lets callers
// append further literals with +.
std::string Real(const char* element, const char* text)
{
    return std::string("<") + element + ">\n" NAMED("") "<Val>" + text + "</Val>\n</" + element + ">\n";
}
}  // namespace

TEST_F(XMLDataTest, WritesItsBytes)
{
    // The name is set through a temporary copy, yet the row for circle expects it in the text, so
    // the copy must share its type data with the original. The parts that "Circle, Drawing" leaves
    // out are written with defaults, such as Version=0.0.0.0.
    const TDWDotNetDAZu circle(reinterpret_cast<const JQContext*>(0x1000));
    DNTypeName name;
    ASSERT_EQ(DNTypeName::Parse("Circle, Drawing", &name), kNoErr);
    ASSERT_EQ(TDWDotNetDAZu(circle).SetTypeName(name), kNoErr);
    // Digits are most significant byte first: FFFFFFFB is -5. Singles get 6 significant digits and
    // doubles 15, with an exponent for 0.09 and 0.05. A complex number whose real part has an
    // exponent keeps the plus before a negative imaginary part, hence "+-2.00000 i". Signed 8-bit
    // fixed point runs from -0x80 to 0x7F in steps of the lowest bit. An array with sizes 3 and 0
    // has no elements, so both sizes are written as 0, and one element without a value still tells
    // the element type.
    const struct {
        TDR type;
        const char* datum;
        std::string text;
    } cases[] = {
        {TDRInt32("a<b&\"c"), "FFFFFFFB", "<I32>\n" NAMED("a&lt;b&amp;\"c") VAL("-5") "</I32>\n"},
        {GetuL(), "FFFFFFFF", Real("U32", "4294967295")},
        {GetiQ(), "FFFFFFFFFFFFFFFF", Real("I64", "-1")},
        {GetuQ(), "FFFFFFFFFFFFFFFF", Real("U64", "18446744073709551615")},
        {GetfD(), "3FF8000000000000", Real("DBL", "1.50000000000000")},
        {GetfD(), "3FB70A3D70A3D70A", Real("DBL", "9.00000000000000E-2")},
        {GetfD(), "0000000000000000", Real("DBL", "0.00000000000000")},
        {GetfD(), "7FF8000000000000", Real("DBL", "NaN")},
        {GetfD(), "FFF0000000000000", Real("DBL", "-Inf")},
        {GetfS(), "3D4CCCCD", Real("SGL", "5.00000E-2")},
        {GetcS(), "3F80000040000000", Real("CSG", "1.00000 +2.00000 i")},
        {GetcS(), "3F800000C0000000", Real("CSG", "1.00000 -2.00000 i")},
        {GetcS(), "3D4CCCCDC0000000", Real("CSG", "5.00000E-2 +-2.00000 i")},
        {Colors(), "0002", "<EW>\n" NAMED("color") "<Choice>red</Choice>\n<Choice>a&lt;b</Choice>\n<Choice>blue</Choice>\n" VAL("2") "</EW>\n"},
        {GetBoolTD(), "0A", Real("Boolean", "10")},
        {GetStringTD(), "00000003413C42", Real("String", "A&lt;B")},
        {FixedPoint(1, 8, 4), "FFFFFFFFFFFFFFFF",
         "<FXP>\n" NAMED("") "<WordLength>8</WordLength>\n<IntegerLength>4</IntegerLength>\n<Sign>Signed</Sign>\n" VAL("-0x0000000000000001")
         "<Minimum>-0x0000000000000080</Minimum>\n<Maximum>0x000000000000007F</Maximum>\n<Delta>\n<WordLength>8</WordLength>\n"
         "<IntegerLength>4</IntegerLength>\n" VAL("0x0000000000000001") "</Delta>\n</FXP>\n"},
        {TDRArray(1, GetuB()), "00000002" "0708",
         "<Array>\n" NAMED("") "<Dimsize>2</Dimsize>\n" + Real("U8", "7") + Real("U8", "8") + "</Array>\n"},
        {TDRArray(2, GetuB()), "00000003" "00000000",
         "<Array>\n" NAMED("") "<Dimsize>0</Dimsize>\n<Dimsize>0</Dimsize>\n" + Real("U8", "") + "</Array>\n"},
        {TDRCluster(TDWCluster("c") << GetuB()), "07", "<Cluster>\n" NAMED("c") "<NumElts>1</NumElts>\n" + Real("U8", "7") + "</Cluster>\n"},
        {GetJqVariantTD(), "10008000" "00000001" "00040000" "0001" "0000" "00000000", "<JqVariant>\n" NAMED("") "</JqVariant>\n"},
        {TDROccurrenceRefnum(nullptr), "0000002A", "<Refnum>\n" NAMED("") "<RefKind>Occurrence</RefKind>\n" VAL("0x0000002A") "</Refnum>\n"},
        {TDRRefnum(circle), "00000000",
         "<Refnum>\n" NAMED("") "<RefKind>.NET Refnum</RefKind>\n<DotNetType>\n"
         NAMED("Circle, Drawing, Version=0.0.0.0, Culture=neutral, PublicKeyToken=null") "</DotNetType>\n" VAL("0x00000000") "</Refnum>\n"},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.type, c.datum);
        EXPECT_EQ(XMLOf(c.type, datum.Data()), c.text);
    }
    EXPECT_EQ(XMLOf(GetiL(), nullptr), "");
}

// Compares bits instead of printed text, so a loss in either direction shows up. The values sit at
// the edges: the lowest I64, the highest U64, -2^63 as a double, infinity. The string 26616D703B3C
// is "&amp;<", which would come back shorter if its & were not escaped.
TEST_F(XMLDataTest, GivesEveryValueBack)
{
    const TDR measured = GetMDTClass(kFloat64Waveform)->GetTDR();
    const struct {
        TDR type;
        const char* datum;
    } cases[] = {
        {GetiB(), "80"}, {GetiQ(), "8000000000000000"}, {GetuQ(), "FFFFFFFFFFFFFFFF"}, {GetfS(), "BF000000"}, {GetfD(), "C3E0000000000000"},
        {GetfD(), "7FF0000000000000"}, {GetfX(), "3FFF8000000000000000000000000000"}, {GetcD(), "3FF0000000000000C000000000000000"},
        {GetcS(), "3F000000BF800000"}, {Colors(), "0001"}, {GetBoolTD(), "01"}, {GetStringTD(), "0000000626616D703B3C"}, {TDRTag(1), "0000000141"},
        {FixedPoint(1, 64, 4), "8000000000000000"}, {FixedPoint(0, 40, -3), "000000FF00000001"}, {FixedPoint(1, 8, 4), "FFFFFFFFFFFFFFFF"},
        {GetPictTD(), "000000023C26"}, {TDRArray(2, GetStringTD()), "00000001" "00000002" "0000000141" "00000000"},
        {TDRArray(1, TDRArray(1, GetuB())), "00000000"}, {Record(), "00000009" "0000000141" "00000001" "07"}, {TDROccurrenceRefnum(nullptr), "0000002A"},
        {GetAbsTimeTD(), "00000000DEADBEEF" "8000000000000000"},
        {measured, "00000000DEADBEEF" "8000000000000000" "3FF0000000000000" "00000002" "3FF0000000000000" "4000000000000000"
                   "00" "00000000" "00000000" "10008000" "00000001" "00040000" "0001" "0000" "00000000"},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.type, c.datum), back(c.type);
        const std::string text = XMLOf(c.type, datum.Data());
        EXPECT_EQ(Read(text, c.type, back.Data()), kNoErr) << text;
        EXPECT_EQ(back.Digits(), datum.Digits()) << text;
        // The same text must also pass inside a variant element although the type asked for is no
        // variant. With a null datum this checks parsing alone.
        EXPECT_EQ(Read("<JqVariant>\n" NAMED("v") + text + "</JqVariant>\n", c.type, nullptr), kNoErr) << text;
    }
}

// Integer elements are read by value and limited to the target's range: 300 becomes FF in a U8 and
// -200 becomes 80 in an I8. Another integer tag, such as U32 for an I32, is accepted. An enum
// value of 9 ends as 3, the number of items, and -2 as 0; the saved choices may be beginnings of
// the present ones, "re" for "red". Entities are decoded once, so &amp;lt; gives the four
// characters &lt;.
TEST_F(XMLDataTest, ReadsWhatOthersWrite)
{
    // Comments vanish even inside a value: 1<!-->2 reads as 12, which shows that <!--> is complete
    // by itself. Removing one comment may form another: <!<!-- x -->-- y --> becomes <!-- y -->,
    // which must go too. A variant without contents gives the default, also when its end is
    // written <JqVariant/>. For fixed point, an empty IntegerLength counts as 0 and the case of
    // "SIGNED" does not matter.
    const struct {
        TDR type;
        std::string text;
        const char* datum;
    } cases[] = {
        {GetiL(), "<I32><Name/><Val> 42 </Val></I32>", "0000002A"},
        {GetiL(), "<!-- a --><I32><Name>x</Name><Val>1<!-->2</Val></I32>", "0000000C"},
        {GetiL(), "<!<!-- x -->-- y --><U32><Name/><Val>3</Val></U32>", "00000003"},
        {GetiL(), "<I32><Name/><Val>1<!---->2<!-- -->3<!--ab-->4<!--->5</Val></I32>", "00003039"},
        {GetuB(), Real("U8", "300"), "FF"},
        {GetiB(), Real("EB", "-200"), "80"},
        {GetcD(), Real("CDB", "2 i"), "00000000000000004000000000000000"},
        {Colors(), "<EW><Name/><Choice>re</Choice><Choice>a&lt;</Choice><Choice></Choice>" VAL("9") "</EW>", "0003"},
        {Colors(), "<EW><Name/><Choice>red</Choice><Choice>a</Choice><Choice>b</Choice>" VAL("-2") "</EW>", "0000"},
        {GetStringTD(), Real("String", "&amp;lt;"), "00000004266C743B"},
        {TDRArray(1, GetuB()), "<Array><Name/><Dimsize>0</Dimsize><Array><Name/><Dimsize>0</Dimsize></Array></Array>", "00000000"},
        {TDROccurrenceRefnum(nullptr), "<Refnum><Name/>" VAL("0x2A") "</Refnum>", "0000002A"},
        {GetiL(), "<JqVariant>" NAMED("") "</JqVariant>", "00000000"},
        {GetiL(), "<JqVariant>" NAMED("") "<JqVariant/>", "00000000"},
        {FixedPoint(1, 8, 0), "<FXP><Name/><WordLength>08</WordLength><IntegerLength/><Sign>SIGNED</Sign><Val>-0x10</Val><Minimum/><Maximum/><Delta/></FXP>",
         "FFFFFFFFFFFFFFF0"},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.type);
        EXPECT_EQ(Read(c.text, c.type, datum.Data()), kNoErr) << c.text;
        EXPECT_EQ(datum.Digits(), c.datum) << c.text;
    }
}

// Each part of a fixed-point number in turn is missing or damaged.
TEST_F(XMLDataTest, RefusesDamagedFixedPointNumbers)
{
    const TDR type = FixedPoint(1, 8, 4);
    const std::string word = "<WordLength>8</WordLength>", integer = "<IntegerLength>4</IntegerLength>", sign = "<Sign>Signed</Sign>", value = VAL("0x10"),
                      ranges = "<Minimum/><Maximum/><Delta/>";
    const auto read = [&](const std::string& children) {
        TestDatum datum(type);
        return Read("<FXP><Name/>" + children + "</FXP>", type, datum.Data());
    };
    // The undamaged text must be accepted first; otherwise the refusals below would prove nothing
    // about the single part that differs.
    EXPECT_EQ(read(word + integer + sign + value + ranges), kNoErr);
    // The first four leave out the word length, integer length, sign and value in turn. Then come
    // a Minimum whose inner tags do not match, a missing Delta, and an extra child after the last
    // one expected.
    for (const std::string& children : {integer + sign + value + ranges, word + sign + value + ranges, word + integer + value + ranges,
                                        word + integer + sign + ranges, word + integer + sign + value + "<Minimum><a></b></Minimum><Maximum/><Delta/>",
                                        word + integer + sign + value + "<Minimum/><Maximum/>", word + integer + sign + value + ranges + "<Other/>"})
        EXPECT_EQ(read(children), kXMLBadValueErr) << children;
}

TEST_F(XMLDataTest, RefusesWhatIsWrong)
{
    const DebugLines reports;
    // The limits differ from the tolerant cases above: -1 is refused for a U16 although 300 is cut
    // to fit a U8, and a double does not accept an SGL element. Attributes are not understood. An
    // unclosed comment swallows the rest and gives kXMLNoEndErr. A Dimsize of 100000000 doubles
    // would need 800 MB with no element to back it, and 99999999999 does not fit in 32 bits; both
    // are kCorruptErr. A variant with contents cannot be read without a template.
    const struct {
        TDR type;
        std::string text;
        MgErr err;
    } cases[] = {
        {GetiL(), "", kXMLNoChildErr},
        {GetiL(), "I32", kXMLNoChildErr},
        {GetiL(), "<I32 a=\"b\"><Name/><Val>1</Val></I32>", kXMLNoValueErr},
        {GetiL(), "<I32><Name/><Val>1</Val>", kXMLNoEndErr},
        {GetiL(), "<!-- <I32><Name/><Val>1</Val></I32>", kXMLNoEndErr},
        {GetiL(), "<I32><Val>1</Val></I32>", kXMLNoChildErr},
        {GetfD(), Real("SGL", "1"), kXMLMismatchErr},
        {GetiL(), Real("I32", "42a"), kXMLBadValueErr},
        {GetiL(), Real("I32", ""), kXMLBadValueErr},
        {GetuW(), Real("U16", "-1"), kXMLBadValueErr},
        {Colors(), "<EW><Name/><Choice>rod</Choice>" VAL("9") "</EW>", kXMLEnumItemsErr},
        {Record(), "<Cluster><Name/><NumElts>2</NumElts></Cluster>", kXMLBadValueErr},
        {TDRArray(1, GetfD()), "<Array><Name/><Dimsize>100000000</Dimsize></Array>", kCorruptErr},
        {TDRArray(1, GetfD()), "<Array><Name/><Dimsize>99999999999</Dimsize></Array>", kCorruptErr},
        {TDRArray(1, GetfD()), "<Array><Name/><Dimsize>+1</Dimsize></Array>", kXMLBadValueErr},
        {TDRArray(1, GetfD()), "<Array><Name/><Dimsize/></Array>", kXMLNoChildErr},
        {TDROccurrenceRefnum(nullptr), "<Refnum><Name/><RefKind>VISA</RefKind>" VAL("0x2A") "</Refnum>", kXMLMismatchErr},
        {TDROccurrenceRefnum(nullptr), "<Refnum><Name/>" VAL("42") "</Refnum>", kXMLBadValueErr},
        {GetVoidTD(), Real("I32", "1"), kXMLUnreadableErr},
        {GetJqVariantTD(), "<JqVariant>" NAMED("") + Real("I32", "1") + "</JqVariant>", kXMLUnreadableErr},
        {GetiL(), "</JqVariant>", kXMLMismatchErr},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.type);
        EXPECT_EQ(Read(c.text, c.type, datum.Data()), c.err) << c.text;
    }
    // The 5 lets the last check see that failed reads do not leave the former value behind: the
    // datum ends as the default 0.
    int32_t datum = 5;
    EXPECT_EQ(UnFlattenJQXML(nullptr, GetiL(), &datum, nullptr, nullptr), kXMLNoTextErr);
    EXPECT_EQ(Read("<I32>", GetiL(), &datum), kXMLNoEndErr);
    EXPECT_EQ(datum, 0);
}

TEST_F(XMLDataTest, ReadsVariantsAsTheirTemplate)
{
    const double value = 1.5;
    JqVariant *source = nullptr, *target = nullptr;
    ASSERT_EQ(SetJqVariantSlotContents(&source, &value, GetfD()), kNoErr);
    // The source serves as the template too: it supplies the type by which the contents are read,
    // which the same call without a template refuses with kXMLUnreadableErr.
    EXPECT_EQ(Read(XMLOf(GetJqVariantTD(), &source), GetJqVariantTD(), &target, &source), kNoErr);
    EXPECT_EQ(JqVariantCompareIgnoringTypedefs(source, target), 0);

    LStrHandle text = nullptr;
    // Writes the contents alone, without the JqVariant element around them.
    EXPECT_EQ(JqVariantOutputXMLString(&source, &text), kNoErr);
    EXPECT_EQ(StdStringFromLStr(text, true), Real("DBL", "1.50000000000000"));
    // A variant holding just a Default element reads as an empty one even without a template, and
    // the null result replaces the 1.5 read before.
    EXPECT_EQ(Read("<JqVariant>" NAMED("") "<Default>" NAMED("") "</Default></JqVariant>", GetJqVariantTD(), &target), kNoErr);
    EXPECT_EQ(target, nullptr);

    // The variant's former value must be removed.
    ASSERT_EQ(SetJqVariantSlotContents(&target, &value, GetfD()), kNoErr);
    EXPECT_EQ(Read("<JqVariant>" NAMED("") "</JqVariant>", GetJqVariantTD(), &target), kNoErr);
    EXPECT_EQ(target, nullptr);
    // The source still owns its contents and is released here. The target is null by now and has
    // nothing to release.
    EXPECT_EQ(GetJqVariantTD().ResetToDefaultData(&source), kNoErr);
}

TEST_F(XMLDataTest, KeepsPaths)
{
    // The names contain < and & so that paths go through escaping as well.
    for (const std::string text : {"/a/b<c>&d", "/", "..", "a/b", ""}) {
        TestDatum path(GetPathTD()), back(GetPathTD());
        ASSERT_EQ(FTextToPath(text.data(), int32_t(text.size()), static_cast<Path*>(path.Data())), kNoErr);
        // The empty entry stands for the value that is not a path; the converted path is turned
        // into it in place.
        if (text.empty())
            FNotAPath(*static_cast<Path*>(path.Data()));
        EXPECT_EQ(Read(XMLOf(GetPathTD(), path.Data()), GetPathTD(), back.Data()), kNoErr);
        EXPECT_EQ(back.Digits(), path.Digits()) << text;
    }
}

TEST_F(XMLDataTest, FillsArraysAsFarAsTheyHaveRoom)
{
    // Numbers the elements 1, 2, 3 and so on row by row, so the digits of a result tell which row
    // and column each one came from.
    const auto text = [](int32_t rows, int32_t columns) {
        std::string all = "<Array><Name/><Dimsize>" + std::to_string(rows) + "</Dimsize><Dimsize>" + std::to_string(columns) + "</Dimsize>";
        for (int32_t i = 1; i <= rows * columns; i++)
            all += Real("U8", std::to_string(i).c_str());
        return all + "</Array>";
    };
    // One description serves for both types. CheckIn must come before the sizes are changed again:
    // the type it returns keeps its bounds of 2, as the differing results for text(1, 2) show.
    TDWArray array(2, GetuB());
    for (const int32_t dimension : {0, 1})
        ASSERT_EQ(array.SetDimSize(dimension, 2), kNoErr);
    const TDR bounded(array.CheckIn());
    for (const int32_t dimension : {0, 1})
        ASSERT_EQ(array.SetDimSize(dimension, FixedSize(2)), kNoErr);
    const TDR fixed(array.CheckIn());
    // In 3 by 3 the rows are 1 2 3, 4 5 6 and 7 8 9, so room for 2 by 2 keeps 1 2 and 4 5:
    // elements are dropped by row and column, not simply from the end. With one row, the bounded
    // array shrinks, while the fixed one stays 2 by 2 and fills the second row with zeros. Without
    // bounds, sizes 0 and 5 are both kept on reading.
    const struct {
        TDR type;
        std::string text;
        const char* datum;
    } cases[] = {
        {bounded, text(1, 2), "00000001" "00000002" "0102"},
        {bounded, text(3, 3), "00000002" "00000002" "01020405"},
        {fixed, text(3, 3), "00000002" "00000002" "01020405"},
        {fixed, text(1, 2), "00000002" "00000002" "01020000"},
        {TDRArray(2, GetuB()), "<Array><Name/><Dimsize>0</Dimsize><Dimsize>5</Dimsize></Array>", "00000000" "00000005"},
    };
    for (const auto& c : cases) {
        TestDatum datum(c.type);
        // Fills the array with 1 2 3 4 first, so that a read which failed to clear unused elements
        // would leave 3 and 4 in the fixed case.
        ASSERT_EQ(Read(text(2, 2), c.type, datum.Data()), kNoErr);
        EXPECT_EQ(Read(c.text, c.type, datum.Data()), kNoErr);
        EXPECT_EQ(datum.Digits(), c.datum);
    }
}

TEST_F(XMLDataTest, ReadsIntoArraysBehindObjects)
{
    const TDR type = TDRArrayInterface(1, GetuB());
    UHandle array = nullptr;
    IJQData* object = nullptr;
    // The object is made to refer to the handle in array, so array must outlive it.
    ASSERT_EQ(JQDataInterfaceFactory(TDRArray(1, GetuB()), &array, kReferToDatum, true, &object), kNoErr);
    const std::string text = "<ArrayInterface>\n" NAMED("") "<Dimsize>2</Dimsize>\n" + Real("U8", "7") + Real("U8", "8") + "</ArrayInterface>\n";
    EXPECT_EQ(Read(text, type, &object), kNoErr);
    // Writing through the same object gives the identical text, which proves that the elements
    // arrived.
    EXPECT_EQ(XMLOf(type, &object), text);
    // The object goes first, since it refers to the array; the array is then released separately.
    type.DeflateDatum(&object, true);
    TDRArray(1, GetuB()).DeflateDatum(&array, true);
}

// Refnums of sessions are written with the names of their objects, and read by them.
TEST_F(XMLDataTest, NamesTheObjectsOfSessions)
{
    // Stands in for the session manager. A refnum is a position in names counted from 1, and 0
    // means no object. Both hooks are global, so the destructor clears them before another test
    // can run into a dead object.
    struct Objects final : IReferenceManagerForTDCore {
        Objects() { SetFindRefObjTDRProc(FindOrCreate), SetReferenceManagerForTDCore(this); }
        ~Objects() { SetFindRefObjTDRProc(nullptr), SetReferenceManagerForTDCore(nullptr); }
        // Being static, it reaches the list through the global manager, so the cast holds just
        // while an Objects is installed. It does not search but appends a name on every call,
        // which lets the test count the calls: the first one here returns 2.
        static MgErr FindOrCreate(const LStr* name, void* refnum, const TDR&)
        {
            std::vector<std::string>& names = static_cast<Objects*>(gReferenceManagerForTDCore)->names;
            names.emplace_back(reinterpret_cast<const char*>(name->str), name->cnt);
            return *static_cast<uint32_t*>(refnum) = names.size(), kNoErr;
        }
        MgErr CopyRsrcObjNameToStr(const void* refnum, void* string, int32_t) override
        {
            const uint32_t index = *static_cast<const uint32_t*>(refnum);
            return index ? ConvertStdStringToLStr(names[index - 1], static_cast<LStrHandle*>(string)) : kNoErr;
        }
        // The first entry makes refnum 1 valid. Its </Val> would end the value early if written
        // unescaped.
        std::vector<std::string> names = {"COM1</Val>&amp;"};
    } objects;
    const TDR type = TDRVisaRefnum("Instr");
    uint32_t refnum = 1;
    const std::string text = XMLOf(type, &refnum);
    // In names of sessions the < is replaced but the & is left alone, unlike in labels, where &
    // becomes &amp;. Reading leaves it alone as well, so the second name equals the first.
    EXPECT_NE(text.find(VAL("COM1&lt;/Val>&amp;")), text.npos) << text;
    EXPECT_EQ(Read(text, type, &refnum), kNoErr);
    EXPECT_EQ(refnum, 2u);
    EXPECT_EQ(objects.names[1], objects.names[0]);
    // Refnum 0 must come back as 0 without a lookup; the list would otherwise grow to three names.
    uint32_t none = 0;
    EXPECT_EQ(Read(XMLOf(type, &none), type, &refnum), kNoErr);
    EXPECT_EQ(refnum, 0u);
    EXPECT_EQ(objects.names.size(), 2u);
}

TEST_F(XMLDataTest, BringsOldWaveformsUpToDate)
{
    // The old text stores the start time as the double 2.5. The present type has a time stamp, so
    // 2 whole seconds and the fraction 8000000000000000, one half, are expected.
    const TDR type = GetMDTClass(kFloat64Waveform)->GetTDR();
    TestDatum datum(type), expected(type, "0000000000000002" "8000000000000000" "3FF0000000000000" "00000001" "4000000000000000"
                                          "00" "00000000" "00000000" "10008000" "00000001" "00040000" "0001" "0000" "00000000");
    const std::string error = "<Cluster>" NAMED("error") "<NumElts>3</NumElts>" + Real("Boolean", "0") + Real("I32", "0") + Real("String", "") + "</Cluster>";
    // Six fields are saved, but the expected datum has no place for "hi res t0": that field must
    // be read past without shifting the error and variant after it.
    const std::string text = "<WDT>" NAMED("") "<Cluster>" NAMED("") "<NumElts>6</NumElts>" + Real("DBL", "2.5") + Real("DBL", "1") +
                             "<Array>" NAMED("Y") "<Dimsize>1</Dimsize>" + Real("DBL", "2") + "</Array>" +
                             "<Cluster>" NAMED("hi res t0") "<NumElts>1</NumElts>" + Real("I32", "0") + "</Cluster>" + error +
                             "<JqVariant>" NAMED("") "</JqVariant></Cluster></WDT>";
    EXPECT_EQ(Read(text, type, datum.Data()), kNoErr);
    EXPECT_EQ(datum.Digits(), expected.Digits());
    EXPECT_EQ(Read(text, GetAbsTimeTD(), datum.Data()), kXMLMismatchErr);
}

TEST_F(XMLDataTest, ReadsFieldsOfClassesByTheirLabels)
{
    TestDatum datum(Record(), "00000009" "0000000141" "00000001" "07");
    // The fields come in another order than in the record, and the E8 and DBL match no label, so
    // they must be skipped. The text has no d, whose former element 7 is therefore replaced by an
    // empty array.
    const std::string text = "<Cluster>" NAMED("") "<NumElts>4</NumElts>" + Real("E8", "1") + "<String>" NAMED("b&amp;c") VAL("xy") "</String>" + Real("DBL", "1") +
                             "<I32>" NAMED("a") VAL("5") "</I32></Cluster>";
    XMLDataReader reader(text, nullptr);
    reader.ReadClusterData(TDRCluster(Record()), datum.Data());
    EXPECT_EQ(datum.Digits(), Compact("00000005" "000000027879" "00000000"));
    // Skipped fields must be consumed in full as well, or the reader would stop before the end of
    // the text.
    EXPECT_EQ(reader.GetPosition(), text.size());

    // When this was saved, the number had another type. Its bits would mean something else now.
    const std::string old = "<Cluster>" NAMED("") "<NumElts>1</NumElts>" "<U32>" NAMED("a") VAL("4294967295") "</U32></Cluster>";
    // Starts from 9 so that the reset shows. 4294967295 has all 32 bits set and would read as -1
    // in the signed field; the field becomes 0 instead.
    TestDatum changed(Record(), "00000009" "00000000" "00000000");
    XMLDataReader(old, nullptr).ReadClusterData(TDRCluster(Record()), changed.Data());
    EXPECT_EQ(changed.Digits(), Compact("00000000" "00000000" "00000000"));

    // A cluster without even a name or count changes nothing, whereas one that lists its fields
    // resets those it lacks.
    XMLDataReader empty("<Cluster></Cluster>", nullptr);
    empty.ReadClusterData(TDRCluster(Record()), datum.Data());
    EXPECT_EQ(datum.Digits(), Compact("00000005" "000000027879" "00000000"));
}

TEST_F(XMLDataTest, TextsKeepTheirDeclaredSize)
{
    // Runs once with 4 as an upper bound and once as a fixed size; both cut "abcdef" to "abcd".
    for (const int32_t size : {4, FixedSize(4)}) {
        const TDR type = TDRString(nullptr, size);
        TestDatum datum(type), later(type, "00000002" "7879");
        ASSERT_EQ(Read("<String><Name/><Val>abcdef</Val></String>", type, datum.Data()), kNoErr);
        EXPECT_EQ(datum.Digits(), Compact("00000004" "61626364"));
        // The target holds two characters and must take four, so the copy depends on its memory
        // being large enough or being enlarged.
        EXPECT_EQ(type.CopyData(later.Data(), datum.Data(), nullptr, 0), kNoErr) << "a text shorter than its fixed size has too little memory";
    }
}

// Checks no particular error, just that the data stays well formed whatever the reader made of the
// text.
TEST_F(XMLDataTest, SurvivesDamagedText)
{
    const DebugLines reports;
    const TDR type = TDRCluster(TDWCluster("all") << Record() << GetfD() << Colors() << FixedPoint(1, 8, 4) << TDRArray(2, GetStringTD())
                                                  << TDROccurrenceRefnum(nullptr) << GetMDTClass(kFloat64Waveform)->GetTDR());
    TestDatum datum(type);
    const std::string text = XMLOf(type, datum.Data());
    // The fixed seed gives the same sequence on every run, so a failing text comes up again.
    std::minstd_rand random(15);
    constexpr int32_t kTexts = 2000;
    for (int32_t i = 0; i < kTexts; i++) {
        std::string damaged = text;
        // Makes one to three changes. At most two erasures of up to 39 characters precede a draw
        // of a position, so the text cannot be empty there and the remainder is defined.
        for (uint32_t changes = 1 + random() % 3; changes; changes--) {
            const size_t at = random() % damaged.size();
            if (random() % 2)
                damaged[at] = "<>/&0129A -"[random() % 11];
            else
                damaged.erase(at, random() % 40);
        }
        (void)Read(damaged, type, datum.Data());
        // Must hold after refused reads too. The datum is carried over from text to text, so a
        // value left half filled would also meet the next read.
        EXPECT_EQ(type.VerifyData(datum.Data(), nullptr), 0) << damaged;
    }
}
