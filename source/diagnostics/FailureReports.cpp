#include "diagnostics/FailureReports.h"
#include "core/JQExcept.h"
#include "diagnostics/DebugLog.h"
#include "diagnostics/DebugStrings.h"
#include "diagnostics/MemoryFullInfo.h"
#include "files/paths/UnixFileLoc.h"
#include "platform/Console.h"
#include <cstdlib>
#include <memory>

int32_t gCont;
int32_t gDying;

namespace {

class StringOutputDPrintf : public StringOutputBase {
protected:
    void VPrintData(const char* format, va_list args) override
    {
        FormatIntoBuffer(m_text, sizeof m_text - 1, format, args);
        WriteToConsole(m_text);
    }

private:
    char m_text[512];
};

void WriteEntry(StringOutput* output, OrNull<const char*> message, OrNull<const char*> rcs)
{
    output->PrintData("\n\n");
    WriteDbgLogHeader(output, message, rcs ? rcs : "unspecified");
    StackChainFS<36> chain;
    chain.Record(5);
    PrintStackCrawl(chain, output, 0);
}

MgErr WriteFailureLog(const char* message, OrNull<const char*> rcs)
{
    std::unique_ptr<FileLoc> location(NewUnixFileLoc(kFileLocTrace, "Quormex_Failure_Log", true));
    StringOutputFile output(*location);
    output.Open(StringOutput::kAppend);
    if (!output.IsOpen())
        return kIOErr;
    WriteEntry(&output, message, rcs);
    PrintConsoleLine(TextKind::kMustBeRead, "%s\nThe failure log is %s", message, location->FullPathAsCStr());
    return kNoErr;
}

// Returns 0, or the answer of StopHere if the engine continues.
int32_t Die(const char* message, OrNull<const char*> rcs)
{
    if (CodeOf([&] { return WriteFailureLog(message, rcs); })) {
        StringOutputDPrintf console;
        WriteEntry(&console, message, rcs);
    }
    int32_t result = StopHere("From Die");
    if (!result) {
        gDying = 1;
        abort();
    }
    return result;
}

}  // namespace

int32_t DBAssert(const char* file, int32_t line, OrNull<const char*> text, OrNull<const char*> rcs)
{
    DebugStream details(file, line, rcs, kDAbort), message(file, line, rcs, kDAbort);
    details << DbgFmtShortText(text) << ": \"" << LastPathComponent(file) << "\" line " << line;
    WriteFailureMessage(message, kDbgAssert, details.Text());
    Die(message.Text(), rcs);
    return 0;
}

int32_t DBMgErr(const char* file, int32_t line, MgErr err, OrNull<const char*> text, OrNull<const char*> rcs)
{
    if (!err)
        return 0;
    MMShowMemFullInfo(kMemFullGeneral);
    DebugStream details(file, line, rcs, kDAbort), message(file, line, rcs, kDAbort);
    details << "#" << err << ": " << DbgFmtShortText(text) << " \"" << LastPathComponent(file) << "\" line " << line;
    WriteFailureMessage(message, kDbgMgErr, details.Text());
    Die(message.Text(), rcs);
    return 1;
}

int32_t StopHere(OrNull<const char*> text)
{
    if (text)
        PrintConsoleLine(TextKind::kMustBeRead, "%s", text);
    DBG_REPORT(kDPrintf, "StopHere: " << text);
    return gCont;
}

void WAlert(ConstPStr text, Bool32 quiet)
{
    PrintConsoleLine(TextKind::kMustBeRead, "Error Message =%.*s", int(text[0]), text + 1);
    if (!quiet)
        StopHere(nullptr);
}
