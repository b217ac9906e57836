// Programs call outside libraries that were written for a site, and that do all that such libraries may do.
#include "engine/support/RunningEngine.h"
#include "instruments/visa/VisaReferences.h"
#include "links/external/CINLinkObj.h"
#include "server/refs/KQRef.h"
#include "support/Program.h"
#include "support/TimeLimit.h"
#include "exec/cleanup/CleanupTable.h"
#include "external/ExtCode.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "services/strings/RefinedNumbers.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include <cfenv>
#include <cmath>
#include <cstring>
#include <fstream>

namespace {

// Runs the engine within the test's process and drives the unit outside.kq, which calls a function
// of a library by path and name. A test sets the inputs with Call, which returns when the unit has
// ended, and then reads the outputs, which stay until the next run.
class SiteLibraries : public RunningEngine {
protected:
    using RunningEngine::RunningEngine;
    // The values are the numbers of the unit's terminals, so their order must match outside.kq.
    // The same numbers serve as indexes of the parameters when a test calls a copy of that unit by
    // reference.
    enum Terminal : int32_t { kLibrary, kFunction, kNumber, kResult, kError, kQuotient, kNoCatch };

    void SetUp() override
    {
        // The base class comes first, as the library is put into its root folder and the unit is
        // loaded into its engine. TearDown goes the other way round and removes the unit while the
        // engine is still there.
        RunningEngine::SetUp();
        Install("site.out", "c");
        m_unit = Load("outside.kq");
    }
    void TearDown() override
    {
        RemoveUnit(m_unit);
        RunningEngine::TearDown();
    }
    // The folder is relative to the root that the engine sees: a module installed in "c" has the
    // path /c/site.out for programs.
    static void Install(const std::string& module, const std::string& folder)
    {
        const std::filesystem::path place = std::filesystem::path(RootFolder()) / folder;
        std::filesystem::create_directories(place);
        // Without the option, copy_file would fail where a module of that name is already in the
        // folder.
        std::filesystem::copy_file(std::string(TEST_MODULES) + "/" + module, place / module, std::filesystem::copy_options::overwrite_existing);
    }

    // Sets the library, the function and the number, but not kNoCatch, which keeps its value from
    // one call to the next.
    void Call(const std::string& function, int32_t number, const std::string& library = "/c/site.out")
    {
        const AutoDSHandle<LStrHandle> path(NewLStrFromStdString(library)), name(NewLStrFromStdString(function));
        Set<LStrHandle>(m_unit, kLibrary, path);
        Set<LStrHandle>(m_unit, kFunction, name);
        Set(m_unit, kNumber, number);
        RunToEnd(m_unit);
    }
    int32_t Result() { return Get(m_unit, kResult); }
    int32_t Error() { return Get(m_unit, kError); }

    Gexon* m_unit = nullptr;
};

}  // namespace

TEST_F(SiteLibraries, WhatTheyThrowIsAnErrorOfTheCall)
{
    // The function throws for odd numbers and returns 100 more than the number for even ones. So 3
    // gives the error, the result 0 and the quotient 1/3, and 4 gives no error, 104 and 0.25. The
    // quotient has to be there in both cases. Starting at 1 keeps zero out of the division.
    for (int32_t number = 1; number < 20; number++) {
        Call("Throw", number);
        EXPECT_EQ(Error(), number % 2 ? int32_t(kExternalExceptionErr) : kNoErr) << number;
        EXPECT_EQ(Result(), number % 2 ? 0 : 100 + number);
        EXPECT_EQ(Get<double>(m_unit, kQuotient), 1. / number) << "the program didn't continue after the exception";
    }
    // This stays set for both calls below. The first must end in some error, and the second shows
    // that nothing of it is left over for the next run.
    Set(m_unit, kNoCatch, 1);
    Call("Throw", 1);
    EXPECT_NE(Error(), kNoErr);
    Call("Throw", 2);
    EXPECT_EQ(Error(), kNoErr) << "the clump still counts as being in external code";
    EXPECT_EQ(Result(), 102);
}

