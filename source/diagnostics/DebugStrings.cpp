/*
 * Puts together the text of a failure message. WriteFailureMessage takes the application's own
 * text if there is one, and otherwise a built-in text followed by a sentence on where to get help.
 * In both, the details replace "%s". The service and the writer share the one object that holds
 * the application's texts.
 */
#include "diagnostics/DebugStrings.h"
#include "core/MGAppInterface.h"
#include "diagnostics/ApplicationStrings.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>

static char gFailureReportAddress[128] = "quormex.example/failures";

// ORDER DBGSTRING
static constexpr const char* kBuiltInTexts[] = {"Error %s", "Failure %s", "Internal Error %s", "Internal Error %s"};
// A DbgString is the index into the texts. This catches a missing text, but not two in the wrong
// order.
static_assert(std::size(kBuiltInTexts) == kDbgStrings);

static ApplicationStrings& OwnTexts()
{
    static ApplicationStrings texts("DbgStrings", 83, kDbgStrings);
    return texts;
}

DebugStream& DbgFmtShortText::ToDebugStream(DebugStream& stream) const
{
    // strnlen reads at most 100 bytes, so a text of 300 bytes is cut to its first 100.
    return m_text ? stream.AppendRange(m_text, m_text + strnlen(m_text, 100)) : stream;
}

void SetFailureReportAddress(const char* address)
{
    // The "%s" keeps percent signs in the address from acting as a format. An address longer than
    // 127 bytes is cut.
    snprintf(gFailureReportAddress, sizeof gFailureReportAddress, "%s", address);
}

const char* LastPathComponent(const char* path)
{
    // The result points into `path`: "/a/b.cpp" gives "b.cpp", and a path that ends in a slash
    // gives an empty string.
    const char* slash = strrchr(path, '/');
    return slash ? slash + 1 : path;
}

// Writes the text without using it as a format: only its "%s" is replaced, by the details.
static void WriteWithDetails(DebugStream& message, std::string_view text, const char* details)
{
    // Without a "%s", find returns npos, which min turns into the text's size, so the whole text
    // is written and the details are left out. In "Error %s" the place is 6, and nothing follows
    // it.
    const char* place = text.data() + std::min(text.find("%s"), text.size());
    const char* end = text.data() + text.size();
    message.AppendRange(text.data(), place);
    if (place != end) {
        message << details;
        message.AppendRange(place + 2, end);
    }
}

static void WriteSupportSentence(DebugStream& message, DbgString text)
{
    if (text == kDbgMgErr || text == kDbgAssert)
        message << "\n\nFor assistance in resolving this problem, please record the preceding information and navigate to "
                << gFailureReportAddress << ", or contact Tarsenic.";
    else
        message << "\nQuormex version " << (gMGApp ? gMGApp->GetJQEditorVersionStr() : "")
                << "\nFor assistance in resolving this problem, please exit and relaunch Quormex, or contact Tarsenic.";
}

void WriteFailureMessage(DebugStream& message, DbgString text, const char* details)
{
    // An own text is a Pascal string, with its length in byte 0. It is used alone, without the
    // support sentence.
    if (ConstPStr own = OwnTexts().Text(text)) {
        WriteWithDetails(message, {reinterpret_cast<const char*>(own) + 1, own[0]}, details);
        return;
    }
    WriteWithDetails(message, kBuiltInTexts[text], details);
    WriteSupportSentence(message, text);
}

IServiceObject* GetDbgStringsService() { return &OwnTexts(); }
