#include "server/cinterface/MainCall.h"
#include "core/threads/ThEvent.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "text/strings/StringUtils.h"
#include <atomic>

static constinit std::atomic<int32_t> gTextsInUse = 0;

void AwaitExplanations()
{
    constexpr int32_t kMostSleeps = 1000;
    for (int32_t sleeps = 0; gTextsInUse && sleeps < kMostSleeps; sleeps++)
        ThSleep(1);
}

// Outside code may still call while the engine deletes its texts. This function counts itself as a user first and then checks whether the
// engine is ready; the engine's end first sets "not ready" and then waits for the count to reach 0.
MgErr Explain(MgErr err, OrNull<ErrorTextBuffer> errorText, OrNull<ConstPStr> serverText)
{
    if (!err || !errorText)
        return err;
    uint8_t text[kErrorTextSize];
    if (!serverText || !serverText[0]) {
        gTextsInUse++;
        if (IsCInterfaceReady())
            GetErrorString(err, text);
        else
            CToPStr("The engine isn't ready for calls from outside.", text);
        gTextsInUse--;
    }
    PToCStr(serverText && serverText[0] ? serverText : text, errorText);
    return err;
}

void MainCall::ExpectNothing()
{
    if (std::exchange(m_async, nullptr))
        Release();
}

void MainCall::Forget()
{
    if (m_async)
        m_async->UserCancel();
    ExpectNothing();
}

void MainCall::TakeText(const std::string& text) { StdStringToPStr(text, m_errorText); }
