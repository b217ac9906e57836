/*
 * Checks that one text can be read as a C string, a Pascal string, a string handle or wide text,
 * and that a path and its wide text are made from each other. The tests set one form and read the
 * others, so a conversion that loses characters shows up. A text that was never set gives a null C
 * string, while its Pascal form merely has length zero.
 */
#include "libraries/project/ProjectText.h"
#include "core/memory/MemoryManager.h"
#include "libraries/project/ProjectTesting.h"

using fq::hyx::WString;

TEST(CProjectStringHell, HandsOneTextOutInEveryForm)
{
    CProjectStringHell text(u"Pump");
    EXPECT_STREQ(text.CStr(), "Pump");
    // Byte 0 of a Pascal string is its length, so the characters start at index 1 and index 4 is
    // the last one of "Pump".
    EXPECT_EQ(text.GetPStr()[0], 4);
    EXPECT_EQ(text.GetPStr()[4], 'p');
    EXPECT_EQ((*text.GetLStr())->cnt, 4);
    EXPECT_EQ(LHStrLen(*text.GetLStrRef()), 4);
    EXPECT_STREQ(text.ToWide().c_str() == WString("Pump") ? "same" : "other", "same");
}

TEST(CProjectStringHell, NothingIsNotAnEmptyText)
{
    CProjectStringHell text;
    EXPECT_EQ(text.CStr(), nullptr);
    EXPECT_EQ(text.GetPStr()[0], 0);
    EXPECT_EQ(text.GetLStrRef(), nullptr);
    EXPECT_EQ((*text.GetLStr())->cnt, 0);

    // A null handle counts as an empty text and turns nothing into "". The null C, Pascal and wide
    // pointers below leave the text as it was.
    EXPECT_EQ(text.SetFromLStrHandle(nullptr), kNoErr);
    EXPECT_STREQ(text.CStr(), "");

    text.SetFromCString("kept");
    text.SetFromCString(nullptr);
    text.SetFromPStr(nullptr);
    EXPECT_EQ(text.SetFromWide(nullptr), kNoErr);
    EXPECT_STREQ(text.CStr(), "kept");
}

TEST(CProjectStringHell, TakesPartOfItsOwnText)
{
    CProjectStringHell text("Main Pump");
    // The source points into the text that is being replaced, so it must be copied before the old
    // buffer is released or overwritten. Offset 5 skips "Main ".
    text.SetFromCString(text.CStr() + 5);
    EXPECT_STREQ(text.CStr(), "Pump");
}

TEST(CProjectStringHell, LongTextIsCutAsAPascalString)
{
    CProjectStringHell text(std::string(300, 'x').c_str());
    // A length byte holds at most 255, so this form is cut while the text itself keeps all 300
    // characters.
    EXPECT_EQ(text.GetPStr()[0], 255);
    EXPECT_EQ(text.Length(), 300);
}

TEST(CProjectStringHell, AnEmptyPathHasNoText)
{
    const PathLayer paths;
    CProjectStringHell text("kept");
    uint8_t name[256] = {9};
    Path empty = FEmptyPath(nullptr);
    EXPECT_FALSE(CProjectStringHell::SetFromPath(empty, &text, name));
    EXPECT_FALSE(CProjectStringHell::SetFromPath(nullptr, &text, name));
    // The name began with 9, so the 0 shows that a refused path still yields an empty name,
    // whereas the text keeps its old value.
    EXPECT_EQ(name[0], 0);
    EXPECT_STREQ(text.CStr(), "kept");
    FDestroyPath(&empty);
}

TEST(ProjectLocation, MakesPathAndTextFromEachOther)
{
    const PathLayer paths;
    ProjectLocation place(u"/c/projects/a.jqlib");
    ASSERT_NE(place.GetPath(), nullptr);
    EXPECT_EQ(place.GetPath()->Name(), "a.jqlib");
    EXPECT_TRUE(place.ToFileSystemText() == u"/c/projects/a.jqlib");

    PathRef other("/c/b.jqlib", PathRef::kStringUnix);
    // Setting a path must also replace the wide text that belonged to the old one; null clears
    // both.
    place.SetPath(&other);
    EXPECT_TRUE(place.GetWideText() == u"/c/b.jqlib") << fq::hyx::String(place.GetWideText()).c_str();

    place.SetPath(nullptr);
    EXPECT_EQ(place.GetPath(), nullptr);
    EXPECT_TRUE(place.GetWideText().empty());
}
