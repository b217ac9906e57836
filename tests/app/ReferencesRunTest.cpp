// Programs that open, call and close units by reference, in the whole engine; the test is its main loop.
#include "app/AppInfo.h"
#include "app/events/MainEvents.h"
#include "app/events/MainLoop.h"
#include "app/StartedEngine.h"
#include "context/ContextApi.h"
#include "exec/panel/DCOTransfer.h"
#include "exec/dataspace/DataSpace.h"
#include "server/KQRef.h"
#include "server/ThisApp.h"
#include "support/DebugLines.h"
#include "support/PrefFile.h"
#include "support/UnitFiles.h"

namespace {

class ReferencesRun : public StartedEngine {
protected:
    void SetUp() override
    {
        SetAppFileName("/c/fq-rt/engine.out");
        PutPrefs("[jqrt]\ntoken139=2\n");
        StartedEngine::SetUp();
        WSetEventProc(wAPPWIND, JQMainEventProc);
        ASSERT_EQ(m_app.Start(), kNoErr) << m_app.FailedStep() << testing::PrintToString(m_lines.Take());
    }
    void TearDown() override
    {
        m_app.Stop();
        StartedEngine::TearDown();
    }

    Gexon* Load(const std::string& name)
    {
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitFile(name, GetMyComputerJQContext(), &err);
        EXPECT_EQ(err, kNoErr) << testing::PrintToString(m_lines.Take());
        if (!unit)
            throw std::runtime_error("no unit " + name);
        return unit;
    }
    static void Place(const char* name)
    {
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + name, std::filesystem::path(RootFolder()) / "c" / name);
    }

    template <class Condition> static void RunUntil(Condition condition)
    {
        while (!condition()) {
            RunIdleStep(true);
            (void)GetOSEventProcessor()->HandleEvent(true, nullptr);
        }
    }
    static void RunToEnd(Gexon* unit)
    {
        ASSERT_EQ(ContextRunKQ(unit, 0, 0, 0), kNoErr);
        RunUntil([=] { return !(unit->m_execution.GetKQExecState() & kKQActive); });
    }
    template <class T> static void Set(Gexon* unit, int32_t terminal, T value)
    {
        EXPECT_EQ(WriteDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferPanel, nullptr, nullptr, 0), kNoErr);
    }
    static int32_t Get(Gexon* unit, int32_t terminal)
    {
        int32_t value = 0;
        EXPECT_EQ(ReadDCOTransferData(unit->m_execution.dataBlock->Header(), terminal, &value, kTransferAlways, nullptr, nullptr), kNoErr);
        return value;
    }
    static Gexon* Find(const char* path)
    {
        const PathRef place(path, PathRef::kStringUnix);
        return FindKQByIdentity(LinkIdentity::LinkIdentityFromPath(&place, GetMyComputerJQContext()));
    }

    DebugLines m_lines;

private:
    StartSequence m_app{AppSteps()};
};

enum ByRefTerminal : int32_t { kFile, kRounds, kCount, kError };

TEST_F(ReferencesRun, ProgramsOpenCallAndCloseUnits)
{
    Place("tally.kq");
    Gexon* const unit = Load("byref.kq");
    LStrHandle file = nullptr;
    ASSERT_EQ(LStrFromPtr(&file, 11, "/c/tally.kq"), kNoErr);
    for (int32_t run = 0; run < 3; run++) {
        Set(unit, kFile, file);
        Set(unit, kRounds, int32_t(4));
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kError), 0) << testing::PrintToString(m_lines.Take());
        EXPECT_EQ(Get(unit, kCount), 4) << "each reference has an instance of its own";
        RunUntil([] { return !Find("/c/tally.kq"); });
        EXPECT_EQ(gKQRefJar.Size(), 0);
    }
    DSDisposeHandle(file);
    RemoveUnit(unit);
}

}  // namespace
