// Programs read from devices through drivers that fail in every way.
#include "engine/support/RunningEngine.h"
#include "external/DeviceManager.h"
#include "external/InstalledDriver.h"
#include "support/TimeLimit.h"
#include <set>
#include <stdexcept>

namespace {

enum Moment { kProds = 1, kAborts = 2, kCloses = 4 };
struct {
    int throws = 0;  // at these moments
    std::set<DevParamBlock*> blocks;
} gScale;

void ThrowAt(Moment moment)
{
    if (gScale.throws & moment)
        throw std::runtime_error("scale");
}

void GiveAllBack(Moment moment)
{
    ThrowAt(moment);
    gScale.blocks.clear();
}

}  // namespace

extern "C" int32_t TestOpen(DevRef, int32_t) { return kNoErr; }
extern "C" void TestPrime(DevParamBlock* block)
{
    if (block->request == kDevAbort)
        return GiveAllBack(kAborts);
    gScale.blocks.insert(block);
    block->result = kDevBusy;
}
extern "C" int32_t TestProd(int32_t)
{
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

class Drivers : public RunningEngine {
protected:
    Drivers() : RunningEngine("RT_FPProtocol.Port=0\n") {}
    const TimeLimit m_limit;
};

}  // namespace

TEST_F(Drivers, EndTheCallAlsoWhenTheyThrowEachTime)
{
    enum Terminal { kOpened, kResult, kDevice };
    InstallDriver("/c/fq-rt/system/Scale", "Scale");
    Gexon* const program = Load("weighs.kq");
    const struct { int throws, result, closed; } cases[] = {
        {0, 7, kNoErr},
        {kProds, kExternalExceptionErr, kNoErr},
        {kProds | kAborts, kExternalExceptionErr, kDriverErr},
        {kProds | kAborts | kCloses, kExternalExceptionErr, kDriverErr},
        {kAborts | kCloses, 7, kDriverErr},
        {0, 7, kNoErr},
    };
    for (const auto& c : cases) {
        gScale = {.throws = c.throws, .blocks = {}};
        RunToEnd(program);
        EXPECT_EQ(Get(program, kOpened), kNoErr) << Lines();
        EXPECT_EQ(Get(program, kResult), c.result) << c.throws;
        EXPECT_EQ(DevClose(reinterpret_cast<DevRef>(uintptr_t(Get<uint32_t>(program, kDevice)))), c.closed) << c.throws;
        EXPECT_TRUE(gScale.blocks.empty() || c.throws & kCloses) << "the driver still has the program's memory";
    }
    RemoveUnit(program);
}
