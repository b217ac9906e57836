/*
 * Registers small modules of three routines each and checks the lookup from index to routine and
 * back, and the replacement of a module. Registrations outlast a test, so each test takes
 * categories of its own and registers static objects; the last test registers nothing and can use
 * a local module.
 */
#include "gencode/CallbackModule.h"
#include "support/DebugLines.h"
#include <gtest/gtest.h>

namespace {

int First() { return 1; }
int Second() { return 2; }
// The gap at number 1 is a valid index: it resolves with 0 to NonExistantRoutine, while number 3,
// past the end, gives the same routine but returns 1.
const RTRoutine kRoutines[] = {First, NonExistantRoutine, Second};

template <short category> class Callbacks : public gencode::CallbackModule_T<Callbacks<category>, category, 3> {
public:
    Callbacks() : gencode::CallbackModule_T<Callbacks<category>, category, 3>(kRoutines) {}
    static constexpr const char* M_name = "Callbacks";
};

}  // namespace

TEST(GencodeCallbacksRegistry, ResolvesIndicesOfRegisteredModulesOnly)
{
    static Callbacks<-3> negative;  // static, as modules stay registered
    ASSERT_EQ(RegisterAllGencodeCallbacks(), 0);
    ASSERT_EQ(RegisterCallbackModule(&negative), 0);

    struct { short category, number; RTRoutine routine; int32_t result; } cases[] = {
        {-3, 0, First, 0},
        {-3, 2, Second, 0},
        {-3, 1, NonExistantRoutine, 0},
        {-3, 3, NonExistantRoutine, 1},
        {-3, -32768, NonExistantRoutine, 1},
        {2, 7, NonExistantRoutine, 0},
        {33, 0, NonExistantRoutine, 1},
        {0, 0, NonExistantRoutine, 1},
    };
    for (const auto& c : cases) {
        RTIdx index = MakeRTIdx(c.category, c.number);
        void* routine = nullptr;
        EXPECT_EQ(ResolveRTIndex(&index, &routine), c.result) << c.category << ", " << c.number;
        EXPECT_EQ(routine, reinterpret_cast<void*>(c.routine)) << c.category << ", " << c.number;
    }
}

TEST(GencodeCallbacksRegistry, FindsTheLowestIndexOfARoutine)
{
    static Callbacks<-5> low;
    static Callbacks<-4> high;
    // The higher category is registered first, so that the order of registration can't produce the
    // expected -5. Registering Second under a still lower category anywhere in this program would
    // break the test.
    RegisterCallbackModule(&high);
    RegisterCallbackModule(&low);
    EXPECT_EQ(FindRTIndexOfRoutine(Second), MakeRTIdx(-5, 2));
    EXPECT_EQ(FindRTIndexOfRoutine([] { return 3; }), kInvalidRTIdx);
}

TEST(GencodeCallbacksRegistry, LaterModuleReplacesTheEarlier)
{
    static Callbacks<52> first, second;
    RegisterCallbackModule(&first);
    DebugLines lines;
    // Both objects have category 52, so the second takes the place of the first and the message
    // names the category and M_name.
    RegisterCallbackModule(&second);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{0, "Replaced callbacks for category ID 52 (Callbacks)"}}));
}

TEST(CallbackModule, HasNoNamesToFind)
{
    Callbacks<53> module;
    EXPECT_EQ(module.FindCallbackByName(""), -1);
    EXPECT_EQ(module.FindCallbackByNameWithinRange("First", 0, 100), -1);
    EXPECT_EQ(module.GetCallbackArgCount(0), -1);
}
