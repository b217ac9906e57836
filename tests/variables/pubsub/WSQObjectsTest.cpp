// Programs open items that a machine publishes.
#include "core/signals/Occurrence.h"
#include "platform/Modules.h"
#include "services/errors/ErrorClusters.h"
#include "support/FailingMemory.h"
#include "support/HeldClock.h"
#include "types/core/variants/JqVariant.h"
#include "variables/pubsub/WithServer.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

using WSQObjects = WithServer;
// Opens published items by address and checks their classes, properties, connections, buffers and
// errors. Open yields a refnum, and Read or Write on it may first just begin to connect: they then
// succeed with an occurrence set, and the caller has to call again. Tell steers the module behind
// the values, and Ask the one that lists items. Tests of time hold the clock, so limits pass only
// when they advance it. The last tests use a fixture that begins without modules.
constexpr char kFlow[] = "fq.var.wsq://rig/plant/flow", kKavloFlow[] = "\\\\rig\\plant\\flow";

TEST_F(WSQObjects, HaveAClassForWhatTheyAre)
{
    // Each case gives the address, the class asked for, and the class expected. "level" is a
    // variable and a folder at once, so the class asked for decides what it becomes.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {kFlow, "VariableObject", "WSQVariable"},
        {"//rig/plant/flow", "WSQVariable", "WSQVariable"},  // the class implies the scheme
        {"fq.var.wsq://rig/plant/level", "VariableObject", "WSQVariable"},
        {"fq.var.wsq://rig/plant/level", "VariableContainer", "WSQVariableContainer"},
        {"fq.var.wsq://rig/plant/pumps", "VariableObject", "WSQVariableContainer"},
        {"fq.var.wsq://rig", "VariableObject", "WSQVariableContainer"},
    };
    for (const auto& [address, className, leaf] : cases) {
        EXPECT_NE(Open(address, className), 0u);
        EXPECT_EQ(lastClass, leaf) << address;
    }
    MgErr err = 0;
    EXPECT_EQ(Open("fq.var.wsq://rig/plant/none", "VariableObject", &err), 0u);
    EXPECT_EQ(err, kBrowseFailedErr);
    // An address with a port is refused. Which error that gives is left open.
    EXPECT_EQ(Open("fq.var.wsq://rig:80/plant/flow", "VariableObject", &err), 0u);
    EXPECT_NE(err, kNoErr);
}

// Walks from an engine down to a leaf, folder by folder.
TEST_F(WSQObjects, AreWalkedFolderByFolder)
{
    // All of these are added to the listings to show that the checks below don't meet them again.
    // "mill" is the one addition that is listed.
    for (const char* const name : {"..", ".", ""})  // names that can't be part of an address are left out
        Add("\\\\rig\\plant", name, 5, kLeaf, kReadable);
    for (const char* const name : {"", "a\\b"})
        Add("\\\\", name, 1);
    Add("\\\\", "mill", 1);
    uint32_t engine = 0;
    const Text address("fq.var.wsq://rig"), leaf("WSQVariableEngine");
    ASSERT_EQ(fq_variable_dynamic_VariableEngine_TagOpen(nullptr, leaf, address, &engine, nullptr), kNoErr);
    Text root;
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, 10, root.Slot()), kNoErr);
    EXPECT_EQ(root.Get(), "fq.var.wsq://rig");
    LStrArrayHandle others = nullptr;
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, 7, &others), kNoErr);
    ASSERT_TRUE(others);
    ASSERT_EQ((*others)->count, 2);  // without this machine and the printer
    EXPECT_EQ(StdStringFromLStr((*others)->elements[0]), "fq.var.wsq://rig");
    EXPECT_EQ(StdStringFromLStr((*others)->elements[1]), "fq.var.wsq://mill");
    // The elements are strings of their own, so the array is emptied before its handle is disposed
    // of.
    EXPECT_EQ(LStrArrayResize(&others, 0), kNoErr);
    DSDisposeHandle(others);

    const uint32_t machine = Open(root.Get().c_str());
    EXPECT_EQ(GetTexts(machine, 3), "fq.var.wsq://rig/plant ");
    const uint32_t plant = Open("fq.var.wsq://rig/plant");
    EXPECT_EQ(GetTexts(plant, 3), "fq.var.wsq://rig/plant/pumps fq.var.wsq://rig/plant/flow fq.var.wsq://rig/plant/level ");
    // Property 13 goes down through all folders, where property 3 gives just the direct children.
    // "pumps" is missing here as a mere folder, while "level" is given as a variable and searched
    // as a folder.
    EXPECT_EQ(GetTexts(plant, 13),
              "fq.var.wsq://rig/plant/pumps/speed fq.var.wsq://rig/plant/flow fq.var.wsq://rig/plant/level fq.var.wsq://rig/plant/level/limit ");
    EXPECT_EQ(Get(plant, 2), "fq.var.wsq://rig");
    EXPECT_EQ(Get(plant, 12), "");  // a folder has no value of its own
    const uint32_t level = Open("fq.var.wsq://rig/plant/level");
    EXPECT_EQ(Get(level, 2), "fq.var.wsq://rig/plant");
    // An item that is variable and folder gives its address here. A plain variable such as "flow"
    // gives an empty text.
    EXPECT_EQ(Get(level, 11), "fq.var.wsq://rig/plant/level");
    EXPECT_EQ(Get(Open(kFlow), 11), "");
    uint8_t writable = 7;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(level, 15, &writable), kNoErr);
    EXPECT_EQ(writable, 0);
    // The property creates the variant, and the caller has to delete it.
    JqVariant* type = nullptr;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(level, 17, &type), kNoErr);
    EXPECT_TRUE(type && type->GetType() == GetiL());
    delete type;
}

