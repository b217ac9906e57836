// Programs whose diagrams name more than the units that they call: global units, outside functions, references, and units of all kinds.
#include "core/memory/AutoDeletor.h"
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "linker/graph/LinkTable.h"
#include "server/cinterface/Calls.h"
#include "server/cinterface/References.h"
#include "server/refs/KQRef.h"
#include "support/PackedFile.h"
#include "support/Texts.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/core/variants/TagDataTable.h"
#include "units/graph/BrokenReasons.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQKinds.h"
#include <gmock/gmock.h>
#include <algorithm>
#include <filesystem>

namespace {

class LinkedPrograms : public RunningEngine {
protected:
    LinkedPrograms() : RunningEngine("RT_FPProtocol.Port=0\n") {}

    static bool IsInMemory(const char* library)
    {
        return LinkObjFindByName(LinkIdentity(QualifiedName(library), GetMyComputerJQContext(), nullptr), kExtLibLinkObjType);
    }
    static std::vector<std::string> ReasonsOf(Gexon* unit)
    {
        std::vector<std::string> reasons;
        EXPECT_EQ(GetKQBrokenReasons(unit, &reasons), kNoErr);
        return reasons;
    }

    const TimeLimit m_limit;
};

}  // namespace

enum RaisesTerminal { kRounds, kLetter, kTop, kName, kDamaged };
enum LimitsTerminal { kSharedTop };

TEST_F(LinkedPrograms, ShareTheValuesOfAGlobalUnit)
{
    for (const char* const file : {"limits.kq", "sum.kq"})
        Place(file);
    Gexon* const programs[] = {Load("raises.kq"), Load("raises.kq", "raises2.kq"), Load("raises.kq", "raises3.kq")};
    Gexon* const limits = Find("/c/limits.kq");
    ASSERT_TRUE(limits) << Lines();
    Set(programs[0], kRounds, 100);
    RunToEnd(programs[0]);
    EXPECT_EQ(Get(programs[0], kTop), 105) << Lines();
    EXPECT_EQ(Get(limits, kSharedTop), 105);

    Set(limits, kSharedTop, 1000);  // on its panel
    RunToEnd(programs[1]);
    EXPECT_EQ(Get(programs[1], kTop), 1001);

    int32_t letter = 'b';
    for (Gexon* const program : programs) {
        Set(program, kRounds, 3000);
        Set(program, kLetter, letter++);
        ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
    }
    RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
    for (Gexon* const program : programs)
        EXPECT_EQ(Get(program, kDamaged), 0);
    EXPECT_GE(Get(limits, kSharedTop), 4001);
    EXPECT_LE(Get(limits, kSharedTop), 10001);
    std::ranges::for_each(programs, RemoveUnit);
    EXPECT_FALSE(Find("/c/limits.kq"));
}

// If the unit had no terminals, the program's file doesn't tell whether the program calls it or uses its values.
TEST_F(LinkedPrograms, EndIfAGlobalUnitHasTheNameOfOneThatTheyCall)
{
    std::filesystem::copy_file(std::string(UNIT_FILES) + "/limits.kq", RootFolder() + std::string("/c/chatters.kq"));
    Gexon* const programs[] = {Load("knocks.kq"), Load("knocks.kq", "knocks2.kq"), Load("knocks.kq", "knocks3.kq")};
    for (int32_t round = 0; round < 20; round++) {
        for (Gexon* const program : programs)
            ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
        RunUntil([&] { return std::ranges::none_of(programs, IsActive); });
    }
    EXPECT_NE(Lines().find("a global has no code to run"), std::string::npos);
    std::ranges::for_each(programs, RemoveUnit);
}

