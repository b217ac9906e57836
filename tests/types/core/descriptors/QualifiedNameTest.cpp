/*
 * Checks that a colon-separated name behaves like a plain list of text parts: parsing, printing,
 * inserting, removing, comparing and flattening. Name and Text convert between strings and names
 * for most tests and report a failed conversion themselves. One test runs random edits against a
 * vector of strings and compares the two after each step. The flattening test writes a name to
 * memory and reads it back with a rename set in the reader's options.
 */
#include "types/core/descriptors/QualifiedName.h"
#include "core/memory/AutoDeletor.h"
#include "text/streams/InputBuf.h"
#include "text/streams/OutputBuf.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/JQDataWriter.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

// A failed parse is reported here, but the test goes on with whatever the name then holds.
static QualifiedName Name(const std::string& text)
{
    QualifiedName name;
    EXPECT_EQ(name.FromString(text), kNoErr);
    return name;
}

static std::string Text(const QualifiedName& name)
{
    // The old content shows that ToString replaces the string instead of appending. An empty name
    // must give "", not "before".
    std::string text = "before";
    EXPECT_EQ(name.ToString(text), kNoErr);
    return text;
}

TEST(QualifiedName, PartsComeFromText)
{
    // A colon at the end adds no part, so "Lib:" prints as "Lib". A colon at the start does:
    // ":Unit" has an empty part and then "Unit".
    static constexpr struct {
        const char *text, *back;
        int32_t parts;
        const char* last;
    } cases[] = {
        {"", "", 0, ""}, {"Unit", "Unit", 1, "Unit"}, {"Lib:Class:Unit", "Lib:Class:Unit", 3, "Unit"},
        {"Lib:", "Lib", 1, "Lib"}, {":Unit", ":Unit", 2, "Unit"},
    };
    for (const auto& c : cases) {
        const QualifiedName name = Name(c.text);
        EXPECT_EQ(Text(name), c.back);
        EXPECT_EQ(name.GetNumParts(), c.parts) << c.text;
        EXPECT_EQ(name.GetLastPart(), c.last);
    }
}

TEST(QualifiedName, PlacesOutsideMeanTheNearestEnd)
{
    QualifiedName name = Name("b:c");
    // Place -5 becomes 0 and place 99 becomes 3, the end of "a:b:c".
    EXPECT_EQ(name.InsertPart("a", -5), kNoErr);
    EXPECT_EQ(name.InsertPart("d", 99), kNoErr);
    EXPECT_EQ(Text(name), "a:b:c:d");
    // The inserted text comes from the name that is being changed, so it must survive the moving
    // of the parts.
    EXPECT_EQ(name.InsertPart(name.GetPart(0), 2), kNoErr);
    EXPECT_EQ(Text(name), "a:b:a:c:d");
    // Place 7 means the last of five parts, so "d" goes. Then "a" goes from the front.
    name.RemovePart(7);
    name.RemovePart(0);
    EXPECT_EQ(Text(name), "b:a:c");
    QualifiedName none;
    none.RemovePart(0);
    EXPECT_EQ(none.GetNumParts(), 0);
}

TEST(QualifiedName, KeepsItsPartsAsAListWould)
{
    std::mt19937 random(1);
    QualifiedName name, other;
    std::vector<std::string> parts, otherParts;
    for (int i = 0; i < 5000; i++) {
        // Places run from -1 to 4, so they fall before the start and, in short lists, behind the
        // end.
        const int32_t place = int32_t(random() % 6) - 1, count = int32_t(parts.size());
        // A list with five parts takes no more, so values 0 to 2 then fall through to the removal.
        // Value 6 copies and 7 swaps.
        if (const uint32_t what = random() % 8; what < 3 && count < 5) {
            const std::string part(random() % 20, char('a' + random() % 26));
            EXPECT_EQ(name.InsertPart(part, place), kNoErr);
            parts.insert(parts.begin() + std::clamp(place, 0, count), part);
        } else if (what < 6) {
            name.RemovePart(place);
            // An insertion may go behind the last part, but a removal must hit an existing one,
            // hence count - 1. Without the check for an empty list, the clamp would get an upper
            // bound of -1.
            if (count)
                parts.erase(parts.begin() + std::clamp(place, 0, count - 1));
        } else if (what == 6) {
            other = name, otherParts = parts;
        } else {
            std::swap(name, other), parts.swap(otherParts);
        }
        ASSERT_EQ(name.GetNumParts(), int32_t(parts.size()));
        for (int32_t part = 0; part < name.GetNumParts(); part++)
            ASSERT_EQ(name.GetPart(part), parts[part]);
        ASSERT_EQ(name.GetLastPart(), parts.empty() ? "" : parts.back());
        ASSERT_EQ(name.EqualsExact(other), parts == otherParts);
    }
}