// Programs can open the addresses that are listed, even if the code page of their own texts lacks the characters.
TEST_F(WSQObjects, AreListedWhateverScriptTheirNamesHave)
{
    // The two names differ only in their first letter, and their types differ as well. If both
    // letters became the same substitute, the types below would show that the wrong item was
    // opened. U+0394 is CE 94 in UTF-8, hence %CE%94.
    Add("\\\\rig\\plant\\pumps", "\u0394p", 5, kLeaf, kReadable, 'I');
    Add("\\\\rig\\plant\\pumps", "\u03A3p", 5, kLeaf, kReadable, 'D');
    EXPECT_EQ(GetTexts(Open("fq.var.wsq://rig/plant/pumps"), 3),
              "fq.var.wsq://rig/plant/pumps/speed fq.var.wsq://rig/plant/pumps/%CE%94p fq.var.wsq://rig/plant/pumps/%CE%A3p ");
    for (const auto& [address, type] : {std::pair("fq.var.wsq://rig/plant/pumps/%CE%94p", GetiL()), {"fq.var.wsq://rig/plant/pumps/%CE%A3p", GetfD()}}) {
        JqVariant* its = nullptr;
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(Open(address), 17, &its), kNoErr);
        EXPECT_TRUE(its && its->GetType() == type) << address;
        delete its;
    }
}

// A broken or hostile peer may list items without end.
TEST_F(WSQObjects, AreListedOnlySoLong)
{
    // Lowers the limits, so that an endless listing reaches them soon.
    const SmallMachines small;
    Add("\\\\rig\\plant", "cellar", 4);
    Add("\\\\rig\\plant\\cellar", "hidden", 6);
    const uint32_t plant = Open("fq.var.wsq://rig/plant"), pumps = Open("fq.var.wsq://rig/plant/pumps"), cellar = Open("fq.var.wsq://rig/plant/cellar");
    Ask("BrowserRepeat", "\\\\rig\\plant\\pumps");
    // The property reports the error and still gives the items that were found up to then.
    const size_t listed = CountOf(GetTexts(pumps, 3, kBrowseFailedErr));
    EXPECT_THAT(listed, SmallMachines::Most());
    EXPECT_EQ(CountOf(GetTexts(pumps, 13, kBrowseFailedErr)), listed);
    // Two more than "pumps" gives by itself: the endless folder doesn't cost the program the
    // variables beside it.
    EXPECT_EQ(CountOf(GetTexts(plant, 13, kBrowseFailedErr)), listed + 2) << "variables beside the folder are missing";
    uint32_t flags;
    // The item exists, but the listing it would be looked up in never came to its end, so the
    // query fails.
    EXPECT_FALSE(GetAttributes("fq.var.wsq://rig/plant/pumps/speed", &flags));
    EXPECT_EQ(status.code(), kBrowseFailedErr);

    Ask("BrowserRepeat", "\\\\rig\\plant\\cellar");
    // Nothing listed here may be shown, yet the listing has to end all the same.
    EXPECT_EQ(GetTexts(cellar, 3, kBrowseFailedErr), "");

    uint32_t engine = 0;
    ASSERT_EQ(fq_variable_dynamic_VariableEngine_TagOpen(nullptr, Text("WSQVariableEngine"), Text("fq.var.wsq://rig"), &engine, nullptr), kNoErr);
    Ask("BrowserRepeat", "\\\\");
    LStrArrayHandle others = nullptr;
    // The array is handed out in spite of the error, so the caller must still free it.
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, 7, &others), kBrowseFailedErr);
    EXPECT_TRUE(others);
    EXPECT_EQ(LStrArrayResize(&others, 0), kNoErr);
}

