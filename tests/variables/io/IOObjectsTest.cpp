// Channels that programs open by their address, and the scan engine.
#include "types/core/variants/JqVariant.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "variables/io/IOEngine.h"
#include "variables/io/IOScan.h"
#include "variables/network/Connection.h"
#include "variables/objects/IOCalls.h"
#include "variables/objects/TagCalls.h"
#include "variables/objects/TagOpen.h"
#include "variables/objects/VariableCallbacks.h"
#include <random>
#include <thread>

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

// Drives I/O channels, containers and the scan engine through the open functions, read and write
// callbacks and refnum calls, against a module that answers for the scan and records the calls it
// gets. SetUp installs that module before a test opens anything. A test then turns an address into
// a refnum, passes it with a type index and a buffer to Read or Write, and closes it, because the
// base class expects the module to have no open references at the end. Later tests work on the
// objects behind the refnums, on faults and engine settings, and on several threads at once.
class IOObjects : public WithIOScan {
protected:
    void SetUp() override
    {
        InstallIOScan();
        // The new entry must land at index kNumbers, as Read and Write name types only by their
        // place in this map. Another entry added before it would shift the index.
        ASSERT_EQ(dataSpace.typeMap->AddEntry(TypeMapEntry(TDR(TDRArray(1, GetiL())), 0)), kNoErr);
    }

    using Opener = MgErr (*)(const LStrHandle*, LStrHandle, LStrHandle, uint32_t*, const uint32_t*);
    // A failed open is reported with its address, but the test goes on with whatever refnum the
    // opener left, which is 0 if it wrote nothing.
    static uint32_t Open(Opener open, const char* address, const char* className)
    {
        uint32_t refnum = 0;
        EXPECT_EQ(open(nullptr, Text(className), Text(address), &refnum, nullptr), kNoErr) << address;
        return refnum;
    }
    static uint32_t OpenChannel(const char* address) { return Open(fq_variable_dynamic_IOVariable_TagOpen, address, ioVariableClassName); }
    static uint32_t OpenEngine(const char* address) { return Open(fq_variable_dynamic_IOVariableEngine_TagOpen, address, ioVariableEngineClassName); }

    // The data must have room for the type at this index: 8 bytes for kDouble, an array handle for
    // kNumbers. The parameter how chooses between the normal, the direct and the scanned value.
    template <class T> MgErr Read(uint32_t refnum, int32_t type, T* data, int32_t how = kReadVariable)
    {
        return SharedVariableDynamicReadCallback(0, VariableAccessId(how), &refnum, &dataSpace, type, 0, 0, data, nullptr, &occurrence, &timeout, &isError);
    }
    // Passes the address of the caller's value. For an array the value is the handle itself, so
    // the callback gets a pointer to a handle, just as a read does.
    template <class T> MgErr Write(uint32_t refnum, int32_t type, const T& data, int32_t how = kWriteVariable)
    {
        return SharedVariableDynamicWriteCallback(0, VariableAccessId(how), &refnum, &dataSpace, type, 0, &data, &occurrence, &timeout, &isError);
    }
    static uint64_t Scan(uint32_t engine)
    {
        uint64_t scans = 0;
        EXPECT_EQ(fq_variable_dynamic_IOEngine_SyncToIOScan(engine, &scans), kNoErr);
        return scans;
    }

    enum : int32_t { kNumbers = kOwn + 1 };
    uint32_t occurrence = 77;
    // Read and Write hand these over without resetting them, so a test that looks at isError sees
    // what the last call left there.
    int32_t timeout = 77, isError = 0;
};