TEST(QualifiedName, ComparesPartByPart)
{
    // The first differing part decides before the length does: "a:c" sorts after "a:b:c" because c
    // follows b. Only the exact order sees case, where "L" precedes "l".
    static constexpr struct {
        const char *a, *b;
        int32_t order, exactOrder;
    } cases[] = {
        {"Lib:Item", "lib:item", 0, -1}, {"a:b", "a:b:c", -1, -1}, {"a:c", "a:b:c", 1, 1}, {"a:b", "a:b", 0, 0},
    };
    const auto sign = [](int32_t order) { return (order > 0) - (order < 0); };
    for (const auto& c : cases) {
        const QualifiedName a = Name(c.a), b = Name(c.b);
        EXPECT_EQ(sign(a.Compare(b)), c.order) << c.a << " " << c.b;
        EXPECT_EQ(sign(a.CompareExact(b)), c.exactOrder) << c.a << " " << c.b;
        EXPECT_EQ(a.Equals(b), c.order == 0);
        EXPECT_EQ(a.EqualsExact(b), c.exactOrder == 0);
    }
    EXPECT_TRUE(Name("LIB:a").EqualsPrefix(Name("lib:b"), 1));
    EXPECT_FALSE(Name("lib:a").EqualsPrefix(Name("lib:b"), 2));
    // One equal part is not enough when two are asked for.
    EXPECT_FALSE(Name("lib").EqualsPrefix(Name("lib"), 2));
}

// The names are in the file of a packed library that was renamed.
TEST(QualifiedName, IsReadAsItsLibraryIsCalledToday)
{
    // Only the first part is renamed, and its case does not matter. "Old.jqlibp" in second place
    // stays.
    static constexpr std::pair<const char*, const char*> kCases[] = {
        {"Old.jqlibp:Unit.kq", "New.jqlibp:Unit.kq"}, {"old.jqlibp:Pipes.jqlib:Unit.kq", "New.jqlibp:Pipes.jqlib:Unit.kq"}, {"Old.jqlibp", "New.jqlibp"},
        {"Other.jqlibp:Old.jqlibp", "Other.jqlibp:Old.jqlibp"}, {"Unit.kq", "Unit.kq"}, {"", ""},
    };
    for (const auto& [saved, today] : kCases) {
        HandleOutputBuf buffer(64);
        JQDataWriter writer(&buffer, 0x10008000, GetNonSwappingEndianizer());
        ASSERT_EQ(Name(saved).Flatten(&writer), kNoErr);
        // Declared before the input and the reader, so the bytes are released after both are gone.
        const AutoDSHandle<UHandle> bytes(buffer.GetHandle(true));
        MemInputBuf input(*bytes.Get(), DSGetHandleSize(bytes));
        JQDataReader reader(&input, 0x10008000, nullptr, GetNonSwappingEndianizer(), 0);
        reader.GetDataOptions()->renamed = std::make_shared<RenamedLibrary>(RenamedLibrary{"Old.jqlibp", "New.jqlibp"});
        QualifiedName read;
        EXPECT_EQ(read.UnFlatten(&reader), kNoErr);
        EXPECT_EQ(Text(read), today);
    }
}

TEST(QualifiedName, TakesAPartOfItself)
{
    // The constructor keeps the whole text as one part, and FromString then splits it at the
    // colon. Its source is the very part it replaces, so the text must be read before the old
    // parts are dropped.
    QualifiedName name("a long enough library:Unit.kq");
    const std::string& part = name.GetPart(0);
    EXPECT_EQ(name.FromString(part), kNoErr);
    EXPECT_EQ(name.GetPart(0), "a long enough library");
    EXPECT_EQ(name.GetPart(1), "Unit.kq");
}
