#include "variables/addresses/URL.h"
#include "hyx/Exception.h"
#include <gtest/gtest.h>

using namespace fq::variable;
using fq::hyx::String;
using fq::hyx::WString;

namespace {

std::unique_ptr<URL> Parsed(const char* text, const char* defaultScheme = nullptr)
{
    JQStatus status;
    std::unique_ptr<URL> url = createURL(std::string(text), status, defaultScheme);
    EXPECT_TRUE(url) << text << ": " << std::hex << status.code();
    return url ? std::move(url) : throw std::runtime_error(text);
}
std::string Narrow(const WString& text) { return std::string(String(text).view()); }

struct AddressCase {
    const char* name;
    const char* text;
    const char* pack;
    const char* normalized;
    const char* explicitHost;
    const char* last;
};
class Addresses : public testing::TestWithParam<AddressCase> {};

TEST_P(Addresses, GoToTextAndBack)
{
    const AddressCase& c = GetParam();
    const auto url = Parsed(c.text);
    EXPECT_STREQ(url->featurePackName(), c.pack);
    EXPECT_EQ(url->normalizedURLStr(false), c.normalized);
    EXPECT_EQ(url->normalizedURLStr(true), c.explicitHost);
    EXPECT_EQ(Narrow(url->lastSegment()), c.last);
    const auto again = Parsed(c.normalized);
    EXPECT_TRUE(again->isEqual(*url));
    EXPECT_EQ(url->clone()->normalizedURLStr(false), c.normalized);
    EXPECT_STREQ(url->clone()->featurePackName(), c.pack);
}
INSTANTIATE_TEST_SUITE_P(Schemes, Addresses, testing::Values(
    AddressCase{"Published", "FQ.VAR.WSQ://MyHost/a%2Fb/c", "WSQ", "fq.var.wsq://myhost/a%2Fb/c", "fq.var.wsq://myhost/a%2Fb/c", "c"},
    AddressCase{"Local", "fq.var.wsq://localhost/x", "WSQ", "fq.var.wsq:/x", "fq.var.wsq://localhost/x", "x"},
    AddressCase{"Network", "fq.var.net:/Tank/Level", "Network", "fq.var.net:/Tank/Level", "fq.var.net://localhost/Tank/Level", "Level"},
    AddressCase{"IO", "FQ.VAR.IO://x/y", "Industrial", "fq.var.io://x/y", "fq.var.io://x/y", "y"},
    AddressCase{"Relative", "fq.var.sp:a/b", "Global", "fq.var.sp:a/b", "fq.var.sp://localhost/a/b", "b"},
    AddressCase{"File", "fq.var.file:/a/", "File", "fq.var.file:/a", "fq.var.file://localhost/a", "a"},
    AddressCase{"NoPath", "fq.var.sp:/", "Global", "fq.var.sp:", "fq.var.sp://localhost", ""},
    AddressCase{"Escaped", "fq.var.sp:/a/b%2Fc", "Global", "fq.var.sp:/a/b%2Fc", "fq.var.sp://localhost/a/b%2Fc", "b/c"},
    AddressCase{"OtherScheme", "other://host:80/x", "", "other://host:80/x", "other://host:80/x", "x"},
    AddressCase{"NoScheme", "//host:80/x", "", "//host:80/x", "//host:80/x", "x"}),
    [](const auto& info) { return info.param.name; });

struct BadAddress {
    const char* name;
    const char* text;
    uint32_t code;
};
class BadAddresses : public testing::TestWithParam<BadAddress> {};

TEST_P(BadAddresses, SayWhatIsWrong)
{
    JQStatus status;
    EXPECT_EQ(createURL(std::string(GetParam().text), status, "fq.var.net"), nullptr);
    EXPECT_EQ(uint32_t(status.code()), GetParam().code);
    EXPECT_TRUE(status.failed());
}
INSTANTIATE_TEST_SUITE_P(Codes, BadAddresses, testing::Values(
    BadAddress{"Empty", "", 0x8BBB0063}, BadAddress{"Query", "fq.var.sp:/a?b", 0x8BBB0055}, BadAddress{"Scheme", "a_b:/c", 0x8BBB0056},
    BadAddress{"NoAuthority", "fq.var.sp:///a", 0x8BBB0057}, BadAddress{"User", "fq.var.sp://a@b/c", 0x8BBB0058},
    BadAddress{"Host", "fq.var.sp://[a]/c", 0x8BBB0059}, BadAddress{"Port", "fq.var.sp://a:b:c/d", 0x8BBB005A},
    BadAddress{"EmptySegment", "fq.var.sp:/a//b", 0x8BBB005B}, BadAddress{"Up", "fq.var.sp:/a/../b", 0x8BBB005B},
    BadAddress{"Character", "fq.var.sp:/a/b=c", 0x8BBB005C}, BadAddress{"PortOfNetwork", "//host:80/x", 0x8BBB005D},
    BadAddress{"RelativeNetwork", "fq.var.net:a/b", 0x8BBB005E}, BadAddress{"StepInHost", "fq.var.net://a%5Cb/c", 0x8BBB0059}),
    [](const auto& info) { return info.param.name; });

TEST(URL, DecodesWhatItCan)
{
    for (const auto& [text, decoded] : std::initializer_list<std::pair<const char*, std::u16string_view>>{
             {"%C3%A9", u"\u00E9"}, {"%E2%82%AC", u"\u20AC"}, {"a%4", u"a_"}, {"%zz.", u"_."}, {"%A9b", u"_b"}, {"%C3%41", u"_A"}, {"%C3", u"_"}, {"%", u"_"}})
        EXPECT_EQ(URLUnescapeWide(text).view(), decoded) << text;
}

// The code page of the system's texts only has the characters of the last name.
TEST(URL, HasNamesOfAllScripts)
{
    JQStatus status;
    const auto folder = Parsed("fq.var.wsq://rig/plant");
    for (const auto& [name, text] : std::initializer_list<std::pair<const char16_t*, std::string>>{
             {u"\u0394p", "%CE%94p"}, {u"\u03A3p?", "%CE%A3p%3F"}, {u"\u6CF5\U0001F600", "%E6%B3%B5%ED%A0%BD%ED%B8%80"}, {u"H\u00F6he \u20AC", "H\xF6he \x80"}}) {
        const auto url = dynamic_cast<const WSQ_URL&>(*folder).child(name, true, status);
        ASSERT_TRUE(url) << text;
        EXPECT_EQ(url->normalizedURLStr(false), "fq.var.wsq://rig/plant/" + text);
        EXPECT_EQ(Parsed(url->explicitURLStr().c_str())->lastSegment().view(), name);
        EXPECT_EQ(buildURL(u"fq.var.net", u"rig", u"", {name}, status)->lastSegment().view(), name);
    }
}

TEST(URL, KnowsWhatLiesBelow)
{
    const auto item = Parsed("fq.var.sp://myhost/A/B"), folder = Parsed("fq.var.sp://MYHOST/a"), other = Parsed("fq.var.sp://yourhost/a");
    EXPECT_TRUE(item->isChild(*folder));
    EXPECT_TRUE(item->isDescendant(*folder));
    EXPECT_FALSE(item->isEqual(*folder));
    EXPECT_FALSE(folder->isDescendant(*item));
    EXPECT_FALSE(item->isDescendant(*other));
    EXPECT_TRUE(item->parent()->isEqual(*folder));
    const auto host = item->parent()->parent();
    EXPECT_EQ(host->pathKind(), URL::kNoPath);
    EXPECT_EQ(host->parent(), nullptr);
    EXPECT_EQ(item->withoutPath()->normalizedURLStr(false), "fq.var.sp://myhost");
}

TEST(URL, TakesOtherHostsAndSchemes)
{
    JQStatus status;
    for (const auto& [text, expected] : std::initializer_list<std::pair<const char*, const char*>>{
             {"fq.var.sp://a:80/b", "fq.var.sp://x%2Fy:80/b"}, {"fq.var.sp://:80/b", "fq.var.sp://x%2Fy:80/b"}, {"fq.var.sp:a/b", "fq.var.sp://x%2Fy/a/b"},
             {"fq.var.sp:/", "fq.var.sp://x%2Fy"}, {"fq.var.io:", "fq.var.io://x%2Fy"}})
        EXPECT_EQ(Parsed(text)->cloneWithNewHost(u"x/y", status)->normalizedURLStr(false), expected) << text;
    EXPECT_EQ(Parsed("fq.var.sp://a/b")->cloneWithNewScheme(NetworkURL::scheme, status)->normalizedURLStr(false), "fq.var.net://a/b");
    EXPECT_EQ(Parsed("//a/b")->cloneWithNewScheme(NetworkURL::scheme, status)->normalizedURLStr(false), "fq.var.net://a/b");
    EXPECT_EQ(status.code(), 0);
}

TEST(URL, GoesToTheTransportAndBack)
{
    const auto kavlo = [](const char* text, bool explicitHost) { return dynamic_cast<WSQ_URL&>(*Parsed(text)).kavloURLStr(explicitHost); };
    EXPECT_EQ(kavlo("fq.var.net://Plant/Tank/a.b", false), R"(\\plant\Tank\'a.b')");
    EXPECT_EQ(kavlo("fq.var.net:/Tank/x", false), R"(\\.\Tank\x)");
    EXPECT_EQ(kavlo("fq.var.net:/Tank/x", true), R"(\\localhost\Tank\x)");
    JQStatus status;
    EXPECT_EQ(createURLFromKavloText(R"(\\plant\Tank\'a.b/c')", status, IO_URL::scheme)->normalizedURLStr(false), "fq.var.io://plant/Tank/a.b%2Fc");
    EXPECT_EQ(createURLFromKavloText(R"(\\.\Tank\x)", status, IO_URL::scheme)->normalizedURLStr(false), "fq.var.io:/Tank/x");
    EXPECT_EQ(createURLFromKavloText(R"(\Tank)", status, IO_URL::scheme), nullptr);
    EXPECT_EQ(uint32_t(status.code()), 0x8BBB000Au);
}

TEST(URL, IsBuiltOfItsParts)
{
    JQStatus status;
    EXPECT_EQ(buildURL(u"fq.var.sp", u"", u"80", {u"a/b", u"c"}, status)->normalizedURLStr(true), "fq.var.sp://localhost:80/a%2Fb/c");
    EXPECT_EQ(buildURL(u"", u"", u"", {u"a"}, status)->normalizedURLStr(false), "/a");
}

}  // namespace