// The library holds the dynamic linker's lock while it starts, so what the engine does for its threads must not need that lock.
TEST_F(SiteLibraries, MayWaitForTheirThreadsWhileTheyStart)
{
    // If the library and its thread waited for each other, the call below would not return, and
    // the test would hang instead of failing.
    const TimeLimit limit;
    Install("hasty.out", "c");
    Call("AnswerIfItHasCalled", 7, "/c/hasty.out");
    EXPECT_EQ(Result(), 7);
}

// Programs call the code of such nodes by the node's own table.
TEST_F(SiteLibraries, WhatCodeOfNodesThrowsAndSetsEndsWithTheCall)
{
    Install("site.out", "c/fq-rt/system");
    MgErr err = kNoErr;
    const LinkIdentity identity(QualifiedName("site"), GetMyComputerJQContext(), nullptr);
    // The 15 is the length of the text before it, without its final zero.
    CINLinkObj* const node = CreateCINLinkObjFromCode(&err, identity, nullptr, "site.out has it", 15);
    ASSERT_TRUE(node) << err << Lines();
    Gexon* const unit = Load("nodes.kq");
    // The address fits a terminal of 32 bits because the engine is a 32-bit program.
    Set(unit, 0, uint32_t(uintptr_t(node->Code())));
    Set(unit, 1, 19);
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, 2), 10);
    // 9.5 is half of the 19 given above. This and the quotient 1/19 are compared exactly, so even
    // a last bit that was rounded otherwise would show.
    EXPECT_EQ(Get<double>(unit, 3), 9.5) << "the program didn't continue after the external code";
    EXPECT_EQ(Get<double>(unit, 4), 1. / 19);
    EXPECT_EQ(Get<double>(unit, 5), INFINITY);
    // The unit has the address of the node's code, so it goes before the node does.
    RemoveUnit(unit);
    EXPECT_EQ(node->RemoveNoRecurse(), kNoErr);
}

// The library opened the session, so only the library may close it.
TEST_F(SiteLibraries, KeepTheSessionsThatTheyShowToPrograms)
{
    Call("ShowSession", 777);
    // The program hands the refnum over as a number of 32 bits, which is the size of a pointer
    // here.
    auto* const refnum = reinterpret_cast<RefObject*>(Result());
    ASSERT_TRUE(refnum);
    uint32_t session = 0;
    EXPECT_EQ(VCookieToSesn(refnum, &session), kNoErr);
    EXPECT_EQ(session, 777u);
    // The run that got the refnum has ended by now. Had its end closed the refnum, the same one
    // couldn't come back for the session.
    Call("ShowSession", 777);
    EXPECT_EQ(reinterpret_cast<RefObject*>(Result()), refnum) << "the next run got another refnum";
    (void)VDisposeSesn(refnum);
}

TEST_F(SiteLibraries, AreReservedWhileTheirPathIsGiven)
{
    Install("meters.out", "c/libraries");
    Gexon* const unit = Load("visits.kq");
    const std::vector<std::string> paths = {"/c/libraries/meters.out", "/c/libraries/METERS.out", "/c/libraries/meters.*", "/c/libraries/nothing.out",
                                            "/c/libraries/meters.out", "/c/site.out", "/c/libraries/meters.out"};
    // An array of texts is a count followed by the handles. There is room for eight, and DSNewHClr
    // clears it, so the place after the seventh stays null.
    struct Texts { int32_t count; LStrHandle texts[8]; };
    auto** const given = reinterpret_cast<Texts**>(DSNewHClr(sizeof(Texts)));
    (*given)->count = int32_t(paths.size());
    std::ranges::transform(paths, (*given)->texts, NewLStrFromStdString);
    Set(unit, 0, given);
    RunToEnd(unit);
    // The seven digits match the seven paths in their order. The paths that lead to meters.out,
    // also in capitals or with a wildcard, give 1. The missing nothing.out and site.out give 9.
    EXPECT_EQ(Get(unit, 4), 1119191) << Lines();
    (void)GetStr1DTD().DeflateDatum(const_cast<Texts***>(&given), true);
    RemoveUnit(unit);
}