TEST_F(WSQObjects, OpenWhenTheirConnectionStands)
{
    const HeldClock clock;
    Tell("TaggerPut", kKavloFlow, 1.5);
    const uint32_t flow = Open(kFlow);
    double value = 0;
    Tell("TaggerHold", 1);
    // Success with an occurrence means that the connection has only begun. The limit of 5000 ms
    // has hardly been used, hence a timeout above 4000.
    EXPECT_EQ(Read(flow, &value), kNoErr);
    EXPECT_TRUE(IsOccurrence(occurrence));
    EXPECT_GT(timeout, 4000);
    const uint32_t waited = occurrence;
    EXPECT_EQ(Read(flow, &value), kNoErr);  // still connecting
    // A second call joins the pending connection and waits for the same occurrence. The value
    // isn't touched until the connection stands.
    EXPECT_EQ(occurrence, waited);
    EXPECT_EQ(value, 0);
    Tell("TaggerHold", 0);
    EXPECT_EQ(Read(flow, &value), kNoErr);
    EXPECT_EQ(occurrence, 0u);
    EXPECT_EQ(value, 1.5);

    value = 2.5;
    ATime128 time;
    // The variable was opened by a read, so writing must first ask for the right. The first call
    // begins that, and the second one writes.
    EXPECT_EQ(Write(flow, &value), kNoErr);  // needs one more right
    EXPECT_TRUE(IsOccurrence(occurrence));
    EXPECT_EQ(Write(flow, &value), kNoErr);
    EXPECT_EQ(occurrence, 0u);
    EXPECT_EQ(Read(flow, &value, kDouble, &time), kNoErr);  // time stamps need no further right, so there is no wait
    EXPECT_EQ(occurrence, 0u);
    EXPECT_GT(time, k1970Time);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(flow), kNoErr);
    uint32_t connections = 7;
    Tell("TaggerConnections", &connections);
    // Closing the refnum must also end the connection that it held.
    EXPECT_EQ(connections, 0u);
}

// The variable was connected before, so its occurrence is already set.
TEST_F(WSQObjects, WaitForEachConnection)
{
    const uint32_t flow = Open(kFlow);
    double value = 0;
    // Connects and uses up the first occurrence, which is what makes the next open worth checking.
    EXPECT_TRUE(ComesTrue([&] { return Read(flow, &value) == kNoErr && !occurrence; }));
    Tell("TaggerHold", 1);
    // 1 asks for the right to read, and 2 for no right to write.
    const VariableAccessOptions reads{1, 2};
    EXPECT_EQ(SharedVariableDynamicOpenCallback(kOpenVariable, &flow, &dataSpace, kDouble, kRefnum, &reads, 0, &occurrence, &timeout, &isError), kNoErr);
    std::atomic<int> woken = 0;
    uint32_t handler = 0;
    std::thread([&] {  // on a thread without a record of the engine, the callback runs on the thread that sets the occurrence
        handler = AllocOccurHdlr(occurrence, [](void* count) { ++*static_cast<std::atomic<int>*>(count); }, &woken);
        EXPECT_EQ(OnOccurrence(handler, 0), kNoErr);
    }).join();
    // If the open had handed out an occurrence still set by the first connection, the handler
    // would have run by now.
    EXPECT_EQ(woken, 0);
    Tell("TaggerHold", 0);
    EXPECT_TRUE(ComesTrue([&] { return woken == 1; }));
    // The handler points to the local counter, so it must go before the test returns.
    EXPECT_EQ(DeallocOccurHdlr(handler), kNoErr);
    EXPECT_EQ(SharedVariableDynamicFinishSyncOpenCallback(&flow, &dataSpace, kDouble, kRefnum, 1, &isError), kNoErr);
    EXPECT_EQ(Read(flow, &value), kNoErr);
}

