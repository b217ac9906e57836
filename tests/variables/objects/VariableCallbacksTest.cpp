// The life of a variable that a program opens by its address.
#include "types/core/TypeAt.h"
#include "variables/objects/TagCalls.h"
#include "variables/objects/TagOpen.h"
#include "variables/objects/VariableCallbacks.h"
#include "variables/objects/WithFileVariables.h"
#include <thread>

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

// Fixture whose helpers call the callbacks with fixed arguments, so that a test names only what it
// varies. The callbacks leave their results in the members below, and the next call overwrites
// them, so check them before calling again.
class VariableCallbacks : public WithFileVariables {
protected:
    // The 7 is the buffer size that OpenBufferedAndFinishLater looks for in the variable. kInteger
    // and kRefnum are indices into dataSpace.typeMap, in the order in which WithFileVariables
    // added the types.
    MgErr Open(uint32_t refnum, VariableAccessOptions options = {0, 0}, int32_t flavor = kOpenVariable)
    {
        return SharedVariableDynamicOpenCallback(VariableOpenFlavor(flavor), &refnum, &dataSpace, kInteger, kRefnum, &options, 7, &occurrence, &timeout, &isError);
    }
    // With explicitOnly at 0, a read may open the variable by itself. resID is a plain number, so
    // that a test can also pass an id that the callback doesn't know.
    MgErr Read(uint32_t refnum, int32_t type = kInteger, int32_t explicitOnly = 0, int32_t resID = kReadVariable)
    {
        return SharedVariableDynamicReadCallback(explicitOnly, VariableAccessId(resID), &refnum, &dataSpace, type, 0, 0, &data, nullptr, &occurrence, &timeout, &isError);
    }
    MgErr Write(uint32_t refnum, int32_t value)
    {
        return SharedVariableDynamicWriteCallback(0, kWriteVariable, &refnum, &dataSpace, kInteger, 0, &value, &occurrence, &timeout, &isError);
    }

    int32_t data = 0;
    uint32_t occurrence = 77;  // the value that an earlier call left there
    int32_t timeout = 77, isError = 0;
};

TEST_F(VariableCallbacks, OpenWriteReadAndClose)
{
    uint32_t refnum = 0;
    ASSERT_EQ(fq_variable_dynamic_Variable_TagOpen(nullptr, Text(fileVariableClassName), Text("fq.var.file:/plant/level"), &refnum, nullptr), kNoErr);
    EXPECT_EQ(Open(refnum), kNoErr);
    EXPECT_EQ(occurrence, 0u);
    EXPECT_EQ(Write(refnum, 42), kNoErr);
    EXPECT_EQ(Read(refnum), kNoErr);
    EXPECT_EQ(data, 42);
    EXPECT_EQ(isError, 0);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(refnum), kNoErr);
    // Closing has removed the refnum, so a read can't open the variable again through it. It
    // reports 1055 and sets isError, and a second close fails as well.
    EXPECT_EQ(Read(refnum), 1055);
    EXPECT_EQ(isError, 1);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(refnum), kArgErr);
}

TEST_F(VariableCallbacks, OpenWithTheRightsThatAreGranted)
{
    // allowed is what the variable grants, access what the open must end with. {0, 0} takes
    // whatever is granted: 3 gives 3, and 1 gives 1. With only 1 granted, {1, 1} fails and leaves
    // no access, while {1, 2} is content with 1. {2, 2} is refused as an argument, although all
    // rights are granted.
    struct {
        VariableAccessOptions options;
        uint32_t allowed, access;
        MgErr err;
    } const cases[] = {
        {{0, 0}, 3, 3, kNoErr}, {{0, 0}, 1, 1, kNoErr}, {{1, 1}, 1, 0, kRightNotGrantedErr}, {{1, 2}, 1, 1, kNoErr}, {{2, 2}, 3, 0, kArgErr}};
    for (const auto& c : cases) {
        uint32_t refnum;
        // Each case gets a new variable, so no rights are left from the case before.
        const auto variable = Add(&refnum);
        variable->allowed = c.allowed;
        isError = 0;
        EXPECT_EQ(Open(refnum, c.options), c.err);
        EXPECT_EQ(isError, c.err != kNoErr);
        EXPECT_EQ(variable->getAccess(status), c.access);
    }
}

