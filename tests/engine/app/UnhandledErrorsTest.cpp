// Errors at outputs that no code reads, in the whole engine. The test's thread is the main loop.
#include "engine/support/RunningEngine.h"
#include "files/paths/PathFunctions.h"
#include "headless/AppSwitches.h"
#include "server/refs/KQRef.h"
#include "services/errors/ErrorClusters.h"
#include "support/FailingPrograms.h"
#include "support/Sequences.h"
#include <algorithm>

namespace {

enum CarelessTerminal : int32_t { kCode, kRounds, kHandled, kEnds };

class UnhandledErrors : public RunningEngine {
protected:
    void TearDown() override
    {
        FDestroyPath(&gPathDefaultErrorHandlerKQ);
        RunningEngine::TearDown();
        EXPECT_EQ(gErrorHandlerCall, nullptr);
    }
    static void Name(const char* path)
    {
        const PathRef place(path, PathRef::kStringUnix);
        gPathDefaultErrorHandlerKQ = FEmptyPath(gPathDefaultErrorHandlerKQ);
        ASSERT_EQ(FPathCpy(gPathDefaultErrorHandlerKQ, &place), kNoErr);
    }
    Gexon* LoadCareless()
    {
        Gexon* const unit = Load("careless.kq");
        unit->m_persistFlags2 |= kKQHandlesErrors;
        return unit;
    }
};

TEST_F(UnhandledErrors, GoToTheUnitThatIsNamedForThem)
{
    Gexon* const careless = LoadCareless();
    Place("consoles.kq");
    Name("/c/consoles.kq");
    Set(careless, kRounds, 3);
    RunToEnd(careless);
    EXPECT_EQ(Get(careless, kHandled), 3) << Lines();
    EXPECT_EQ(Get(careless, kEnds), 3);
    RemoveUnit(careless);
}

TEST_F(UnhandledErrors, StopTheProgramIfThatUnitSaysSo)
{
    Gexon* const careless = LoadCareless();
    Place("consoles.kq");
    Name("/c/consoles.kq");
    Set(careless, kCode, 13);
    Set(careless, kRounds, 1000);
    RunToEnd(careless);
    EXPECT_EQ(Get(careless, kHandled), 1);
    RemoveUnit(careless);
}

// A program doesn't wait for an error handler that can't run.
TEST_F(UnhandledErrors, NeverKeepTheirProgram)
{
    Gexon* const careless = LoadCareless();
    RunToEnd(careless);
    EXPECT_EQ(Get(careless, kHandled), 0) << "an error must not be handled if no unit is named for it";
    for (const char* const path : {"/c/nowhere.kq", "/c/careless.kq"}) {
        Name(path);
        Set(careless, kRounds, 2);
        RunToEnd(careless);
        EXPECT_EQ(Get(careless, kEnds), 2) << path;
    }
    RemoveUnit(careless);
}

TEST_F(UnhandledErrors, EndWithTheEngine)
{
    Gexon* const careless = LoadCareless();
    Place("endless.kq");
    Name("/c/endless.kq");
    ASSERT_EQ(ContextRunKQ(careless, 0, false, 0), kNoErr);
    RunUntil([] { return gErrorHandlerCall.load(); });
}

// A program can be stopped also while the unit that handles its errors runs.
TEST_F(UnhandledErrors, LetTheirProgramBeStopped)
{
    Gexon* const careless = LoadCareless();
    Place("endless.kq");
    Name("/c/endless.kq");
    for (int32_t round = 0; round < 3; round++) {
        ASSERT_EQ(ContextRunKQ(careless, 0, false, 0), kNoErr);
        if (round)
            RunUntil([] { return gErrorHandlerCall.load(); });
        EXPECT_EQ(ContextDoResetKQ(careless), kNoErr);
        RunUntil([=] { return !IsActive(careless); });
    }
    // The unit that handles errors still runs. Once it is stopped, the program can still be stopped.
    const PathRef place("/c/endless.kq", PathRef::kStringUnix);
    Gexon* const endless = FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&place, gEditorJQContext));
    ASSERT_TRUE(endless);
    RunUntil([=] { return Get(endless, 0); });  // a unit that hasn't begun can't be stopped
    EXPECT_EQ(ContextDoResetKQ(endless), kNoErr);
    RunUntil([] { return !gErrorHandlerCall.load(); });
    FDestroyPath(&gPathDefaultErrorHandlerKQ);
    Set(careless, kRounds, 1000000000);
    ASSERT_EQ(ContextRunKQ(careless, 0, false, 0), kNoErr);
    EXPECT_EQ(ContextDoResetKQ(careless), kNoErr);
    RunUntil([=] { return !IsActive(careless); });
    RemoveUnit(careless);
}

