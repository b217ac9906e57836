// Records that compiled code, files and every folder of the engine share.
#pragma once
#include "core/MgErr.h"
#include "platform/OrNull.h"
#include <cstddef>

// The place of a UHandle for a result that is always a new one: what the place held before is overwritten, not disposed of.
using UnsetHandle = uint8_t***;

using ErrorTextBuffer = char*;  // room for 256 bytes

// An element's place in a list, from 0. 0x7FFFFFFF, not -1: behind the last one; where one is removed, the last one.
using ListPosition = int32_t;

// What a void* to a text is: 48 an LStrHandle, which alone may be null, 52 a const char*, 53 a ConstPStr.
using TextPointerKind = int32_t;

// A truth value as compiled code, outside libraries and shared interfaces have it: any but 0 is true.
using Bool32 = int32_t;
// The same where only 1 is true.
using TrueIfOne = int32_t;

// A handle is the address of a master pointer, which holds the address of the data: the data
// may move whenever the handle is resized, the handle stays.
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

// One length byte, then as many characters.
using PStr = uint8_t*;
using ConstPStr = const uint8_t*;

// Four characters as one 32-bit value, the first in the highest byte.
using QuadChar = uint32_t;
constexpr QuadChar MakeQuadChar(const char (&text)[5])
{
    return uint32_t(uint8_t(text[0])) << 24 | uint32_t(uint8_t(text[1])) << 16 |
           uint32_t(uint8_t(text[2])) << 8 | uint8_t(text[3]);
}
