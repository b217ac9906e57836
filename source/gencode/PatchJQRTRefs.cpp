#include "gencode/PatchJQRTRefs.h"
#include "core/DebugStream.h"
#include "platform/Processor.h"

namespace {

constexpr uint32_t kAddi = 14, kAddis = 15, kBranch = 18, kOri = 24;
constexpr uint32_t kBranchTarget = 0x03FFFFFC, kBranchAbsolute = 2;
constexpr int32_t kBranchReach = 0x1FFFFFF;

uint32_t Opcode(uint32_t instruction) { return instruction >> 26; }
uint32_t WithLowHalf(uint32_t word, uint32_t half) { return (word & 0xFFFF0000) | (half & 0xFFFF); }
uint32_t HighAdjusted(uint32_t value) { return (value + 0x8000) >> 16; }
bool WithinBranchReach(int32_t distance) { return distance >= -kBranchReach && distance <= kBranchReach; }

// addis and ori that load register 0 from their immediates: together they take a whole address.
bool IsRegister0Pair(const uint32_t* word)
{
    return (word[0] & 0xFFFF0000) == kAddis << 26 && (word[1] & 0xFFFF0000) == kOri << 26;
}

class Patcher {
public:
    Patcher(uint8_t* code, int32_t codeSize, uint8_t* base)
        : m_code(code), m_size(codeSize < 0 ? 0 : uint32_t(codeSize)), m_base(uint32_t(base)) {}

    int32_t Apply(int32_t* refs);

private:
    // Null, reported, when the record points outside the code: the list comes from a file.
    uint32_t* WordAt(uint32_t offset, uint32_t words = 1);
    void RoutineReference(uint32_t offset, RTIdx index);
    void Branch(uint32_t* word, uint32_t target);
    void Immediate(uint32_t* word, uint32_t target);
    void SelfRelativeWord(uint32_t offset);
    int32_t* PairedHalves(int32_t* record);
    int32_t* AddressList(int32_t* record);
    uint32_t MoveBase(int32_t& storedBase);