// Follows one channel through its sources of a value: the last scan, a direct measurement, a
// forced value, and the scan again once the force is gone.
TEST_F(IOObjects, AreForcedReadAndReleased)
{
    const uint32_t channel = OpenChannel("fq.var.io://localhost/Mod1/AI0"), engine = OpenEngine("fq.var.io:");
    // Changes only what the channel measures. The normal read below still gives 0, the direct read
    // gives 2.5 at once, and the scan after them carries 2.5 into the scanned value.
    IOScan("IOScanMeasure", "Mod1\\AI0", 2.5);
    double value = 7;
    EXPECT_EQ(Read(channel, kDouble, &value), kNoErr);
    EXPECT_EQ(value, 0);  // nothing has been scanned yet
    EXPECT_EQ(Read(channel, kDouble, &value, kDirectReadVariable), kNoErr);
    EXPECT_EQ(value, 2.5);
    EXPECT_EQ(Scan(engine), 1u);

    // Starts as null, so that SetJqVariantSlotContents makes the variant. This test owns it and
    // releases it after the last call that uses it.
    JqVariant* forced = nullptr;
    const double nine = 9;
    ASSERT_EQ(SetJqVariantSlotContents(&forced, &nine, GetfD()), kNoErr);
    EXPECT_EQ(fq_variable_dynamic_IOVariable_Force(channel, &forced), kNoErr);
    EXPECT_EQ(Read(channel, kDouble, &value), kNoErr);
    EXPECT_EQ(value, 9);
    EXPECT_EQ(fq_variable_dynamic_IOVariable_Unforce(channel), kNoErr);
    // The scanned value was kept while the channel was forced, so 2.5 is back without another
    // scan.
    EXPECT_EQ(Read(channel, kDouble, &value, kScannedReadVariable), kNoErr);
    EXPECT_EQ(value, 2.5);
    // A missing variant is refused as an argument error and isn't taken as a request to end the
    // forcing.
    EXPECT_EQ(fq_variable_dynamic_IOVariable_Force(channel, nullptr), kArgErr);
    forced->Release();

    EXPECT_THAT(TakeIOScanCalls(), testing::HasSubstr("_ForceVariableW(\\\\localhost\\Mod1\\AI0)"));
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(channel), kNoErr);
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagClose(engine), kNoErr);
}

// Reads and writes the two channels of Mod2 as one array of 32-bit numbers. The array's length has
// to match the number of channels.
TEST_F(IOObjects, OfAContainerAreOneArray)
{
    const uint32_t module = Open(fq_variable_dynamic_IOVariableContainer_TagOpen, "fq.var.io:/Mod2", ioVariableContainerClassName);
    TestDatum numbers(TDRArray(1, GetiL())), three(TDRArray(1, GetiL()), "00000003 00000001 00000002 00000003");
    EXPECT_EQ(Read(module, kNumbers, numbers.Data()), kNoErr);
    // The first word is the array's length, the other two are the channels' values.
    EXPECT_EQ(numbers.Digits(), Compact("00000002 00000000 00000000"));
    // Three elements don't fit two channels, so the write fails as a whole. The last read of this
    // test still finds 0 in the second channel.
    EXPECT_EQ(Write(module, kNumbers, three.Handle()), kContainerSizeErr);
    EXPECT_EQ(isError, 1);
    // Word 0 holds the length, so word 1 is the first channel. It is set to 5 for the write and
    // back to 0 afterwards, so that the 5 found below can only come from the read.
    numbers.Sizes()[1] = 5;
    EXPECT_EQ(Write(module, kNumbers, numbers.Handle()), kNoErr);
    numbers.Sizes()[1] = 0;
    EXPECT_EQ(Read(module, kNumbers, numbers.Data()), kNoErr);
    EXPECT_EQ(numbers.Digits(), Compact("00000002 00000005 00000000"));
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(module), kNoErr);
}

// Gives the class and the full address that were found, with a space between them, or the error
// code as an unsigned decimal. For instance -66212 becomes "4294901084", so the expected codes
// need the same conversion to uint32_t.
std::string Found(const char* address, const char* className)
{
    LStrHandle leaf = nullptr, resolved = nullptr;
    int32_t isProxied = 7;
    const Text text(address), asked(className);
    // The function wants the address of a handle, so the converted text needs a variable of its
    // own.
    const LStrHandle name = text;
    const MgErr err = fq_variable_dynamic_TagLeafClassForTag(&name, asked, nullptr, &leaf, &resolved, &isProxied);
    const std::string found = err ? std::to_string(uint32_t(err)) : StdStringFromLStr(leaf, 1) + " " + StdStringFromLStr(resolved, 1);
    return found;
}

