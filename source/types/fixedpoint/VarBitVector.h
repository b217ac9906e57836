// An unsigned binary number of any length, in words that the caller provides: the lowest word first. It allocates nothing.
#pragma once
#include <cstdint>
#include <span>

class VarBitVector {
public:
    VarBitVector() = default;
    VarBitVector(uint32_t* wordsToKeep, uint32_t bitCount) { Attach(wordsToKeep, bitCount); }
    VarBitVector(const VarBitVector&) = delete;  // two would share their words
    VarBitVector& operator=(const VarBitVector&) = delete;

    // So many words take that many bits.
    static constexpr uint32_t WordsFor(uint32_t bitCount) { return bitCount / 32 + (bitCount % 32 != 0); }
    void Attach(uint32_t* wordsToKeep, uint32_t bitCount);  // 0 from now on

    uint64_t GetLow64() const;
    bool IsZero() const;  // false for one without bits
    // The other's bits. What this one has above them stays, down to the other's last word.
    void Assign(const VarBitVector& other);

    // A bit that isn't there is reported, and counts as 0.
    bool GetBit(uint32_t index) const;
    void SetBit(uint32_t index, bool value);

    VarBitVector& operator>>=(uint32_t bits);
    VarBitVector& operator<<=(uint32_t bits);  // what doesn't fit is lost

    // The result may be one of the two, and has at least as many words as either. Below 0 it wraps.
    static void Subtract(const VarBitVector& minuend, const VarBitVector& subtrahend, VarBitVector* attachedResult);
    static bool LessThan(const VarBitVector& a, const VarBitVector& b);

private:
    uint32_t WordAt(size_t i) const { return i < m_words.size() ? m_words[i] : 0; }
    uint32_t TailBits() const { return m_bits % 32 ? (1u << m_bits % 32) - 1 : ~0u; }  // of the last word
    void ClearTail();
    bool HasBit(uint32_t index) const;

    std::span<uint32_t> m_words;
    uint32_t m_bits = 0;
};
