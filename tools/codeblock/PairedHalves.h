// Converts a reference list to the form that some other compilers write. Our compiler lists each half of an
// address separately. Others list both halves as a pair, for two consecutive instructions that take the
// halves without adjustment.
#pragma once
#include "codeblock/CodeBlock.h"
#include "gencode/PatchJQRTRefs.h"

namespace paired {

constexpr uint32_t kAddi = 14, kAddis = 15, kOri = 24, kRegisters = 0x03FF0000;

inline uint32_t& WordAt(CodeBlock* block, uint32_t offset) { return *reinterpret_cast<uint32_t*>(&block->code[offset]); }

// Returns true if the items belong to the instructions "lis r, high; addi r, r, low". They can be converted,
// because no other instruction uses that upper half alone.
inline bool IsPair(CodeBlock* block, const int32_t* item)
{
    const uint32_t place = uint32_t(item[0]) & 0x0FFFFFFF;
    if (uint32_t(item[0]) >> 28 != kRelocHighAdjusted || uint32_t(item[2]) != (uint32_t(kRelocLow) << 28 | (place + 4)) || item[1] != item[3])
        return false;
    const uint32_t first = WordAt(block, place), second = WordAt(block, place + 4), target = first >> 21 & 31;
    return first >> 26 == kAddis && second >> 26 == kAddi && (second & kRegisters) == (target << 21 | target << 16);
}

inline void WritePair(CodeBlock* block, uint32_t place, uint32_t address)
{
    uint32_t &first = WordAt(block, place), &second = WordAt(block, place + 4);
    first = (first & 0xFFFF0000) | address >> 16;
    second = kOri << 26 | (second & kRegisters) | (address & 0xFFFF);
}

}  // namespace paired

// Converts all such pairs in the block. Throws std::runtime_error if there are none.
inline void PairHalves(CodeBlock* block)
{
    std::vector<int32_t>& refs = block->refs;
    size_t list = 0;
    while (refs.at(list) && refs.at(list + 1) != kAddressListRecord)
        list += 2;
    const std::vector<int32_t> items(refs.begin() + list + (refs[list] ? 4 : 0), refs.end() - 1);
    std::vector<int32_t> single;
    std::vector<std::vector<uint16_t>> groups((block->code.size() >> 16) + 1);
    bool hasPairs = false;
    for (size_t i = 0; i < items.size(); i += 2) {
        if (i + 4 > items.size() || !paired::IsPair(block, &items[i])) {
            single.insert(single.end(), &items[i], &items[i] + 2);
            continue;
        }
        const uint32_t place = uint32_t(items[i]) & 0x0FFFFFFF;
        paired::WritePair(block, place, uint32_t(items[i + 1]));
        groups[place >> 16].push_back(uint16_t(place));
        hasPairs = true;
        i += 2;
    }
    if (!hasPairs)
        throw std::runtime_error("its code has no address that could be written in pairs");
    std::vector<uint16_t> halves{uint16_t(groups.size())};
    for (const std::vector<uint16_t>& group : groups) {
        halves.push_back(uint16_t(group.size()));
        halves.insert(halves.end(), group.begin(), group.end());
    }
    halves.resize((halves.size() + 3) / 4 * 4);
    refs.resize(list);
    refs.insert(refs.end(), {1, kPairedHalvesRecord, 0});
    for (size_t i = 0; i < halves.size(); i += 2)
        refs.push_back(int32_t(uint32_t(halves[i]) << 16 | halves[i + 1]));
    refs.insert(refs.end(), {1, kAddressListRecord, 0, int32_t(single.size() / 2)});
    refs.insert(refs.end(), single.begin(), single.end());
    refs.push_back(0);
}
