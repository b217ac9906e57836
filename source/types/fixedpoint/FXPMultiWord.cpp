#include "types/fixedpoint/FXPMultiWord.h"

FXPMultiWord::FXPMultiWord(uint64_t value, int32_t shift) : m_words{uint32_t(value)}
{
    if (const uint32_t high = value >> 32)
        m_words.push_back(high);
    ShiftLeft(shift);
}

FXPMultiWord& FXPMultiWord::Add(int32_t digit)
{
    uint32_t carry = digit;
    for (uint32_t& word : m_words)
        carry = __builtin_add_overflow(word, carry, &word);
    if (carry)
        m_words.push_back(carry);
    return *this;
}

FXPMultiWord& FXPMultiWord::ShiftLeft(int32_t count)
{
    uint64_t spill = 0;
    for (uint32_t& word : m_words) {
        spill |= uint64_t(word) << count % 32;
        word = uint32_t(spill);
        spill >>= 32;
    }
    if (spill)
        m_words.push_back(uint32_t(spill));
    m_words.insert(m_words.begin(), count / 32, 0);
    return *this;
}

FXPMultiWord& FXPMultiWord::ShiftRight(int32_t count, bool arithmetic)
{
    if (uint32_t(count / 32) >= m_words.size()) {
        m_words.assign(1, 0);
        return *this;
    }
    m_words.erase(m_words.begin(), m_words.begin() + count / 32);
    uint64_t above = arithmetic && m_words.back() >> 31 ? ~uint32_t(0) : 0;
    for (auto word = m_words.rbegin(); word != m_words.rend(); ++word) {
        above = above << 32 | *word;
        *word = uint32_t(above >> count % 32);
    }
    return *this;
}

FXPMultiWord& FXPMultiWord::MultiplyBy(uint32_t factor)
{
    uint64_t carry = 0;
    for (uint32_t& word : m_words) {
        carry += uint64_t(word) * factor;
        word = uint32_t(carry);
        carry >>= 32;
    }
    if (carry)
        m_words.push_back(uint32_t(carry));
    return *this;
}

uint32_t FXPMultiWord::DivideBy(uint32_t divisor)
{
    uint64_t rest = 0;
    for (auto word = m_words.rbegin(); word != m_words.rend(); ++word) {
        rest = rest << 32 | *word;
        *word = uint32_t(rest / divisor);
        rest %= divisor;
    }
    while (m_words.size() > 1 && !m_words.back())
        m_words.pop_back();
    return uint32_t(rest);
}

void FXPMultiWord::Complement(int32_t bits)
{
    for (uint32_t& word : m_words)
        word = ~word;
    Add(1);
    m_words.resize((bits + 31) / 32);
    m_words.back() &= uint32_t(LowBits64((bits - 1) % 32 + 1));
}

bool FXPMultiWord::Bit(int32_t position) const
{
    return position >= 0 && uint32_t(position / 32) < m_words.size() && m_words[position / 32] >> position % 32 & 1;
}

int32_t FXPMultiWord::TrailingZeros() const
{
    int32_t zeros = 0;
    for (const uint32_t word : m_words) {
        zeros += std::countr_zero(word);
        if (word)
            break;
    }
    return zeros;
}

int32_t FXPMultiWord::BitLength() const
{
    int32_t words = int32_t(m_words.size());
    while (words > 0 && !m_words[size_t(words) - 1])
        words--;
    return words ? 32 * words - std::countl_zero(m_words[size_t(words) - 1]) : 0;
}

uint64_t FXPMultiWord::LowBits() const { return (m_words.size() > 1 ? uint64_t(m_words[1]) << 32 : 0) | m_words[0]; }

void FXPMultiWord::RoundOff(int32_t bits, bool inexact)
{
    const bool isTie = !inexact && TrailingZeros() == bits - 1;
    const bool up = Bit(isTie ? bits : bits - 1);
    ShiftRight(bits, false).Add(up);
}

FXP FXPFromMultiWord(FXPMultiWord& integer, const FXPTextFormat& format)
{
    int32_t wordLength = format.wordLength;
    int32_t fractionBits = wordLength - format.integerWordLength;
    bool isNegative = format.isNegative;
    const bool isFull = integer.Bit(wordLength - 1);
    if (isNegative) {
        // A negative number whose magnitude fills the field needs one more bit for the sign, except for the lowest value of all.
        wordLength += isFull && integer.TrailingZeros() < wordLength - 1;
    } else if (isFull && format.wantSigned) {
        integer.Complement(wordLength);
        isNegative = true;
    }

    int32_t dropped = wordLength - kMaxWordLength;
    if (format.maxFractionBits > 0 && fractionBits > format.maxFractionBits)
        dropped = std::max(dropped, std::min(fractionBits, wordLength) - format.maxFractionBits);
    if (dropped > 0) {
        integer.RoundOff(dropped);
        wordLength -= dropped;
        fractionBits -= dropped;
        if (integer.Bit(wordLength)) {
            integer.ShiftRight(1, false);
            --fractionBits;
        }
    }
    const uint64_t bits = integer.LowBits();
    return FXP::InitFromBits(isNegative ? -bits : bits, wordLength, wordLength - fractionBits, isNegative);
}