    uint8_t* m_code;
    uint32_t m_size;
    uint32_t m_base;
    int32_t m_result = 0;
};

int32_t Patcher::Apply(int32_t* refs)
{
    while (refs[0] != 0) {
        switch (refs[1]) {
        case kInvalidRTIdx:
            DBG_REPORT(kDPrintf, "PatchJQRTRefs: Bad rtIdx: " << refs[1]);
            m_result = 1;
            refs += 2;
            break;
        case kSelfRelativeRecord:
            SelfRelativeWord(uint32_t(refs[0]));
            refs += 2;
            break;
        case kPairedHalvesRecord:
            refs = PairedHalves(refs);
            break;
        case kAddressListRecord:
            refs = AddressList(refs);
            break;
        default:
            RoutineReference(uint32_t(refs[0]), refs[1]);
            refs += 2;
        }
    }
    return m_result;
}

uint32_t* Patcher::WordAt(uint32_t offset, uint32_t words)
{
    if (offset % 4 == 0 && offset < m_size && (m_size - offset) / 4 >= words)
        return reinterpret_cast<uint32_t*>(m_code + offset);
    DBG_REPORT(kDWarnInternal, "jqrt patch outside of code, offset " << offset);
    m_result = 1;
    return nullptr;
}

void Patcher::RoutineReference(uint32_t offset, RTIdx index)
{
    void* target = nullptr;
    if (m_base && ResolveRTIndex(&index, &target)) {
        DBG_REPORT(kDPrintf, "PatchJQRTRefs: Bad rtIdx: " << index);
        m_result = 1;
        return;
    }
    uint32_t* word = WordAt(offset);
    if (!word)
        return;
    if (Opcode(*word) == kBranch)
        Branch(word, uint32_t(target));
    else
        Immediate(word, uint32_t(target));
}

void Patcher::Branch(uint32_t* word, uint32_t target)
{
    uint32_t instruction = *word & ~kBranchTarget;
    if (!m_base) {
        *word = instruction;
        return;
    }
    instruction &= ~kBranchAbsolute;
    int32_t distance = int32_t(target - uint32_t(word));
    if (WithinBranchReach(int32_t(target))) {
        *word = instruction | (target & kBranchTarget) | kBranchAbsolute;
    } else if (WithinBranchReach(distance)) {
        *word = instruction | (uint32_t(distance) & kBranchTarget);
    } else {
        DBG_REPORT(kDWarnInternal, "jqrt patch out of range! patch " << DbgFmtPtr(reinterpret_cast<void*>(distance)) << " at loc " << word);
        m_result = 1;
    }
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
    if (uint32_t* word = WordAt(offset, 2))
        word[0] = m_base ? uint32_t(word + 1) + word[1] : 0;
}

// How far the code moves from the base that the record was last applied with.
uint32_t Patcher::MoveBase(int32_t& storedBase)
{
    uint32_t delta = m_base - uint32_t(storedBase);
    storedBase = int32_t(m_base);
    return delta;
}

int32_t* Patcher::PairedHalves(int32_t* record)
{
    uint32_t delta = MoveBase(record[2]);
    const uint16_t* half = reinterpret_cast<uint16_t*>(record + 3);
    const uint16_t* stream = half;
    uint32_t groups = *half++;
    for (uint32_t group = 0; group < groups; group++) {
        for (uint32_t items = *half++; items > 0; items--) {
            uint32_t* word = WordAt(group * 0x10000 + (*half++ & 0xFFFC), 2);
            if (!word)
                continue;
            uint32_t value = (word[0] << 16) + (word[1] & 0xFFFF) + delta;
            word[0] = WithLowHalf(word[0], value >> 16);
            word[1] = WithLowHalf(word[1], value);
        }
    }
    uint32_t halves = uint32_t(half - stream);
    return record + 3 + (halves + 3) / 4 * 2;
}

int32_t* Patcher::AddressList(int32_t* record)
{
    uint32_t delta = MoveBase(record[2]);
    uint32_t count = uint32_t(record[3]);
    int32_t* item = record + 4;
    for (; count > 0; count--, item += 2) {
        uint32_t* word = WordAt(uint32_t(item[0]) & 0x0FFFFFFF);
        if (!word)
            continue;
        uint32_t value = uint32_t(item[1]) + delta;
        switch (uint32_t(item[0]) >> 28) {
        case kRelocWord: *word = value; break;
        case kRelocHighAdjusted: *word = WithLowHalf(*word, HighAdjusted(value)); break;
        case kRelocLow: *word = WithLowHalf(*word, value); break;
        case kRelocBranch14: *word = (*word & ~0xFFFCu) | ((*word + value) & 0xFFFC); break;
        default: DBG_REPORT(kDWarnInternal, "unknown PPC relocation");
        }
    }
    return item;
}

}  // namespace

int32_t PatchJQRTRefs(int32_t* refs, uint8_t* code, int32_t codeSize, uint8_t* base)
{
    int32_t result = Patcher(code, codeSize, base).Apply(refs);
    FlushCodeRange(code, codeSize < 0 ? 0 : uint32_t(codeSize));
    return result;
}

// The halfwords that the groups take, with their counts; more than there are when they don't fit.
static uint32_t HalvesOfGroups(const uint16_t* halves, uint32_t available)
{
    uint32_t at = 1;
    for (uint32_t group = 0; available > 0 && group < halves[0] && at < available; group++)
        at += 1 + halves[at];
    return at;
}

// 0: the record is cut off.
static uint32_t WordsOfRecord(const int32_t* record, uint32_t available)
{
    if (available < 2)
        return 0;
    if (record[1] != kPairedHalvesRecord && record[1] != kAddressListRecord)
        return 2;
    if (available < 4)
        return 0;
    if (record[1] == kAddressListRecord)
        return uint32_t(record[3]) <= (available - 4) / 2 ? 4 + 2 * uint32_t(record[3]) : 0;
    const uint32_t halves = HalvesOfGroups(reinterpret_cast<const uint16_t*>(record + 3), (available - 3) * 2);
    const uint32_t words = 3 + (halves + 3) / 4 * 2;
    return words <= available ? words : 0;
}

bool IsWholeRefList(const int32_t* refs, const void* end)
{
    uint32_t available = static_cast<const int32_t*>(end) - refs;
    while (available > 0 && refs[0] != 0) {
        const uint32_t words = WordsOfRecord(refs, available);
        if (words == 0)
            return false;
        refs += words;
        available -= words;
    }
    return available > 0;
}

CompilerInterface* GetCompilerInterface() { return nullptr; }