TEST_F(IOObjects, AreFoundByTheirAddress)
{
    // The machine name localhost is dropped, so both spellings of a local address lead to the same
    // resolved one.
    EXPECT_EQ(Found("fq.var.io://localhost/Mod1/AI0", "Variable"), "IOVariable fq.var.io:/Mod1/AI0");
    EXPECT_EQ(Found("fq.var.io:/Mod1", "VariableObject"), "IOVariableContainer fq.var.io:/Mod1");
    EXPECT_EQ(Found("fq.var.io:", "IOVariableEngine"), "IOVariableEngine fq.var.io:");
    // The bare address names both the engine and the outermost container. The class that was asked
    // for decides: a general VariableObject gives the container, IOVariableEngine the engine.
    EXPECT_EQ(Found("fq.var.io:", "VariableObject"), "IOVariableContainer fq.var.io:");
    EXPECT_EQ(Found("fq.var.io:/Mod7", "VariableObject"), std::to_string(uint32_t(-66212)));
    // Channels of another machine can be opened, but the machine can't be asked for its containers.
    EXPECT_EQ(Found("fq.var.io://10.1.2.3/Mod1/AI0", "VariableObject"), "IOVariable fq.var.io://10.1.2.3/Mod1/AI0");
    EXPECT_EQ(Found("fq.var.io://10.1.2.3/Mod1", "IOVariableContainer"), std::to_string(uint32_t(kOnlyOnThisMachineErr)));
    EXPECT_EQ(Found("fq.var.io://10.1.2.3", "VariableObject"), std::to_string(uint32_t(kOnlyOnThisMachineErr)));
}

// The cast isn't checked at run time, so the address has to be one for which createURL makes an
// IO_URL.
SmartPtr<IObject> Object(const char* address, const char* className, JQStatus& status)
{
    return OpenIOObject(static_cast<const IO_URL&>(*createURL(std::string(address), status)), className, status);
}

// Walks from a module down to its channels and back up to the engine, and checks what the channels
// tell about their type and access.
TEST_F(IOObjects, KnowWhatIsAroundThem)
{
    const SmartPtr<IObject> module = Object("fq.var.io:/Mod1", ioVariableContainerClassName, status);
    std::vector<SmartPtr<IObject>> children;
    module->asContainer(status)->children(&children, "", status);
    std::vector<std::string> names;
    for (const auto& child : children)
        names.push_back(child->name(status));
    EXPECT_THAT(names, testing::ElementsAre("AI0", "AO0", "DO0", "FX0"));  // the channel without a readable name is left out
    ASSERT_EQ(status.code(), kNoErr);
    // FX0 is the fourth child. Its type is signed fixed point with 24 bits, 5 of them for the
    // integer part, which leaves 19 for the fraction.
    const TDRNumeric fixed(children[3]->getActualTDR(status));
    EXPECT_TRUE(fixed.IsSigned());
    EXPECT_EQ(fixed.WordLength(), 24u);
    EXPECT_EQ(fixed.IntegerWordLength(), 5);
    // The input AI0 may only be read, while the output AO0 allows every kind of access.
    EXPECT_EQ(children[0]->getAllowedAccess(status), uint32_t(IObject::kReadAccess));
    EXPECT_EQ(children[1]->getAllowedAccess(status), uint32_t(IObject::kAllAccessMask));
    // Two steps lead from AI0 over Mod1 to the engine. The engine is the top, so its own parent is
    // null and not an error.
    EXPECT_EQ(children[0]->parent(status)->parent(status)->name(status), "IO Variable Engine");
    EXPECT_EQ(children[0]->parent(status)->parent(status)->parent(status), nullptr);
}

// Names and parents come from the address alone, so they work for a machine that can't be asked.
// Opening the channel or asking for its access rights needs the machine and fails.
TEST_F(IOObjects, OfOtherMachinesHaveANameOnly)
{
    const SmartPtr<IObject> channel = Object("fq.var.io://10.1.2.3/Mod1/AI0", ioVariableClassName, status);
    EXPECT_EQ(channel->name(status), "AI0");
    EXPECT_EQ(channel->parent(status)->name(status), "Mod1");
    channel->asyncOpen(IObject::kReadAccess, GetfD(), false, status);
    EXPECT_EQ(status.code(), kOnlyOnThisMachineErr);
    // The first status already holds an error, so a fresh one is needed to see which code
    // getAllowedAccess sets itself.
    JQStatus another;
    EXPECT_EQ(channel->getAllowedAccess(another), 0u);
    EXPECT_EQ(another.code(), kOnlyOnThisMachineErr);
}