TEST_F(SiteLibraries, WriteOnlyWhereTheyMay)
{
    // These are the terminals of narrows.kq, and their order must match that unit.
    enum NarrowTerminal : int32_t { kOutside, kCalled, kText, kTextKind, kNumbers, kWrites, kReturned, kFailed, kDamage, kSum };
    // The padding puts the first number at offset 8, also where a compiler would align 64-bit
    // numbers to 4 bytes.
    struct Numbers { int32_t count, padding; int64_t numbers[3]; };
    constexpr int32_t kCText = 52, kPText = 53;
    auto** const numbers = reinterpret_cast<Numbers**>(DSNewHClr(sizeof(Numbers)));
    **numbers = {3, 0, {1, -1000, 0x500000007}};  // the last one loses what 32 bits don't hold
    Gexon* const unit = Load("narrows.kq");
    const AutoDSHandle<LStrHandle> path(NewLStrFromStdString("/c/site.out")), text(NewLStrFromStdString("pump"));
    Set<LStrHandle>(unit, kOutside, path);
    Set<LStrHandle>(unit, kText, text);
    Set(unit, kNumbers, numbers);
    // The numbers arrive as 1, -1000 and 7, since 0x500000007 loses its upper half, and their sum
    // is -992. Each write adds the first byte of the text: three times 'p' in the C form, twice
    // the length 4 in the Pascal form, which makes -984. The result fits the byte at index 4, the
    // final zero in one form and the last 'p' in the other. A fourth write goes beyond the three
    // numbers, so the damage is reported and the sum is 0.
    const struct { const char* function; int32_t kind, writes, result, damage; int64_t sum; } cases[] = {
        {"Raise", kCText, 3, 0, kNoErr, -992 + 3 * 'p'},
        {"Raise", kPText, 2, 'p', kNoErr, -992 + 2 * 4},
        {"Raise", kCText, 4, 0, kDamagedGuardErr, 0},
        {"Lengthen", kCText, 0, 's', kDamagedGuardErr, 0},
        {"Lengthen", kPText, 0, 's', kDamagedGuardErr, 0},
    };
    for (const auto& c : cases) {
        const AutoDSHandle<LStrHandle> function(NewLStrFromStdString(c.function));
        Set<LStrHandle>(unit, kCalled, function);
        Set(unit, kTextKind, c.kind);
        Set(unit, kWrites, c.writes);
        RunToEnd(unit);
        // Damage has a terminal of its own. The call itself counts as successful even in the cases
        // that overrun their data.
        EXPECT_EQ(Get(unit, kFailed), kNoErr) << Lines();
        EXPECT_EQ(Get(unit, kReturned), c.result) << c.function;
        EXPECT_EQ(Get(unit, kDamage), c.damage) << c.function << c.kind;
        EXPECT_EQ(Get<int64_t>(unit, kSum), c.sum) << c.function << c.kind;
    }
    DSDisposeHandle(numbers);
    RemoveUnit(unit);
}

// Another thread goes on with a clump only where the clump's time is over, at most once in some 50 ms.
TEST_F(SiteLibraries, TellProgramsTheirOwnLastError)
{
    Install("errors.out", "c/fq-rt/system");
    constexpr int32_t kPrograms = 4, kErrorsOfEach = 200;
    std::vector<Gexon*> programs;
    for (int32_t i = 0; i < kPrograms; i++) {
        // Each copy gets a name of its own, so that four separate units are loaded from one file.
        // Their starting numbers lie 1000 apart, which keeps the 200 errors of one program apart
        // from those of the next.
        programs.push_back(Load("blames.kq", "blames" + std::to_string(i) + ".kq"));
        Set(programs.back(), 0, i * 1000);
    }
    // All programs are started before the first is awaited. Otherwise they would run one after
    // another and could not disturb each other's last error.
    for (Gexon* const program : programs)
        ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
    int32_t others = 0;
    for (Gexon* const program : programs) {
        RunUntil([=] { return !IsActive(program); });
        others += Get(program, 1);
        RemoveUnit(program);
    }
    // Of the 800 errors, fewer than 200 may be another program's. A limit of zero would fail
    // whenever a clump moves to another thread at the wrong moment.
    EXPECT_LT(others, kPrograms * kErrorsOfEach / 4);
}

