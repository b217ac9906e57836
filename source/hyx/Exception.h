// The exceptions of the common library. Every failure in it throws one of these or std::bad_alloc.
#pragma once
#include "core/Types.h"
#include "hyx/StringBase.h"
#include "platform/OutsideApi.h"
#include <exception>

namespace fq::hyx {

namespace exception {

// Base of all exceptions. Holds the source file and line that threw it, or null and 0. The file name must be
// a static text.
class Exception : public std::exception {
public:
    explicit Exception(OrNull<const char*> fileToKeep = nullptr, int32_t line = 0) : m_line(line), m_file(fileToKeep) {}

    const char* what() const noexcept override { return "unspecified exception"; }
    virtual int32_t getErrorCode() const { return -1; }

    const char* file() const { return m_file; }
    int32_t line() const { return m_line; }

private:
    int32_t m_line;
    const char* m_file;
};

#define FQ_HYX_EXCEPTION(Name, code, text)                                \
    class Name : public Exception {                                       \
    public:                                                               \
        using Exception::Exception;                                       \
        const char* what() const noexcept override { return text; }       \
        int32_t getErrorCode() const override { return int32_t(code); }   \
    };
// The numbers are fixed: peers and stored error clusters contain them.
FQ_HYX_EXCEPTION(OutOfRange, 0x8ABC7007, "Out of range")
FQ_HYX_EXCEPTION(BoundExceeded, 0x8ABC7007, "A request was made that would exceed the bounds")
FQ_HYX_EXCEPTION(ObjectAlreadyExists, 0x8ABC7009, "Object already exists")
FQ_HYX_EXCEPTION(NotFound, 0x8ABC700A, "Not found")
FQ_HYX_EXCEPTION(InvalidArgument, 0x8ABC700F, "Invalid argument(s)")
FQ_HYX_EXCEPTION(InitializationFailure, 0x8ABC7010, "Initialization failed")
FQ_HYX_EXCEPTION(DeserializationError, 0x8ABC7014, "Failed to deserialize")
FQ_HYX_EXCEPTION(InvalidLocale, 0x8ABC7024, "Invalid locale")
FQ_HYX_EXCEPTION(InvalidSequence, 0x8ABC7030, "Invalid UTF8 encoding sequence")
FQ_HYX_EXCEPTION(BadGuidString, 0x8ABC7032, "Badly formatted Guid string.")
FQ_HYX_EXCEPTION(UnableToConvert, 0x8ABC7034, "Unable to convert.")
// Only outside libraries throw these; the engine has handlers for them.
FQ_HYX_EXCEPTION(BufferOverflow, -1, "Buffer overflow")
FQ_HYX_EXCEPTION(FileAlreadyExists, -1, "File already exists")
FQ_HYX_EXCEPTION(FileReadFailed, -1, "Reading the file failed")
FQ_HYX_EXCEPTION(FileWriteFailed, -1, "Writing the file failed")
FQ_HYX_EXCEPTION(InvalidOperation, -1, "Invalid operation")
FQ_HYX_EXCEPTION(NotImplemented, -1, "Not implemented")
FQ_HYX_EXCEPTION(NonexistentException, -1, "The object does not exist")
FQ_HYX_EXCEPTION(LibraryNotLoaded, -1, "The library is not loaded")
#undef FQ_HYX_EXCEPTION

// An exception of the given kind with its own message in place of the kind's text.
template <class Kind>
class WithMessage : public Kind {
public:
    explicit WithMessage(const String& message, OrNull<const char*> fileToKeep = nullptr, int32_t line = 0)
        : Kind(fileToKeep, line), m_message(message) {}
    const char* what() const noexcept override { return m_message.c_str(); }

private:
    String m_message;
};

// An exception whose message is the kind's text, a colon and the detail.
template <class Kind>
class WithDetail : public WithMessage<Kind> {
public:
    explicit WithDetail(const String& detail, OrNull<const char*> fileToKeep = nullptr, int32_t line = 0)
        : WithMessage<Kind>(Kind().what() + (": " + detail), fileToKeep, line) {}
};
using OutOfRange2 = WithDetail<OutOfRange>;
using BoundExceeded2 = WithDetail<BoundExceeded>;
using NotFound2 = WithDetail<NotFound>;

class AccessDenied : public WithMessage<Exception> {
public:
    explicit AccessDenied(const String& path, OrNull<const char*> fileToKeep = nullptr, int32_t line = 0)
        : WithMessage("Access denied: " + path, fileToKeep, line) {}
    int32_t getErrorCode() const override { return int32_t(0x8ABC7019); }
};

class SyntaxError : public WithMessage<Exception> {
public:
    explicit SyntaxError(const WString& textOrNone, OrNull<const char*> fileToKeep = nullptr, int32_t line = 0)
        : WithMessage(textOrNone.empty() ? String("SyntaxError") : "SyntaxError: " + String(textOrNone), fileToKeep, line) {}
    int32_t getErrorCode() const override { return int32_t(0x8ABC7004); }
};

// Only outside libraries throw these. The message is the detail alone.
using InvalidArgument2 = WithMessage<InvalidArgument>;
using InvalidOperation2 = WithMessage<InvalidOperation>;
using NonexistentException2 = WithMessage<NonexistentException>;

}  // namespace exception

// Returns the engine's error code for a library exception, 2 for std::bad_alloc, and 0x80004005 for null and
// any other exception.
CPP_API int32_t ErrorCodeFromException(OrNull<const std::exception*> exception);

}  // namespace fq::hyx
