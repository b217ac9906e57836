// Carries the engine's error codes through library code as exceptions.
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

// Throws JQErrorException if err is not 0.
void ThrowIfJQError(MgErr err);

// Returns the engine's text for the code, or "Unknown error code or error text unavailable." if it has none.
String GetJQErrorText(MgErr err);

// Fills a null handle with the code's text and returns non-zero, or returns 0 if there is no text. The caller
// disposes the handle in both cases. The component that reads the error-code files installs this function;
// with null, no code has a text.
using ErrorTextProc = int32_t (*)(MgErr err, LStrHandle* text);
void SetErrorTextProc(OrNull<ErrorTextProc> proc);

}  // namespace fq::hyx::jq