// Clients name the value that they set. It doesn't matter whether a program uses the unit.
TEST_F(LinkedPrograms, HaveValuesThatClientsSetInAGlobalUnit)
{
    for (const char* const file : {"limits.kq", "sum.kq"})
        Place(file);
    const PathRef path("/c/limits.kq", PathRef::kStringUnix);
    const AutoDSHandle<LStrHandle> name(NewLStrFromStdString("top"));
    uint32_t ref = 0;
    ASSERT_EQ(KQRefGetByPath(kLocalAppRef, &path, {}, &ref), kNoErr);
    for (int32_t top : {20, 300}) {
        uint8_t text[256] = "";
        EXPECT_EQ(KQRefSetControlValueFromC(ref, name, GetiL(), &top, text), kNoErr) << text;
        Gexon* const program = Load("raises.kq");
        RunToEnd(program);
        EXPECT_EQ(Get(program, kTop), top + 1) << Lines();
        RemoveUnit(program);
        EXPECT_EQ(Get(Find("/c/limits.kq"), kSharedTop), top + 1);
    }
    EXPECT_EQ(KQRefRelease(ref), kNoErr);
    RunForAWhileUntil([] { return !Find("/c/limits.kq"); });
    EXPECT_FALSE(Find("/c/limits.kq"));
}

TEST_F(LinkedPrograms, ComputeByScriptServersThatTheyName)
{
    InstallModule("halves.out", "/c/fq-rt/system/script");
    const size_t before = WatchLinkObjs(kLinkBaseType).size();
    Gexon* const program = Load("recites.kq");
    ASSERT_FALSE(program->IsBad()) << Lines();
    for (int32_t run = 0; run < 3; run++) {
        RunToEnd(program);
        EXPECT_EQ(Get(program, 2), kNoErr) << Lines();
        EXPECT_EQ(Get(program, 1), 1);
    }
    RemoveUnit(program);
    RunForAWhileUntil([=] { return WatchLinkObjs(kLinkBaseType).size() == before; });
    EXPECT_EQ(WatchLinkObjs(kLinkBaseType).size(), before);
}

// The code of a code-interface node lies in the unit's own file.
TEST_F(LinkedPrograms, CallTheCodeOfTheirNodes)
{
    Place("cranks.kq");
    const PathRef path("/c/cranks.kq", PathRef::kStringUnix);
    const std::string code = PackedFile::BytesOf(TEST_OBJECTS "/crank.o");
    int32_t file = 0;
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &file, nullptr, nullptr), kNoErr);
    for (const QuadChar type : {MakeQuadChar("PLAT"), kCodeNodeLinkObjType}) {
        UHandle data = nullptr;
        ASSERT_EQ(DSCopyBlockToHandle(&data, code.data(), code.size()), kNoErr);
        ASSERT_EQ(RAdd(data, file, type, 0, PText("crank")), kNoErr);
    }
    ASSERT_EQ(RCloseFile(file), kNoErr);

    const size_t before = WatchLinkObjs(kLinkBaseType).size();
    MgErr err = kNoErr;
    Gexon* const program = LoadUnitAt("/c/cranks.kq", GetMyComputerJQContext(), &err);
    ASSERT_TRUE(program && !program->IsBad()) << err << Lines();
    for (const int32_t number : {7, 21}) {
        Set(program, 0, number);
        RunToEnd(program);
        EXPECT_EQ(Get(program, 1), 2 * number) << Lines();
    }
    RemoveUnit(program);
    RunForAWhileUntil([=] { return WatchLinkObjs(kLinkBaseType).size() == before; });
    EXPECT_EQ(WatchLinkObjs(kLinkBaseType).size(), before);
}

enum TurnsTerminal { kDegrees, kWatcher, kWaits, kPlace, kHalted, kTurnError };
struct Rig {
    volatile int taken, given, halted, isWaiting;
    void (*whenTaken)();
};

