#include "gencode/PatchJQRTRefs.h"
#include "gencode/CallbackModule.h"
#include "platform/Processor.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>
#include <sys/mman.h>

namespace {

// Makes the address of a routine to patch in; the routine is never called.
RTRoutine At(uint32_t address) { return reinterpret_cast<RTRoutine>(address); }
void* const kFarPlace = reinterpret_cast<void*>(0x18000000);
const RTRoutine kTargets[] = {At(0x18000), At(0x01FFFFFC), At(0x18000000), At(0x0E900000)};

class Targets : public gencode::CallbackModule_T<Targets, 60, 4> {
public:
    Targets() : CallbackModule_T(kTargets) {}
    static constexpr const char* M_name = "Targets";
};
constexpr RTIdx kLow = MakeRTIdx(60, 0), kLastAbsolute = MakeRTIdx(60, 1), kFar = MakeRTIdx(60, 2), kNear = MakeRTIdx(60, 3);

struct Code {
    Code(std::vector<uint32_t> words, std::vector<int32_t> list) : words(std::move(words)), refs(std::move(list))
    {
        static Targets targets;
        RegisterCallbackModule(&targets);
        refs.push_back(0);
    }
    uint8_t* Start() { return reinterpret_cast<uint8_t*>(words.data()); }
    int32_t PatchAt(uint32_t base)
    {
        return PatchJQRTRefs(refs, Start(), int32_t(words.size() * 4), reinterpret_cast<uint8_t*>(base));
    }

    std::vector<uint32_t> words;
    std::vector<int32_t> refs;
};

struct RoutineCase {
    const char* name;
    std::vector<uint32_t> words;  // the first is a nop, since no record may name offset 0
    RTIdx index;
    std::vector<uint32_t> patched, unpatched;
    int32_t result = 0;
};

constexpr uint32_t kNop = 0x60000000;

class PatchRoutine : public testing::TestWithParam<RoutineCase> {};

}  // namespace

TEST_P(PatchRoutine, PatchesAndUnpatches)
{
    const RoutineCase& c = GetParam();
    Code code(c.words, {4, c.index});
    EXPECT_EQ(code.PatchAt(0x1000), c.result);
    EXPECT_EQ(code.words, c.patched);
    if (c.result == 0) {
        EXPECT_EQ(code.PatchAt(0), 0);
        EXPECT_EQ(code.words, c.unpatched);
    }
}

INSTANTIATE_TEST_SUITE_P(Instructions, PatchRoutine, testing::Values(
    RoutineCase{"Call", {kNop, 0x48000001}, kLow, {kNop, 0x48018003}, {kNop, 0x48000003}},
    RoutineCase{"Branch", {kNop, 0x48000000}, kLastAbsolute, {kNop, 0x49FFFFFE}, {kNop, 0x48000002}},
    RoutineCase{"AddisAlone", {kNop, 0x3C600000, 0x60630000}, kLow, {kNop, 0x3C600002, 0x60630000}, {kNop, 0x3C600000, 0x60630000}},
    RoutineCase{"Addi", {kNop, 0x38630000}, kLow, {kNop, 0x38638000}, {kNop, 0x38630000}},
    RoutineCase{"Register0Pair", {kNop, 0x3C000000, 0x60000000}, kLow, {kNop, 0x3C000001, 0x60008000}, {kNop, 0x3C000000, 0x60000000}},
    RoutineCase{"OtherInstruction", {kNop, 0x80630010}, kLow, {kNop, 0x80630010}, {}, 1},
    RoutineCase{"UnknownRoutine", {kNop, 0x48000001}, MakeRTIdx(60, 4), {kNop, 0x48000001}, {}, 1},
    RoutineCase{"InvalidIndex", {kNop, 0x48000001}, kInvalidRTIdx, {kNop, 0x48000001}, {}, 1}),
    [](const auto& info) { return info.param.name; });

