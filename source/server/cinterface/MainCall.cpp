#include "server/cinterface/MainCall.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "text/strings/StringUtils.h"

MgErr Explain(MgErr err, OrNull<ErrorTextBuffer> errorText, OrNull<ConstPStr> serverText)
{
    if (!err || !errorText)
        return err;
    uint8_t text[kErrorTextSize];
    if (!serverText || !serverText[0])
        GetErrorString(err, text);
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
