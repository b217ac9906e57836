// The formatter of the whole engine. It has a format language of its own:
//
//   %[position$][-][0][width][.precision][size]conversion
//
//   d i       int32_t                       s     C string
//   u x o b   the same unsigned; x has A-F  p     Pascal string
//   a         address: 0x and 8 digits      P     pointer to a 32-bit count and the bytes
//   e E g G   double, scientific            H     LStrHandle
//   f F       double, fixed; scientific     h     pointer to a pointer and a 32-bit length (a JQSubString)
//             when it gets too wide         z     Path
//   c         character; as many as the     q Q   pointer to a Point: (h,v); Q puts "hv" before it
//             width for 2 and 4             r R   pointer to a Rect: (t, l, b, r); R puts "tlbr" before it
//
// Sizes: ll for int64_t; {iB} to {cX} for a pointer to a value of that numeric type; {*} if the
// type is passed as a separate argument before the pointer. I and l have no effect. With any size
// except l, %p takes the same argument as %P.
// Positions go from 1$ to 10$. Either all conversions of a format have one, or none.
// %,; makes the comma the decimal point for the rest of the format, and %; restores gDecimalPoint.
// Escapes: \b \f \n \r \t as in C; \s is a blank; \41 is the byte 0x41. Before any other byte, a
// backslash is dropped.
//
// Unlike in C, a precision cuts the whole field of a text, including its padding. Null strings
// print nothing.
// An invalid conversion is reported, and the text ends there.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdarg>
#include <string>

class PathRef;

constexpr int32_t kNoPrintLimit = -1;

extern "C" {
// Writes at most capacityOrAny bytes (kNoPrintLimit: any number) without a terminator, and returns
// how many. With a null buffer it returns the length of the whole text.
int32_t SPrintfv(OrNull<void*> to, int32_t capacityOrAny, const void* format, int32_t formatLength, va_list args);

// These functions write a terminator behind the text and return the text's length. With a null
// buffer they only return the length.
int32_t SPrintf(OrNull<char*> to, const char* format, ...);  // the buffer must be large enough
OUTSIDE_API int32_t SPrintfp(OrNull<char*> to, ConstPStr format, ...);
int32_t SNPrintf(OrNull<char*> to, int32_t size, const char* format, ...);  // text that doesn't fit is cut, and size returned

// Resizes the handle to the text and its terminator, and returns it; creates one if h is null. When
// memory is exhausted, it returns null for a new handle, and an existing one unchanged.
OUTSIDE_API char** HPrintf(OrNull<char**> h, const char* format, ...);
}

// Appends to the string. Throws std::length_error or std::bad_alloc, and then leaves the string as
// it was.
CPP_API MgErr StdAppendPrintf(std::string* s, const char* format, ...);

// Returns the next byte of a format; an escape gives the byte that it stands for. *cursor must be
// before `end`.
uint8_t ParseEscapeChar(const uint8_t** cursor, const uint8_t* end);
// Call with the cursor behind a percent sign. If the format sets the decimal point there, stores
// it, moves the cursor behind it and returns 1.
int32_t ParseDecimalSeparatorCode(const uint8_t** cursor, const uint8_t* end, uint8_t* decimalPoint);

// Writes a path's text for %z, at most size bytes, and returns its length. A longer text is
// replaced by a note that it is too long. source/files installs this procedure; until then paths
// have no text.
using PathTextProc = int32_t (*)(const PathRef* path, char* to, int32_t size);
void SetPathTextProc(OrNull<PathTextProc> proc);
