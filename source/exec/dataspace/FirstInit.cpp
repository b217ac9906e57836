#include "exec/dataspace/FirstInit.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include <algorithm>
#include <span>

static std::span<uint32_t> WordsBehind(const AlignedBlock& block)
{
    const uintptr_t begin = (uintptr_t(block.data) + block.size + 3) & ~uintptr_t(3), end = uintptr_t(block.raw) + block.rawSize;
    return {reinterpret_cast<uint32_t*>(begin), begin < end ? (end - begin) / sizeof(uint32_t) : 0};
}

bool FirstInitKeepsToData(DataSpace* dataSpace)
{
    constexpr uint32_t kUntouched = 0xA5A5A5A5;  // a value that the preparing code rarely writes: mostly it clears what it prepares
    const std::span<uint32_t> room = WordsBehind(dataSpace->m_block);
    std::ranges::fill(room, kUntouched);
    CodeInitCodePtrsMsg(dataSpace);
    (void)CodeSetExecSystemMsg(dataSpace);  // a unit that can't be prepared is marked bad
    const bool isUntouched = std::ranges::count(room, kUntouched) == ssize_t(room.size());
    std::ranges::replace(room, kUntouched, 0u);  // the code reads these words again when the unit is disposed of
    return isUntouched;
}
