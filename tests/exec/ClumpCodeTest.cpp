/*
 * Loads prepared code blocks, patches them for this process, and enters their routines through
 * EnterClumpCode as the engine would. The fixture registers the C++ routines that the blocks may
 * call before a block is loaded and patched. The remaining tests call the small support routines
 * directly, for saved registers, atomic words and number conversion. A clump's result is the next
 * routine to enter, or null when it has ended.
 */
#include "exec/ClumpCode.h"
#include "gencode/CallbackModule.h"
#include "support/LoadedCode.h"
#include <gtest/gtest.h>
#include <cfenv>
#include <cmath>

struct QElement { int any; };

namespace {

int AddOne(int value) { return value + 1; }
int LengthOf(const char* text) { return int(std::strlen(text)); }

// The last template argument of TestCallbacks equals the number of entries here, so the two change
// together.
const RTRoutine kRoutines[] = {
    AsRTRoutine(AddOne), AsRTRoutine(LengthOf), AsRTRoutine(Skidoodle), AsRTRoutine(StdKQEntryHelper), AsRTRoutine(StdKQExitHelper),
};

class TestCallbacks : public gencode::CallbackModule_T<TestCallbacks, 99, 5> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "TestCallbacks";
};

class ClumpCode : public testing::Test {
protected:
    void SetUp() override
    {
        // The module is static because its registration outlasts a single test; each later SetUp
        // registers the same object again.
        static TestCallbacks module(kRoutines);
        RegisterCallbackModule(&module);
    }
    static CodeBlock Load(const std::string& name) { return CodeBlock::Load(CODE_BLOCKS "/" + name + ".code"); }
};

struct CountingData { int total; const char* text; int (*own)(int); };

void RunCounting(LoadedCode& code)
{
    CountingData data{};
    int32_t slice = 5;
    QElement clump{};
    DSHeader* dataSpace = reinterpret_cast<DSHeader*>(&data);

    // The first entry leaves 49 in total and returns where to go on. The second entry starts from
    // that pointer, and total grows to 254.
    void* next = EnterClumpCode(code.Routine("FirstStep"), dataSpace, &slice, &clump, 40);
    EXPECT_EQ(data.total, 41 + 7 + 1);
    ASSERT_NE(next, nullptr);

    next = EnterClumpCode(next, dataSpace, &slice, &clump, 0);
    EXPECT_EQ(next, nullptr);
    EXPECT_EQ(data.total, 49 + 200 + 5);
    EXPECT_STREQ(data.text, "seven77");
}

}  // namespace

TEST_F(ClumpCode, RunsYieldsResumesAndMoves)
{
    LoadedCode first(Load("counting"));
    ASSERT_EQ(first.Patch(), 0);
    RunCounting(first);

    // The patches are undone before the block is copied, so that the second Patch starts from
    // unpatched code. The second copy must work at its own address, with the same totals.
    ASSERT_EQ(first.Unpatch(), 0);
    LoadedCode second(first.Block());
    ASSERT_EQ(second.Patch(), 0);
    ASSERT_NE(first.Routine("FirstStep"), second.Routine("FirstStep"));
    RunCounting(second);
}

TEST_F(ClumpCode, SkidoodleEndsTheClumpWithTheProceduresResult)
{
    LoadedCode code(Load("called"));
    ASSERT_EQ(code.Patch(), 0);
    using Procedure = void* (*)(void*, unsigned);
    Procedure procedures[] = {[](void* dataSpace, unsigned argument) -> void* { return static_cast<char*>(dataSpace) + argument; }};
    // The header's first word leads to a table of procedures, so a pointer to the array is enough
    // of a data space here. The clump is entered with 6, yet the result lies 7 bytes on, so an
    // unchanged entry argument would not pass.
    Procedure* dataSpace = procedures;
    int32_t slice = 1;
    QElement clump{};
    void* result = EnterClumpCode(code.Routine("EndsBySkidoodle"), reinterpret_cast<DSHeader*>(&dataSpace), &slice, &clump, 6);
    EXPECT_EQ(result, reinterpret_cast<char*>(&dataSpace) + 7);
}