TEST_F(SiteLibraries, ProgramsCalculateAsBefore)
{
    Call("RoundUp", 3);
    EXPECT_EQ(Result(), 0);
    // The double nearest to 1/3 lies just below it, so rounding up would change the last bit. The
    // exact comparison notices if the library's rounding mode outlives the call.
    EXPECT_EQ(Get<double>(m_unit, kQuotient), 1. / 3);
    for (int32_t i = 0; i < 10; i++) {  // in later rounds, each thread has already divided by zero
        Call("TrapDivisions", 0);
        EXPECT_EQ(Result(), 0);
        // The number is 0, so the program divides 1 by 0. If the library's traps were still on,
        // this would raise SIGFPE instead of giving infinity.
        EXPECT_EQ(Get<double>(m_unit, kQuotient), INFINITY);
    }
}

// Writes a locale with a decimal comma, in the form that the target's C library reads.
static void WriteLocale(const std::filesystem::path& folder)
{
    constexpr char kNumbers[] = "\x20\x03\x11\x14\0\0\0\6\0\0\0\x20\0\0\0\x22\0\0\0\x24\0\0\0\x28\0\0\0\x2c\0\0\0\x30"
                                ",\0.\0\3\3\0\0\0\0\0,\0\0\0.UTF-8";
    // The C library looks for a locale below LOCPATH in a folder with the locale's name, so
    // "comma" is the name by which it can be chosen.
    std::filesystem::create_directories(folder / "comma");
    // The table has zeros inside, so its size comes from sizeof. That includes the literal's own
    // final zero, which ends the last text.
    std::ofstream(folder / "comma/LC_NUMERIC").write(kNumbers, sizeof kNumbers);
}

TEST_F(SiteLibraries, ProgramsWriteNumbersAsBefore)
{
    WriteLocale(std::filesystem::path(RootFolder()) / "locales");
    // This must be set before the library asks for the locale, as the C library reads it at that
    // moment.
    setenv("LOCPATH", (RootFolder() + "/locales").c_str(), 1);
    Call("WriteCommas", 1);
    EXPECT_EQ(Result(), 0);
    // With a decimal comma in force, strtod would stop at the point and return 1.
    EXPECT_EQ(std::strtod("1.5", nullptr), 1.5);
    const double number = 1234.5;
    // 1234.5 is 1.2345 thousand, and three digits of that are 1.23 with the prefix k.
    EXPECT_EQ(FormatNumberRefined(&number, fD, int16_t(kSIPrefixClass), 3, true, false, '.', nullptr), "1.23k");
    Gexon* const words = Load("words.kq");
    RunToEnd(words);
    EXPECT_EQ(Get(words, 0), 0) << "a check failed in the program; this is its line";
    RemoveUnit(words);
    Call("WritePoints", 1);
    setenv("LOCPATH", "", 1);
}