TEST(PatchJQRTRefs, ReachesAFarRoutineByARelativeCallWhereItCan)
{
    // Code blocks lie in one arena. This page is near it, but at an address that an absolute branch can't reach.
    void* page = mmap(reinterpret_cast<void*>(0x0EA00000), 4096, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    ASSERT_NE(page, MAP_FAILED);
    Code registers({}, {});
    uint32_t* word = static_cast<uint32_t*>(page);
    word[1] = 0x48000001;
    int32_t refs[] = {4, kNear, 0};
    ASSERT_EQ(PatchJQRTRefs(refs, reinterpret_cast<uint8_t*>(word), 8, reinterpret_cast<uint8_t*>(word)), 0);
    EXPECT_EQ(word[1], 0x48000001 | ((0x0E900000 - uint32_t(word + 1)) & 0x03FFFFFC));
    munmap(page, 4096);
}

// Patched program code that calls the routine and returns its result.
struct Caller {
    explicit Caller(RTIdx index) : words(static_cast<uint32_t*>(CodeMemoryNew(32)))
    {
        // mflr r0; stw r0, 4(r1); stwu r1, -16(r1); bl; addi r1, r1, 16; lwz r0, 4(r1); mtlr r0; blr
        const uint32_t code[] = {0x7C0802A6, 0x90010004, 0x9421FFF0, 0x48000001, 0x38210010, 0x80010004, 0x7C0803A6, 0x4E800020};
        std::copy(std::begin(code), std::end(code), words);
        int32_t refs[] = {12, index, 0};
        auto* const start = reinterpret_cast<uint8_t*>(words);
        EXPECT_EQ(PatchJQRTRefs(refs, start, sizeof code, start), 0);
    }
    ~Caller() { CodeMemoryDispose(words); }
    int operator()(int a, int b) const { return reinterpret_cast<int (*)(int, int)>(words)(a, b); }
    uint32_t Target() const
    {
        constexpr uint32_t kAbsolute = 2;
        return (words[3] & kAbsolute ? 0 : uint32_t(words + 3)) + (int32_t(words[3] << 6) >> 6 & ~3);
    }

    uint32_t* words;
};

TEST(PatchJQRTRefs, CallsARoutineThatNoBranchReaches)
{
    Code registers({}, {});
    const Caller first(kFar), second(kFar);
    ASSERT_GT(uint32_t(kFarPlace) - uint32_t(first.words), 200u << 20);
    void* const page = mmap(kFarPlace, 4096, PROT_READ | PROT_WRITE | PROT_EXEC, MAP_PRIVATE | MAP_ANONYMOUS | MAP_FIXED_NOREPLACE, -1, 0);
    ASSERT_EQ(page, kFarPlace);
    const uint32_t subtract[] = {0x7C641850, 0x4E800020};  // subf r3, r4, r3; blr
    std::copy(std::begin(subtract), std::end(subtract), static_cast<uint32_t*>(page));
    FlushCodeRange(page, sizeof subtract);

    EXPECT_EQ(first(44, 2), 42);
    EXPECT_EQ(second(2, 44), -42);
    EXPECT_EQ(first.Target(), second.Target());
    munmap(page, 4096);
}

TEST(PatchJQRTRefs, SelfRelativeWordBecomesAnAddress)
{
    Code code({kNop, 0, 0x20}, {4, kSelfRelativeRecord});
    EXPECT_EQ(code.PatchAt(0x1000), 0);
    EXPECT_EQ(code.words[1], uint32_t(code.Start()) + 8 + 0x20);
    EXPECT_EQ(code.PatchAt(0), 0);
    EXPECT_EQ(code.words[1], 0u);
}

TEST(PatchJQRTRefs, PairedHalvesMoveWithTheBase)
{
    // There are two groups: items at 4 and 12 of the first page, and one at 8 of the second. Their 1 + 2 + 3 halfwords
    // fill two double words. The reference to a routine that follows them has to be found.
    std::vector<uint32_t> words(0x10000 / 4 + 8, kNop);
    words[1] = 0x3C600001, words[2] = 0x3863F000;
    words[3] = 0x3C80FFFF, words[4] = 0x38840004;
    words[0x4002] = 0x3CA00000, words[0x4003] = 0x38A50010;
    words[0x4005] = 0x48000001;
    std::vector<uint32_t> original = words;
    Code code(words, {1, kPairedHalvesRecord, 0, 0x00020002, 0x0004000C, 0x00010008, 0, 0x10014, kLow});

    EXPECT_EQ(code.PatchAt(0x1000), 0);
    EXPECT_EQ(code.words[1], 0x3C600002u);
    EXPECT_EQ(code.words[2], 0x38630000u);
    EXPECT_EQ(code.words[3], 0x3C80FFFFu);
    EXPECT_EQ(code.words[4], 0x38841004u);
    EXPECT_EQ(code.words[0x4003], 0x38A51010u);
    EXPECT_EQ(code.words[0x4005], 0x48018003u);

    EXPECT_EQ(code.PatchAt(0x3000), 0);
    EXPECT_EQ(code.words[2], 0x38632000u);
    EXPECT_EQ(code.PatchAt(0), 0);
    original[0x4005] = 0x48000003;
    EXPECT_EQ(code.words, original);
}

TEST(PatchJQRTRefs, AddressListAppliesEachType)
{
    auto item = [](uint32_t type, uint32_t offset) { return int32_t(type << 28 | offset); };
    Code code({0, 0x3C600000, 0x38630000, 0x41820004, 0x11111111},
              {1, kAddressListRecord, 0, 5, item(15, 0), 0x100, item(3, 4), 0x9000, item(4, 8), 0x9000, item(5, 12), 8, item(7, 16), 1});
    DebugLines lines;
    EXPECT_EQ(code.PatchAt(0x5000), 0);
    EXPECT_EQ(code.words, (std::vector<uint32_t>{0x5100, 0x3C600001, 0x3863E000, 0x4182500C, 0x11111111}));
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{2, "unknown PPC relocation"}}));

    const std::vector<uint32_t> patched = code.words;
    EXPECT_EQ(code.PatchAt(0x5000), 0);  // patches it once more
    EXPECT_EQ(code.words, patched);
    EXPECT_EQ(code.PatchAt(0), 0);
    EXPECT_EQ(code.words, (std::vector<uint32_t>{0x100, 0x3C600001, 0x38639000, 0x4182000C, 0x11111111}));
}