TEST_F(IOObjects, TellOfFaults)
{
    // Lays the fault list's data out as the datum holds it: a count, then the elements one after
    // another. The array is declared with one element but may hold as many as count says.
    struct Faults {
        int32_t count;
        struct {
            int32_t code;
            uint32_t level;
            ATime128 first;
            uint32_t number;
        } faults[1];
    };
    const uint32_t engine = OpenEngine("fq.var.io:");
    const uint8_t level = 5;
    // Only -65002 gets a level, the other two pass null. After -65001 is cleared, the list holds
    // -65002 and -65003 in the order in which they were set.
    for (const int32_t code : {-65001, -65002, -65003})
        EXPECT_EQ(fq_variable_dynamic_IOEngine_SetFault(engine, code, code == -65002 ? &level : nullptr), kNoErr);
    EXPECT_EQ(fq_variable_dynamic_IOEngine_ClearFault(engine, -65001), kNoErr);
    constexpr int32_t kFaultList = 21, kFaultConfig = 22;
    TestDatum list(IOVariableEngine::GetFaultListTD()), configs(IOVariableEngine::GetConfiguredFaultListTD());
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kFaultList, list.Data()), kNoErr);
    // Points into the list's block, which a later call may resize and move. After the next TagGet
    // the pointer is therefore taken from the handle again.
    const Faults* faults = reinterpret_cast<Faults*>(*list.Handle());
    ASSERT_EQ(faults->count, 2);
    EXPECT_EQ(faults->faults[0].code, -65002);
    // The level 5 that was passed comes back as 1, and a fault set without a level has 0.
    EXPECT_EQ(faults->faults[0].level, 1u);
    EXPECT_EQ(faults->faults[1].level, 0u);

    // One of two faults ends while they are listed, so the array has only one. An array of the caller keeps its length.
    IOScan("IOScanAnswers", "fqJQCtrlGetFaults", 1);
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kFaultList, list.Data()), kNoErr);
    EXPECT_EQ(reinterpret_cast<Faults*>(*list.Handle())->count, 1);
    // Begins with 7 so that the 0 expected below proves that the call wrote the count.
    uint32_t count = 7;
    EXPECT_EQ(fq_variable_dynamic_IOEngine_ClearAllFaults(engine), kNoErr);
    // This call fills the caller's array without resizing it and tells the number of faults
    // separately. With no faults left, count is 0 while the array still has its one element.
    EXPECT_EQ(fq_variable_dynamic_IOEngine_GetFaultListTimeCritical(engine, list.Handle(), &count), kNoErr);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(reinterpret_cast<Faults*>(*list.Handle())->count, 1);
    // The array may be left out by a caller that wants only the number of faults.
    EXPECT_EQ(fq_variable_dynamic_IOEngine_GetFaultListTimeCritical(engine, nullptr, &count), kNoErr);

    // These five words come back unchanged after an array length of 1: -65004 is FFFF0214 in
    // hexadecimal and 60 is 3C.
    uint32_t config[5] = {uint32_t(-65004), 1, 3, 60, 2};
    EXPECT_EQ(fq_variable_dynamic_IOEngine_AddFaultConfig(engine, config), kNoErr);
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kFaultConfig, configs.Data()), kNoErr);
    EXPECT_EQ(configs.Digits(), Compact("00000001 FFFF0214 00000001 00000003 0000003C 00000002"));
    EXPECT_EQ(fq_variable_dynamic_IOEngine_ClearFaultConfig(engine, -65004), kNoErr);
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kFaultConfig, configs.Data()), kNoErr);
    EXPECT_EQ(configs.Digits(), "00000000");
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagClose(engine), kNoErr);
}

// Sets the scan's period and mode by their tag numbers and checks which calls arrive in the
// module, for the local engine and for one on another machine.
TEST_F(IOObjects, SetUpTheScan)
{
    constexpr int32_t kPeriod = 18, kMode = 19;
    const uint32_t engine = OpenEngine("fq.var.io:"), remote = OpenEngine("fq.var.io://10.1.2.3");
    uint32_t period = 500;
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagSet(engine, kPeriod, &period), kNoErr);
    period = 0;
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(remote, kPeriod, &period), kNoErr);
    EXPECT_EQ(period, 500u);
    // Modes 1 and 2 reach the module as 1 and 0. The modes 0 and 3 on either side are refused
    // before any call is made. The first tuple is written out because the braced ones after it
    // take their type from it.
    for (const auto& [mode, err, call] : {std::tuple(0, MgErr(kEngineModeErr), ""), {1, 0, "_SetIOScanModeW(1) "}, {2, 0, "_SetIOScanModeW(0) "}, {3, kEngineModeErr, ""}}) {
        (void)TakeIOScanCalls();
        EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagSet(engine, kMode, const_cast<int*>(&mode)), err);
        EXPECT_EQ(TakeIOScanCalls(), call);
    }
    int32_t mode = 0;
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kMode, &mode), kNoErr);
    // The refused mode 3 left the last accepted one in force.
    EXPECT_EQ(mode, 2);
    // Clearing a fault works on another machine and passes its address on, whereas setting one is
    // possible only on this machine.
    EXPECT_EQ(fq_variable_dynamic_IOEngine_ClearFault(remote, -65001), kNoErr);
    EXPECT_THAT(TakeIOScanCalls(), testing::EndsWith("_ClearFaultW(10.1.2.3) "));
    EXPECT_EQ(fq_variable_dynamic_IOEngine_SetFault(remote, -65001, nullptr), kOnlyOnThisMachineErr);
    // No engine was opened under the number 9, so the call must report a bad refnum and not use
    // it.
    EXPECT_EQ(fq_variable_dynamic_IOEngine_SetFault(9, -65001, nullptr), 1055);
    for (const uint32_t refnum : {engine, remote})
        EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagClose(refnum), kNoErr);
}

