// A failure reported by the operating system.
#pragma once
#include "core/Types.h"
#include "hyx/Exception.h"

namespace fq::hyx::osdep {

class OSException : public exception::WithMessage<exception::Exception> {
public:
    OSException(const String& message, int32_t code, OrNull<const char*> fileToKeep = nullptr, int32_t line = 0)
        : WithMessage(message, fileToKeep, line), m_code(code) {}
    int32_t getErrorCode() const override;
    virtual int32_t whatcode() const { return m_code; }  // the operating system's own error code

private:
    int32_t m_code;
};

// Holds the last error of the calling task and the system's text for it.
class PosixError : public OSException {
public:
    explicit PosixError(OrNull<const char*> fileToKeep = nullptr, int32_t line = 0);
    int32_t getErrorCode() const override;  // 0 for no error, 7 if something doesn't exist, otherwise 42
};

}  // namespace fq::hyx::osdep
