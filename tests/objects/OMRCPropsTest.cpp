/*
 * Tests how the properties of a class find and call procedures in an external library. Init or
 * SetLibraryName gives the library, the table of names says which procedure belongs to which hook,
 * and a hook looks for its procedure when it is resolved or called. External code must be
 * initialized and the test module installed first.
 */
#include "objects/OMRCProps.h"
#include "external/Installed.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include <thread>

static OMRCProcNames Names()
{
    OMRCProcNames names;
    names[kProcCompareUserData] = "DriverAnswer";
    names[kProcOpen] = "Missing";
    return names;
}

TEST(OMRCProps, CallsTheProceduresOfTheLibrary)
{
    const SettingsServices services;
    DebugLines lines;
    ASSERT_EQ(InitExtCode(), kNoErr);
    InstallModule("driver.out", "/c/drivers");
    const PathRef folder("/c/drivers", PathRef::kStringUnix);
    OMRCGenTypeProps props;
    void* address = nullptr;
    bool flag = false;
    props.Init("", folder, Names(), 1, {});
    EXPECT_EQ(props.Hook(kProcCompareUserData).Resolve(&address), kNotFoundErr);
    props.Init("none.out", folder, Names(), 1, {});
    EXPECT_EQ(props.Hook(kProcCompareUserData).Resolve(&address), kNotFoundErr);
    EXPECT_EQ(props.Hook(kProcClose).Resolve(&address), kNoErr);  // no such procedure is set, which is no error
    EXPECT_EQ(address, nullptr);

    // The same properties have just failed to find a library. A new name must make them search
    // again instead of repeating the old error.
    props.SetLibraryName("driver.out");
    EXPECT_EQ(props.GetLibraryPathName(), "/c/drivers/driver.out");
    std::string name;
    EXPECT_EQ(PathToUnixNameString(&folder, &name), kNoErr);
    EXPECT_EQ(name, "c/drivers");
    const OMRCHook& hook = props.Hook(kProcCompareUserData);
    EXPECT_EQ(hook.Call(&props, &flag, nullptr, nullptr, nullptr, &flag), kNoErr);
    EXPECT_FALSE(flag);
    // Call returns what the procedure itself answers: 77 with the flag set for these arguments,
    // but 0 with the flag still false for those above.
    EXPECT_EQ(hook.Call(&props, &props, &flag, nullptr, nullptr, &flag), 77);
    EXPECT_TRUE(flag);
    // The library is there but has no procedure of this name, which gives a different error from a
    // missing library.
    EXPECT_EQ(props.Hook(kProcOpen).Resolve(&address), kResourceNotFoundErr);
}

TEST(OMRCProps, ThreadsFindOneLibrary)
{
    const SettingsServices services;
    ASSERT_EQ(InitExtCode(), kNoErr);
    InstallModule("driver.out", "/c/drivers");
    const PathRef folder("/c/drivers", PathRef::kStringUnix);
    for (int32_t round = 0; round < 20; round++) {
        // New properties in each round, so that the threads compete for the first search each
        // time. Later calls could use what was already found.
        OMRCGenTypeProps props;
        props.Init("driver.out", folder, Names(), 1, {});
        std::vector<std::thread> threads;
        for (int32_t i = 0; i < 6; i++)
            threads.emplace_back([&] {
                bool flag = false;
                EXPECT_EQ(props.Hook(kProcCompareUserData).Call(&props, &props, &flag, nullptr, nullptr, &flag), 77);
            });
        for (std::thread& thread : threads)
            thread.join();
    }
}

// A library's name may begin with a dot that the file in the folder of the system's libraries doesn't have.
TEST(OMRCProps, TriesNamesWithoutTheirDot)
{
    const SettingsServices services;
    ASSERT_EQ(InitExtCode(), kNoErr);
    InstallModule("driver.out");
    OMRCGenTypeProps props;
    props.SetLibraryName(".driver.out");
    ExtLib_t* library = nullptr;
    EXPECT_EQ(props.GetLibraryExtLib(&library), kNoErr);
    EXPECT_NE(library, nullptr);
}

TEST(OMRCProps, ClassesTakeOverMissingNames)
{
    OMRCProcNames names, defaults = Names();
    names[kProcOpen] = "Own";
    MergeProcNames(names, defaults);
    EXPECT_EQ(names[kProcOpen], "Own");
    EXPECT_EQ(names[kProcCompareUserData], "DriverAnswer");
    DebugLines lines;
    EXPECT_EQ(ProcNameAt(std::as_const(names), kProcSelections), "");
    // The variant for writing has to return a reference even if the selection has no entry, and
    // falls back to the first one.
    EXPECT_EQ(&ProcNameAt(names, kProcSelections), &names[0]);
    EXPECT_EQ(ProcSelectionForPropFunction(5), kProcPropGet);
    EXPECT_EQ(ProcSelectionForFunction(6), kProcCompareUserData);
    EXPECT_EQ(ProcSelectionForFunction(14), kProcLeafClassForTag);
    // Five calls were made since lines was declared, so at least one of them reports nothing.
    EXPECT_EQ(lines.Take().size(), 4u);
}