// Controllers publish their state as variables.
TEST_F(IOObjects, TellHowOtherControllersAre)
{
    constexpr int32_t kMode = 19, kForcing = 20;
    const uint32_t engine = OpenEngine("fq.var.io://10.1.2.3");
    uint8_t forces = 7;
    // Without the library for published variables there is no way to ask the other controller. The
    // library is installed only after this check.
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kForcing, &forces), kNoPubSubLibraryErr);
    InstallModule("fqtagjq.out");
    NetworkPublishedRuntimeImplementation published(NetworkPublishedRuntimeImplementation::kWrites, false);
    // Plays the other controller: opens the named status variable for writing and writes one byte
    // to it. Both calls go through the same published object, so the second one moves it on to
    // another variable.
    const auto publish = [&](const char* name, const TDR& type, uint8_t value) {
        published.open(std::string("\\\\10.1.2.3\\FQ_SystemState\\ControllerStatus\\") + name, published.kWrites, false, 1, status);
        published.write(type, &value, status);
        EXPECT_EQ(status.code(), kNoErr);
    };
    int32_t mode = 0;
    // The thread writes into mode through a reference, so mode must not be looked at before the
    // join below.
    std::thread early([&] { EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kMode, &mode), kNoErr); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // so that it asks before there is an answer
    publish("EngineState", GetuB(), 2);
    early.join();
    EXPECT_EQ(mode, 2) << "the call must wait for the first value";
    mode = 0;
    publish("ForcingEnabled", GetBoolTD(), 1);
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kForcing, &forces), kNoErr);
    EXPECT_EQ(forces, 1);
    // The mode is still known although the publisher has gone on to the other variable, and this
    // time there is a value at once.
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, kMode, &mode), kNoErr);
    EXPECT_EQ(mode, 2);
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagClose(engine), kNoErr);
}

// A variable that can't be opened anew is closed.
// The next read opens it again.
TEST_F(IOObjects, CloseWhenTheyCantBeOpenedAnew)
{
    const uint32_t channel = OpenChannel("fq.var.io:/Mod1/AI0");
    IOScan("IOScanMeasure", "Mod1\\AI0", 2.5);
    double value = 7;
    EXPECT_EQ(Read(channel, kDouble, &value), kNoErr);
    // Makes the module refuse the reference when the channel is opened anew, and the callback must
    // return just this code. The refusal doesn't last, so the direct read after it can open the
    // channel again.
    IOScan("IOScanAnswers", "ICVGetVariableReference", -66212);
    const VariableAccessOptions options{1, 2};
    EXPECT_EQ(SharedVariableDynamicOpenCallback(kOpenVariable, &channel, &dataSpace, kDouble, kRefnum, &options, 0, &occurrence, &timeout, &isError), -66212);
    EXPECT_EQ(Read(channel, kDouble, &value, kDirectReadVariable), kNoErr);
    EXPECT_EQ(value, 2.5);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(channel), kNoErr);
}

