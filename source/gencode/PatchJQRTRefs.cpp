#include "gencode/PatchJQRTRefs.h"
#include "core/DebugStream.h"
#include "gencode/BranchIslands.h"
#include "platform/Processor.h"
#include <cstring>

namespace {

constexpr uint32_t kAddi = 14, kAddis = 15, kBranch = 18, kOri = 24;
constexpr uint32_t kBranchTarget = 0x03FFFFFC, kBranchAbsolute = 2;
constexpr int32_t kBranchReach = 0x1FFFFFF;

uint32_t Opcode(uint32_t instruction) { return instruction >> 26; }
uint32_t WithLowHalf(uint32_t word, uint32_t half) { return (word & 0xFFFF0000) | (half & 0xFFFF); }
uint32_t HighAdjusted(uint32_t value) { return (value + 0x8000) >> 16; }
bool WithinBranchReach(int32_t distance) { return distance >= -kBranchReach && distance <= kBranchReach; }

// Returns whether the two words are an addis and an ori that load a whole address into register 0.
bool IsRegister0Pair(const uint32_t* word)
{
    return (word[0] & 0xFFFF0000) == kAddis << 26 && (word[1] & 0xFFFF0000) == kOri << 26;
}

// Returns how many halfwords the groups take, counts included. The result exceeds `available` if the groups
// don't fit.
size_t HalvesOfGroups(const uint16_t* halves, size_t available)
{
    size_t at = 1;
    for (uint32_t group = 0; group < halves[0] && at < available; group++)
        at += 1 + halves[at];
    return at;
}

// Reads the records of a list that may come from a damaged file.
class RefListReader {
public:
    explicit RefListReader(std::span<int32_t> list) : m_rest(list) {}

    // Returns the next complete record, or an empty span at the end of the list or of its readable part.
    std::span<int32_t> Next()
    {
        const size_t words = IsAtEnd() ? 0 : WordsOfRecord();
        const std::span<int32_t> record = m_rest.first(words <= m_rest.size() ? words : 0);
        m_rest = m_rest.subspan(record.size());
        return record;
    }
    bool IsAtEnd() const { return !m_rest.empty() && m_rest[0] == 0; }

private:
    size_t WordsOfRecord() const  // larger than the rest of the list if the record is cut off
    {
        constexpr size_t kCutOff = SIZE_MAX;
        const size_t left = m_rest.size();
        if (left < 2 || (m_rest[1] != kPairedHalvesRecord && m_rest[1] != kAddressListRecord))
            return 2;
        if (left < 4)
            return kCutOff;
        if (m_rest[1] == kAddressListRecord)
            return uint32_t(m_rest[3]) <= left / 2 ? 4 + 2 * size_t(m_rest[3]) : kCutOff;
        return 3 + (HalvesOfGroups(reinterpret_cast<const uint16_t*>(&m_rest[3]), (left - 3) * 2) + 3) / 4 * 2;
    }

    std::span<int32_t> m_rest;
};

class Patcher {
public:
    Patcher(uint8_t* code, int32_t codeSize, uint8_t* base)
        : m_code(code), m_size(codeSize < 0 ? 0 : uint32_t(codeSize)), m_base(uint32_t(base)) {}

    int32_t Apply(std::span<int32_t> refs);

private:
    void ApplyRecord(std::span<int32_t> record);
    // Returns null and reports it if the record points outside the code, since the list comes from a file.
    uint8_t* BytesAt(uint32_t offset, uint32_t count);
    uint32_t* InstructionAt(uint32_t offset, uint32_t count = 1);
    void ReportOutside(uint32_t offset);
    void RoutineReference(uint32_t offset, RTIdx index);
    void Branch(uint32_t* word, uint32_t target);
    void RelativeBranch(uint32_t* word, uint32_t target);
    void Immediate(uint32_t* word, uint32_t target);
    void SelfRelativeWord(uint32_t offset);
    void PairedHalves(std::span<int32_t> record);
    void AddressList(std::span<int32_t> record);
    void Address(int32_t* item, uint32_t delta);
    uint32_t MoveBase(int32_t& storedBase);

