// The library's strings. String holds bytes in the system's code page, WString holds UTF-16 code units. Each
// ends with a 0 that isn't part of its size, and may contain other zeros. Only one thread at a time may use a
// string.
//
// A failed call leaves the string unchanged. Throws exception::OutOfRange for a length that needs more than
// 32 bits, and std::bad_alloc. Functions that take text of the other width also throw what AnsiToWide and
// WideToAnsi throw. Null counts as an empty text everywhere.
#pragma once
#include "core/Types.h"
#include "hyx/Forward.h"
#include "hyx/Memory.h"
#include "hyx/osdep/Compare.h"
#include <compare>
#include <string_view>

namespace fq::hyx {

inline const char* EmptyIfNull(OrNull<const char*> text) { return text ? text : ""; }
inline const char16_t* EmptyIfNull(OrNull<const char16_t*> text) { return text ? text : u""; }

template <class Char, class Other, class Wide>
class StringBase {
public:
    using OtherString = StringBase<Other, Char, Wide>;
    using View = std::basic_string_view<Char>;
    static constexpr size_t npos = 0xFFFFFFFF;

    // Allocates at once, because most strings that start empty are soon appended to.
    StringBase() { SetBuffer(hyx::Allocate(16), 0); }
    StringBase(OrNull<const Char*> text);
    StringBase(const Char* text, size_t count);
    StringBase(const Char* first, const Char* last);
    StringBase(size_t count, Char c);
    StringBase(const StringBase& other);
    // Throws exception::OutOfRange2 if the position is beyond the end.
    StringBase(const StringBase& other, size_t position, size_t countOrAll = npos);
    StringBase(const OtherString& other);
    StringBase(OrNull<const Other*> text);
    StringBase(const Other* text, size_t count);
    StringBase(const Other* first, const Other* last);
    ~StringBase() { Free(m_begin); }

    StringBase& operator=(const StringBase& other);
    StringBase& operator=(StringBase&& other) noexcept;
    StringBase& operator=(OrNull<const Char*> text);
    StringBase& operator=(OrNull<const Other*> text);
    void swap(StringBase& other) noexcept;
    friend void swap(StringBase& a, StringBase& b) noexcept { a.swap(b); }

    size_t size() const { return m_end - m_begin; }
    size_t capacity() const { return m_capacityEnd - m_begin; }
    bool empty() const { return m_end == m_begin; }
    const Char* c_str() const { return m_begin; }
    View view() const { return View(m_begin, size()); }
    Char* begin() { return m_begin; }
    Char* end() { return m_end; }
    const Char* begin() const { return m_begin; }
    const Char* end() const { return m_end; }
    Char& operator[](size_t index) { return m_begin[index]; }
    Char operator[](size_t index) const { return m_begin[index]; }

    // A count beyond the end of its text is cut; npos means up to the end. Throws exception::OutOfRange2 if a
    // position is beyond the end of its text, and exception::BoundExceeded2 if the result is too long for a
    // string.
    StringBase& append(size_t count, Char c)
    {
        Char* end = m_end;
        if (count != 1 || (end == m_capacityEnd && !DoublesInSmallestBlock()))
            return AppendMany(count, c);
        m_end = end + 1;
        end[0] = c;
        end[1] = 0;
        return *this;
    }
    StringBase& append(const StringBase& other, size_t position = 0, size_t countOrAll = npos);
    StringBase& erase(size_t position, size_t countOrAll = npos);
    StringBase& replace(size_t position, size_t countOrAll, const StringBase& other, size_t otherPosition = 0,
                        size_t otherCountOrAll = npos);

    // find returns the first match at or after the position, rfind the last match at or before it. Each
    // returns npos if there is no match; find also if the position is at or beyond the end.
    size_t find(Char c, size_t position = 0) const;
    size_t find(const StringBase& other, size_t position = 0) const;
    size_t rfind(const StringBase& other, size_t positionOrEnd = npos) const;
    size_t find_first_of(const StringBase& set, size_t position = 0) const;
    size_t find_first_not_of(const StringBase& set, size_t position = 0) const;

    // All comparisons ignore case, also those of maps that have strings as keys. Returns a value below 0, 0
    // or above 0. A text that is the beginning of the other one is the smaller.
    int32_t compare(const StringBase& other) const
    {
        return osdep::CompareRangeNoCase(m_begin, m_end, other.m_begin, other.m_end);
    }
    int32_t compare(OrNull<const Char*> text) const  // compares up to the first 0 of either text
    {
        return osdep::CompareNoCase(m_begin, EmptyIfNull(text));
    }
    bool equalsNoCase(const StringBase& other) const { return compare(other) == 0; }
    bool equalsNoCase(OrNull<const Char*> text) const { return compare(text) == 0; }

    friend bool operator==(const StringBase& a, const StringBase& b) { return a.compare(b) == 0; }
    friend bool operator==(const StringBase& a, const Char* b) { return a.compare(b) == 0; }
    friend std::weak_ordering operator<=>(const StringBase& a, const StringBase& b) { return a.compare(b) <=> 0; }
    friend std::weak_ordering operator<=>(const StringBase& a, const Char* b) { return a.compare(b) <=> 0; }
    friend StringBase operator+(const StringBase& a, const StringBase& b) { return StringBase(a.view(), b.view(), View()); }

private:
    StringBase(View a, View b, View c);  // concatenates the three texts
    bool DoublesInSmallestBlock()
    {
        const size_t size = this->size();
        if (size >= (kSmallestBlock / sizeof(Char) - 1) / 2)
            return false;
        m_capacityEnd = m_begin + 2 * (size + 1);
        return true;
    }
    void Allocate(size_t count);
    void SetBuffer(void* buffer, size_t count)
    {
        m_begin = static_cast<Char*>(buffer);
        m_end = m_capacityEnd = m_begin + count;
        *m_end = 0;
    }
    void SetSize(size_t count);
    void Grow(size_t added);
    void Move(size_t added);
    size_t CheckedPosition(size_t position) const;
    StringBase& Assign(const Char* text, size_t count);
    StringBase& AppendMany(size_t count, Char c);
    StringBase& Replace(size_t position, size_t count, View text);

    // The buffer has room for one character more than the capacity: the 0 at m_end.
    Char* m_begin;
    Char* m_end;
    Char* m_capacityEnd;
};

extern template class StringBase<char, char16_t, char16_t>;
extern template class StringBase<char16_t, char, char16_t>;
static_assert(sizeof(String) == 12 && sizeof(WString) == 12);  // outside libraries access strings directly

}  // namespace fq::hyx