TEST_F(SiteLibraries, UnitsThatTheyCallCalculateAsBefore)
{
    // The copy gives the unit a second path, so that the reference opens something other than the
    // m_unit that is already loaded.
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/outside.kq", RootFolder() + "/c/divides.kq", std::filesystem::copy_options::overwrite_existing);
    uint32_t reference = 0;
    KQParam* params = nullptr;
    TypeDesc pane = nullptr;
    char text[256] = "";
    ASSERT_EQ(OpenKQRefTypeDesc(0, "/c/divides.kq", nullptr, kKQRefPlain, &reference, &params, &pane, text), kNoErr) << text << Lines();
    *static_cast<LStrHandle*>(params[kLibrary].value) = NewLStrFromStdString("/c/site.out");
    *static_cast<LStrHandle*>(params[kFunction].value) = NewLStrFromStdString("Throw");
    *static_cast<int32_t*>(params[kNumber].value) = 3;
    for (int32_t i = kLibrary; i <= kNoCatch; i++)
        params[i].size = 0;
    // The caller's mode must neither reach the unit nor get lost: the unit has to divide to
    // nearest, and the upward mode has to be back when JQCallEx returns.
    std::fesetround(FE_UPWARD);  // a library that is called on the main thread may do this
    const MgErr err = JQCallEx(reference, kCallPlain, nullptr, text);
    EXPECT_EQ(std::fegetround(), FE_UPWARD);
    // Rounding to nearest is restored before the results are checked, because the mode would
    // otherwise stay for whatever this thread does next.
    std::fesetround(FE_TONEAREST);
    // The number 3 makes Throw throw. The exception is an error within the unit, not one of the
    // call by reference.
    EXPECT_EQ(err, kNoErr) << text;
    EXPECT_EQ(*static_cast<double*>(params[kQuotient].value), 1. / 3);
    EXPECT_EQ(CloseKQRef(&reference), kNoErr);
}

TEST_F(SiteLibraries, WhatTheyRegisterGoesWithThem)
{
    // The file is the trace that the library's cleanup routine leaves when it runs.
    const auto wasCalled = [] { return std::filesystem::exists(RootFolder() + "/c/cleaned"); };
    Call("RegisterCleanup", kCleanupOnIdle);  // the program releases the library before it ends
    EXPECT_EQ(Result(), 1);
    EXPECT_FALSE(wasCalled());
    ExtLib_t* library = nullptr;
    // This reference keeps the library loaded after the program has let go of it. The registration
    // therefore survives, and this time the routine must run. UnloadExternalLib gives the
    // reference back at the end.
    ASSERT_EQ(LoadExternalLib("/c/site.out", &library), kNoErr);
    Call("RegisterCleanup", kCleanupOnIdle);
    EXPECT_TRUE(wasCalled());
    UnloadExternalLib(library);
}

TEST_F(SiteLibraries, TheLogSaysWhyOneCannotBeLoaded)
{
    // The text has 61 bytes, more than the 52 of a 32-bit ELF header. The dynamic linker would
    // call a shorter file too short and not get as far as the invalid header.
    std::ofstream(RootFolder() + "/c/text.out") << "This is no library, but a text that is as long as one may be.";
    Install("needy.out", "c");
    for (const auto& [library, reason] : {std::pair("/c/text.out", "invalid ELF header"), std::pair("/c/needy.out", "undefined symbol: NobodyHasThis")}) {
        // Drops the earlier lines, so that a reason logged for the first library can't satisfy the
        // check for the second.
        m_lines.Take();
        // Throw succeeds for even numbers, so an error here comes from loading. The code is the
        // same for both libraries, and the log alone tells the reasons apart.
        Call("Throw", 2, library);
        EXPECT_EQ(Error(), kNotFoundErr);
        EXPECT_NE(Lines().find("can't load " + std::string(library) + ": " + reason), std::string::npos) << Lines();
    }
}

TEST_F(SiteLibraries, MayWaitForTheirThreadsThatCallUnitsWhileTheyEnd)
{
    const TimeLimit limit;
    Install("awaitsunit.out", "c");
    // The library runs in this process and so sees the variable. It has to be there until the
    // library has been unloaded, since it concerns the library's end.
    setenv("AWAITS_AT_END", "1", 1);
    ExtLib_t* library = nullptr;
    ASSERT_EQ(LoadExternalLib("/c/awaitsunit.out", &library), kNoErr);
    UnloadExternalLib(library);
    unsetenv("AWAITS_AT_END");
    EXPECT_NE(Lines().find("awaitsunit.out takes long to start or to end"), std::string::npos);
}