// Calls program code, and adds values that the C compiler keeps in registers across the call.
static __attribute__((noinline)) double CallWithLiveRegisters(int (*called)(int, int, int, int, int, int, int, int), double x, int y)
{
    // With x and y equal to 1, the doubles add up to 15 and the integers to 8. The call gives
    // 1321, so the sum is 1344 unless a register was lost.
    double a = x * 3, b = x * 5, c = x * 7;
    int d = y * 3, e = y * 5;
    int result = called(1, 20, 3, 4, 5, 6, 7, 300);
    return a + b + c + d + e + result;
}

TEST_F(ClumpCode, StandardEntryAndExitKeepTheCallersRegisters)
{
    LoadedCode code(Load("called"));
    ASSERT_EQ(code.Patch(), 0);
    auto called = reinterpret_cast<int (*)(int, int, int, int, int, int, int, int)>(code.Routine("Called"));
    EXPECT_EQ(CallWithLiveRegisters(called, 1.0, 1), 15 + 8 + (1 + 1000 + 20 + 300));
}

static __attribute__((noinline)) int EnterWithLiveRegisters(void* routine, int x)
{
    const int a = x * 3, b = x * 5, c = x * 7;
    int32_t slice = 1;
    QElement clump{};
    EXPECT_EQ(EnterClumpCode(routine, nullptr, &slice, &clump, 0), nullptr);
    return a + b + c;
}

TEST_F(ClumpCode, SpoilsNoRegistersOfTheEngine)
{
    LoadedCode code(Load("called"));
    ASSERT_EQ(code.Patch(), 0);
    // Reading a volatile keeps the compiler from computing 3 + 5 + 7 beforehand, so the products
    // have to survive the call.
    volatile int one = 1;
    EXPECT_EQ(EnterWithLiveRegisters(code.Routine("Spoil"), one), 15);
}

TEST(ClumpCodeSupport, SavesAndRestoresFloatingPointRegisters)
{
    double kept[18], shown[18];
    // The compiler may hold its own values in these registers, so they are put back before the
    // first EXPECT_EQ runs.
    SaveFR14ToFR31(kept);
    double values[18];
    for (int i = 0; i < 18; i++)
        values[i] = i + 0.5;
    RestoreFR14ToFR31(values);
    SaveFR14ToFR31(shown);
    RestoreFR14ToFR31(kept);
    for (int i = 0; i < 18; i++)
        EXPECT_EQ(shown[i], values[i]) << "f" << 14 + i;
}

TEST(ClumpCodeSupport, AtomicRoutinesReturnWhatWasThere)
{
    int32_t word = 7;
    EXPECT_EQ(AtomicTestAndSet(&word), 7);
    EXPECT_EQ(AtomicClearWord(&word), 1);
    // The swap takes the expected value, the new value and the address. It reports success, not
    // the old word: 0 leaves the word at 0, and 1 means that 9 was stored.
    EXPECT_EQ(AtomicCompareAndSwap32(1, 9, &word), 0);
    EXPECT_EQ(AtomicCompareAndSwap32(0, 9, &word), 1);
    EXPECT_EQ(word, 9);
}

TEST(ClumpCodeSupport, ConvertsDoublesToUnsignedWords)
{
    // Halves go to the even neighbour, so 2.5 gives 2 and 3.5 gives 4. Negative values end at 0,
    // while NaN and values too large give the highest word.
    struct { double value; uint32_t expected; } cases[] = {
        {-0.5, 0}, {-1e300, 0}, {0.0, 0}, {2.5, 2}, {3.5, 4}, {2147483647.0, 2147483647u}, {2147483647.6, 2147483648u}, {2147483648.0, 2147483648u},
        {3000000000.0, 3000000000u}, {4294967295.0, 4294967295u}, {4294967296.0, 0xFFFFFFFF}, {INFINITY, 0xFFFFFFFF}, {NAN, 0xFFFFFFFF},
    };
    for (auto [value, expected] : cases)
        EXPECT_EQ(PPCAsmF64ToU32(value), expected) << value;
}
