// Converts numbers between the two byte orders.
#pragma once
#include "types/core/descriptors/TDImp.h"
#include <vector>

// Reverses the bytes of words. There are `count` data, whose starts are `fromStep` and `toStep` bytes apart; a step
// may be 0. Each has `words` consecutive words of `wordSize` bytes, which is 1, 2, 4, 8 or 16.
void TurnWords(int32_t wordSize, int32_t words, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count);

// Returns the size of the words whose bytes are reversed in a number. A complex number has two such words. Call only
// if PlainSize isn't 0.
inline int32_t WordSizeOf(const TDImp& number) { return number.IsComplex() ? number.PlainSize() / 2 : number.PlainSize(); }

// The sizes of the words that a datum consists of, in order.
class PlainWords {
public:
    void Add(const TDImp& number, bool extendsLast);
    void Add(const PlainWords& inner);
    // Nested types could have so many groups of words that they fill the memory. With more than a few groups, none
    // are kept and this returns false.
    bool AreKnown() const { return m_areKnown; }
    uint32_t GetCount() const { return m_groups.size(); }
    // Reverses the words in `bytes` bytes of each datum. The words at the start of these bytes belong to
    // `firstGroup`.
    void Turn(uint32_t firstGroup, int32_t bytes, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count) const;

private:
    struct Group {
        int32_t size, count;
    };
    void Add(const Group& group);

    std::vector<Group> m_groups;
    bool m_areKnown = true;
};
