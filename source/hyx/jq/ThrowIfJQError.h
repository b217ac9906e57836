// Errors of the engine on their way through library code, which only knows exceptions.
#pragma once
#include "core/Types.h"
#include "hyx/Exception.h"

namespace fq::hyx::jq {

class JQErrorException : public exception::WithMessage<exception::Exception> {
public:
    JQErrorException(MgErr err, const String& message, OrNull<const char*> fileToKeep = nullptr, int32_t line = 0)
        : WithMessage(message, fileToKeep, line), m_err(err) {}
    int32_t getErrorCode() const override { return m_err; }

private:
    MgErr m_err;
};

// Throws JQErrorException for any code but 0.
void ThrowIfJQError(MgErr err);

// The engine's text for the code; "Unknown error code or error text unavailable." without one.
String GetJQErrorText(MgErr err);

// Fills a null handle with the code's text and returns non-zero, or returns 0. The caller disposes the
// handle in both cases. The component that reads the error-code files installs it; null: no texts.
using ErrorTextProc = int32_t (*)(MgErr err, LStrHandle* text);
void SetErrorTextProc(OrNull<ErrorTextProc> proc);

}  // namespace fq::hyx::jq
