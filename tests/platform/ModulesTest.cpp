#include "platform/Modules.h"
#include "platform/FileSystem.h"
#include "platform/Tasks.h"
#include "support/Places.h"
#include <csignal>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <link.h>

static void Install(const char* module, const char* folder)
{
    const std::string target = RootFolder() + folder;
    std::filesystem::create_directories(target);
    std::filesystem::copy(std::string(TEST_MODULES "/") + module, target);
}

template <class Routine> static Routine* Find(const char* name)
{
    char* address = nullptr;
    return symFindByName(sysSymTbl, name, &address, nullptr) == 0 ? reinterpret_cast<Routine*>(address) : nullptr;
}

TEST(Modules, ExportTheirSymbolsUntilTheyAreFreed)
{
    Install("first.out", "/c/fq-rt/system");
    Install("second.out", "/c/libraries");
    EXPECT_EQ(VxLoadLibraryFromPath("none.out", 8), nullptr);
    EXPECT_EQ(errnoGet(), 0x8002);
    EXPECT_EQ(VxLoadLibraryFromPath("/c", 8), nullptr);

    MODULE_ID first = VxLoadLibraryFromPath("first.out", 8);
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(Find<int(int)>("TestSum")(10), 11);
    MODULE_ID second = VxLoadLibraryFromPath("/c/libraries/second.out", 8);
    ASSERT_NE(second, nullptr);
    EXPECT_EQ(Find<int(int)>("TestSum")(10), 12);
    EXPECT_EQ(Find<int()>("OnlyInFirst")(), 11);
    char* sum;
    ASSERT_EQ(moduleSymbolFind(first, "TestSum", &sum), 0);
    EXPECT_EQ(reinterpret_cast<int (*)(int)>(sum)(10), 11);
    EXPECT_EQ(moduleSymbolFind(second, "OnlyInFirst", &sum), -1);

    char* address;
    uint8_t type;
    ASSERT_EQ(symFindByName(sysSymTbl, "TestNumber", &address, &type), 0);
    EXPECT_EQ(type, kSymbolData);
    ASSERT_EQ(symFindByName(sysSymTbl, "OnlyInFirst", &address, &type), 0);
    EXPECT_EQ(type, kSymbolText);

    MODULE_INFO info;
    ASSERT_EQ(moduleInfoGet(first, &info), 0);
    EXPECT_STREQ(info.name, "first.out");
    EXPECT_STREQ(info.path, "/c/fq-rt/system");
    EXPECT_LT(static_cast<char*>(address) - static_cast<char*>(info.textAddress), ptrdiff_t(info.textSize));
    EXPECT_EQ(moduleFindByName("/c/libraries/second.out"), second);

    EXPECT_EQ(VxLoadLibraryFromPath("first.out", 8), first);
    EXPECT_EQ(VxFreeLibrary(first, 0), 0);
    EXPECT_NE(Find<int()>("OnlyInFirst"), nullptr);
    EXPECT_EQ(VxFreeLibrary(first, 0), 0);
    EXPECT_EQ(Find<int()>("OnlyInFirst"), nullptr);
    EXPECT_EQ(VxFreeLibrary(first, 0), -1);
    EXPECT_EQ(VxFreeLibrary(second, 0), 0);
}

extern "C" int ExportedByTheEngine() { return 5; }
extern "C" int RoutineOfTheEngine() { return 7; }

template <class Routine> static Routine* FindIn(MODULE_ID module, const char* name)
{
    char* address = nullptr;
    EXPECT_EQ(moduleSymbolFind(module, name, &address), 0) << name;
    return reinterpret_cast<Routine*>(address);
}