TEST_F(LinkedPrograms, TakeAndGiveBackTheLibrariesThatTheyName)
{
    std::filesystem::copy_file(TEST_MODULES "/rig.out", RootFolder() + "/c/rig.out");
    Gexon* const program = Load("turns.kq");
    ASSERT_FALSE(program->IsBad()) << Lines();
    EXPECT_TRUE(IsInMemory("rig.out"));
    Rig rig{};
    Set(program, kWatcher, uint32_t(uintptr_t(&rig)));
    for (int32_t run = 1; run <= 3; run++) {
        Set(program, kDegrees, 60 * run);
        RunToEnd(program);
        EXPECT_EQ(Get(program, kPlace), 90 * run) << Lines();
        EXPECT_EQ(Get(program, kTurnError), 0);
        RunUntil([&] { return rig.given == run; });
        EXPECT_EQ(rig.taken, run);
    }
    Set(program, kWaits, uint8_t(1));
    ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
    RunUntil([&] { return rig.isWaiting; });
    EXPECT_EQ(ContextDoResetKQ(program), kNoErr);
    RunUntil([=] { return !IsActive(program); });
    EXPECT_EQ(rig.halted, 1);
    RunUntil([&] { return rig.given == 4; });
    RemoveUnit(program);
    EXPECT_FALSE(IsInMemory("rig.out"));
}

// The library calls a unit when it is taken, for example to set up its device. That unit gets ready first, like any other.
TEST_F(LinkedPrograms, MayNameLibrariesThatCallUnitsWhenTheyAreTaken)
{
    static int32_t known;
    std::filesystem::copy_file(TEST_MODULES "/rig.out", RootFolder() + "/c/rig.out");
    Place("prepares.kq");
    Gexon* const program = Load("turns.kq");
    Rig rig{};
    Set(program, kWatcher, uint32_t(uintptr_t(&rig)));
    RunToEnd(program);
    rig.whenTaken = [] {
        uint32_t unit = 0;
        KQParam* params = nullptr;
        TypeDesc pane = nullptr;
        EXPECT_EQ(OpenKQRefTypeDesc(0, "/c/prepares.kq", nullptr, kKQRefPlain, &unit, &params, &pane, nullptr), kNoErr);
        EXPECT_EQ(JQCallEx(unit, kCallPlain, nullptr, nullptr), kNoErr);
        known = *static_cast<int32_t*>(params[0].value);
        EXPECT_EQ(CloseKQRef(&unit), kNoErr);
    };
    RunToEnd(program);
    EXPECT_EQ(known, 42);
    RunUntil([] { return !Find("/c/prepares.kq"); });
    RemoveUnit(program);
}

// Each of these places has its own instance of the unit that calls the library.
TEST_F(LinkedPrograms, CallOneLibraryAtManyPlaces)
{
    std::filesystem::copy_file(TEST_MODULES "/rig.out", RootFolder() + "/c/rig.out");
    Place("turns.kq");
    Gexon* const program = Load("rigs.kq");
    ASSERT_FALSE(program->IsBad()) << Lines();
    Rig rig{};
    Set(program, 0, uint32_t(uintptr_t(&rig)));
    for (int32_t run = 0; run < 3; run++) {
        RunToEnd(program);
        EXPECT_EQ(Get(program, 1), 60) << Lines();
        EXPECT_EQ(Get(program, 2), 90);
        RunUntil([&] { return rig.given == rig.taken; });
        EXPECT_GE(rig.taken, 2);
    }
    RemoveUnit(program);
    RunForAWhileUntil([] { return !IsInMemory("rig.out"); });
    EXPECT_FALSE(IsInMemory("rig.out"));
}

TEST_F(LinkedPrograms, GetTheirOwnAnswersFromOneFunction)
{
    enum { kRounds, kWrong, kAnswer, kSum };
    std::filesystem::copy_file(TEST_MODULES "/rig.out", RootFolder() + "/c/rig.out");
    Place("sum.kq");
    Gexon* const program = Load("polls.kq");
    ASSERT_FALSE(program->IsBad()) << Lines();
    for (int32_t run = 0; run < 2; run++) {
        RunToEnd(program);
        EXPECT_EQ(Get(program, kWrong), 0) << "of " << 2 * Get(program, kRounds);
        EXPECT_EQ(std::abs(Get(program, kAnswer)), Get(program, kRounds)) << "a clump that hasn't called must find another's answer";
        EXPECT_EQ(Get(program, kSum), 7);
    }
    const int32_t last = Get(program, kAnswer);
    Set(program, kRounds, 0);
    RunToEnd(program);
    EXPECT_EQ(Get(program, kAnswer), last) << "also in a run without calls";
    RemoveUnit(program);
}