TEST_F(VariableCallbacks, OpenWhatIsReadOrWritten)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    // With explicitOnly set, the read must fail without even trying to open, so opens stays 0.
    EXPECT_EQ(Read(refnum, kInteger, true), kNotOpenErr);
    EXPECT_EQ(variable->opens, 0);
    // An open by a read takes only the read right. The write that follows adds its own right to
    // the same open, which is why opens is still 1 at the end.
    EXPECT_EQ(Read(refnum), kNoErr);
    EXPECT_EQ(variable->getAccess(status), uint32_t(IObject::kReadAccess));
    EXPECT_EQ(Write(refnum, 5), kNoErr);
    EXPECT_EQ(variable->getAccess(status), uint32_t(IObject::kAllAccessMask));
    // The first read has fixed the type as integer, so a double is refused now.
    EXPECT_EQ(Read(refnum, kDouble), kWireTypeErr);
    EXPECT_EQ(variable->opens, 1);

    EXPECT_EQ(Open(refnum, {1, 2}), kNoErr);  // a variable that the program has opened itself keeps its rights
    // Rights are added only to what reads and writes have opened themselves. The write fails, and
    // the value is still the 5 from before.
    EXPECT_EQ(Write(refnum, 6), kRightNotGrantedErr);
    EXPECT_EQ(variable->value, 5);
}

TEST_F(VariableCallbacks, RefuseWhatTheyDontKnow)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    EXPECT_EQ(Open(refnum, {0, 0}, 1), kFailureErr);
    EXPECT_EQ(Read(refnum, kInteger, 0, 23799), kFailureErr);
    EXPECT_EQ(Open(0), 1055);
    // Neither 0 nor 1, so the check below proves that the callback has written the flag.
    int32_t flag = 5;
    // No variable was added under this number, so there is no open to finish.
    const uint32_t none = 1000;
    EXPECT_EQ(SharedVariableDynamicFinishSyncOpenCallback(&none, &dataSpace, kInteger, kRefnum, 1, &flag), int32_t(0x8BBB004F));
    EXPECT_EQ(flag, 1);
    EXPECT_THAT(lines.Take(), testing::Contains(DebugLine{kDWarn, "Unknown open flavor:1"}));
}

TEST_F(VariableCallbacks, ReadsFinishTheOpenThatTheyBegan)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    // With an occurrence and without a connection, an open can't finish at once, and callers are
    // told to wait.
    variable->occurrence = AllocOccur();
    variable->value = 3;
    // Waiting isn't an error: each read hands out the occurrence and a positive timeout and leaves
    // data alone. The second read joins the open that the first began, so opens stays 1.
    for (int i = 0; i < 2; i++) {  // the second read may come from another program
        EXPECT_EQ(Read(refnum), kNoErr);
        EXPECT_EQ(occurrence, variable->occurrence);
        EXPECT_GT(timeout, 0);
        EXPECT_EQ(data, 0);
    }
    EXPECT_EQ(variable->opens, 1);
    // Now the next read can finish the pending open. It clears the occurrence, as there is nothing
    // left to wait for, and delivers the value in the same call.
    variable->connected = true;
    EXPECT_EQ(Read(refnum), kNoErr);
    EXPECT_EQ(occurrence, 0u);
    EXPECT_EQ(data, 3);
}

TEST_F(VariableCallbacks, ReadsGiveUpWhenTheTimeIsOver)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    variable->occurrence = AllocOccur();
    // The open has no time at all: the first read begins it and is told to wait, and the second
    // finds the time over. That failure also ends the pending open, so the third read can begin a
    // new one, and opens becomes 2.
    variable->openTimeout = 0;
    EXPECT_EQ(Read(refnum), kNoErr);
    EXPECT_EQ(Read(refnum), kNotOpenErr);
    EXPECT_EQ(isError, 1);
    EXPECT_EQ(Read(refnum), kNoErr);  // tries to open the variable again
    EXPECT_EQ(variable->opens, 2);
}

TEST_F(VariableCallbacks, OpenBufferedAndFinishLater)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    EXPECT_EQ(Open(refnum, {0, 0}, kOpenVariableBuffered), kNotSupportedByObjectErr);  // the variable can't be opened with a buffer
    // The size reaches the variable even though the open fails.
    EXPECT_EQ(variable->bufferSize, 7u);

    // Set only now, because the open above had to be answered at once.
    variable->occurrence = AllocOccur();
    EXPECT_EQ(Open(refnum), kNoErr);
    EXPECT_EQ(occurrence, variable->occurrence);
    variable->connected = true;
    int32_t flag = 5;
    // Finishes the open in place of a read. The flag goes from 5 to 0, and the read below finds an
    // open variable.
    EXPECT_EQ(SharedVariableDynamicFinishSyncOpenCallback(&refnum, &dataSpace, kInteger, kRefnum, 1, &flag), kNoErr);
    EXPECT_EQ(flag, 0);
    EXPECT_EQ(Read(refnum), kNoErr);
}

