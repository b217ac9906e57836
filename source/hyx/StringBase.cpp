/*
 * Builds, changes and searches strings held in one owned buffer, which three pointers describe.
 * Constructors end in Allocate, which leaves no spare room. Appends write in place and call Grow
 * if the room is too small; it raises the capacity within the block if it can, else Move copies
 * the text to a larger one. Replace, and Assign where the buffer doesn't suit, build a temporary
 * string and swap it in, so that a failure leaves the old text intact and source text may lie in
 * the old buffer. Text of the other width is converted first, then copied.
 */
#include "hyx/StringBase.h"
#include "hyx/Exception.h"
#include "hyx/SafeInteger.h"
#include "hyx/osdep/AnsiToWide.h"
#include <algorithm>
#include <functional>
#include <memory>
#include <utility>

namespace fq::hyx {

namespace {

constexpr char kStringBaseFile[] = "fq/hyx/StringBase";

// Returns the size of a buffer for the characters and the terminating 0.
template <class Char> size_t BufferBytes(size_t count)
{
    // The addition and Twice throw instead of wrapping, so a huge count can't yield a small block.
    // For example, 20 wide characters need 21 * 2 = 42 bytes.
    SafeInteger characters = SafeInteger(count) + 1;
    return std::max((sizeof(Char) == 1 ? characters : characters.Twice()).value(), kSmallestBlock);
}

template <class Char> size_t Length(const Char* text) { return text ? std::char_traits<Char>::length(text) : 0; }

void Convert(const char* first, const char* last, char16_t*& outFirst, char16_t*& outLast)
{
    osdep::AnsiToWide(first, last, "", outFirst, outLast);
}

void Convert(const char16_t* first, const char16_t* last, char*& outFirst, char*& outLast)
{
    osdep::WideToAnsi(first, last, "", outFirst, outLast);
}

}  // namespace

#define STRING_BASE template <class Char, class Other, class Wide>
#define STRING StringBase<Char, Other, Wide>

// Construction

STRING_BASE void STRING::Allocate(size_t count) { SetBuffer(hyx::Allocate(BufferBytes<Char>(count)), count); }

// Length stops at the first 0, while the constructors that take a count or a range keep zeros
// within the text. A null pointer gets the count 0, so nothing is read through it.
STRING_BASE STRING::StringBase(OrNull<const Char*> text) : StringBase(text, Length(text)) {}
STRING_BASE STRING::StringBase(const Char* first, const Char* last) : StringBase(first, size_t(last - first)) {}
STRING_BASE STRING::StringBase(const StringBase& other) : StringBase(other.m_begin, other.size()) {}
STRING_BASE STRING::StringBase(const OtherString& other) : StringBase(other.begin(), other.end()) {}
STRING_BASE STRING::StringBase(OrNull<const Other*> text) : StringBase(text, Length(text)) {}
STRING_BASE STRING::StringBase(const Other* text, size_t count) : StringBase(text, text + count) {}

STRING_BASE STRING::StringBase(const Char* text, size_t count)
{
    // Allocate sets the size and the final 0 as well as the buffer, so only the characters are
    // left to fill in.
    Allocate(count);
    std::copy_n(text, count, m_begin);
}

STRING_BASE STRING::StringBase(size_t count, Char c)
{
    Allocate(count);
    std::fill_n(m_begin, count, c);
}

STRING_BASE STRING::StringBase(View a, View b, View c)
{
    // The sum is checked before anything is allocated. The parts may point into the string that
    // Replace is about to overwrite, because they are copied to a new buffer here.
    Allocate((SafeInteger(a.size()) + b.size() + c.size()).value());
    Char* to = m_begin;
    for (View part : {a, b, c})
        to = std::copy(part.begin(), part.end(), to);
}

// If the position is beyond the end, the subtraction wraps, but CheckedPosition throws before the
// result is used.
STRING_BASE STRING::StringBase(const StringBase& other, size_t position, size_t countOrAll)
    : StringBase(other.m_begin + other.CheckedPosition(position), std::min(countOrAll, other.size() - position))
{
}

STRING_BASE STRING::StringBase(const Other* first, const Other* last)
{
    // A null text arrives here as two null pointers and needs no conversion.
    if (first == last) {
        Allocate(0);
        return;
    }
    Char *converted = nullptr, *convertedEnd = nullptr;
    Convert(first, last, converted, convertedEnd);
    // Convert hands over an array made with new[]. The owner frees it even if Allocate throws. The
    // size comes from the converted text, because it can differ from the number of source
    // characters.
    std::unique_ptr<Char[]> owner(converted);
    Allocate(convertedEnd - converted);
    std::copy(converted, convertedEnd, m_begin);
}

// Assignment

STRING_BASE STRING& STRING::operator=(const StringBase& other)
{
    return &other == this ? *this : Assign(other.m_begin, other.size());
}

STRING_BASE STRING& STRING::operator=(StringBase&& other) noexcept
{
    // The other string receives the old buffer and frees it when it is destroyed. This is how the
    // assignments from temporaries release the replaced text.
    swap(other);
    return *this;
}

STRING_BASE STRING& STRING::operator=(OrNull<const Char*> text)
{
    // Assigning the string's own c_str() keeps the whole text, even beyond a 0 inside it.
    return text == m_begin ? *this : Assign(text, Length(text));
}

STRING_BASE STRING& STRING::operator=(OrNull<const Other*> text) { return *this = StringBase(text); }

STRING_BASE STRING& STRING::Assign(const Char* text, size_t count)
{
    // Keep the buffer unless more than half of it would be unused.
    bool fits = count <= capacity() && capacity() - count <= count;
    // Text from inside this string could overlap the target, so it is copied to a new buffer
    // before the old one is freed. std::less_equal gives a valid order even for pointers into
    // unrelated buffers. With a capacity of 10, 5 characters reuse the buffer, but 4 would leave 6
    // unused and get a new one.
    bool own = std::less_equal<>()(m_begin, text) && std::less_equal<>()(text, m_end);
    if (!fits || own)
        return *this = StringBase(text, count);
    std::copy_n(text, count, m_begin);
    SetSize(count);
    return *this;
}

STRING_BASE void STRING::swap(StringBase& other) noexcept
{
    std::swap(m_begin, other.m_begin);
    std::swap(m_end, other.m_end);
    std::swap(m_capacityEnd, other.m_capacityEnd);
}

// Changes

STRING_BASE void STRING::SetSize(size_t count)
{
    // The count must not exceed the capacity; nothing checks it here. The place for the 0 comes on
    // top of the capacity.
    m_end = m_begin + count;
    *m_end = 0;
}

// Doubles the capacity, so that repeated appends copy each character only a few times. For short texts the
// allocated blocks are mostly that large anyway.
STRING_BASE inline void STRING::Grow(size_t added)
{
    const size_t needed = size() + added;
    // The first test detects a wrapped sum, the second keeps the calculation of room and bytes
    // below 32 bits. For size 5 and 2 added characters, room is 14, which takes 15 bytes in a
    // String and 30 in a WString. If the block already has them, only the capacity mark moves and
    // pointers into the text stay valid.
    if (needed >= added && needed < npos / sizeof(Char) / 2) {
        const size_t room = 2 * needed, bytes = sizeof(Char) * (room + 1);
        if (bytes <= kSmallestBlock || bytes <= RoomIn(m_begin)) {
            m_capacityEnd = m_begin + room;
            return;
        }
    }
    Move(added);
}

// Moves the text to a larger block: of twice the size, or of the needed size if there is no memory for that.
STRING_BASE void STRING::Move(size_t added)
{
    size_t needed = (SafeInteger(size()) + added).value();
    // Under this limit BufferBytes can't throw for the doubled size. Larger texts ask for just
    // what they need.
    size_t room = needed < npos / sizeof(Char) / 2 ? 2 * needed : needed;
    void* larger = HyxAlloc(BufferBytes<Char>(room));
    if (!larger)
        larger = hyx::Allocate(BufferBytes<Char>(room = needed));
    // Up to here the string is unchanged, so a failed allocation does no harm. The text must be
    // copied before its old block is freed.
    auto begin = static_cast<Char*>(larger);
    m_end = std::copy(m_begin, m_end, begin);
    Free(std::exchange(m_begin, begin));
    m_capacityEnd = m_begin + room;
}

STRING_BASE size_t STRING::CheckedPosition(size_t position) const
{
    // A position equal to the size is valid and stands for the empty rest of the text.
    if (position > size())
        throw exception::OutOfRange2("String offset out of range", kStringBaseFile, __LINE__);
    return position;
}

STRING_BASE STRING& STRING::AppendMany(size_t count, Char c)
{
    if (count > size_t(m_capacityEnd - m_end))
        Grow(count);
    // After Grow there is room for the character, so append takes its short path and doesn't come
    // back here.
    if (count == 1)
        return append(1, c);
    std::fill_n(m_end, count, c);
    SetSize(size() + count);
    return *this;
}

STRING_BASE STRING& STRING::append(const StringBase& other, size_t position, size_t countOrAll)
{
    // The count is cut before growing, while the size is still the old one. The source thus ends
    // at or before m_end and doesn't overlap the target, even if a string is appended to itself.
    countOrAll = std::min(countOrAll, other.size() - other.CheckedPosition(position));
    if (countOrAll > size_t(m_capacityEnd - m_end))
        Grow(countOrAll);
    std::copy_n(other.m_begin + position, countOrAll, m_end);  // `other` may be this string, whose buffer has just moved
    SetSize(size() + countOrAll);
    return *this;
}

STRING_BASE STRING& STRING::erase(size_t position, size_t countOrAll) { return Replace(position, countOrAll, View()); }

STRING_BASE STRING& STRING::replace(size_t position, size_t countOrAll, const StringBase& other, size_t otherPosition,
                                    size_t otherCountOrAll)
{
    return Replace(position, countOrAll, other.view().substr(other.CheckedPosition(otherPosition), otherCountOrAll));
}

STRING_BASE STRING& STRING::Replace(size_t position, size_t count, View text)
{
    // Cutting the count first keeps position + count from wrapping when the count is npos. For
    // "abcdef", position 2 and count 3, the head is "ab" and the tail is "f".
    View head = view().substr(0, CheckedPosition(position));
    View tail = view().substr(position + std::min(count, size() - position));
    // Subtracting from npos avoids a sum that could wrap; head and tail together are never longer
    // than the present text.
    if (text.size() >= npos - head.size() - tail.size())
        throw exception::BoundExceeded2("Resulting string too large", kStringBaseFile, __LINE__);
    // The three views may refer to this string's buffer, which lives until the new text is
    // complete. Even an erase allocates, and the result has no spare capacity.
    return *this = StringBase(head, text, tail);
}

// Searching

STRING_BASE size_t STRING::find(Char c, size_t position) const { return view().find(c, position); }
STRING_BASE size_t STRING::find(const StringBase& other, size_t position) const
{
    // Without this test, string_view would find an empty text at the very end. The searches
    // compare characters exactly, although the comparison operators ignore case.
    return position < size() ? view().find(other.view(), position) : npos;
}
STRING_BASE size_t STRING::rfind(const StringBase& other, size_t positionOrEnd) const
{
    return view().rfind(other.view(), positionOrEnd);
}
STRING_BASE size_t STRING::find_first_of(const StringBase& set, size_t position) const
{
    return view().find_first_of(set.view(), position);
}
STRING_BASE size_t STRING::find_first_not_of(const StringBase& set, size_t position) const
{
    // With an empty set, each character counts as a match, so the result is the position itself if
    // it lies within the text.
    return view().find_first_not_of(set.view(), position);
}

// The member definitions above are visible in this file only, so other files link to these two
// instantiations.
template class StringBase<char, char16_t, char16_t>;
template class StringBase<char16_t, char, char16_t>;

}  // namespace fq::hyx