// Opening a variable anew gives the same result as if it had been closed before.
TEST_F(WSQObjects, HaveTheTypeAndRightsOfTheLastOpen)
{
    Tell("TaggerPut", kKavloFlow, 3.0);
    const uint32_t flow = Open(kFlow);
    double value = 4;
    // Implicitly opens the variable as a double with the right to write. Both are replaced below.
    EXPECT_TRUE(ComesTrue([&] { return Write(flow, &value) == kNoErr && !occurrence; }));
    const VariableAccessOptions reads{1, 2};
    EXPECT_EQ(SharedVariableDynamicOpenCallback(kOpenVariable, &flow, &dataSpace, kInteger, kRefnum, &reads, 0, &occurrence, &timeout, &isError), kNoErr);
    EXPECT_EQ(SharedVariableDynamicFinishSyncOpenCallback(&flow, &dataSpace, kInteger, kRefnum, 1, &isError), kNoErr);
    int32_t number = 0;
    EXPECT_EQ(Read(flow, &number, kInteger), kNoErr);
    // The 4 was written as a double and arrives as an integer.
    EXPECT_EQ(number, 4);
    // The right to write came from the earlier open, and the new one didn't ask for it.
    EXPECT_EQ(SharedVariableDynamicWriteCallback(0, kWriteVariable, &flow, &dataSpace, kInteger, 0, &number, &occurrence, &timeout, &isError), kRightNotGrantedErr);
}

// Two clumps begin to open the variable by one refnum. If the first one finishes last, its type must not replace that of the second.
TEST_F(WSQObjects, AreWhatTheLastWhoBeganWants)
{
    Tell("TaggerPut", kKavloFlow, 3.0);
    const uint32_t flow = Open(kFlow);
    const VariableAccessOptions reads{1, 2}, both{1, 1};
    // Begin and finish are apart, so that two opens of one refnum can overlap.
    const auto begin = [&](int32_t type, const VariableAccessOptions& access) {
        EXPECT_EQ(SharedVariableDynamicOpenCallback(kOpenVariable, &flow, &dataSpace, type, kRefnum, &access, 0, &occurrence, &timeout, &isError), kNoErr);
    };
    const auto finish = [&](int32_t type, uint32_t access) {
        EXPECT_EQ(SharedVariableDynamicFinishSyncOpenCallback(&flow, &dataSpace, type, kRefnum, access, &isError), kNoErr);
    };
    begin(kInteger, reads);
    begin(kDouble, both);
    // Belongs to the open that was overtaken. It must report success and yet change neither type
    // nor rights.
    finish(kInteger, 1);
    finish(kDouble, 3);
    double value = 0;
    EXPECT_EQ(Read(flow, &value), kNoErr);
    EXPECT_EQ(value, 3.0);
    value = 4;
    EXPECT_EQ(Write(flow, &value), kNoErr);
    int32_t number = 0;
    // The integer type of the first open hasn't survived.
    EXPECT_EQ(Read(flow, &number, kInteger), kWireTypeErr);
}

TEST_F(WSQObjects, GiveUpWhenTheTimeIsOver)
{
    const HeldClock clock;
    const uint32_t flow = Open(kFlow);
    double value = 0;
    Tell("TaggerHold", 1);
    EXPECT_EQ(Read(flow, &value), kNoErr);
    // One millisecond more than the limit of 5000.
    AdvanceClock(5001);
    EXPECT_EQ(Read(flow, &value), kNotOpenErr);
    EXPECT_EQ(isError, 1);
    uint32_t connections = 7;
    Tell("TaggerConnections", &connections);
    // Giving up ends the pending connection as well, not just the call.
    EXPECT_EQ(connections, 0u);
    Tell("TaggerHold", 0);
    EXPECT_EQ(Read(flow, &value), kNoErr);  // begins to open the variable again
    EXPECT_EQ(Read(flow, &value), kNoErr);
    EXPECT_EQ(occurrence, 0u);

    // If a further right can't be had, the connection ends, so the variable is closed.
    Tell("TaggerHold", 1);
    EXPECT_EQ(Write(flow, &value), kNoErr);
    // 2,592,000,000 ms are more than a signed 32-bit number can hold (2,147,483,647) but fit an
    // unsigned one. A signed difference would turn negative, and the limit would seem not to be
    // reached.
    constexpr uint32_t kMonth = 30 * 86400 * 1000u;  // the time since the last access
    AdvanceClock(kMonth);
    EXPECT_EQ(Write(flow, &value), kNotOpenErr);
    uint8_t isConnected = 7;
    // Even the right to read is gone, so the property says that the variable is closed.
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 25, &isConnected), int32_t(0x8BBB004F));
}

