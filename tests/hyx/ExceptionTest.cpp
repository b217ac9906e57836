/*
 * Covers the library's exceptions, how they turn into error codes, and the checked integer that
 * throws one of them. ExpectException throws a copy of what it is given and catches it as the
 * common base class, so text, code and place must survive both the copy and the loss of the static
 * type. Each exception is built with the place "here", 5 for that purpose.
 */
#include "hyx/Exception.h"
#include "hyx/SafeInteger.h"
#include "hyx/jq/ThrowIfJQError.h"
#include "hyx/osdep/OSException.h"
#include "platform/Tasks.h"
#include <gtest/gtest.h>
#include <new>

using namespace fq::hyx;

// Checks what callers rely on: the text, the code, and the place that threw the exception.
template <class Thrown>
static void ExpectException(const Thrown& thrown, const char* text, uint32_t code)
{
    try {
        throw thrown;
    } catch (const exception::Exception& caught) {
        EXPECT_STREQ(caught.what(), text);
        // Codes such as 0x8ABC7007 are negative as int32_t, hence the comparison as unsigned.
        EXPECT_EQ(uint32_t(caught.getErrorCode()), code);
        EXPECT_STREQ(caught.file(), "here");
        EXPECT_EQ(caught.line(), 5);
    }
}

TEST(Exception, HasItsTextAndCode)
{
    ExpectException(exception::Exception("here", 5), "unspecified exception", uint32_t(-1));
    ExpectException(exception::OutOfRange("here", 5), "Out of range", 0x8ABC7007);
    // The variants ending in 2 keep the code of the plain class and add ": " and a detail to its
    // text.
    ExpectException(exception::OutOfRange2("a", "here", 5), "Out of range: a", 0x8ABC7007);
    ExpectException(exception::BoundExceeded2("a", "here", 5),
                    "A request was made that would exceed the bounds: a", 0x8ABC7007);
    ExpectException(exception::SyntaxError(u"a", "here", 5), "SyntaxError: a", 0x8ABC7004);
    // Without a detail the ": " is left out too.
    ExpectException(exception::SyntaxError(u"", "here", 5), "SyntaxError", 0x8ABC7004);
    ExpectException(exception::NotFound2("a", "here", 5), "Not found: a", 0x8ABC700A);
    ExpectException(exception::ObjectAlreadyExists("here", 5), "Object already exists", 0x8ABC7009);
    ExpectException(exception::InvalidArgument("here", 5), "Invalid argument(s)", 0x8ABC700F);
    ExpectException(exception::InitializationFailure("here", 5), "Initialization failed", 0x8ABC7010);
    ExpectException(exception::DeserializationError("here", 5), "Failed to deserialize", 0x8ABC7014);
    ExpectException(exception::AccessDenied("/a", "here", 5), "Access denied: /a", 0x8ABC7019);
    ExpectException(exception::InvalidLocale("here", 5), "Invalid locale", 0x8ABC7024);
    ExpectException(exception::InvalidSequence("here", 5), "Invalid UTF8 encoding sequence", 0x8ABC7030);
    ExpectException(exception::BadGuidString("here", 5), "Badly formatted Guid string.", 0x8ABC7032);
    ExpectException(exception::UnableToConvert("here", 5), "Unable to convert.", 0x8ABC7034);
    // The exception does not report the system's error 99 itself but the code it is mapped to, 42.
    ExpectException(osdep::OSException("a", 99, "here", 5), "a", 42);
    ExpectException(jq::JQErrorException(9, "a", "here", 5), "a", 9);
    // The variants derive from the plain classes, so a handler for OutOfRange also gets
    // OutOfRange2.
    EXPECT_THROW(throw exception::OutOfRange2(""), exception::OutOfRange);
    EXPECT_THROW(throw exception::NotFound2(""), exception::NotFound);
}

TEST(Exception, PosixErrorTakesTheCallersLastError)
{
    struct Case { int32_t error, code; };
    // The low word counts when the high bits are 0x8000 or absent: 0x8002 maps to 7 just as 2
    // does. Errors without a mapping of their own, here 0x8011 and 0x3D0002, become 42. whatcode
    // keeps the unmapped value.
    for (auto [error, code] : {Case{0, 0}, Case{2, 7}, Case{0x8002, 7}, Case{0x8011, 42}, Case{0x3D0002, 42}}) {
        errnoSet(error);
        // The constructor reads the last error, so nothing that could change it may come between
        // errnoSet and this line.
        osdep::PosixError thrown;
        EXPECT_EQ(thrown.whatcode(), error);
        EXPECT_EQ(thrown.getErrorCode(), code) << error;
        EXPECT_STRNE(thrown.what(), "");
    }
}

TEST(Exception, BecomesAnErrorCode)
{
    constexpr int32_t kUnexpected = int32_t(0x80004005);
    // A null pointer is accepted and gets the same code as an exception of an unknown class.
    EXPECT_EQ(ErrorCodeFromException(nullptr), kUnexpected);
    exception::OutOfRange own;
    EXPECT_EQ(ErrorCodeFromException(&own), int32_t(0x8ABC7007));
    std::bad_alloc memory;
    EXPECT_EQ(ErrorCodeFromException(&memory), 2);
    std::exception other;
    EXPECT_EQ(ErrorCodeFromException(&other), kUnexpected);
}

TEST(SafeInteger, NeverWraps)
{
    // The largest results that still fit: 2 * 0x7FFFFFFF + 1 and 0xFFFF * 0x10001 are both exactly
    // 0xFFFFFFFF. The cases below go just past that; 0x10000 * 0x10000 would wrap to 0.
    EXPECT_EQ((SafeInteger(0x7FFFFFFF).Twice() + 1).value(), 0xFFFFFFFF);
    EXPECT_EQ((SafeInteger(0xFFFF) * 0x10001).value(), 0xFFFFFFFF);
    EXPECT_THROW((void)(SafeInteger(0xFFFFFFFF) + 1), exception::OutOfRange);
    EXPECT_THROW((void)(SafeInteger(0x10000) * 0x10000), exception::OutOfRange);
    EXPECT_THROW((void)SafeInteger(0x80000000).Twice(), exception::OutOfRange);
}
