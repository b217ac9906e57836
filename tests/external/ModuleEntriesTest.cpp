/*
 * Tests ModuleEntries, which loads a module on first use and fills a struct of function pointers
 * from a table of names and offsets. Get either gives the struct or returns nullptr with an error,
 * and Unload ends the use, after which Get can load again. CallModule turns an exception from a
 * module into a given value.
 */
#include "external/ModuleEntries.h"
#include "external/Installed.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include <stdexcept>
#include <thread>

namespace {

struct Numbers {
    int (*number)();
    int (*extra)();
};
// The entries have another order than the members.
constexpr ModuleEntry kNeedsBoth[] = {{offsetof(Numbers, extra), "OnlyInFirst"}, {offsetof(Numbers, number), "TestNumber"}};
// second.out has no OnlyInFirst, so this table accepts it with extra left null, while kNeedsBoth
// rejects it.
constexpr ModuleEntry kNeedsOne[] = {{offsetof(Numbers, extra), "OnlyInFirst", kOptionalEntry}, {offsetof(Numbers, number), "TestNumber"}};

bool IsLoaded(const char* file) { return moduleFindByName(file) != nullptr; }

TEST(ModuleEntries, TakesAModuleWhole)
{
    SettingsServices services;
    DebugLines lines;
    ModuleEntries<Numbers> first("first", kNeedsBoth), second("second", kNeedsBoth), part("second.out", kNeedsOne);
    MgErr err = kNoErr;
    EXPECT_EQ(first.Get(&err), nullptr);
    EXPECT_EQ(err, kNotFoundErr);
    InstallModule("first.out");
    InstallModule("second.out");
    ASSERT_NE(first.Get(&err), nullptr);  // now the module is installed
    EXPECT_EQ(err, kNoErr);
    EXPECT_EQ(first.Get()->extra(), 11);

    // The second module lacks a name that the first one has.
    (void)lines.Take();
    EXPECT_EQ(second.Get(&err), nullptr);
    EXPECT_EQ(err, kResourceNotFoundErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDWarn, "Load Error: the module second has no function OnlyInFirst"}}));
    // A module that lacks a required name must not stay loaded after the failure.
    EXPECT_FALSE(IsLoaded("second.out"));
    ASSERT_NE(part.Get(), nullptr);
    EXPECT_EQ(part.Get()->number(), 2);
    EXPECT_EQ(part.Get()->extra, nullptr);

    part.Unload();
    // A second unload must do no harm.
    part.Unload();
    EXPECT_EQ(part.GetIfLoaded(), nullptr);
    EXPECT_FALSE(IsLoaded("second.out"));
    EXPECT_NE(part.Get(), nullptr);
    part.Unload();
    first.Unload();
}

TEST(ModuleEntries, StartsAModuleOnceWhoeverAsks)
{
    SettingsServices services;
    InstallModule("first.out");
    static int starts;
    static MgErr answer;
    starts = 0;
    answer = kFailureErr;
    // The last argument runs once the entries are filled. Any result but kNoErr makes Get fail and
    // unloads the module.
    ModuleEntries<Numbers> module("first", kNeedsBoth, [](const Numbers&) { return starts++, answer; });
    MgErr err = kNoErr;
    EXPECT_EQ(module.Get(&err), nullptr);
    EXPECT_EQ(err, kFailureErr);
    EXPECT_FALSE(IsLoaded("first.out"));
    answer = kNoErr;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; i++)
        threads.emplace_back([&] { EXPECT_EQ(module.Get()->number(), 1); });
    for (std::thread& thread : threads)
        thread.join();
    // One start failed and one succeeded. The four threads share the successful one, so more than
    // 2 would mean that they raced.
    EXPECT_EQ(starts, 2);
    module.Unload();
}

TEST(ModuleEntries, KeepsWhatModulesThrow)
{
    EXPECT_EQ(CallModule([] { return 5; }, 7), 5);
    EXPECT_EQ(CallModule([]() -> int { throw std::runtime_error("module"); }, 7), 7);
}

}  // namespace