// Several programs have errors, while the client names another unit to handle them, or none. Without memory an error isn't handled.
class ErrorSequence : public UnhandledErrors {
protected:
    void SetUp() override
    {
        UnhandledErrors::SetUp();
        Place("consoles.kq");
        for (Program& program : m_programs) {
            program.unit = Load("careless.kq", "program" + std::to_string(&program - m_programs) + ".kq");
            program.unit->m_persistFlags2 |= kKQHandlesErrors;
        }
    }
    void Run(Sequence& sequence)
    {
        for (int32_t step = 0; step < 30 && !HasFailure(); step++) {
            if (sequence.OneIn(3))
                NameOne(sequence);
            const bool isStopped = sequence.OneIn(4);
            const FailingPrograms noMemory(sequence);
            for (Program& program : m_programs)
                Start(program, sequence);
            if (isStopped)
                StopOne(sequence);
            RunUntil([&] { return std::ranges::none_of(m_programs, [](const Program& program) { return IsActive(program.unit); }); });
            for (const Program& program : m_programs)
                if (!isStopped && !FailingPrograms::HaveFailed())
                    Check(program);
        }
        RunUntil([] { return !gErrorHandlerCall && !gKQRefJar.Size(); });
    }
    void TearDown() override
    {
        for (const Program& program : m_programs)
            RemoveUnit(program.unit);
        UnhandledErrors::TearDown();
    }

private:
    static constexpr int32_t kStops = 13;
    struct Program {
        Gexon* unit = nullptr;
        int32_t code = 0, rounds = 0;
    };

    void NameOne(Sequence& sequence)
    {
        static constexpr const char* kPaths[] = {"/c/consoles.kq", "/c/consoles.kq", "/c/nowhere.kq", "/c/program0.kq", ""};
        m_path = sequence.OneOf(kPaths);
        sequence.Note("errors go to \"" + m_path + "\"");
        if (m_path.empty())
            FDestroyPath(&gPathDefaultErrorHandlerKQ);
        else
            Name(m_path.c_str());
    }
    static void Start(Program& program, Sequence& sequence)
    {
        program.code = sequence.OneIn(4) ? kStops : int32_t(sequence.Below(10)) + 1;
        program.rounds = int32_t(sequence.Below(5));
        sequence.Note("start a program with " + std::to_string(program.rounds) + " errors " + std::to_string(program.code));
        Set(program.unit, kCode, program.code);
        Set(program.unit, kRounds, program.rounds);
        EXPECT_EQ(ContextRunKQ(program.unit, 0, false, 0), kNoErr);
    }
    void StopOne(Sequence& sequence)
    {
        const uint32_t which = sequence.Below(std::size(m_programs)), steps = sequence.Below(5);
        sequence.Note("stop program " + std::to_string(which) + " " + std::to_string(steps) + " steps later");
        for (uint32_t i = 0; i < steps; i++)
            RunIdleStep(true);
        (void)ContextDoResetKQ(m_programs[which].unit);  // the program may have ended
    }
    void Check(const Program& program) const
    {
        const bool isHandled = m_path == "/c/consoles.kq", ends = isHandled && program.code == kStops && program.rounds;
        EXPECT_EQ(Get(program.unit, kHandled), m_path.empty() ? 0 : ends ? 1 : program.rounds);
        EXPECT_EQ(Get(program.unit, kEnds), ends ? 1 : program.rounds);
    }

    Program m_programs[3];
    std::string m_path;
};

TEST_F(ErrorSequence, GoesOnWhoeverIsNamed)
{
    RunSequences(2, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace
