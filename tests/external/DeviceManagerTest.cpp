/*
 * Tests the device manager against a driver whose routines TestOpen, TestPrime, TestProd and
 * TestClose stand here. gDriver tells them how to behave and records their calls. A request
 * reaches TestPrime as a block; if its result stays kDevBusy, the manager prods the driver until
 * the result changes, or for an asynchronous request returns at once and later sets an occurrence.
 * Start has to come first in a test, since it resets gDriver, starts the services and installs the
 * driver.
 */
#include "external/DeviceManager.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThEvent.h"
#include "external/InstalledDriver.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/SettingsServices.h"
#include "support/Texts.h"
#include <atomic>
#include <memory>
#include <stdexcept>

// The state of the driver in tests/external/objects/driver.c.
static struct {
    // Neither vector has a lock, so a test with threads must not let two driver calls reach them
    // at once. The blocks in working belong to the callers.
    std::vector<std::string> calls;
    std::vector<DevParamBlock*> working;
    bool finishesLater = false;
    // With prodsNeeded at 3, the third prod finishes a request. mostWorking turns to 2 as soon as
    // a request arrives while another is unfinished.
    int32_t prodsNeeded = 3, mostWorking = 1;
    MgErr openResult = kNoErr;
    int16_t closeResult = 0;
    bool throws = false, prodThrows = false;
} gDriver;

static std::atomic<int32_t> gSlowUnit = 0;  // opening this unit takes until the value changes
static std::atomic<bool> gIsOpening = false;

static void Note(const char* call, int32_t number) { gDriver.calls.push_back(call + std::to_string(number)); }

extern "C" int32_t TestOpen(DevRef, int32_t unit)
{
    while (gSlowUnit == unit) {
        gIsOpening = true;
        ThSleep(1);
    }
    Note("open ", unit);
    return gDriver.openResult;
}

// An abort ends all waiting blocks with 99. Another request is either kept as busy or finished at
// once, and then its result stays as the manager had set it, which the tests expect to be 0. The
// call is noted before the throw, so failed calls appear in the list too.
extern "C" void TestPrime(DevParamBlock* block)
{
    Note("prime ", block->request);
    if (gDriver.throws)
        throw std::runtime_error("driver");
    if (block->request != kDevAbort && !gDriver.working.empty())
        gDriver.mostWorking = 2;
    if (block->request == kDevAbort) {
        for (DevParamBlock* working : gDriver.working)
            working->result = 99;
        gDriver.working.clear();
    } else if (gDriver.finishesLater) {
        gDriver.working.push_back(block);
        block->result = kDevBusy;
    }
}

extern "C" int32_t TestProd(int32_t unit)
{
    if (gDriver.prodThrows)
        throw std::runtime_error("driver");
    // Prods count only while a request waits. From 3, two prods return 0, and the third brings the
    // counter to 0 and ends the oldest request with 7. Later requests then end at their first
    // prod, unless the counter is set again.
    if (gDriver.working.empty() || --gDriver.prodsNeeded > 0)
        return 0;
    gDriver.working.front()->result = 7;
    gDriver.working.erase(gDriver.working.begin());
    return 1;
}

extern "C" int16_t TestClose(int32_t unit)
{
    Note("close ", unit);
    return gDriver.closeResult;
}

namespace {

using Calls = std::vector<std::string>;
Calls TakeCalls() { return std::exchange(gDriver.calls, {}); }

class DeviceManager : public testing::Test {
protected:
    void Start(const std::string& settings = "")
    {
        gDriver = {};
        m_services = std::make_unique<SettingsServices>(settings);
        ASSERT_EQ(OccurrenceManagerService()->Init(), kNoErr);
        ASSERT_EQ(DeviceManagerService()->Init(), kNoErr);
        InstallDriver("/c/fq-rt/system/Serial", "Serial");
    }
    // Runs before m_services is destroyed, so the settings still exist while the managers shut
    // down. The device manager goes first, in reverse order of Start.
    ~DeviceManager()
    {
        EXPECT_EQ(DeviceManagerService()->Uninit(), kNoErr);
        EXPECT_EQ(OccurrenceManagerService()->Uninit(), kNoErr);
    }

    static DevRef Open(const char* name, int32_t unit, MgErr expected = kNoErr)
    {
        // Neither a real result nor kNoErr, so an error that DevOpen leaves unwritten is noticed.
        MgErr err = -1;
        DevRef device = DevOpen(PText(name), unit, &err);
        EXPECT_EQ(err, expected) << name;
        EXPECT_EQ(device == nullptr, expected != kNoErr) << name;
        return device;
    }

