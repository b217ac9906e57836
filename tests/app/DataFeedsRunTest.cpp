// Programs that exchange values through data feeds, in the whole engine; the test is its main loop.
#include "app/RunningEngine.h"
#include "platform/Modules.h"
#include "variables/feeds/FeedModule.h"
#include <atomic>

namespace {

enum FeedChoice : int32_t { kSilence = 1, kVanishes, kDisconnects, kReconnects };
std::string gMoment;  // where the stand-in does something else
std::atomic<int32_t> gChoice = 0;

}  // namespace

extern "C" int FeedCalled(const char* moment, const char*) { return gChoice && gMoment == moment ? int(gChoice) : 0; }

namespace {

enum GaugeTerminal : int32_t { kURL, kWanted, kLimit, kSum, kReads, kFailed, kLate, kQuality, kOpened };

class DataFeedsRun : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        gChoice = 0;
        std::filesystem::create_directories(RootFolder() + "/c/fq-rt/system");
        std::filesystem::copy_file(TEST_MODULES "/fqfl.out", RootFolder() + "/c/fq-rt/system/fqfl.out",
                                   std::filesystem::copy_options::overwrite_existing);
    }
    void TearDown() override
    {
        gChoice = 0;
        RunningEngine::TearDown();
        EXPECT_FALSE(moduleFindByName("fqfl.out"));
    }
    static void Choose(const char* moment, int32_t choice)
    {
        gChoice = 0;
        gMoment = moment;
        gChoice = choice;
    }
    template <class Function> static Function* OfModule(const char* name)
    {
        char* address = nullptr;
        EXPECT_EQ(moduleSymbolFind(moduleFindByName("fqfl.out"), name, &address), 0);
        return reinterpret_cast<Function*>(address);
    }
    static int FeedClients() { return OfModule<int()>("FeedClients")(); }
    static void Bring(const char* url, const std::vector<uint8_t>& packet)
    {
        EXPECT_GT(OfModule<int(const char*, const uint8_t*, int)>("FeedBring")(url, packet.data(), int(packet.size())), 0);
    }
};

// 1.5 with quality 3
const std::vector<uint8_t> kPacket = {0x2E, 0, 0, 0, 0x02, 0x40, 0x1E, 0, 0, 0, 0x03, 0x40, 0x12, 0, 0, 0, 0x00, 0x09, 0x07, 0, 0, 0, 'Q',
                                      'u', 'a', 'l', 'i', 't', 'y', 0, 0x01, 0x03, 3, 0, 0, 0, 0x02, 0x04, 0, 0, 0, 0, 0, 0, 0xF8, 0x3F};

TEST_F(DataFeedsRun, AClumpWaitsForAValue)
{
    Gexon* const gauge = Load("gauge.kq");
    Set(gauge, kWanted, 2);
    ASSERT_EQ(ContextRunKQ(gauge, 0, 0, 0), kNoErr);
    RunUntil([=] { return Get(gauge, kOpened) || !IsActive(gauge); });
    ASSERT_EQ(Get(gauge, kFailed), 0) << Lines();
    for (int32_t i = 1; i <= 2; i++) {
        Bring("mem:level", kPacket);
        RunUntil([=] { return Get(gauge, kReads) == i || !IsActive(gauge); });
    }
    RunUntil([=] { return !IsActive(gauge); });
    EXPECT_EQ(Get<double>(gauge, kSum), 3.0);
    EXPECT_EQ(Get(gauge, kQuality), 3);
    EXPECT_EQ(Get(gauge, kFailed), 0) << Lines();
    RunUntil([] { return FeedClients() == 0; });
    RemoveUnit(gauge);
}

}  // namespace
