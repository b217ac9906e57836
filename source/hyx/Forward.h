// Forward declarations of the common library's types.
#pragma once
#include <cstddef>
#include <cstdint>

namespace fq::hyx {

template <class Char, class Other, class Wide> class StringBase;
using String = StringBase<char, char16_t, char16_t>;    // bytes in the system's code page
using WString = StringBase<char16_t, char, char16_t>;   // UTF-16 code units

template <class T> class Vector;
template <class T> class SmartPtr;
template <class T> class RefnumMap;
class AutoBuffer;
class Guid;
class KavloURL;
struct BufferWrapper;

namespace exception {
class Exception;
}

}  // namespace fq::hyx