namespace {

// The engine runs in a process of its own, with a library in its startup folder. Its exit status tells whether it has ended properly.
class StartupLibrary : public testing::Test {
protected:
    // Sets up a root folder with the fewest settings, the texts of errors and one module in the
    // startup folder. It must come before the engine is started. A test that needs other settings
    // calls PutPrefs again afterwards and repeats the port.
    void Install(const std::string& module)
    {
        PutPrefs("[jqrt]\nRT_FPProtocol.Port=0\n");
        const std::filesystem::path engine(ENGINE_PROGRAM), system = m_root.HostPath() / "c/fq-rt/system";
        std::filesystem::create_directories(system);
        std::filesystem::copy_file(engine.parent_path() / "resources/rtapp.rsc", system / "rtapp.rsc");  // has the texts of errors
        m_file = m_root.HostPath() / "c/fq-rt/startup" / module;
        std::filesystem::create_directories(m_file.parent_path());
        std::filesystem::copy_file(std::string(TEST_MODULES) + "/" + module, m_file);
    }

    const TempRoot m_root;
    // The installed copy, which a test may change before it starts the engine.
    std::filesystem::path m_file;
};

// The parameters are a module and the text that shows that its work has begun.
class BusyLibraries : public StartupLibrary, public testing::WithParamInterface<std::pair<const char*, const char*>> {};

}  // namespace

TEST_P(BusyLibraries, DoNotBreakTheEnginesEnd)
{
    const auto& [module, sign] = GetParam();
    Install(module);
    // Whether the end collides with the library's threads depends on the moment, so five engines
    // are started and ended one after another.
    for (int32_t i = 0; i < 5; i++) {
        Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
        // The signal may come only when the library is at work. An engine that ended earlier would
        // prove nothing.
        ASSERT_TRUE(engine.WaitFor(sign)) << engine.Seen();
        EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
    }
}

// The name of a test may not contain a point, so "busy.out" is cut to "busy".
INSTANTIATE_TEST_SUITE_P(With, BusyLibraries, testing::Values(std::pair("busy.out", "the library is busy"), std::pair("callsunits.out", "the library calls units"),
                                                              std::pair("sorts.out", "the library sorts")),
                         [](const auto& info) { return std::string(info.param.first, std::strcspn(info.param.first, ".")); });

// The process would wait for the library's thread when it destroys what that waits for.
TEST_F(StartupLibrary, WhoseThreadWaitsForEverKeepsNoEngineFromEnding)
{
    Install("idles.out");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("the library waits")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
}

TEST_F(StartupLibrary, MayWaitForItsThreadThatCallsUnits)
{
    Install("awaitsunit.out");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Welcome")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGINT), 0);
}

// The parameters are the place where the library gets stuck and the text by which the log must
// name it.
class StuckLibraries : public StartupLibrary, public testing::WithParamInterface<std::pair<const char*, const char*>> {};

// Libraries may rely on the main thread in these places, so the engine can't serve its clients meanwhile.
TEST_P(StuckLibraries, AreNamed)
{
    Install("stuck.out");
    std::filesystem::copy_file(UNIT_FILES "/winches.kq", m_root.HostPath() / "c/winches.kq");
    // Replaces the settings from Install, because here the engine also has to launch a program by
    // itself.
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/winches.kq\n");
    const std::string sign = m_root.HostPath() / "goes on";
    // The engine inherits these variables, so they are set before it starts. The library holds on
    // until the file named by the second one exists, and the test creates it after the log has
    // named the library. The winch then shows that the engine has gone on.
    setenv("STUCK_IN", GetParam().first, 1);
    setenv("STUCK_UNTIL", sign.c_str(), 1);
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor(GetParam().second)) << engine.Seen();
    (void)std::ofstream(sign);
    EXPECT_TRUE(engine.WaitFor("The winch is at 90")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGINT), 0) << engine.Seen();
}

