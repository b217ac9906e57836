// Programs read from devices through drivers that fail in every way.
#include "engine/support/RunningEngine.h"
#include "external/DeviceManager.h"
#include "external/InstalledDriver.h"
#include "support/TimeLimit.h"
#include <atomic>
#include <set>
#include <stdexcept>

namespace {

// Plays a driver inside the test's own process and checks what a program and the closing of its
// device report when the driver throws. The engine calls the functions named Test: TestPrime keeps
// a request, TestProd answers those that are kept, and an abort or TestClose gives them back. They
// share gScale, in which a test sets the moments for throwing as bits that can be combined.
enum Moment { kProds = 1, kAborts = 2, kCloses = 4 };
struct {
    int throws = 0;  // the moments at which the driver throws
    // Requests that the driver holds and hasn't answered. The blocks aren't its own, so it must
    // not write to them once they are given back.
    std::set<DevParamBlock*> blocks;
} gScale;
std::atomic<bool> gWasAborted = false;

void ThrowAt(Moment moment)
{
    if (gScale.throws & moment)
        throw std::runtime_error("scale");
}

// Throws before it clears the blocks, so a driver that throws here still holds them.
void GiveAllBack(Moment moment)
{
    ThrowAt(moment);
    gScale.blocks.clear();
}

}  // namespace

extern "C" int32_t TestOpen(DevRef, int32_t) { return kNoErr; }
extern "C" void TestPrime(DevParamBlock* block)
{
    if (block->request == kDevAbort) {
        GiveAllBack(kAborts);
        // Is set after the blocks are cleared, so whoever sees it finds none left. If the abort
        // throws, it stays false.
        gWasAborted = true;
        return;
    }
    gScale.blocks.insert(block);
    block->result = kDevBusy;
}
extern "C" int32_t TestProd(int32_t)
{
    // When this throws, the requests stay busy and unanswered.
    ThrowAt(kProds);
    for (DevParamBlock* const block : gScale.blocks)
        block->result = 7;
    gScale.blocks.clear();
    return 1;
}
extern "C" int16_t TestClose(int32_t)
{
    GiveAllBack(kCloses);
    return 0;
}

namespace {

// The numbers follow the order of the program's terminals.
enum Terminal { kOpened, kResult, kDevice, kGoesOn, kAsks };

class Drivers : public RunningEngine {
protected:
    explicit Drivers(const std::string& settings = "") : RunningEngine("RT_FPProtocol.Port=0\n" + settings) {}
    static MgErr Close(Gexon* program) { return DevClose(reinterpret_cast<DevRef>(uintptr_t(Get<uint32_t>(program, kDevice)))); }
    const TimeLimit m_limit;
};

}  // namespace

TEST_F(Drivers, EndTheCallAlsoWhenTheyThrowEachTime)
{
    InstallDriver("/c/fq-rt/system/Scale", "Scale");
    Gexon* const program = Load("weighs.kq");
    // Closing fails in the rows with kAborts. With kAborts and kCloses, TestProd still answers, so
    // the result is 7. The last row shows that the driver works again after the failures.
    const struct { int throws, result, closed; } cases[] = {
        {0, 7, kNoErr},
        {kProds, kExternalExceptionErr, kNoErr},
        {kProds | kAborts, kExternalExceptionErr, kDriverErr},
        {kProds | kAborts | kCloses, kExternalExceptionErr, kDriverErr},
        {kAborts | kCloses, 7, kDriverErr},
        {0, 7, kNoErr},
    };
    for (const auto& c : cases) {
        // Also drops blocks that the case before has left behind.
        gScale = {.throws = c.throws, .blocks = {}};
        RunToEnd(program);
        EXPECT_EQ(Get(program, kOpened), kNoErr) << Lines();
        EXPECT_EQ(Get(program, kResult), c.result) << c.throws;
        EXPECT_EQ(Close(program), c.closed) << c.throws;
        // Blocks may remain just where TestClose throws, because it does so before clearing them.
        EXPECT_TRUE(gScale.blocks.empty() || c.throws & kCloses) << "the driver still has the program's memory";
    }
    RemoveUnit(program);
}

TEST_F(Drivers, TellTheirStatusAndAbort)
{
    InstallDriver("/c/fq-rt/system/Scale", "Scale");
    Gexon* const program = Load("weighs.kq");
    gScale = {};
    gWasAborted = false;
    Set(program, kAsks, uint8_t(1));
    RunToEnd(program);
    EXPECT_EQ(Get(program, kResult), 7) << Lines();
    EXPECT_EQ(Get(program, kOpened), kNoErr);
    EXPECT_TRUE(gWasAborted);
    EXPECT_EQ(Close(program), kNoErr);
    RemoveUnit(program);
}

class PatientDrivers : public Drivers {
protected:
    PatientDrivers() : Drivers("useAsyncDeviceCalls=True\n") {}
};

// The driver would write its answer into memory that was freed with the program.
TEST_F(PatientDrivers, HaveNoRequestOfAStoppedProgram)
{
    InstallDriver("/c/fq-rt/system/Scale", "Scale");
    Gexon* const program = Load("weighs.kq");
    Set(program, kGoesOn, 1);
    for (int32_t round = 0; round < 3; round++) {
        gWasAborted = false;
        ASSERT_EQ(ContextRunKQ(program, 0, false, 0), kNoErr);
        // Makes sure that the driver holds the request when the program is stopped.
        RunUntil([=] { return Get(program, kResult) == kDevBusy; });
        EXPECT_EQ(ContextDoResetKQ(program), kNoErr);
        RunUntil([=] { return !IsActive(program) && gWasAborted; });
        EXPECT_TRUE(gScale.blocks.empty());
        EXPECT_EQ(Close(program), kNoErr);
        // Otherwise the next round would find kDevBusy from this one and stop the program too
        // early.
        Set(program, kResult, 0);
    }
    RemoveUnit(program);
}