// Some opens for writing fail. Their connections end while other threads read.
TEST_F(WSQObjects, AreSafeWhileManyUseThem)
{
    // One thread replaces the refnum while the others use it. They may still hold the old one
    // after it was closed, so the results of their calls are ignored.
    std::atomic<uint32_t> flow = Open(kFlow);
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; thread++)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 300; i++) {
                const uint32_t refnum = flow;
                // Each call has its own results. The fixture's members would be shared by all
                // threads.
                uint32_t wait = 0;
                int32_t limit = 0, failed = 0;
                double value = i;
                if (thread == 0 && i % 10 == 0)
                    Tell("TaggerAnswer", i % 20 ? "successful" : "mode", -3);
                if (thread == 1 && i % 50 == 0) {
                    // The new refnum is stored before the old one is closed, so other threads that
                    // load it from then on get an open one.
                    flow = Open(kFlow);
                    (void)fq_variable_dynamic_VariableObject_TagClose(refnum);
                } else if (i % 2) {
                    (void)SharedVariableDynamicWriteCallback(0, kWriteVariable, &refnum, &dataSpace, kDouble, 0, &value, &wait, &limit, &failed);
                } else {
                    (void)SharedVariableDynamicReadCallback(0, kReadVariable, &refnum, &dataSpace, kDouble, 0, 0, &value, nullptr, &wait, &limit, &failed);
                }
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(flow), kNoErr);
    uint32_t connections = 7;
    Tell("TaggerConnections", &connections);
    // However the threads met, no connection may be left behind by a failed open or an early
    // close.
    EXPECT_EQ(connections, 0u);
}

TEST_F(WSQObjects, KeepSeveralValues)
{
    const uint32_t flow = Open(kFlow);
    const auto open = [&](uint32_t bufferSize) {
        isError = 0;
        const VariableAccessOptions reads{1, 2};
        // The asynchronous flavor needs no second call to finish, so a read can follow at once.
        return SharedVariableDynamicOpenCallback(kOpenVariableBufferedAsync, &flow, &dataSpace, kDouble, kRefnum, &reads, bufferSize, &occurrence, &timeout, &isError);
    };
    uint32_t waiting = 7;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 24, &waiting), int32_t(0x8BBB004F));
    // A buffer for one value is refused, and the variable stays closed.
    EXPECT_EQ(open(1), int32_t(0x8BBB0068));
    EXPECT_EQ(open(4), kNoErr);
    for (const double value : {1.5, 2.5})
        Tell("TaggerPut", kKavloFlow, value);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 24, &waiting), kNoErr);
    // Just the values put after the open wait in the buffer.
    EXPECT_EQ(waiting, 2u);
    double value = 0;
    uint8_t timedOut = 7, mustWait = 7;
    // The values come in the order they were put. The third read finds the buffer empty, so it
    // gives 0 and says that it timed out.
    for (const double expected : {1.5, 2.5, 0.0}) {
        EXPECT_EQ(SharedVariableDynamicReadWithTimeoutCallback(1, &flow, &dataSpace, kDouble, 0, 0, &value, nullptr, &timedOut, &mustWait, &occurrence, &isError), kNoErr);
        EXPECT_EQ(value, expected);
        EXPECT_EQ(timedOut, expected == 0);
        // The occurrence is given even if a value was there.
        EXPECT_TRUE(IsOccurrence(occurrence));
    }
}

