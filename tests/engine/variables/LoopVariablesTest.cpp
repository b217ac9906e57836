// Shared variables of time-critical loops in the whole engine, with the modules that stand in for the real ones.
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "services/fifos/FifoLibrary.h"
#include "variables/JQStatus.h"

namespace {

class LoopVariables : public RunningEngine {
protected:
    enum Terminal : int32_t { kNumber, kLast, kFirst, kRate, kCellError, kBufferError, kRateError, kFar, kFarError, kSource, kFullError };
};

TEST_F(LoopVariables, PassValuesOn)
{
    InstallModule("rtvarsup.out");
    InstallModule("fqtagjq.out");
    InstallFifos();
    Gexon* const unit = Load("loops.kq");
    for (const double number : {1.5, 1.5, 7.0}) {
        Set(unit, kNumber, number);
        RunToEnd(unit);
        for (const Terminal error : {kCellError, kBufferError, kRateError, kFarError})
            EXPECT_EQ(Get(unit, error), kNoErr) << error << Lines();
        EXPECT_EQ(Get(unit, kFullError), kBufferFullErr);
        EXPECT_EQ(Get<double>(unit, kLast), number);
        EXPECT_EQ(Get<double>(unit, kFirst), number);  // the run before has left nothing there
        EXPECT_EQ(Get<double>(unit, kRate), 1.5);  // the network keeps it for the second run
        EXPECT_EQ(Get<double>(unit, kFar), 1.5);
    }
    RemoveUnit(unit);
}

TEST_F(LoopVariables, AnswerWithoutTheirModules)
{
    Gexon* const unit = Load("loops.kq");
    EXPECT_FALSE(unit->IsBad());
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kCellError), fq::variable::kNoSinglePointLibraryErr);
    EXPECT_EQ(Get(unit, kBufferError), LoadFifoLibrary() ? kNoFifoLibraryErr : kNoErr) << "the error depends on whether an earlier test has loaded the library";
    EXPECT_EQ(Get(unit, kRateError), fq::variable::kNoPubSubLibraryErr);
    EXPECT_EQ(Get(unit, kFarError), fq::variable::kNoPubSubLibraryErr);
    RemoveUnit(unit);
}

}  // namespace
