// Numbers on their way to or from data of the other byte order.
#pragma once
#include "types/core/descriptors/TDImp.h"
#include <vector>

// In each of so many data, whose beginnings are a step apart, this many words of 1, 2, 4, 8 or 16 bytes side by side.
// wordSize in bytes: 1, 2, 4, 8 or 16.
void TurnWords(int32_t wordSize, int32_t words, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count);  // steps: from 0

// What is turned around as a whole in a number whose PlainSize isn't 0: complex ones have two parts.
inline int32_t WordSizeOf(const TDImp& number) { return number.IsComplex() ? number.PlainSize() / 2 : number.PlainSize(); }

// The words of which data consist, in their order.
class PlainWords {
public:
    void Add(const TDImp& number, bool extendsLast);
    void Add(const PlainWords& inner);
    // Types in types could fill the memory with them: of more than a few groups none is kept.
    bool AreKnown() const { return m_areKnown; }
    uint32_t GetCount() const { return m_groups.size(); }
    // So many bytes of each datum, which begin with that group.
    void Turn(uint32_t firstGroup, int32_t bytes, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count) const;

private:
    struct Group {
        int32_t size, count;
    };
    void Add(const Group& group);

    std::vector<Group> m_groups;
    bool m_areKnown = true;
};