// Threads open a few channels anew with different types, close them, read and write. No value may be larger than the datum for it.
TEST_F(IOObjects, MayBeUsedInEachWayAtOnce)
{
    // The size of the map before the entry is added is the index that the entry will get.
    const int32_t kBoolean = int32_t(dataSpace.typeMap->GetSize());
    ASSERT_EQ(dataSpace.typeMap->AddEntry(TypeMapEntry(GetBoolTD(), 0)), kNoErr);
    // Both places start at 0, so until a thread first puts a channel there, the others work with a
    // refnum that isn't open. Such calls may fail but must not do harm.
    std::array<std::atomic<uint32_t>, 2> channels{};
    std::atomic<int> tooLarge = 0;
    // Each thread has its own generator and its own output variables. The fixture's occurrence,
    // timeout and isError would be written by all threads at the same time.
    const auto use = [&](uint32_t seed) {
        std::mt19937 random(seed);
        const VariableAccessOptions anyRights{0, 0};
        uint32_t wait = 0;
        int32_t time = 0, failed = 0;
        for (int i = 0; i < 15000; i++) {
            std::atomic<uint32_t>& place = channels[random() % 2];
            // Copied once, so that the whole round uses one refnum, even if another thread
            // replaces and closes it meanwhile. Errors are therefore normal here, and the results
            // are ignored.
            const uint32_t channel = place;
            const int32_t type = random() % 2 ? kBoolean : int32_t(kDouble), unchecked = random() % 2;
            alignas(8) std::array<uint8_t, 16> datum;
            datum.fill(0x77);
            // Of twelve numbers, one replaces a channel, one opens it anew with another type, one
            // writes, and the other nine read.
            switch (random() % 12) {
            // The new channel is opened first and then exchanged for the old one in a single step,
            // so two threads can't take out and close the same refnum.
            case 0: (void)fq_variable_dynamic_VariableObject_TagClose(place.exchange(OpenChannel("fq.var.io:/Mod1/AO0"))); break;
            case 1: (void)SharedVariableDynamicOpenCallback(kOpenVariable, &channel, &dataSpace, type, kRefnum, &anyRights, 0, &wait, &time, &failed); break;
            case 2: (void)SharedVariableDynamicWriteCallback(0, kWriteVariable, &channel, &dataSpace, type, unchecked, &datum, &wait, &time, &failed); break;
            default:
                (void)SharedVariableDynamicReadCallback(0, kReadVariable, &channel, &dataSpace, type, unchecked, 0, &datum, nullptr, &wait, &time, &failed);
            }
            // Looks at the first byte behind the datum. A Boolean takes byte 0, so byte 1 must
            // still be 0x77; a double takes bytes 0 to 7, so byte 8 must be.
            tooLarge += datum[type == kBoolean ? 1 : 8] != 0x77;
        }
    };
    std::vector<std::thread> threads;
    for (uint32_t seed = 0; seed < 5; seed++)
        threads.emplace_back(use, seed);
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(tooLarge, 0);
    // Closes what the last exchanges left behind, as the check in TearDown counts open references.
    for (const uint32_t channel : channels)
        (void)fq_variable_dynamic_VariableObject_TagClose(channel);
}

// A warning that is already in the status must neither keep the object from being opened nor get
// lost on the way.
TEST_F(IOObjects, OpenInSpiteOfAWarning)
{
    status.merge(kAliasUnresolvedErr, false);
    EXPECT_TRUE(Object("fq.var.io:/Mod1/AI0", ioVariableClassName, status));
    EXPECT_TRUE(status.hasWarning());
}

using IOObjectsWithoutModule = WithIOScan;

// This fixture installs no module, so each way to a channel must end in the error for the missing
// library.
TEST_F(IOObjectsWithoutModule, SayThatItIsMissing)
{
    EXPECT_FALSE(Object("fq.var.io:/Mod1/AI0", ioVariableClassName, status));
    EXPECT_EQ(status.code(), kNoIOLibraryErr);
    JQStatus another;
    // A container can be made without the module, and only opening it fails. A channel, as shown
    // above, fails as soon as it is made.
    const SmartPtr<IObject> module = Object("fq.var.io:/Mod1", ioVariableContainerClassName, another);
    module->asyncOpen(IObject::kReadAccess, GetfD(), false, another);
    EXPECT_EQ(another.code(), kNoIOLibraryErr);

    IOVRuntimeImplementation channel;
    int32_t isError = 0, value = 0;
    EXPECT_EQ(channel.openChecked(GetiL(), &isError), kNoIOLibraryErr);
    // Closing after a failed open must be harmless, and the read that follows must fail with the
    // same code as the open did.
    channel.close();
    EXPECT_EQ(channel.readVariable(&value, nullptr, fq::variable::IOVRuntimeImplementation::kScanned, &isError), kNoIOLibraryErr);
    EXPECT_EQ(isError, 1);
}

}  // namespace
