// The formatter of the whole engine. Its format language is its own:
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
// Sizes: ll for int64_t; {iB} to {cX} for a pointer to a value of that numeric type, {*} with the type as an
// argument of its own in front. I and l change nothing. With any other size than l, %p takes what %P takes.
// Positions go from 1$ to 10$; a format has them everywhere or nowhere.
// %,; makes the comma the decimal point for the rest of the format, and %; restores gDecimalPoint.
// Escapes: \b \f \n \r \t as in C, \s is a blank, \41 the byte 0x41; before any other byte a backslash is dropped.
//
// Unlike in C a precision cuts the whole field of a text, its padding included. Null strings print nothing.
// What is no conversion is reported and ends the text there.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <cstdarg>
#include <string>

class PathRef;

constexpr int32_t kNoPrintLimit = -1;

extern "C" {
// At most size bytes, without a terminator; their number. A null buffer only measures the whole text.
int32_t SPrintfv(OrNull<void*> to, int32_t capacityOrAny, const void* format, int32_t formatLength, va_list args);  // kNoPrintLimit: any

// These put a terminator behind the text, and give its length; a null buffer only measures.
int32_t SPrintf(OrNull<char*> to, const char* format, ...);  // to has the room
OUTSIDE_API int32_t SPrintfp(OrNull<char*> to, ConstPStr format, ...);
int32_t SNPrintf(OrNull<char*> to, int32_t size, const char* format, ...);  // text that doesn't fit is cut, and size returned

// The handle, resized to the text and its terminator; a null handle gives a new one.
// Without memory: null for a new one, else the handle as it was.
OUTSIDE_API char** HPrintf(OrNull<char**> h, const char* format, ...);
}

// Appends. Throws std::length_error or std::bad_alloc, and leaves the string as it was then.
OUTSIDE_API MgErr StdAppendPrintf(std::string* s, const char* format, ...);

// The next byte of a format: an escape counts as the byte it stands for. cursor is before end.
uint8_t ParseEscapeChar(const uint8_t** cursor, const uint8_t* end);  // *cursor is before end
// Behind a percent sign: 1 when a decimal point is set there, which is then passed over.
int32_t ParseDecimalSeparatorCode(const uint8_t** cursor, const uint8_t* end, uint8_t* decimalPoint);

// How %z gets a path's text: at most size bytes go to the buffer, a longer text is replaced by one that says so;
// the length. source/files installs it; until then paths have no text.
using PathTextProc = int32_t (*)(const PathRef* path, char* to, int32_t size);
void SetPathTextProc(OrNull<PathTextProc> proc);
