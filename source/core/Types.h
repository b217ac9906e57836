// Records that compiled code, files and every folder of the engine share.
#pragma once
#include "core/MgErr.h"
#include "platform/OrNull.h"
#include <cstddef>

using ErrorTextBuffer = char*;  // room for 256 bytes

// Index of an element in a list, from 0. 0x7FFFFFFF (not -1) means the end: insert after the last element, or remove
// the last element.
using ListPosition = int32_t;

// Truth value in compiled code, outside libraries and shared interfaces: any value except 0 is true.
using Bool32 = int32_t;
// Truth value for which only 1 is true.
using TrueIfOne = int32_t;

// A handle is the address of a master pointer, which holds the address of the data. Resizing may move the data; the
// handle itself never changes.
using UPtr = uint8_t*;
using UHandle = uint8_t**;

// A text of cnt bytes without a terminator. A null handle is an empty text.
struct LStr {
    int32_t cnt;
    uint8_t str[1];
};
using LStrPtr = LStr*;
using LStrHandle = LStr**;
constexpr uint32_t kLStrHeader = offsetof(LStr, str);
static_assert(kLStrHeader == 4);

// Pascal string: one length byte, followed by the characters.
using PStr = uint8_t*;
using ConstPStr = const uint8_t*;

// Four characters as one 32-bit value, the first in the highest byte.
using QuadChar = uint32_t;
constexpr QuadChar MakeQuadChar(const char (&text)[5])
{
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 |
           uint32_t(uint8_t(text[2])) << 8 | uint8_t(text[3]);
}
