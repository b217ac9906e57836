/*
 * Loads modules by name, by path and from the resource folder, and looks up their routines. Find
 * wraps LoadExternalFunc and gives back a typed pointer to call, so a number such as 1 or 2 tells
 * which library answered. The engine itself can be opened by name too, but only after InitExtCode,
 * and its handle gJQHandle also finds routines of loaded libraries.
 */
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "platform/Tasks.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"

namespace {

template <class Routine> Routine* Find(const char* name, ExtLib_t* library, MgErr expected = kNoErr)
{
    // Starts as an address that isn't null, so a failed search must clear it to give the nullptr
    // that callers expect.
    void* function = &function;
    EXPECT_EQ(LoadExternalFunc(name, &library, &function), expected) << name;
    return reinterpret_cast<Routine*>(function);
}

TEST(ExtCode, LoadsLibrariesByNameAndByPath)
{
    SettingsServices services;
    DebugLines lines;
    InstallModule("first.out");
    InstallModule("second.out", "/c/libraries");
    ASSERT_EQ(InitExtCode(), kNoErr);
    ExtLib_t *first, *second, *none;
    LStrHandle errorText;
    ASSERT_EQ(LoadExternalLib("first.out", &first, &errorText), kNoErr);
    EXPECT_EQ(errorText, nullptr);
    PathRef path("/c/libraries/second.out", PathRef::kStringUnix);
    ASSERT_EQ(LoadExternalLib(&path, &second), kNoErr);
    EXPECT_EQ(LoadExternalLib("none.out", &none), kNotFoundErr);
    EXPECT_EQ(none, nullptr);
    EXPECT_EQ(LoadExternalLib(ConstPath(nullptr), &none), kArgErr);

    // Both libraries export this name. Each search finds the routine of its own library.
    EXPECT_EQ(Find<int()>("TestNumber", first)(), 1);
    EXPECT_EQ(Find<int()>("TestNumber", second)(), 2);
    EXPECT_EQ(Find<int()>("OnlyInFirst", gJQHandle)(), 11);
    EXPECT_TRUE(lines.Take().empty());
    EXPECT_EQ(Find<int()>("OnlyInFirst", second, kResourceNotFoundErr), nullptr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "Load Error: 32770"}}));
    EXPECT_EQ(Find<int()>("TestNumber", nullptr, kResourceNotFoundErr), nullptr);

    SetMayUnloadProc([] { return false; });
    UnloadExternalLib(first);
    // The refused unload leaves first loaded and its handle usable, which is why it can be
    // unloaded again below.
    EXPECT_EQ(Find<int()>("OnlyInFirst", gJQHandle)(), 11);
    SetMayUnloadProc(nullptr);
    UnloadExternalLib(first);
    EXPECT_EQ(Find<int()>("OnlyInFirst", gJQHandle, kResourceNotFoundErr), nullptr);
    UnloadExternalLib(second);
    UnloadExternalLib(nullptr);
}

// C linkage keeps the name unmangled, so that it can be looked up as written.
extern "C" int ExportedByTheEngine() { return 5; }

TEST(ExtCode, KnowsTheEngineItself)
{
    SettingsServices services;
    DebugLines lines;
    ExtLib_t* engine;
    EXPECT_EQ(LoadExternalLib("Quormex", &engine), kNotSupportedErr);
    EXPECT_EQ(lines.Take(), (std::vector<DebugLine>{{kDPrintf, "Can't open program handle \"Quormex\""}}));
    ASSERT_EQ(InitExtCode(), kNoErr);
    ASSERT_EQ(LoadExternalLib("Quormex", &engine), kNoErr);
    EXPECT_EQ(engine, gJQHandle);
    EXPECT_EQ(Find<int()>("ExportedByTheEngine", engine)(), 5);
    UnloadExternalLib(engine);
    EXPECT_TRUE(lines.Take().empty());
}

TEST(ExtCode, LoadsFromTheResourceFolderOnlyWhatLiesThere)
{
    SettingsServices services;
    InstallModule("first.out");
    InstallModule("second.out", "/c/libraries");
    ExtLib_t* library;
    // These names lead out of the folder or name no file, and are refused as arguments even where
    // the file exists. A plain name whose file lies elsewhere is merely not found.
    for (const char* name : {"../../libraries/second.out", "/c/libraries/second.out", "..", ""})
        EXPECT_EQ(LoadExternalLibFromResDir(name, &library), kArgErr) << name;
    EXPECT_EQ(LoadExternalLibFromResDir("second.out", &library), kNotFoundErr);
    ASSERT_EQ(LoadExternalLibFromResDir("first.out", &library), kNoErr);
    UnloadExternalLib(library);
}

}  // namespace
