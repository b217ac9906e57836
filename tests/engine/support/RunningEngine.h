// The whole engine with program units from tests/engine/support/units; the test is its main loop.
#pragma once
#include "app/AppInfo.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "app/texts/ResourceService.h"
#include "context/ContextApi.h"
#include "engine/support/StartedEngine.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/DCOTransfer.h"
#include "support/DebugLines.h"
#include "support/Places.h"
#include "support/PrefFile.h"
#include "support/TimeLimit.h"
#include "support/UnitFiles.h"
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <source_location>

class RunningEngine : public StartedEngine {
protected:
    explicit RunningEngine(const std::string& settings = "") : m_settings("[jqrt]\nParallelExecutions=2\n" + settings) {}

    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        PutPrefs(m_settings);
        StartedEngine::SetUp();
        WSetEventProc(wAPPWIND, JQMainEventProc);
        ASSERT_EQ(m_app.Start(), kNoErr) << m_app.FailedStep() << Lines();
    }
    void TearDown() override
    {
        m_app.Stop();
        StartedEngine::TearDown();
    }

    // Returns all lines as one text, because gtest prints only the first items of a list.
    std::string Lines()
    {
        std::string text;
        for (const DebugLine& line : m_lines.Take())
            text += '\n' + testing::PrintToString(line);
        return text;
    }

    Gexon* Load(const std::string& name, const std::string& otherName = "")
    {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitFile(name, GetMyComputerJQContext(), &err, otherName);
        EXPECT_EQ(err, kNoErr) << Lines();
        if (!unit)
            throw std::runtime_error("no unit " + name);
        return unit;
    }
    // Puts a unit's file where programs find it as "/c/name".
    static void Place(const char* name)
    {
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + name, std::filesystem::path(RootFolder()) / "c" / name,
                                   std::filesystem::copy_options::overwrite_existing);
    }
    // Installs the engine's texts for people.
    static void InstallTexts()
    {
        std::filesystem::copy_file(ENGINE_TEXTS, RootFolder() + "/c/fq-rt/system/rtapp.rsc", std::filesystem::copy_options::overwrite_existing);
        ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    }
    static Gexon* Find(const char* path)
    {
        const PathRef place(path, PathRef::kStringUnix);
        return FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&place, GetMyComputerJQContext()));
    }

    // Runs the main loop until the condition holds. After a long wait the test ends at once and says where it was, as others may wait for it.
    template <class Condition> static void RunUntil(Condition condition, std::source_location place = std::source_location::current())
    {
        LongWait wait(std::getenv("FQ_SOAK") ? std::chrono::hours(24) : std::chrono::minutes(4));
        while (!condition()) {
            if (!wait.GoesOn()) {
                std::fprintf(stderr, "%s:%u: what the test waits for doesn't come\n", place.file_name(), unsigned(place.line()));
                std::_Exit(1);
            }
            RunIdleStep(true);
            if (condition())  // otherwise the next step would wait for an event
                break;
            (void)GetOSEventProcessor()->HandleEvent(true, nullptr);
        }
    }
    // The same for a limited time. Then the test can compare, and show what there is instead.
    template <class Condition> static void RunForAWhileUntil(Condition condition)
    {
        LongWait wait;
        RunUntil([&] { return condition() || !wait.GoesOn(); });
    }
    static bool IsActive(const Gexon* unit) { return unit->m_execution.GetKQExecState() & kKQActive; }
    static void RunToEnd(Gexon* unit)
    {
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([=] { return !IsActive(unit); });
    }

    // Returns the same seed each time, unless gtest shuffles: with --gtest_shuffle and --gtest_repeat=50 each run has another one.
    static uint32_t RandomSeed() { return uint32_t(testing::UnitTest::GetInstance()->random_seed()) + 1; }

    template <class T> static void Set(Gexon* unit, int32_t terminal, T value)
    {
        EXPECT_EQ(WriteDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferPanel, nullptr, nullptr, 0), kNoErr);
    }
    template <class T = int32_t> static T Get(Gexon* unit, int32_t terminal)
    {
        T value{};
        EXPECT_EQ(ReadDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferAlways, nullptr, nullptr), kNoErr);
        return value;
    }

    DebugLines m_lines;

private:
    const std::string m_settings;
    StartSequence m_app{AppSteps()};
};
