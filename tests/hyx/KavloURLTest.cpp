/*
 * Parses, joins, builds and renders addresses made of a kind and a list of segments. A segment is
 * a name or a step to the parent, with the separator before it. Steps flattens the list into a
 * text, so that a table of cases can state the expected segments; toWString gives the address
 * itself, which must parse back into the same segments.
 */
#include "hyx/KavloURL.h"
#include "hyx/KavloURLParser.h"
#include <gtest/gtest.h>

using namespace fq::hyx;
using namespace fq::hyx::kurlparse;

// Returns the steps as "separator name", joined by blanks. "^" stands for "..".
static std::u16string Steps(const KavloURL& url)
{
    std::u16string steps;
    for (const KavloURL::Segment& segment : url) {
        steps += segment.getSeparator() ? std::u16string(1, segment.getSeparator()) : u"";
        // isParent has to be asked first, because getName throws for a segment that has no name.
        steps += segment.isParent() ? u"^" : std::u16string(segment.getName().view());
        steps += u' ';
    }
    return steps;
}

TEST(KavloURL, SplitsAndRendersEveryKind)
{
    struct Case { const char16_t* text; int32_t kind; const char16_t* steps; };
    // Kind 4 is relative, 3 starts with one backslash, 1 with two, and 2 with two, a dot and a
    // backslash. Dots do not split the machine or the process, so "host.local" is one name;
    // further on they do, unless the name is quoted. Inside quotes a doubled quote stands for one.
    for (auto [text, kind, steps] : {
            Case{u"", 4, u""},
            Case{u"A", 4, u"A "},
            Case{u"A.B\\C", 4, u"A .B \\C "},
            Case{u"..\\..\\A", 4, u"^ \\^ \\A "},
            Case{u"..\\", 4, u"^ "},
            Case{u"\\", 3, u""},
            Case{u"\\A\\B", 3, u"A \\B "},
            Case{u"\\..\\A", 3, u"^ \\A "},
            Case{u"\\\\", 1, u""},
            Case{u"\\\\host.local", 1, u"host.local "},
            Case{u"\\\\M\\", 1, u"M "},
            Case{u"\\\\M\\P", 1, u"M \\P "},
            Case{u"\\\\M\\P\\A.B", 1, u"M \\P \\A .B "},
            Case{u"\\\\.\\P\\A", 2, u"P \\A "},
            Case{u"\\\\M\\'it''s a.b'\\A", 1, u"M \\it's a.b \\A "},
            Case{u"A.", 4, u"A. "}}) {
        KavloURL url(text);
        EXPECT_EQ(url.getKind(), kind) << String(text).c_str();
        EXPECT_EQ(Steps(url), steps) << String(text).c_str();
        // A parent step at the end is rendered without its backslash, but ".." alone is a syntax
        // error, so the backslash is put back before parsing again.
        KavloURL again(url.toWString() + (std::u16string_view(text).ends_with(u"..\\") ? u"\\" : u""));
        EXPECT_EQ(Steps(again), steps) << String(text).c_str();
    }
    EXPECT_EQ(KavloURL(u"\\\\M\\P\\'a.b''c'").toWString().view(), u"\\\\M\\P\\'a.b''c'");
    EXPECT_EQ(KavloURL(u"\\\\.\\P\\A").toWString().view(), u"\\\\.\\P\\A");
}

TEST(KavloURL, ChecksTheGrammar)
{
    struct Case { const char16_t* text; Result result; };
    for (auto [text, result] : {
            Case{u"A\\B.C", kComplete}, Case{u"", kNoItems}, Case{u"\\\\M\\P", kNoItems}, Case{u"\\\\M\\P\\", kNoItems},
            Case{u"\\\\", kNoMachine}, Case{u"\\\\M", kNoProcess}, Case{u"\\\\.", kNoProcess}, Case{u"\\\\.\\", kNoProcess},
            Case{u"\\\\\\M", kThreeSlashes},
            Case{u"\\\\M/P", kBadMachineEnd}, Case{u"\\\\..\\P", kBadMachineEnd},
            Case{u"\\\\M\\\\P", kTwoSeparators}, Case{u"\\\\M\\P\\.A", kTwoSeparators}, Case{u"A..B", kTwoSeparators},
            Case{u"\\.A", kTwoSeparators}, Case{u"\\..\\..\\A", kTwoSeparators},
            Case{u"\\\\M\\P.A", kBadProcessEnd},
            Case{u"..", kBadEnd}, Case{u"..A", kBadEnd}, Case{u"A'B'", kBadEnd}, Case{u"A\nB", kBadEnd},
            Case{u"A\\", kNoName}, Case{u".A", kNoName}, Case{u"\\\\M\\\r", kNoName},
            Case{u"\\\\'M'\\P", kBadMachine}, Case{u"\\\\ M", kBadMachine},
            Case{u"'A''", kOpenQuote}, Case{u"A\\'", kOpenQuote}}) {
        EXPECT_EQ(Parse(text, nullptr), result) << String(text).c_str();
        // The four accepted results are a complete address and those that end before the machine,
        // the process or the items. Such short addresses are usable, for example as a base for
        // append.
        bool valid = result == 0 || result == 2 || result == 3 || result == 4;
        EXPECT_EQ(IsValidKavloURL(text), valid) << String(text).c_str();
        if (!valid) {
            EXPECT_THROW(KavloURL{text}, exception::SyntaxError) << String(text).c_str();
        }
    }
    EXPECT_THROW(KavloURL(u"''"), exception::SyntaxError);  // a quoted name that is empty
}

