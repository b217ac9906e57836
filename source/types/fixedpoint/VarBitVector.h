// An unsigned binary number of any length. Its words belong to the caller, the lowest word first. The class allocates
// no memory.
#pragma once
#include <cstdint>
#include <span>

class VarBitVector {
public:
    VarBitVector() = default;
    VarBitVector(uint32_t* wordsToKeep, uint32_t bitCount) { Attach(wordsToKeep, bitCount); }
    VarBitVector(const VarBitVector&) = delete;  // a copy would share the words
    VarBitVector& operator=(const VarBitVector&) = delete;

    // Returns the number of words needed for `bitCount` bits.
    static constexpr uint32_t WordsFor(uint32_t bitCount) { return bitCount / 32 + (bitCount % 32 != 0); }
    void Attach(uint32_t* wordsToKeep, uint32_t bitCount);  // also sets the number to 0

    uint64_t GetLow64() const;
    bool IsZero() const;  // false if the number has no bits at all
    // Copies the bits of `other`. If this number is longer, its bits above those of `other` are kept.
    void Assign(const VarBitVector& other);

    // A bit that doesn't exist is reported. It reads as 0.
    bool GetBit(uint32_t index) const;
    void SetBit(uint32_t index, bool value);

    VarBitVector& operator>>=(uint32_t bits);
    VarBitVector& operator<<=(uint32_t bits);  // bits that don't fit are lost

    // The result must have at least as many words as the longer of the two numbers, and may be one of them. A result
    // below 0 wraps around.
    static void Subtract(const VarBitVector& minuend, const VarBitVector& subtrahend, VarBitVector* attachedResult);
    static bool LessThan(const VarBitVector& a, const VarBitVector& b);

private:
    uint32_t WordAt(size_t i) const { return i < m_words.size() ? m_words[i] : 0; }
    uint32_t TailBits() const { return m_bits % 32 ? (1u << m_bits % 32) - 1 : ~0u; }  // the bits in use in the last word
    void ClearTail();
    bool HasBit(uint32_t index) const;

    std::span<uint32_t> m_words;
    uint32_t m_bits = 0;
};