TEST(Modules, PreferTheirOwnNames)
{
    Install("first.out", "/c/fq-rt/system");
    Install("second.out", "/c/fq-rt/system");
    const MODULE_ID first = VxLoadLibraryFromPath("first.out", 8), second = VxLoadLibraryFromPath("second.out", 8);
    EXPECT_EQ(FindIn<int()>(first, "CallOwnRoutine")(), 6);
    EXPECT_EQ(FindIn<int()>(first, "CallTheEngine")(), 7);
    EXPECT_EQ(FindIn<int(int)>(second, "TestSum")(10), 12);
    for (const MODULE_ID module : {first, second})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

// Not even inline variables and variables of templates are shared, which C++ normally has only once in a program.
TEST(Modules, ShareNoVariables)
{
    Install("lasting.out", "/c/fq-rt/system");
    Install("renewed.out", "/c/fq-rt/system");
    const MODULE_ID old = VxLoadLibraryFromPath("lasting.out", 8), renewed = VxLoadLibraryFromPath("renewed.out", 8);
    EXPECT_EQ(FindIn<int(int)>(old, "TestSum")(10), 13);
    EXPECT_EQ(FindIn<int(int)>(renewed, "RenewedSum")(10), 14);
    for (const MODULE_ID module : {old, renewed})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

TEST(Modules, ReportWhyTheyCannotBeLoaded)
{
    static std::string reported;
    SetModuleReport([](const char* path, const char* reason, bool) { reported += path + std::string(": ") + reason + "\n"; });
    std::ofstream(RootFolder() + "/c/text.out") << "This is no library, but a text that is as long as one may be.";
    EXPECT_EQ(VxLoadLibraryFromPath("/c/text.out", 8), nullptr);
    EXPECT_EQ(errnoGet(), 0x8008);
    EXPECT_EQ(VxLoadLibraryFromPath("/c/none.out", 8), nullptr);
    EXPECT_EQ(reported, "/c/text.out: invalid ELF header\n");
    SetModuleReport(nullptr);
}

TEST(Modules, NoneIsTakenForAnEarlierOne)
{
    Install("lasting.out", "/c/fq-rt/system");
    Install("second.out", "/c/fq-rt/system");
    for (int i = 0; i < 3; i++)
        for (const auto& [name, sum] : {std::pair("lasting.out", 13), std::pair("second.out", 12)}) {
            const MODULE_ID module = VxLoadLibraryFromPath(name, 8);
            ASSERT_NE(module, nullptr);
            EXPECT_EQ(FindIn<int(int)>(module, "TestSum")(10), sum) << name;
            EXPECT_EQ(VxFreeLibrary(module, 0), 0);
        }
}

TEST(Modules, SurviveThatTheirFilesAreWrittenAnew)
{
    Install("first.out", "/c/fq-rt/system");
    const MODULE_ID first = VxLoadLibraryFromPath("first.out", 8);
    ASSERT_NE(first, nullptr);
    {
        std::ifstream second(TEST_MODULES "/second.out", std::ios::binary);
        std::ofstream(RootFolder() + "/c/fq-rt/system/first.out", std::ios::binary) << second.rdbuf();
    }
    EXPECT_EQ(FindIn<int()>(first, "OnlyInFirst")(), 11);
    const MODULE_ID second = VxLoadLibraryFromPath("first.out", 8);
    ASSERT_NE(second, first);
    EXPECT_EQ(FindIn<int(int)>(first, "TestSum")(10), 11);
    EXPECT_EQ(FindIn<int(int)>(second, "TestSum")(10), 12);
    for (const MODULE_ID module : {first, second})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

TEST(Modules, OneThatIsLoadedAgainStaysApartFromOthers)
{
    Install("first.out", "/c/fq-rt/system");
    Install("second.out", "/c/fq-rt/system");
    const MODULE_ID first = VxLoadLibraryFromPath("first.out", 8);
    EXPECT_EQ(VxLoadLibraryFromPath("first.out", 8), first);
    const MODULE_ID second = VxLoadLibraryFromPath("second.out", 8);
    EXPECT_NE(second, first);
    for (const MODULE_ID module : {first, first, second})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

TEST(Modules, TheEngineIsTheFirstOfThem)
{
    MODULE_ID modules[4];
    ASSERT_EQ(moduleIdListGet(modules, 4), 1);
    MODULE_INFO info;
    ASSERT_EQ(moduleInfoGet(modules[0], &info), 0);
    EXPECT_STREQ(info.path, "");
    EXPECT_EQ(moduleFindByName(info.name), modules[0]);
    const uintptr_t routine = reinterpret_cast<uintptr_t>(ExportedByTheEngine);
    EXPECT_LT(routine - reinterpret_cast<uintptr_t>(info.textAddress), info.textSize);
    EXPECT_EQ(Find<int()>("ExportedByTheEngine"), ExportedByTheEngine);
    EXPECT_NE(Find<void()>("WideCharToMultiByte"), nullptr);
    EXPECT_EQ(Find<void()>("NobodyHasThis"), nullptr);
    EXPECT_EQ(VxFreeLibrary(modules[0], 0), -1);
}

TEST(Modules, StartupLibrariesAreLoadedByName)
{
    LoadStartupLibraries();
    Install("second.out", "/c/fq-rt/startup");
    Install("first.out", "/c/fq-rt/startup");
    LoadStartupLibraries();
    EXPECT_EQ(Find<int(int)>("TestSum")(0), 2);
    EXPECT_NE(moduleFindByName("first.out"), nullptr);
}

TEST(Modules, AreLookedForInTheFoldersAddedLastFirst)
{
    Install("first.out", "/c/app");
    Install("first.out", "/c/app/data");
    AddLibraryFolder("/c/app/data");
    AddLibraryFolder("/c/app");
    AddLibraryFolder("/c/app/data");
    MODULE_ID module = VxLoadLibraryFromPath("first.out", 8);
    MODULE_INFO info;
    ASSERT_EQ(moduleInfoGet(module, &info), 0);
    EXPECT_STREQ(info.path, "/c/app/data");
    EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

// An undefined function isn't taken from a library that isn't linked: another maker's function may have the same name.
TEST(Modules, BringNoneThatTheyAreNotLinkedWith)
{
    static std::string reported;
    SetModuleReport([](const char* path, const char* text, bool isLoaded) { reported += std::string(path) + (isLoaded ? ": " : " fails: ") + text + "\n"; });
    Install("asks.out", "/c/drivers");
    Install("counts.out", "/c/fq-rt/system");
    EXPECT_EQ(VxLoadLibraryFromPath("/c/drivers/asks.out", 8), nullptr);
    EXPECT_EQ(moduleFindByName("counts.out"), nullptr);
    EXPECT_EQ(reported, "/c/drivers/asks.out fails: undefined symbol: Count. /c/fq-rt/system/counts.out has it: link the library to that one, or load that one first\n");
    reported.clear();
    const MODULE_ID counts = VxLoadLibraryFromPath("counts.out", 8), asks = VxLoadLibraryFromPath("/c/drivers/asks.out", 8);
    ASSERT_NE(asks, nullptr);
    EXPECT_EQ(reported, "/c/drivers/asks.out: it uses Count of counts.out, without being linked to that\n");
    EXPECT_EQ(FindIn<int()>(asks, "AskCounter")(), 1);
    for (const MODULE_ID module : {asks, counts})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
    SetModuleReport(nullptr);
}

// Links a library to another one. The other one's file name has to be among the library's texts already.
static void AddNeeded(const char* module, const std::string& other)
{
    const std::string file = RootFolder() + module;
    std::ifstream in(file, std::ios::binary);
    std::string bytes{std::istreambuf_iterator<char>(in), {}};
    const auto* const header = reinterpret_cast<const ElfW(Ehdr)*>(bytes.data());
    const auto* segment = reinterpret_cast<const ElfW(Phdr)*>(&bytes[header->e_phoff]);
    while (segment->p_type != PT_DYNAMIC)
        segment++;
    auto* entry = reinterpret_cast<ElfW(Dyn)*>(&bytes[segment->p_offset]);
    size_t texts = 0;
    for (; entry->d_tag != DT_NULL; entry++)  // behind the last entry, there is room for some more
        if (entry->d_tag == DT_STRTAB)
            texts = entry->d_un.d_ptr;
    const size_t name = bytes.find('\0' + other + '\0', texts);
    ASSERT_NE(name, std::string::npos);
    entry->d_tag = DT_NEEDED;
    entry->d_un.d_val = name + 1 - texts;
    std::ofstream(file, std::ios::binary) << bytes;
}

// Functions come from the libraries that a module is linked with, even if other modules or the engine have functions of the same name.
TEST(Modules, CallThoseThatTheyAreLinkedWith)
{
    for (const char* const module : {"first.out", "second.out", "renewed.out", "lasting.out", "sums.out"})
        Install(module, "/c/fq-rt/system");
    AddNeeded("/c/fq-rt/system/sums.out", "second.out");
    AddNeeded("/c/fq-rt/system/sums.out", "renewed.out");
    const MODULE_ID first = VxLoadLibraryFromPath("first.out", 8), lasting = VxLoadLibraryFromPath("lasting.out", 8);
    const MODULE_ID sums = VxLoadLibraryFromPath("sums.out", 8);
    ASSERT_NE(sums, nullptr);
    EXPECT_EQ(FindIn<int(int)>(sums, "SumOfHelper")(10), 12);
    EXPECT_EQ(FindIn<int()>(sums, "NumberOfHelper")(), 4);
    for (const MODULE_ID module : {first, lasting, sums})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
    EXPECT_EQ(moduleFindByName("second.out"), nullptr);
}

// An incomplete file, as it exists while it is being copied or when the disk was full.
TEST(Modules, AreRefusedUntilTheyAreWhole)
{
    Install("second.out", "/c/fq-rt/system");
    std::string file = RootFolder() + "/c/fq-rt/system/second.out";
    for (auto size = std::filesystem::file_size(file); size > 64; size -= std::min<uintmax_t>(size, 97)) {
        std::filesystem::resize_file(file, size - 1);
        EXPECT_EQ(VxLoadLibraryFromPath("second.out", 8), nullptr) << size;
    }
    Install("first.out", "/c/fq-rt/system");
    file = RootFolder() + "/c/fq-rt/system/first.out";
    const auto size = std::filesystem::file_size(file);
    std::filesystem::resize_file(file, size / 2);
    std::filesystem::resize_file(file, size);  // fills up the file with zeros
    EXPECT_EQ(VxLoadLibraryFromPath("first.out", 8), nullptr) << "a file that was cut off was loaded";
}

TEST(Modules, BringThoseThatTheyAreLinkedWith)
{
    Install("asks.out", "/c/fq-rt/startup");
    Install("counts.out", "/c/fq-rt/startup");
    AddNeeded("/c/fq-rt/startup/asks.out", "counts.out");
    LoadStartupLibraries();
    const MODULE_ID asks = moduleFindByName("asks.out");
    ASSERT_NE(asks, nullptr);
    EXPECT_EQ(FindIn<int()>(asks, "AskCounter")(), 1);
    const MODULE_ID counts = moduleFindByName("counts.out");
    EXPECT_EQ(FindIn<int()>(counts, "Count")(), 2) << "both modules must share one counter";
    for (const MODULE_ID module : {asks, counts})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

TEST(Modules, ThatMissEachOtherAreNotLoaded)
{
    Install("asks.out", "/c/fq-rt/system");
    Install("answers.out", "/c/fq-rt/system");
    EXPECT_EQ(VxLoadLibraryFromPath("asks.out", 8), nullptr);
    EXPECT_EQ(moduleFindByName("answers.out"), nullptr);
}

TEST(Modules, ANameStandsForTheOneThatIsLoaded)
{
    Install("counts.out", "/c/fq-rt/system");
    Install("counts.out", "/c/fq-rt/startup");
    LoadStartupLibraries();
    const MODULE_ID counts = moduleFindByName("counts.out");
    ASSERT_NE(counts, nullptr);
    EXPECT_EQ(VxLoadLibraryFromPath("counts.out", 8), counts);
    EXPECT_EQ(VxFreeLibrary(counts, 0), 0);
}

TEST(Modules, StayInMemoryIfTheirThreadsMayGoOn)
{
    for (const char* const module : {"beats.out", "counts.out"})
        Install(module, "/c/libraries");
    AddNeeded("/c/libraries/beats.out", "counts.out");
    AddLibraryFolder("/c/libraries");
    const MODULE_ID beats = VxLoadLibraryFromPath("beats.out", 8);
    ASSERT_NE(beats, nullptr);
    ASSERT_EQ(FindIn<int()>(beats, "StartBeats")(), 0);
    const auto count = FindIn<int()>(beats, "Beats");
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(VxFreeLibrary(beats, 0), 0);
        for (const int before = count(); count() == before;)
            taskDelay(1);
        EXPECT_EQ(VxFreeLibrary(beats, 0), -1) << "it was released already";
        for (const char* const name : {"beats.out", "counts.out"})
            EXPECT_EQ(moduleFindByName(name), nullptr) << name;
        EXPECT_EQ(VxLoadLibraryFromPath("beats.out", 8), beats);
        EXPECT_NE(moduleFindByName("counts.out"), nullptr);
    }
    EXPECT_EQ(VxFreeLibrary(beats, 0), 0);
    Install("second.out", "/c/newer");
    std::filesystem::rename(RootFolder() + "/c/newer/second.out", RootFolder() + "/c/newer/beats.out");
    AddLibraryFolder("/c/newer");
    const MODULE_ID newer = VxLoadLibraryFromPath("beats.out", 8);
    EXPECT_EQ(FindIn<int(int)>(newer, "TestSum")(10), 12) << "the former version was taken";
    EXPECT_EQ(VxFreeLibrary(newer, 0), 0);
}

TEST(Modules, StayInMemoryIfOnlyTheirUserEndsTheirThreads)
{
    Install("works.out", "/c/libraries");
    const MODULE_ID works = VxLoadLibraryFromPath("/c/libraries/works.out", 8);
    ASSERT_NE(works, nullptr);
    FindIn<int()>(works, "StartBeats")();
    const auto count = FindIn<int()>(works, "Beats");
    EXPECT_EQ(VxFreeLibrary(works, 0), 0);
    for (const int before = count(); count() == before;)
        taskDelay(1);
    VxLoadLibraryFromPath("/c/libraries/works.out", 8);
    FindIn<void()>(works, "StopBeats")();
}

TEST(Modules, AreTheSameAgainIfThreadsKeepValuesOrWaitForWork)
{
    for (const char* const name : {"words.out", "notes.out", "crews.out"})
        Install(name, "/c/fq-rt/system");
    AddNeeded("/c/fq-rt/system/crews.out", "libgomp.so.1");
    for (const char* const name : {"words.out", "notes.out", "crews.out"})
        for (int i = 1; i <= 3; i++) {
            const MODULE_ID module = VxLoadLibraryFromPath(name, 8);
            ASSERT_NE(module, nullptr) << name;
            EXPECT_EQ(FindIn<int()>(module, "Count")(), i) << name;
            EXPECT_EQ(VxFreeLibrary(module, 0), 0);
        }
}

TEST(Modules, StayInMemoryWhileTheyHandleSignals)
{
    Install("parts.out", "/c/libraries");
    int ends = 0;
    for (const bool isHandled : {true, false}) {
        const MODULE_ID parts = VxLoadLibraryFromPath("/c/libraries/parts.out", 8);
        ASSERT_NE(parts, nullptr);
        FindIn<void(int*)>(parts, "CountEndIn")(&ends);
        std::signal(SIGUSR1, isHandled ? FindIn<void(int)>(parts, "CountEndIn") : SIG_DFL);  // the test sends no signal
        EXPECT_EQ(VxFreeLibrary(parts, 0), 0);
        EXPECT_EQ(ends, isHandled ? 0 : 1);
    }
}

// The program that uses the former version goes on with that.
TEST(Modules, CallTheNewVersionsOfThoseThatTheyAreLinkedWith)
{
    for (const char* const module : {"first.out", "second.out", "renewed.out", "sums.out"})
        Install(module, "/c/fq-rt/system");
    AddNeeded("/c/fq-rt/system/sums.out", "second.out");
    AddNeeded("/c/fq-rt/system/sums.out", "renewed.out");
    const MODULE_ID former = VxLoadLibraryFromPath("sums.out", 8);
    const std::string system = RootFolder() + "/c/fq-rt/system";
    std::filesystem::rename(system + "/first.out", system + "/second.out");
    const MODULE_ID present = VxLoadLibraryFromPath("sums.out", 8);
    for (const auto& [sums, sum] : {std::pair(former, 12), std::pair(present, 11)}) {
        ASSERT_NE(sums, nullptr);
        EXPECT_EQ(FindIn<int(int)>(sums, "SumOfHelper")(10), sum);
        EXPECT_EQ(FindIn<int(int)>(sums, "TestSum")(10), sum) << "a program may also call the helper itself";
    }
    for (const MODULE_ID module : {former, present})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
}

TEST(Modules, AreUnloadedIfThatEndsTheirThreads)
{
    Install("rests.out", "/c/libraries");
    const MODULE_ID rests = VxLoadLibraryFromPath("/c/libraries/rests.out", 8);
    ASSERT_NE(rests, nullptr);
    int ends = 0;
    ASSERT_EQ(FindIn<int(int*)>(rests, "StartBeats")(&ends), 0);
    EXPECT_EQ(VxFreeLibrary(rests, 0), 0);
    EXPECT_EQ(ends, 1);
}

TEST(Modules, StayInMemoryIfThreadsOfOthersMayCallThem)
{
    for (const char* const module : {"hears.out", "parts.out", "beats.out", "counts.out"})
        Install(module, "/c/libraries");
    AddNeeded("/c/libraries/hears.out", "beats.out");
    AddNeeded("/c/libraries/parts.out", "beats.out");
    AddNeeded("/c/libraries/beats.out", "counts.out");
    AddLibraryFolder("/c/libraries");
    const MODULE_ID hears = VxLoadLibraryFromPath("hears.out", 8), parts = VxLoadLibraryFromPath("parts.out", 8);
    ASSERT_NE(hears, nullptr);
    ASSERT_NE(parts, nullptr);
    const auto hear = FindIn<int()>(hears, "Hear");
    int ends = 0;
    FindIn<void(int*)>(parts, "CountEndIn")(&ends);
    for (const MODULE_ID module : {hears, parts})
        EXPECT_EQ(VxFreeLibrary(module, 0), 0);
    EXPECT_EQ(hear(), 7);
    EXPECT_EQ(ends, 1) << "its clean-up function may end the calls, so it has to run";
}