    uint8_t* m_code;
    uint32_t m_size;
    uint32_t m_base;
    int32_t m_result = 0;
};

int32_t Patcher::Apply(std::span<int32_t> refs)
{
    RefListReader reader(refs);
    for (auto record = reader.Next(); !record.empty(); record = reader.Next())
        ApplyRecord(record);
    if (reader.IsAtEnd())
        return m_result;
    DBG_REPORT(kDWarnInternal, "jqrt patch list is cut off");
    return 1;
}

void Patcher::ApplyRecord(std::span<int32_t> record)
{
    switch (record[1]) {
    case kInvalidRTIdx:
        DBG_REPORT(kDPrintf, "PatchJQRTRefs: Bad rtIdx: " << record[1]);
        m_result = 1;
        break;
    case kSelfRelativeRecord: SelfRelativeWord(uint32_t(record[0])); break;
    case kPairedHalvesRecord: PairedHalves(record); break;
    case kAddressListRecord: AddressList(record); break;
    default: RoutineReference(uint32_t(record[0]), record[1]);
    }
}

uint8_t* Patcher::BytesAt(uint32_t offset, uint32_t count)
{
    if (offset < m_size && m_size - offset >= count)
        return m_code + offset;
    ReportOutside(offset);
    return nullptr;
}

uint32_t* Patcher::InstructionAt(uint32_t offset, uint32_t count)
{
    if (offset % 4 == 0)
        return reinterpret_cast<uint32_t*>(BytesAt(offset, count * 4));
    ReportOutside(offset);
    return nullptr;
}

void Patcher::ReportOutside(uint32_t offset)
{
    DBG_REPORT(kDWarnInternal, "jqrt patch outside of code, offset " << offset);
    m_result = 1;
}

void Patcher::RoutineReference(uint32_t offset, RTIdx index)
{
    void* target = nullptr;
    if (m_base && ResolveRTIndex(&index, &target)) {
        DBG_REPORT(kDPrintf, "PatchJQRTRefs: Bad rtIdx: " << index);
        m_result = 1;
        return;
    }
    uint32_t* word = InstructionAt(offset);
    if (!word)
        return;
    if (Opcode(*word) == kBranch)
        Branch(word, uint32_t(target));
    else
        Immediate(word, uint32_t(target));
}

void Patcher::Branch(uint32_t* word, uint32_t target)
{
    const uint32_t instruction = *word & ~kBranchTarget;
    if (!m_base) {
        *word = instruction;
        return;
    }
    if (!WithinBranchReach(int32_t(target)) && !WithinBranchReach(int32_t(target - uint32_t(word))))
        target = uint32_t(BranchIslandTo(target));
    if (!target)
        m_result = 1;
    else if (WithinBranchReach(int32_t(target)))
        *word = instruction | (target & kBranchTarget) | kBranchAbsolute;
    else
        RelativeBranch(word, target);
}

void Patcher::RelativeBranch(uint32_t* word, uint32_t target)
{
    const int32_t distance = int32_t(target - uint32_t(word));
    if (WithinBranchReach(distance)) {
        *word = (*word & ~(kBranchTarget | kBranchAbsolute)) | (uint32_t(distance) & kBranchTarget);
        return;
    }
    DBG_REPORT(kDWarnInternal, "jqrt patch out of range! patch " << DbgFmtPtr(reinterpret_cast<void*>(distance)) << " at loc " << word);
    m_result = 1;
}

void Patcher::Immediate(uint32_t* word, uint32_t target)
{
    bool hasNext = uint32_t(reinterpret_cast<uint8_t*>(word) - m_code) + 8 <= m_size;
    if (hasNext && IsRegister0Pair(word)) {
        word[0] = WithLowHalf(word[0], target >> 16);
        word[1] = WithLowHalf(word[1], target);
    } else if (Opcode(*word) == kAddis) {
        *word = WithLowHalf(*word, HighAdjusted(target));
    } else if (Opcode(*word) == kAddi) {
        *word = WithLowHalf(*word, target);
    } else {
        DBG_REPORT(kDWarnInternal, "unknown insn patch " << DbgFmtPtr(reinterpret_cast<void*>(WithLowHalf(*word, 0))) << " at loc " << word);
        m_result = 1;
    }
}

void Patcher::SelfRelativeWord(uint32_t offset)
{
    uint8_t* const word = BytesAt(offset, 8);
    if (!word)
        return;
    uint32_t address = 0;
    if (m_base) {
        std::memcpy(&address, word + 4, 4);
        address += uint32_t(word + 4);
    }
    std::memcpy(word, &address, 4);
}

// Returns how far the code has moved from the base with which the record was last applied, and stores the new
// base.
uint32_t Patcher::MoveBase(int32_t& storedBase)
{
    uint32_t delta = m_base - uint32_t(storedBase);
    storedBase = int32_t(m_base);
    return delta;
}

void Patcher::PairedHalves(std::span<int32_t> record)
{
    const uint32_t delta = MoveBase(record[2]);
    const uint16_t* half = reinterpret_cast<uint16_t*>(&record[3]);
    const uint32_t groups = *half++;
    for (uint32_t group = 0; group < groups; group++) {
        for (uint32_t items = *half++; items > 0; items--) {
            uint32_t* word = InstructionAt(group * 0x10000 + (*half++ & 0xFFFC), 2);
            if (!word)
                continue;
            const uint32_t value = (word[0] << 16) + (word[1] & 0xFFFF) + delta;
            word[0] = WithLowHalf(word[0], value >> 16);
            word[1] = WithLowHalf(word[1], value);
        }
    }
}

void Patcher::AddressList(std::span<int32_t> record)
{
    const uint32_t delta = MoveBase(record[2]);
    for (size_t item = 4; item < record.size(); item += 2)
        Address(&record[item], delta);
}

// Updates an address and its stored addend, so that the next patch starts from the address that the code
// holds now.
void Patcher::Address(int32_t* item, uint32_t delta)
{
    const uint32_t type = uint32_t(item[0]) >> 28, offset = uint32_t(item[0]) & 0x0FFFFFFF;
    const uint32_t value = uint32_t(item[1]) + delta;
    uint8_t* const place = type == kRelocWord ? BytesAt(offset, 4) : reinterpret_cast<uint8_t*>(InstructionAt(offset));
    if (!place)
        return;
    uint32_t word;
    std::memcpy(&word, place, 4);
    item[1] = int32_t(value);
    switch (type) {
    case kRelocWord: word = value; break;
    case kRelocHighAdjusted: word = WithLowHalf(word, HighAdjusted(value)); break;
    case kRelocLow: word = WithLowHalf(word, value); break;
    case kRelocBranch14:
        word = (word & ~0xFFFCu) | ((word + value) & 0xFFFC);
        item[1] = 0;  // the branch now contains it
        break;
    default: DBG_REPORT(kDWarnInternal, "unknown PPC relocation");
    }
    std::memcpy(place, &word, 4);
}

}  // namespace

int32_t PatchJQRTRefs(CodeAddressList refs, uint8_t* code, int32_t codeSize, OrNull<uint8_t*> base)
{
    const int32_t result = Patcher(code, codeSize, base).Apply(refs);
    FlushCodeRange(code, codeSize < 0 ? 0 : uint32_t(codeSize));
    return result;
}

CompilerInterface* GetCompilerInterface() { return nullptr; }