TEST(PatchJQRTRefs, DataMayLieAnywhere)
{
    Code code({kNop, 0, 0, 0x20, 0}, {6, kSelfRelativeRecord, 1, kAddressListRecord, 0, 1, int32_t(0xF000000F), 0x100});
    EXPECT_EQ(code.PatchAt(0x5000), 0);
    EXPECT_EQ(code.words[1] << 16 | code.words[2] >> 16, uint32_t(code.Start()) + 10);
    EXPECT_EQ(code.words[3] << 24 | code.words[4] >> 8, 0x5100u);
}

TEST(PatchJQRTRefs, StopsWhereTheListIsCutOff)
{
    const std::vector<int32_t> lists[] = {
        {},
        {4},
        {8, kSelfRelativeRecord},
        {1, kAddressListRecord, 0},
        {1, kAddressListRecord, 0, 2, int32_t(0xF0000004), 1},
        {1, kAddressListRecord, 0, int32_t(0x80000000), int32_t(0xF0000004), 1},
        {1, kPairedHalvesRecord, 0, 0x00020001, 0x00040000},
    };
    for (const auto& list : lists) {
        std::vector<uint32_t> words = {kNop, 0, 0, 0};
        std::vector<int32_t> refs = list;
        EXPECT_EQ(PatchJQRTRefs(refs, reinterpret_cast<uint8_t*>(words.data()), 16, reinterpret_cast<uint8_t*>(0x1000)), 1) << list.size();
        EXPECT_EQ(words[1], 0u) << list.size();
    }
}

TEST(PatchJQRTRefs, RefusesToWriteOutsideTheCode)
{
    struct { const char* what; std::vector<int32_t> refs; } cases[] = {
        {"routine", {12, kLow}},
        {"unaligned", {6, kLow}},
        {"word before its displacement", {8, kSelfRelativeRecord}},
        {"second half", {1, kPairedHalvesRecord, 0, 0x00010001, 0x00080000}},
        {"address", {1, kAddressListRecord, 0, 1, int32_t(0xF0000010), 1}},
    };
    for (auto& [what, refs] : cases) {
        std::vector<uint32_t> words = {kNop, 0x48000001, 0x48000001};
        Code code(words, refs);
        EXPECT_EQ(code.PatchAt(0x1000), 1) << what;
        EXPECT_EQ(code.words, words) << what;
    }
}