TEST_F(LinkedPrograms, PassATextThatAnotherReplacesMeanwhile)
{
    enum { kWord, kState, kHeard, kDelay, kIsInLibrary = 1 };
    std::filesystem::copy_file(TEST_MODULES "/rig.out", RootFolder() + "/c/rig.out");
    Gexon* const program = Load("dictates.kq");
    ASSERT_FALSE(program->IsBad()) << Lines();
    const AutoDSHandle<LStrHandle> first(NewLStrFromStdString("old")), next(NewLStrFromStdString("new"));
    Set(program, kWord, first.Get());
    ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
    RunUntil([=] { return Get(program, kState) == kIsInLibrary; });
    Set(program, kWord, next.Get());
    RunUntil([=] { return !IsActive(program); });
    EXPECT_EQ(Get(program, kHeard), 'o') << Lines();
    EXPECT_LT(Get(program, kDelay), 10000) << "the other clump was held up";
    RemoveUnit(program);
}

TEST_F(LinkedPrograms, HaveSharedVariablesOfTheirOwn)
{
    Gexon *const first = Load("stores.kq"), *const second = Load("stores.kq", "stores2.kq");
    for (const int32_t run : {1, 2, 3})
        for (Gexon* const program : {first, second}) {
            const int32_t added = program == first ? 5 : 100;
            Set(program, 0, added);
            RunToEnd(program);
            EXPECT_EQ(Get(program, 2), kNoErr) << Lines();
            EXPECT_EQ(Get(program, 1), run * added);
        }
    RemoveUnit(first);
    RemoveUnit(second);
}

// These texts don't come from the engine's resource file, which is missing here.
TEST_F(LinkedPrograms, SayWhatIsMissing)
{
    const std::pair<const char*, std::vector<std::string>> cases[] = {
        {"turns.kq",
         {"turns.kq needs the library function rig.out:rig_turn:C, which was not found", "turns.kq needs the library function rig.*:rig_show:C, which was not found",
          "turns.kq needs the library function rig.out:rig_wait:C, which was not found"}},
        {"leans.kq", {"leans.kq needs the unit sum.kq, which was not found", "leans.kq needs the unit tally.kq, which was not found"}},
        {"raises.kq", {"raises.kq needs the unit limits.kq, which was not found", "raises.kq needs the unit sum.kq, which was not found"}},
        {"prices.kq", {"prices.kq needs the library Tank.jqlib, which was not found"}},
        {"cranks.kq", {"cranks.kq needs the library function crank, which was not found"}},
    };
    for (const auto& [file, reasons] : cases) {
        Gexon* const program = Load(file);
        EXPECT_NE(ContextRunKQ(program, 0, false, 0), kNoErr);
        EXPECT_EQ(ReasonsOf(program), reasons);
        RemoveUnit(program);
    }
}

// Functions are missing, for example, if they were compiled as C++ functions.
TEST_F(LinkedPrograms, SayWhichFunctionsALibraryLacks)
{
    std::filesystem::copy_file(TEST_MODULES "/numbers.out", RootFolder() + "/c/rig.out");
    Gexon* const program = Load("turns.kq");
    EXPECT_NE(ContextRunKQ(program, 0, false, 0), kNoErr);
    EXPECT_THAT(ReasonsOf(program), testing::UnorderedElementsAre("turns.kq needs the library function rig.out:rig_turn:C, which was not found",
                                                                  "turns.kq needs the library function rig.*:rig_show:C, which was not found",
                                                                  "turns.kq needs the library function rig.out:rig_wait:C, which was not found"));
    RemoveUnit(program);
}