INSTANTIATE_TEST_SUITE_P(In, StuckLibraries, testing::Values(std::pair("start", "The library stuck.out, which is being loaded or unloaded, has kept the engine waiting"),
                                                             std::pair("take", "stuck_take in stuck.out has kept the engine waiting")),
                         [](const auto& info) { return info.param.first; });

TEST_F(StartupLibrary, ThatHandlesSignalsItselfKeepsNoEngineFromEnding)
{
    Install("signals.out");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Log: ")) << engine.Seen();
    // With WNOHANG, waitid leaves si_pid at zero while the process still runs, and the loop goes
    // by that.
    siginfo_t ended{};
    for (LongWait wait; !ended.si_pid && wait.GoesOn(); usleep(100'000)) {  // the library gets the first ones
        kill(engine.Id(), SIGHUP);
        // WNOWAIT leaves the ended process to be collected, so that End can still get its status.
        waitid(P_PID, id_t(engine.Id()), &ended, WEXITED | WNOHANG | WNOWAIT);
    }
    // If the engine has already ended, SIGKILL changes nothing and the status is its own 0. If it
    // hasn't, the signal ends it and the check fails.
    EXPECT_EQ(engine.End(SIGKILL), 0) << engine.Seen();
}

TEST_F(StartupLibrary, StartsCommandsThatEndWhenTheirOutputIsNotRead)
{
    Install("commands.out");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    // A program inherits ignored signals from the one that starts it. If SIGPIPE reached the
    // command ignored, writing would give it an error and not end it.
    EXPECT_TRUE(engine.WaitFor("The command has ended by SIGPIPE")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGINT), 0);
}

TEST_F(StartupLibrary, IsNamedWhenItEndsTheEngine)
{
    Install("falls.out");
    const std::string sign = m_root.HostPath() / "falls";
    // Names a file that doesn't exist yet. The library falls when the test creates it, which is
    // after the engine has started completely.
    setenv("FALLS_WITH", sign.c_str(), 1);
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Welcome")) << engine.Seen();
    (void)std::ofstream(sign);
    EXPECT_TRUE(engine.WaitFor("The engine crashed in the library falls.out")) << engine.Seen();
    // End gets no signal here, as the engine has to end by itself.
    EXPECT_EQ(engine.End(), -1);
}

TEST_F(StartupLibrary, IsNamedWhenItCallsExit)
{
    Install("exits.out");
    std::filesystem::copy_file(UNIT_FILES "/resigns.kq", m_root.HostPath() / "c/resigns.kq");
    // The launched program is what calls the library, so the log can name the caller as well.
    PutPrefs("[jqrt]\ndebugging=True\nRT_FPProtocol.Port=0\nRTTarget.LaunchAppAtBoot=True\nRTTarget.ApplicationPath=/c/resigns.kq\n");
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("The engine crashed in the library exits.out, called by resigns.kq")) << engine.Seen();
    EXPECT_EQ(engine.End(), -1);
}

TEST_F(StartupLibrary, IsNamedWhenItCallsExitWhileItIsLoaded)
{
    Install("exits.out");
    // The library exits while it is being loaded, when no unit has called it, so the expected text
    // names the library alone.
    setenv("EXITS_AT_ONCE", "1", 1);
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("The engine crashed in the library exits.out")) << engine.Seen();
    EXPECT_EQ(engine.End(), -1);
}

TEST_F(StartupLibrary, ThatIsCutOffKeepsNobodyOut)
{
    Install("busy.out");
    // The first half still begins with a valid ELF header, so the file looks like a library until
    // its missing parts are needed.
    std::filesystem::resize_file(m_file, std::filesystem::file_size(m_file) / 2);
    Program engine(ENGINE_PROGRAM, m_root.HostPath().c_str());
    EXPECT_TRUE(engine.WaitFor("Welcome")) << engine.Seen();
    EXPECT_EQ(engine.End(SIGINT), 0);
}
