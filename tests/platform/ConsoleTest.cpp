#include "platform/Console.h"
#include <gtest/gtest.h>
#include <string>

// What isn't UTF-8 is taken for Windows-1252, byte by byte.
TEST(Console, WritesUtf8)
{
    const struct {
        const char *text, *shown;
    } cases[] = {
        {"M\xFCller", "Müller"},
        {"Müller, 5 €, 😀", "Müller, 5 €, 😀"},
        {"Müller & M\xFCller", "Müller & Müller"},
        {"\x80\x80\x96\xE9", "€€–é"},
        {"\xE2\x82", "â‚"},                              // the first two of the three bytes of €
        {"\xC0\xAF \xED\xA0\x80", "À¯ í\u00A0€"},       // a slash in two bytes, and half of a pair in UTF-16
        {"\xF5\x90\x90\x90", "õ\uFFFD\uFFFD\uFFFD"},  // Windows-1252 has no 0x90
    };
    for (const auto& c : cases) {
        const std::string text = c.text + std::string("\n"), shown = c.shown + std::string("\n");
        testing::internal::CaptureStderr();
        WriteToConsole(text);
        WriteToConsoleFromHandler(text, 1000);
        EXPECT_EQ(testing::internal::GetCapturedStderr(), shown + shown);
        testing::internal::CaptureStdout();
        WriteToOutput(text);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), shown);
    }
}