// Compilers may use routines that this engine doesn't have.
TEST_F(LinkedPrograms, SayWhichRoutineTheEngineLacks)
{
    Gexon* const program = Load("foreign.kq");
    EXPECT_TRUE(program->IsBad());
    EXPECT_NE(ContextRunKQ(program, 0, false, 0), kNoErr);
    EXPECT_EQ(ReasonsOf(program), (std::vector<std::string>{"foreign.kq doesn't fit what it uses, or has errors of its own: it has to be compiled again"}));
    const std::vector<DebugLine> lines = m_lines.Take();
    EXPECT_TRUE(std::ranges::count(lines, DebugLine{kDWarn, "No callbacks found for category 33"})) << testing::PrintToString(lines);
    RemoveUnit(program);
}

enum LeansTerminal { kLeansRounds, kLeansTotal, kLeansCalls, kLeansError, kOtherRef };

TEST_F(LinkedPrograms, CallByReferencesThatTheyName)
{
    for (const char* const file : {"sum.kq", "tally.kq"})
        Place(file);
    Gexon* const program = Load("leans.kq");
    ASSERT_FALSE(program->IsBad()) << Lines();
    EXPECT_TRUE(Find("/c/sum.kq") && Find("/c/tally.kq"));
    for (int32_t run = 1; run <= 3; run++) {
        Set(program, kLeansRounds, 5);
        RunToEnd(program);
        EXPECT_EQ(Get(program, kLeansError), 0) << Lines();
        EXPECT_EQ(Get(program, kLeansTotal), 5);
        EXPECT_EQ(Get(program, kLeansCalls), 5 * run);
        EXPECT_NE(Get<uint32_t>(program, kOtherRef), 0u);
    }
    RemoveUnit(program);
    RunForAWhileUntil([] { return !Find("/c/sum.kq") && !Find("/c/tally.kq"); });
    EXPECT_FALSE(Find("/c/sum.kq") || Find("/c/tally.kq"));
}

// This includes units that are named only by instances that the program got while it ran.
TEST_F(LinkedPrograms, LeaveWhatTheyNameFreeToRun)
{
    constexpr int32_t kSteps = 20;
    Place("sum.kq");
    Gexon* const program = Load("burrows.kq");
    Gexon* const sum = Find("/c/sum.kq");
    ASSERT_TRUE(sum) << Lines();
    for (int32_t run = 0; run < 3; run++) {
        Set(program, 0, kSteps + run);
        RunToEnd(program);
        EXPECT_EQ(Get(program, 1), kSteps + run) << Lines();
        EXPECT_EQ(sum->m_execution.reservedCount, 0);
        EXPECT_EQ(sum->m_execution.dataBlock->Header()->reservationCount, 0u);
        Set(sum, 0, 40);
        RunToEnd(sum);
        EXPECT_EQ(Get(sum, 2), 42) << Lines();
    }
    RemoveUnit(program);
}

TEST_F(LinkedPrograms, MayNotCallThemselvesByReferencesThatTheyName)
{
    for (const char* const file : {"nears.kq", "nearer.kq"}) {
        Gexon* const program = Load(file);
        for (const int32_t depth : {0, 1, 3}) {
            Set(program, 0, depth);
            RunToEnd(program);
            EXPECT_EQ(Get(program, 1) != kNoErr, depth > 0) << file << depth << Lines();
        }
        RemoveUnit(program);
    }
}

TEST_F(LinkedPrograms, RunWhateverTheirFilesSayBesides)
{
    for (const char* const file : {"sum.kq", "tally.kq", "salts.kq"})
        Place(file);
    Gexon* const program = Load("cites.kq");
    Set(program, 0, 40);
    RunToEnd(program);
    EXPECT_EQ(Get(program, 1), 42) << Lines();
    RemoveUnit(program);
}