TEST(KavloURL, FollowsRelativeAddresses)
{
    struct Case { const char16_t *base, *relative, *joined; };
    // Each ".." takes away the last segment of the base. With none left, a relative address keeps
    // the step, a rooted one keeps a single "..", and the two network kinds drop it: "\\M\P" loses
    // P and M, the third step has no effect, and X becomes the machine.
    for (auto [base, relative, joined] : {
            Case{u"A\\B", u"..\\X", u"A\\X"},
            Case{u"A", u"X.Y", u"A.X.Y"},
            Case{u"A", u"..\\..\\X", u"..\\X"},
            Case{u"..\\A", u"..\\..\\X", u"..\\..\\X"},
            Case{u"", u"..\\X", u"..\\X"},
            Case{u"\\A", u"..\\..\\..\\X", u"\\..\\X"},
            Case{u"\\\\M\\P", u"..\\..\\..\\X", u"\\\\X"},
            Case{u"\\\\.\\", u"..\\P\\A", u"\\\\.\\P\\A"}}) {
        KavloURL url(base);
        // The second argument is the separator for a relative address that starts with a name: "A"
        // and "X.Y" give "A.X.Y". An address that starts with ".." goes on with its own
        // separators.
        url.append(KavloURL(relative), '.');
        EXPECT_EQ(url.toWString().view(), joined) << String(base).c_str() << " + " << String(relative).c_str();
    }
    KavloURL twice(u"A\\B");
    // The segments come from the list being extended. Separator 0 results in a backslash here.
    twice.append(twice, 0);
    EXPECT_EQ(twice.toWString().view(), u"A\\B\\A\\B");
}

TEST(KavloURL, BuildsAddressesStepByStep)
{
    KavloURL url;
    EXPECT_EQ(url.getKind(), KavloURL::kRelative);
    url.setKind(KavloURL::kNetwork);
    url.appendSegment({u"my.host", '\\'});
    url.appendSegment({u"a process", '\\'});
    url.appendSegment({u"a.b", '.'});
    // Only the item needs quotes for its dot; the machine and the process are written as they are.
    EXPECT_EQ(url.toWString().view(), u"\\\\my.host\\a process.'a.b'");
    EXPECT_TRUE(url.at(0).isFirst());
    EXPECT_EQ(KavloURL(url.begin() + 1, url.end(), fq::hyx::KavloURL::kRooted).toWString().view(), u"\\a process.'a.b'");

    // Behind other segments a name needs a separator, and a parent step may not follow a name.
    EXPECT_THROW(url.appendSegment({u"c", 0}), exception::SyntaxError);
    EXPECT_THROW(url.appendSegment(KavloURL::Segment('\\')), exception::SyntaxError);
    EXPECT_THROW(KavloURL::Segment(u"c", '/'), exception::SyntaxError);
    EXPECT_THROW(KavloURL::Segment(u"", '.'), exception::SyntaxError);
    EXPECT_THROW(KavloURL::Segment('/'), exception::SyntaxError);
    EXPECT_THROW(KavloURL::Segment('\\').getName(), exception::SyntaxError);
    EXPECT_THROW(url.setKind(KavloURL::Kind(0)), exception::InvalidArgument);
    EXPECT_THROW(url.at(3), exception::OutOfRange);
    url.removeLast();
    // Two segments are left of three, so the refused calls above have added nothing.
    EXPECT_EQ(url.size(), 2u);
    // Unlike 0, the kind 5 is accepted, and shows only when the address is rendered.
    url.setKind(fq::hyx::KavloURL::Kind(5));
    EXPECT_EQ(url.toWString().view().substr(0, 5), u"ERROR");
}
