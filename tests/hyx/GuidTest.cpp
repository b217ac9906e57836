/*
 * Converts GUIDs from text and back and pins down which texts are refused. Guid's constructor
 * throws for each bad text, whereas ParseGuidString returns 1 for a wrong length or null and
 * throws for wrong characters.
 */
#include "hyx/Exception.h"
#include "hyx/Guid.h"
#include <gtest/gtest.h>

using namespace fq::hyx;

constexpr char16_t kText[] = u"{01234567-89AB-CDEF-0123-456789abcdef}";

TEST(Guid, HasItsBytesInTheOrderOfItsText)
{
    Guid guid(kText);
    EXPECT_EQ(guid.value().data1, 0x01234567u);
    EXPECT_EQ(guid.value().data2, 0x89AB);
    EXPECT_EQ(guid.value().data3, 0xCDEF);
    EXPECT_EQ(memcmp(guid.value().data4, "\x01\x23\x45\x67\x89\xAB\xCD\xEF", 8), 0);
    // Small letters are accepted, but the text is always made with capitals.
    EXPECT_EQ(guid.toString().view(), u"{01234567-89AB-CDEF-0123-456789ABCDEF}");

    WString null = Guid().toString();
    EXPECT_EQ(null.view(), u"{00000000-0000-0000-0000-000000000000}");
    EXPECT_EQ(Guid(null), Guid());
    EXPECT_LT(Guid(), guid);
    // The texts first differ in a byte of data4, 45 against F5, so bytes must compare as unsigned.
    EXPECT_LT(guid, Guid(u"{01234567-89AB-CDEF-0123-F56789abcdef}"));
}

TEST(Guid, RefusesAllOtherTexts)
{
    struct Case { const char16_t* text; int32_t line; };
    // The number is the place that the exception must report: 269 for a wrong length, 83 for a
    // wrong brace or dash, 59 for a wrong digit. In the last text a brace stands where the final
    // digit belongs.
    for (auto [text, line] : {Case{u"", 269}, Case{u"{01234567-89AB-CDEF-0123-456789ABCDE}", 269},
                              Case{u"{01234567-89AB-CDEF-0123-456789ABCDEF}}", 269},
                              Case{u"(01234567-89AB-CDEF-0123-456789ABCDEF}", 83},
                              Case{u"{01234567+89AB-CDEF-0123-456789ABCDEF}", 83},
                              Case{u"{0123456G-89AB-CDEF-0123-456789ABCDEF}", 59},
                              Case{u"{01234567-89AB-CDEF-0123-456789ABCDE}}", 59}}) {
        JQGuidType guid = Guid(kText).value();
        try {
            EXPECT_EQ(ParseGuidString(text, &guid), 1);
            // A wrong length clears the result, while a throw leaves it as it was.
            EXPECT_EQ(Guid(guid), Guid());
            EXPECT_EQ(line, 269);
        } catch (const exception::BadGuidString&) {
            EXPECT_EQ(Guid(guid), Guid(kText));
        }
        try {
            Guid refused{WString(text)};
            ADD_FAILURE() << line;
        } catch (const exception::BadGuidString& caught) {
            EXPECT_EQ(caught.line(), line);
        }
    }
    JQGuidType guid;
    EXPECT_EQ(ParseGuidString(kText, &guid), 0);
    EXPECT_EQ(Guid(guid), Guid(kText));
    EXPECT_EQ(ParseGuidString(nullptr, &guid), 1);
}