TEST_F(WSQObjects, KeepAValueForWhichThereWasNoMemory)
{
    uint32_t variant = 0;
    // A read names its type by the index in the type map, so the variant needs an entry there.
    ASSERT_EQ(dataSpace.typeMap->AddEntry(TypeMapEntry(GetJqVariantTD(), 0), &variant), kNoErr);
    const uint32_t flow = Open(kFlow);
    const VariableAccessOptions reads{1, 2};
    ASSERT_EQ(SharedVariableDynamicOpenCallback(kOpenVariableBufferedAsync, &flow, &dataSpace, int32_t(variant), kRefnum, &reads, 4, &occurrence, &timeout, &isError),
              kNoErr);
    for (const double value : {1.5, 2.5})
        Tell("TaggerPut", kKavloFlow, value);
    TestDatum value(GetJqVariantTD());
    uint8_t timedOut = 7, mustWait = 7;
    // A read takes a value from the buffer and makes a variant of it, which needs memory. If an
    // allocation fails, the value must stay first in the buffer for the next attempt.
    ForEachFailingAllocation([&] {
        isError = 0;
        return !SharedVariableDynamicReadWithTimeoutCallback(1, &flow, &dataSpace, int32_t(variant), 0, 0, value.Data(), nullptr, &timedOut, &mustWait, &occurrence,
                                                             &isError);
    });
    const JqVariant* const read = *static_cast<JqVariant**>(value.Data());
    double number = 0;
    ASSERT_TRUE(read);
    EXPECT_EQ(read->GetContents(&number, GetfD()), kNoErr);
    // Still the first value: none of the failed reads has used it up.
    EXPECT_EQ(number, 1.5);
    EXPECT_EQ(timedOut, 0);
    uint32_t waiting = 7;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 24, &waiting), kNoErr);
    // However many attempts there were, one value was taken.
    EXPECT_EQ(waiting, 1u);
}

TEST_F(WSQObjects, SayHowTheirPeerIs)
{
    const uint32_t flow = Open(kFlow);
    double value = 0;
    // The first read begins the connection, and the second finishes it.
    EXPECT_EQ(Read(flow, &value), kNoErr);
    EXPECT_EQ(Read(flow, &value), kNoErr);
    // The variable stays open without its peer, so its properties can still be read.
    Tell("TaggerLose", kKavloFlow);
    uint8_t isConnected = 7;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 25, &isConnected), kNoErr);
    EXPECT_EQ(isConnected, 0);
    // Has the layout in which the property writes its cluster: 64 bits of quality, then the code.
    struct {
        uint64_t quality;
        int32_t code;
    } raw{};
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 27, &raw), kNoErr);
    EXPECT_EQ(raw.code, -1001);
    struct Errors {
        int32_t count;
        ErrorIOClust elements[1];
    }** errors = nullptr;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 26, &errors), kNoErr);
    ASSERT_TRUE(errors && (*errors)->count == 1);
    EXPECT_EQ((*errors)->elements[0].code, -1001);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(Open(kFlow), 26, &errors), int32_t(0x8BBB004F));  // this refnum isn't open
    // The failed call on the other refnum has left the array from before as it was.
    EXPECT_EQ((*errors)->count, 1);
    DSDisposeHandle(errors);
    EXPECT_EQ(Read(flow, &value), -1001);
    EXPECT_EQ(isError, 1);
}

TEST_F(WithoutModules, BrowseWithOneBesideTheApplication)
{
    AddLibraryFolder("/c/app");
    // The fixture starts without modules, so browsing works only if this one is found in the
    // application's folder.
    InstallModule("kavlort.out", "/c/app");
    MgErr err = 0;
    EXPECT_EQ(Open(kFlow, "Variable", &err), 0u);
    EXPECT_EQ(err, kBrowseFailedErr);  // there is no such item
}

TEST_F(WithoutModules, AnswerForPublishedItems)
{
    MgErr err = 0;
    EXPECT_EQ(Open(kFlow, "Variable", &err), 0u);
    // Without a module the error names the missing library, while above it named the missing item.
    EXPECT_EQ(err, kNoPubSubLibraryErr);
    const uint32_t machine = Open("fq.var.wsq://rig");  // the engine doesn't look for the machine yet
    // The machine itself could be opened, so the missing library shows only when its items are
    // listed.
    EXPECT_EQ(GetTexts(machine, 3, kNoPubSubLibraryErr), "");
}

}  // namespace