// A clump needs further rights. Meanwhile, another clump has opened the variable with another type.
TEST_F(VariableCallbacks, CheckTheTypeAgainBeforeTheyAddRights)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    double number = 7;
    const auto write = [&] { return SharedVariableDynamicWriteCallback(0, kWriteVariable, &refnum, &dataSpace, kDouble, 0, &number, &occurrence, &timeout, &isError); };
    // This read opens the variable as a double, with the read right only, so that the write has to
    // ask for more.
    EXPECT_EQ(SharedVariableDynamicReadCallback(0, kReadVariable, &refnum, &dataSpace, kDouble, 0, 0, &number, nullptr, &occurrence, &timeout, &isError), kNoErr);
    // onAsked runs in the middle of the write, after its first look at the type. The variable is
    // an integer when the write goes on, so a check made only at the start would let a double
    // through.
    variable->onAsked = [&] { EXPECT_EQ(Open(refnum), kNoErr); };
    EXPECT_EQ(write(), kWireTypeErr);
}

// A clump waits for an open that another clump has begun with another type. After the wait, the type has to be checked.
TEST_F(VariableCallbacks, CheckTheTypeBehindTheWait)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    // Opens the variable as an integer, so the write's type fits until onAsked runs.
    EXPECT_EQ(Read(refnum), kNoErr);
    variable->occurrence = AllocOccur();
    variable->connected = true;
    // Puts a pending open as a double in place, as another clump would. The connection is already
    // there, so the write can finish this open, and its deadline is a minute ahead. The integer
    // must then be refused and the value stay 0.
    variable->onAsked = [&] { variable->pendingOpen() = {IObject::kAllAccessMask, GetfD(), false, true, true, MilliSecs() + 60000}; };
    EXPECT_EQ(Write(refnum, 5), kWireTypeErr);
    EXPECT_EQ(variable->value, 0);
}

// While a clump asks for the variable's rights, another one opens the variable for reading only.
TEST_F(VariableCallbacks, AddNoRightsToWhatAProgramOpensMeanwhile)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    EXPECT_EQ(Read(refnum), kNoErr);
    // The variable was open through a read, so rights could be added when the write began. After
    // this open they can't, so the write has to look again once it has its answer.
    variable->onAsked = [&] { EXPECT_EQ(Open(refnum, {1, 2}), kNoErr); };
    EXPECT_EQ(Write(refnum, 5), kRightNotGrantedErr);
    EXPECT_EQ(variable->getAccess(status), uint32_t(IObject::kReadAccess));
}

// A program opens a variable that a read was just opening. An earlier read must not finish the program's open.
TEST_F(VariableCallbacks, FinishNoOpenOfAProgram)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    variable->occurrence = AllocOccur();
    // Begins an open as a double, which stays pending. The program's open as an integer then takes
    // its place.
    EXPECT_EQ(Read(refnum, kDouble), kNoErr);
    EXPECT_EQ(Open(refnum), kNoErr);
    variable->connected = true;
    variable->setExplicitOpen(false, status);  // as the earlier read saw the variable
    // The connection is there, so this read could finish the open if it only looked at the flag.
    // It must see that the pending open isn't its own and keep waiting, with the same occurrence.
    EXPECT_EQ(Read(refnum, kDouble), kNoErr);
    EXPECT_EQ(occurrence, variable->occurrence);
    // Only this call finishes the open, and the variable ends with the program's type, not the
    // read's double.
    EXPECT_EQ(SharedVariableDynamicFinishSyncOpenCallback(&refnum, &dataSpace, kInteger, kRefnum, 3, &isError), kNoErr);
    EXPECT_EQ(variable->getDataTDR(status), GetiL());
}

// Types may differ if the check is off, but a datum without enough room is always refused.
TEST_F(VariableCallbacks, ReadOtherTypesUnchecked)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    variable->value = 5;
    EXPECT_EQ(Open(refnum), kNoErr);
    // The size before AddEntry is the index that the new entry gets. The constructor added five
    // types, so it is 5 here.
    const int32_t kUnsigned = int32_t(dataSpace.typeMap->GetSize());
    ASSERT_EQ(dataSpace.typeMap->AddEntry(TypeMapEntry(GetuL(), 0)), kNoErr);
    // An unsigned number has the same size as the integer and passes only with the check off. The
    // double and the array are refused even then.
    for (const auto& [type, unchecked, err] :
         {std::tuple(kUnsigned, 1, 0), {kUnsigned, 0, kWireTypeErr}, {int32_t(kDouble), 1, kWireTypeErr}, {int32_t(kOwn), 1, kWireTypeErr}}) {
        // Reset for each case, so that a 5 from an earlier read can't hide a refused one.
        data = 0;
        EXPECT_EQ(SharedVariableDynamicReadCallback(1, kReadVariable, &refnum, &dataSpace, type, unchecked, 0, &data, nullptr, &occurrence, &timeout, &isError), err);
        EXPECT_EQ(data, err ? 0 : 5);
    }
}

