// Programs that look right to who has written them, and have to be: their waits, calls and values as somebody writes them who has read little.
#include "core/memory/AutoDeletor.h"
#include "engine/support/RunningEngine.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"

class CarelessPrograms : public RunningEngine {
protected:
    static std::string TextAt(Gexon* unit, int32_t terminal)
    {
        const AutoDSHandle<LStrHandle> text(Get<LStrHandle>(unit, terminal));
        return {reinterpret_cast<const char*>(LHStrBuf(text.Get())), size_t(LHStrLen(text.Get()))};
    }

    const TimeLimit m_limit;
};

TEST_F(CarelessPrograms, WaitAsTheyMean)
{
    Gexon* const unit = Load("hastens.kq");
    for (int32_t run = 0; run < 4; run++) {
        RunToEnd(unit);
        EXPECT_EQ(TextAt(unit, 0), "") << run;
    }
}

TEST_F(CarelessPrograms, KeepTheirValuesAndColumns)
{
    Load("parrots.kq");
    for (const char* const name : {"tabulates.kq", "copiers.kq"}) {
        Gexon* const unit = Load(name);
        for (int32_t run = 0; run < 2; run++) {
            RunToEnd(unit);
            EXPECT_EQ(TextAt(unit, 0), "") << name << run;
        }
    }
}

// The first clump ends the run while the other one computes, and starts that once more before.
TEST_F(CarelessPrograms, EndWithTheirLastClump)
{
    enum { kSteps, kBegun, kDone };
    Gexon* const unit = Load("jostles.kq");
    for (int32_t run = 0; run < 5; run++) {
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kBegun), 1) << run;
        EXPECT_EQ(Get(unit, kDone), Get(unit, kSteps)) << run;
    }
}

// While somebody turns the panel. On a busy machine a run may be over before he does.
TEST_F(CarelessPrograms, ShareLinesInputsAndOutputs)
{
    enum { kRounds, kWord, kStatus, kSaid, kWrong };
    Load("squares.kq");
    Gexon* const unit = Load("quarrels.kq");
    int32_t turns = 0;
    for (LongWait wait; turns < 2 && wait.GoesOn();) {
        turns = 0;
        ASSERT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        RunUntil([&] {
            const AutoDSHandle<LStrHandle> text(NewLStrFromStdString(std::string(turns % 3 * 150, char('a' + turns % 26))));
            turns++;
            Set(unit, kWord, text.Get());
            return !IsActive(unit);
        });
        EXPECT_EQ(Get(unit, kWrong), 0);
    }
    EXPECT_GT(turns, 1);
}
