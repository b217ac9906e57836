// Channels of the I/O scan in the whole engine: compiled units that name one, and those that open one by its address.
#include "engine/support/RunningEngine.h"
#include "text/strings/StringUtils.h"
#include "variables/io/IOScanModule.h"

namespace {

// Runs compiled units against the I/O scan module, one that names its channels and one that opens
// a channel by address. The first test lets the scan run before the unit, so that the measured
// input is there to read, and again afterwards, so that the output arrives in the module. Where
// the module is installed, the test ends by counting open references, once its units are removed.
class IOChannels : public RunningEngine {
protected:
    enum Terminal : int32_t { kValve, kHeat, kError };

    static void Use(Gexon* unit, double valve)
    {
        Set(unit, kValve, valve);
        RunToEnd(unit);
    }
    static void Scan()
    {
        uint64_t scans = 0;
        EXPECT_EQ((IOScan<int32_t, uint32_t*, uint64_t*>("fqJQCtrlWaitOnIOScanComplete2", nullptr, &scans)), kNoErr);
    }
};

TEST_F(IOChannels, AreReadAndWritten)
{
    InstallIOScan();
    const KeepIOScan keep;
    Gexon* const unit = Load("channel.kq");
    IOScan("IOScanMeasure", "Mod1\\AI0", 36.5);
    Scan();
    Use(unit, 1.25);
    EXPECT_EQ(Get(unit, kError), kNoErr) << Lines();
    EXPECT_EQ(Get<double>(unit, kHeat), 36.5);
    Scan();
    EXPECT_EQ(IOScan<double>("IOScanChannel", "Mod1\\AO0"), 1.25);
    // The unit stays loaded while the scan is set up anew, and its next run must still end without
    // an error.
    IOScan("IOScanSetUpAnew");
    Use(unit, 2);
    EXPECT_EQ(Get(unit, kError), kNoErr) << Lines();
    RemoveUnit(unit);
    EXPECT_EQ(IOScan<uint32_t>("IOScanOpenReferences"), 0u);
}

// Projects call this machine "My Computer".
TEST_F(IOChannels, OpenByAddress)
{
    InstallTexts();
    InstallIOScan();
    const KeepIOScan keep;
    enum { kAddress, kNumber, kValue, kFailed };
    for (const char* const address : {"fq.var.io:/Mod2/Count0", "fq.var.io://localhost/Mod2/Count0", "fq.var.io://My Computer/Mod2/Count0"}) {
        Gexon* const unit = Load("opens.kq");
        const LStrHandle text = NewLStrFromStdString(address);
        Set(unit, kAddress, text);
        DSDisposeHandle(text);
        Set(unit, kNumber, 42);
        RunToEnd(unit);
        EXPECT_EQ(Get(unit, kFailed), kNoErr) << address << Lines();
        EXPECT_EQ(Get(unit, kValue), 42) << address;
        RemoveUnit(unit);
    }
    EXPECT_EQ(IOScan<uint32_t>("IOScanOpenReferences"), 0u);
}

TEST_F(IOChannels, AnswerWithoutTheirModules)
{
    Gexon* const unit = Load("channel.kq");
    EXPECT_FALSE(unit->IsBad());
    Use(unit, 1);
    // Without the module the unit still loads and runs, and the failure comes out at its error
    // terminal.
    EXPECT_EQ(Get(unit, kError), int32_t(0x8BBB004C));
    RemoveUnit(unit);
}

}  // namespace