// Arrays of other numbers also have a handle, but not as many bytes in it.
TEST_F(VariableCallbacks, KeepArraysOfOtherNumbersApart)
{
    const int32_t first = int32_t(dataSpace.typeMap->GetSize());
    for (const TDR& type : {TDR(TDRArray(1, GetiL())), TDR(TDRArray(1, GetuL())), TDR(TDRArray(1, GetfD()))})
        ASSERT_EQ(dataSpace.typeMap->AddEntry(TypeMapEntry(type, 0)), kNoErr);
    uint32_t refnum;
    (void)Add(&refnum);
    const VariableAccessOptions options{0, 0};
    EXPECT_EQ(SharedVariableDynamicOpenCallback(kOpenVariable, &refnum, &dataSpace, first, kRefnum, &options, 0, &occurrence, &timeout, &isError), kNoErr);
    // All three writes have the check off. Signed and unsigned elements take 4 bytes each and may
    // be exchanged, but doubles take 8.
    for (const auto& [type, err] : {std::pair(first, 0), {first + 1, 0}, {first + 2, kWireTypeErr}})
        EXPECT_EQ(SharedVariableDynamicWriteCallback(1, kWriteVariable, &refnum, &dataSpace, type, 1, &data, &occurrence, &timeout, &isError), err);
}

// Several clumps may open one refnum, each with its own type, while others read. A value that is read must have the type of the
// clump's datum.
TEST_F(VariableCallbacks, MayOpenAtOnce)
{
    uint32_t refnum;
    const SmartPtr<TestVariable> variable = Add(&refnum);
    // Atomic, as onRead runs in four threads.
    std::atomic<int> reads = 0, others = 0;
    variable->onRead = [&](const void* data) {
        JQStatus status;
        // Each thread puts its type's index into the datum before it reads, so this tells which
        // type the reader expects.
        const TDR& wanted = TypeAt(dataSpace.typeMap, *static_cast<const int32_t*>(data));
        // Looks three times and yields in between, to give other threads the chance to open the
        // variable with their type during the read.
        for (int i = 0; i < 3; i++) {
            others += !(variable->getDataTDR(status) == wanted);
            std::this_thread::yield();
        }
        reads++;
    };
    std::vector<std::thread> threads;
    for (const int32_t type : {kInteger, kOwn, kInteger, kOwn})
        threads.emplace_back([&, type] {
            const VariableAccessOptions options{0, 0};
            // Each thread needs its own results, as the fixture's members would be shared.
            uint32_t wait = 0;
            int32_t time = 0, failed = 0;
            for (int i = 0; i < 300; i++) {
                // Set again in each round, because a read may have overwritten it. Errors are
                // ignored below, since another thread's type may be in force at the time.
                int32_t value = type;
                (void)SharedVariableDynamicOpenCallback(kOpenVariable, &refnum, &dataSpace, type, kRefnum, &options, 0, &wait, &time, &failed);
                (void)SharedVariableDynamicReadCallback(0, kReadVariable, &refnum, &dataSpace, type, 0, 0, &value, nullptr, &wait, &time, &failed);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    // Without a single read, the check for other types would prove nothing.
    EXPECT_GT(reads, 0);
    EXPECT_EQ(others, 0);
    // The last read passes data, which holds no type index, so onRead must not see it.
    variable->onRead = nullptr;
    EXPECT_EQ(Open(refnum), kNoErr);
    EXPECT_EQ(Read(refnum), kNoErr);
}

TEST_F(VariableCallbacks, SayThatTheTimeIsOver)
{
    uint32_t refnum;
    const auto variable = Add(&refnum);
    // Starts at 7, so that the checks show that both flags are written.
    uint8_t timedOut = 7, mustWait = 7;
    uint32_t wait = 0;
    const auto read = [&] {
        return SharedVariableDynamicReadWithTimeoutCallback(0, &refnum, &dataSpace, kInteger, 0, 0, &data, nullptr, &timedOut, &mustWait, &wait, &isError);
    };
    // Not the default, so the 0 below must come from the read. Nothing has been written yet, and
    // the read says so through timedOut, not through an error.
    data = 5;
    EXPECT_EQ(read(), kNoErr);
    EXPECT_EQ(timedOut, 1);
    EXPECT_EQ(mustWait, 0);
    EXPECT_EQ(data, 0);  // has the default value
    const int32_t value = 8;
    EXPECT_EQ(SharedVariableDynamicWriteWithTimeoutCallback(0, &refnum, &dataSpace, kInteger, 0, &value, &timedOut, &mustWait, &wait, &isError), kNoErr);
    EXPECT_EQ(read(), kNoErr);
    EXPECT_EQ(timedOut, 0);
    EXPECT_EQ(data, 8);
}

}  // namespace