    std::unique_ptr<SettingsServices> m_services;
};

TEST_F(DeviceManager, SharesDevicesAndDrivers)
{
    Start();
    DevRef one = Open("Serial", 1), two = Open("serial", 2);
    EXPECT_EQ(Open("SERIAL", 1), one);
    EXPECT_NE(one, two);
    EXPECT_EQ(TakeCalls(), (Calls{"open 1", "open 2"}));
    EXPECT_EQ(DevClose(one), kNoErr);
    // Opening the same unit twice gave one shared device, and a single close ends it for both
    // openers.
    EXPECT_EQ(DevClose(one), kDeviceNotOpenErr);
    DevParamBlock block;
    EXPECT_EQ(DevWrtRd(one, &block, 0, 0, 0), kDeviceNotOpenErr);
    EXPECT_EQ(block.result, kDeviceNotOpenErr);
    EXPECT_EQ(DevWrtRd(two, &block, 0, 0, 0), kNoErr);
    // The driver's complaint becomes kDriverErr, yet the device is closed all the same, as the
    // next call shows.
    gDriver.closeResult = 1;
    EXPECT_EQ(DevClose(two), kDriverErr);
    EXPECT_EQ(DevClose(two), kDeviceNotOpenErr);
    EXPECT_EQ(TakeCalls(), (Calls{"close 1", "prime 2", "close 2"}));
}

TEST_F(DeviceManager, GivesAnErrorWhenADriverThrows)
{
    Start();
    DevRef device = Open("Serial", 1);
    TakeCalls();
    gDriver.throws = true;
    DevParamBlock block;
    // Repeated failures, followed by a call that works, show that an exception doesn't leave the
    // device locked.
    for (int32_t i = 0; i < 3; i++)
        EXPECT_EQ(DevWrtRd(device, &block, 1, 0, 0), kExternalExceptionErr) << i;
    gDriver.throws = false;
    EXPECT_EQ(DevWrtRd(device, &block, 1, 0, 0), kNoErr);
    EXPECT_EQ(block.unit, 1);
    EXPECT_EQ(DevClose(device), kNoErr);
}

TEST_F(DeviceManager, WorksOnARequestUntilItIsFinished)
{
    Start();
    DevRef device = Open("Serial", 1);
    TakeCalls();
    gDriver.finishesLater = true;
    DevParamBlock block;
    // The fourth argument asks for an asynchronous request. Without useAsyncDeviceCalls in the
    // settings, the call still waits and returns the driver's 7.
    EXPECT_EQ(DevWrtRd(device, &block, 1, 1, 0), 7);
    EXPECT_EQ(block.unit, 1);
    EXPECT_EQ(gDriver.prodsNeeded, 0);
    gDriver.finishesLater = false;
    EXPECT_EQ(DevCtrlStat(device, &block, 1, 0, 0), 0);
    EXPECT_EQ(DevCtrlStat(device, &block, 0, 0, 0), 0);
    EXPECT_EQ(DevAbort(device, &block, 0), kNoErr);
    // The third argument selects the request: 1 gives DevWrtRd request 3 and DevCtrlStat request
    // 4, while 0 gives DevCtrlStat request 5. An abort is request 0.
    EXPECT_EQ(TakeCalls(), (Calls{"prime 3", "prime 4", "prime 5", "prime 0"}));
    EXPECT_EQ(DevAbort(device, nullptr, 0), kNoRequestBlockErr);
    EXPECT_EQ(DevWrtRd(device, nullptr, 0, 0, 0), kNoRequestBlockErr);
}

int32_t gCompleted;
bool IsSet(uint32_t occurrence)  // calls back at once if the occurrence is set
{
    gCompleted = 0;
    uint32_t handler = AllocOccurHdlr(occurrence, [](void*) { gCompleted = 1; }, nullptr);
    OnOccurrence(handler, 0);
    // Freed before the answer is read, so an occurrence that is set later can't call back into a
    // finished check.
    DeallocOccurHdlr(handler);
    return gCompleted;
}

TEST_F(DeviceManager, TellsWhenAnAsynchronousRequestIsFinished)
{
    Start("useAsyncDeviceCalls=True\n");
    DevRef device = Open("Serial", 1);
    gDriver.finishesLater = true;
    uint32_t occurrence = AllocOccur();
    DevParamBlock block;
    EXPECT_EQ(DevWrtRd(device, &block, 0, 1, occurrence), kDevBusy);
    EXPECT_FALSE(IsSet(occurrence));
    // While the request is pending, other threads can use the device.
    gDriver.finishesLater = false;
    EngineThread([device] {
        DevParamBlock other;
        EXPECT_EQ(DevCtrlStat(device, &other, 0, 0, 0), 0);
    }).Join();
    for (int32_t prods = 0; prods < 3; prods++)
        ProdDriver(device);
    EXPECT_EQ(block.result, 7);
    EXPECT_TRUE(IsSet(occurrence));
    DeallocOccur(occurrence);
}

TEST_F(DeviceManager, EndsAsynchronousRequestsWhenTheDriverThrows)
{
    Start("useAsyncDeviceCalls=True\n");
    DevRef device = Open("Serial", 1);
    gDriver.finishesLater = gDriver.prodThrows = true;
    const uint32_t occurrence = AllocOccur();
    for (const bool throwsAlways : {false, true}) {
        gDriver.throws = false;
        DevParamBlock block;
        EXPECT_EQ(DevWrtRd(device, &block, 0, 1, occurrence), kDevBusy);
        // In the first round only the prod throws, so the abort that follows reaches the driver
        // and gives 99. In the second the abort throws as well, and the manager has to write
        // kExternalExceptionErr itself.
        gDriver.throws = throwsAlways;
        ProdDriver(device);
        EXPECT_EQ(block.result, throwsAlways ? int32_t(kExternalExceptionErr) : 99);
        EXPECT_TRUE(IsSet(occurrence));
    }
    DeallocOccur(occurrence);
}

TEST_F(DeviceManager, AbortsWhatIsPendingBeforeItCloses)
{
    Start("useAsyncDeviceCalls=True\n");
    DevRef device = Open("Serial", 1);
    gDriver.finishesLater = true;
    DevParamBlock blocks[2];
    for (DevParamBlock& block : blocks)
        EXPECT_EQ(DevWrtRd(device, &block, 0, 1, 0), kDevBusy);
    TakeCalls();
    EXPECT_EQ(DevClose(device), kNoErr);
    // One abort is enough for both blocks, since the driver ends all that is waiting. It must come
    // before the close, after which the driver could no longer finish them.
    EXPECT_EQ(TakeCalls(), (Calls{"prime 0", "close 1"}));
    EXPECT_EQ(blocks[0].result + blocks[1].result, 2 * 99);
}

TEST_F(DeviceManager, SaysWhyADriverIsMissing)
{
    Start("QUORMEXRTDir=/c/drivers\n");
    std::filesystem::create_directory(RootFolder() + "/c/drivers");
    InstallDriver("/c/fq-rt/system/Typeless", "Typeless", MakeQuadChar("TEXT"));
    InstallDriver("/c/fq-rt/system/Nameless", "Other");
    InstallDriver("/c/drivers/Elsewhere", "Elsewhere");
    // Each case fails at a later step: no file of that name in the driver folders, a file of the
    // wrong type, and a file whose resource is named Other. A name with a path counts as missing,
    // even though the file it leads to exists.
    static constexpr struct {
        const char *name, *report;
    } kCases[] = {{"Missing", "ROpenFile failed in LoadDRVR"},
                  {"../system/Serial", "ROpenFile failed in LoadDRVR"},
                  {"Typeless", "file type mismatch in LoadDRVR"},
                  {"Nameless", "resource not found in LoadDRVR"}};
    DebugLines lines;
    for (auto& c : kCases) {
        Open(c.name, 1, kDriverErr);
        EXPECT_EQ(lines.Take().back(), (DebugLine{kDPrintf, c.report})) << c.name;
    }
    Open("Elsewhere", 1);
    gDriver.openResult = 5;
    Open("Serial", 1, kDriverErr);
    // The destructor calls Uninit once more and expects kNoErr, so shutting down twice has to be
    // harmless.
    EXPECT_EQ(DeviceManagerService()->Uninit(), kNoErr);
    Open("Elsewhere", 1, kMemErr);
    EXPECT_EQ(SetSignalHandler(1, 2), kNotSupportedErr);
}

// The device is closed while threads use it. Late callers get an error, and no call is inside the driver when it closes.
TEST_F(DeviceManager, ClosesUnderTheFeetOfItsCallers)
{
    Start();
    for (int round = 0; round < 20; round++) {
        DevRef device = Open("Serial", 1);
        std::atomic<int32_t> served = 0;
        auto use = [&] {
            DevParamBlock block;
            for (int32_t result = 0; result == 0; served++)
                result = DevWrtRd(device, &block, 0, 0, 0);
            EXPECT_EQ(block.result, kDeviceNotOpenErr);
        };
        EngineThread one(use), two(use);
        // Waits until the threads are well into their calls, so that the close meets a device in
        // use. served also counts the failed call that ends each loop.
        while (served < 10)
            ThSleep(0);
        EXPECT_EQ(DevClose(device), kNoErr);
        one.Join();
        two.Join();
        EXPECT_EQ(TakeCalls().back(), "close 1");
    }
}

// A driver may be able to handle only one request at a time.
TEST_F(DeviceManager, WorksOnOneRequestAtATime)
{
    Start();
    DevRef device = Open("Serial", 1);
    gDriver.finishesLater = true;
    const auto use = [=] {
        for (int32_t i = 0; i < 20; i++) {
            DevParamBlock block;
            // Both threads share one device, so a request must be finished before the other
            // thread's request may enter TestPrime. Otherwise mostWorking would become 2.
            EXPECT_EQ(DevWrtRd(device, &block, 0, 0, 0), 7);
        }
    };
    EngineThread one(use), two(use);
    one.Join();
    two.Join();
    EXPECT_EQ(gDriver.mostWorking, 1);
}

// A program waits for a device that never answers.
TEST_F(DeviceManager, ASilentDeviceCanBeAbortedClosedAndStopped)
{
    static std::atomic<bool> isStopped;
    const struct { const char* how; void (*end)(DevRef, DevParamBlock*); } cases[] = {
        {"abort", [](DevRef device, DevParamBlock* block) { EXPECT_EQ(DevAbort(device, block, 0), kNoErr); }},
        {"close", [](DevRef device, DevParamBlock*) { EXPECT_EQ(DevClose(device), kNoErr); }},
        {"stop", [](DevRef, DevParamBlock*) { isStopped = true; }},
    };
    Start();
    static constexpr DevicePrograms kPrograms = {[] { return isStopped.load(); }, [](DevParamBlock*) {}, [](DevParamBlock*) {}};
    SetDevicePrograms(&kPrograms);
    for (const auto& c : cases) {
        isStopped = false;
        DevRef device = Open("Serial", 1);
        gDriver.finishesLater = true;
        // No number of prods made here can finish the request, so only the abort, the close or the
        // stop ends it. All three reach the driver as an abort, hence the 99.
        gDriver.prodsNeeded = INT32_MAX;
        DevParamBlock block{};
        EngineThread reader([&] { EXPECT_EQ(DevWrtRd(device, &block, 0, 0, 0), 99) << c.how; });
        // The reader's call writes this field meanwhile, so it is loaded atomically. Ending the
        // request before the driver holds it would test nothing, and block is zeroed above so that
        // a leftover value can't pass for kDevBusy.
        while (__atomic_load_n(&block.result, __ATOMIC_RELAXED) != kDevBusy)
            ThSleep(1);
        c.end(device, &block);
        reader.Join();
    }
    // The table is global to the manager, so it is taken out before the next test.
    SetDevicePrograms(nullptr);
}

// After a program has been stopped, its memory may be gone, so its requests have to be aborted.
TEST_F(DeviceManager, AbortsWhatAStoppedProgramHasLeftPending)
{
    static DevParamBlock* pending;
    // The second function is told of a block when its request begins and the third when it ends.
    // The third clears pending only if it still names that block.
    static constexpr DevicePrograms kPrograms = {[] { return false; }, [](DevParamBlock* block) { pending = block; },
                                                 [](DevParamBlock* block) { pending = pending == block ? nullptr : pending; }};
    Start("useAsyncDeviceCalls=True\n");
    SetDevicePrograms(&kPrograms);
    DevRef device = Open("Serial", 1);
    DevParamBlock block;
    EXPECT_EQ(DevWrtRd(device, &block, 0, 1, 0), 0);
    EXPECT_FALSE(pending) << "a call that has ended still counts as pending";
    gDriver.finishesLater = true;
    EXPECT_EQ(DevWrtRd(device, &block, 0, 1, 0), kDevBusy);
    ASSERT_EQ(pending, &block);
    DevAbortOfStopped(pending);
    EXPECT_EQ(block.result, 99);
    EXPECT_FALSE(pending);
    EXPECT_TRUE(gDriver.working.empty());
    DevAbortOfStopped(&block);  // has no effect any more
    SetDevicePrograms(nullptr);
}

TEST_F(DeviceManager, ADeviceThatOpensSlowlyHoldsUpNoOther)
{
    Start();
    DevRef other = Open("Serial", 1), slow = nullptr, same = nullptr;
    gSlowUnit = 2;
    EngineThread opener([&] { slow = Open("Serial", 2); }), second([&] { same = Open("Serial", 2); });
    // From here on a thread is inside TestOpen for unit 2 and stays there until gSlowUnit changes.
    // If the manager held a common lock while opening, the calls below would wait for good,
    // because gSlowUnit is reset only after them.
    while (!gIsOpening)
        ThSleep(1);
    DevParamBlock block;
    EXPECT_EQ(DevWrtRd(other, &block, 0, 0, 0), kNoErr);
    EXPECT_EQ(DevClose(Open("Serial", 3)), kNoErr);
    gSlowUnit = 0;
    opener.Join();
    second.Join();
    // The two threads asked for the same unit at the same time and must share one device,
    // whichever of them opened it.
    EXPECT_EQ(slow, same);
    EXPECT_EQ(DevWrtRd(slow, &block, 0, 0, 0), kNoErr);
}

}  // namespace