TEST_F(LinkedPrograms, CallUnitsOfAllKinds)
{
    for (const char* const file : {"simulates.kq", "fronts.kq", "phases.kq", "rungs.kq"})
        Place(file);
    Gexon* const program = Load("sorts.kq");
    ASSERT_FALSE(program->IsBad()) << Lines();
    Set(program, 0, 3);
    RunToEnd(program);
    EXPECT_EQ(Get(program, 1), 48) << Lines();
    auto* const simulation = static_cast<SubSystemKQ*>(Find("/c/simulates.kq"));
    double parameter = 0;
    EXPECT_TRUE(*simulation->SimParamsPtr() && !(*simulation->SimParamsPtr())->GetContents(&parameter, GetfD()));
    EXPECT_EQ(parameter, 2.5);
    EXPECT_TRUE(simulation->m_tagData && simulation->m_tagData->Count() == 2);
    const JQGuidType number = static_cast<KQLinkObj*>(simulation->m_linkObj)->FindFriendshipGuid(QualifiedName("Tank.jqlib"));
    EXPECT_FALSE(GuidEquals(&number, &gNullJQGuid));
    for (const char* const file : {"simulates.kq", "fronts.kq", "phases.kq", "rungs.kq"}) {
        Gexon* const unit = Load(file, std::string("own-") + file);
        Set(unit, 0, 21);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, 1), 42) << file << Lines();
        RemoveUnit(unit);
    }
    RemoveUnit(program);
}

TEST_F(LinkedPrograms, HaveAddressesWrittenIntoTheirCodeInEveryWay)
{
    Gexon* const program = Load("patched.kq");
    for (int32_t number = 1; number < 4; number++) {
        Set(program, 0, number);
        RunToEnd(program);
        EXPECT_EQ(Get(program, 1), 0) << Lines();
        EXPECT_EQ(Get(program, 2), 2 * number);
    }
    RemoveUnit(program);
}

TEST_F(LinkedPrograms, CallUnitsInTheirOwnFiles)
{
    for (const char* const file : {"keeps.kq", "counted.kq"})
        Place(file);
    MgErr err = kNoErr;
    Gexon* const program = LoadUnitAt("/c/keeps.kq", GetMyComputerJQContext(), &err);
    ASSERT_TRUE(program && !program->IsBad()) << err << Lines();
    for (int32_t run = 1; run < 4; run++) {
        Set(program, 0, run);
        RunToEnd(program);
        EXPECT_EQ(Get(program, 1), 2 * run) << Lines();
        EXPECT_EQ(Get(program, 2), run);
    }
    const Gexon* const counted = Find("/c/counted.kq");
    ASSERT_TRUE(counted && counted->m_clones && counted->m_clones->Count() == 1);
    EXPECT_EQ(counted->m_clones->At(0)->m_clone.number, 7);
    RemoveUnit(program);
}

// Programs write into the global unit until it is removed.
TEST_F(LinkedPrograms, EndWhenTheirGlobalUnitGoes)
{
    for (const char* const file : {"limits.kq", "sum.kq"})
        Place(file);
    using Remove = void (*)();
    constexpr Remove kWays[] = {[] { (void)Find("/c/limits.kq")->Purge(1, 1); }, [] { Find("/c/limits.kq")->Close(kPurges); }};
    for (const Remove remove : kWays)
        for (int32_t round = 0; round < 5; round++) {
            Gexon* const programs[] = {Load("raises.kq"), Load("raises.kq", "raises2.kq")};
            for (Gexon* const program : programs) {
                Set(program, kRounds, INT32_MAX);
                ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
            }
            RunUntil([] { return Get(Find("/c/limits.kq"), kSharedTop) > 100; });
            remove();
            MgErr err = kNoErr;
            if (!Find("/c/limits.kq"))
                (void)LoadUnitAt("/c/limits.kq", GetMyComputerJQContext(), &err);
            EXPECT_EQ(err, kNoErr);
            for (Gexon* const program : programs) {
                if (IsActive(program)) {
                    EXPECT_EQ(ContextDoResetKQ(program), kNoErr);
                }
                RunUntil([=] { return !IsActive(program); });
            }
            Set(Find("/c/limits.kq"), kSharedTop, 5);  // the last round of a program may have found no limit, and left a lower one
            for (Gexon* const program : programs) {
                Set(program, kRounds, 1);
                RunToEnd(program);
                EXPECT_GT(Get(program, kTop), 5);
            }
            std::ranges::for_each(programs, RemoveUnit);
        }
}
