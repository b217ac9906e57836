#include "types/fixedpoint/VarBitVector.h"
#include "core/DebugStream.h"
#include <algorithm>

void VarBitVector::Attach(uint32_t* wordsToKeep, uint32_t bitCount)
{
    m_words = {wordsToKeep, WordsFor(bitCount)};
    m_bits = bitCount;
    std::ranges::fill(m_words, 0);
}

uint64_t VarBitVector::GetLow64() const { return uint64_t(WordAt(1)) << 32 | WordAt(0); }
bool VarBitVector::IsZero() const { return m_bits && std::ranges::all_of(m_words, [](uint32_t word) { return word == 0; }); }

void VarBitVector::ClearTail()
{
    if (m_bits)
        m_words.back() &= TailBits();
}

void VarBitVector::Assign(const VarBitVector& other)
{
    if (this == &other || !m_bits || !other.m_bits)
        return;
    const size_t words = std::min(m_words.size(), other.m_words.size());
    const uint32_t keptBits = m_bits >= other.m_bits ? m_words[words - 1] & ~other.TailBits() : 0;
    std::copy_n(other.m_words.begin(), words, m_words.begin());
    m_words[words - 1] |= keptBits;
    ClearTail();
}

bool VarBitVector::HasBit(uint32_t index) const
{
    if (index >= m_bits)
        DBG_REPORT(kDWarnInternal, "Index out of range when accessing elements of VarBitVector");
    return index < m_bits;
}

bool VarBitVector::GetBit(uint32_t index) const { return HasBit(index) && m_words[index / 32] >> index % 32 & 1; }

void VarBitVector::SetBit(uint32_t index, bool value)
{
    if (HasBit(index))
        m_words[index / 32] = (m_words[index / 32] & ~(1u << index % 32)) | uint32_t(value) << index % 32;
}

// Returns 32 bits from two neighbouring words.
static uint32_t Middle(uint32_t high, uint32_t low, uint32_t bitsOfLow) { return uint32_t((uint64_t(high) << 32 | low) >> (32 - bitsOfLow)); }

VarBitVector& VarBitVector::operator>>=(uint32_t bits)
{
    for (size_t i = 0; i < m_words.size(); i++)
        m_words[i] = Middle(WordAt(i + bits / 32 + 1), WordAt(i + bits / 32), 32 - bits % 32);
    return *this;
}

VarBitVector& VarBitVector::operator<<=(uint32_t bits)
{
    const size_t words = bits / 32;
    for (size_t i = m_words.size(); i-- > 0;)
        m_words[i] = Middle(i >= words ? m_words[i - words] : 0, i > words ? m_words[i - words - 1] : 0, bits % 32);
    ClearTail();
    return *this;
}

void VarBitVector::Subtract(const VarBitVector& minuend, const VarBitVector& subtrahend, VarBitVector* attachedResult)
{
    uint64_t borrow = 0;
    for (size_t i = 0; i < attachedResult->m_words.size(); i++) {
        const uint64_t difference = uint64_t(minuend.WordAt(i)) - subtrahend.WordAt(i) - borrow;
        attachedResult->m_words[i] = uint32_t(difference);
        borrow = difference >> 63;
    }
    attachedResult->ClearTail();
}

bool VarBitVector::LessThan(const VarBitVector& a, const VarBitVector& b)
{
    for (size_t i = std::max(a.m_words.size(), b.m_words.size()); i-- > 0;)
        if (a.WordAt(i) != b.WordAt(i))
            return a.WordAt(i) < b.WordAt(i);
    return false;
}
