/*
 * Exercises references to values that several clumps share: making, locking, unlocking and
 * deleting them. A node locks its references through a table before it changes the values in
 * place. A clump that can't have a lock yet has to wait; it is made ready when the lock is passed
 * on, and then locks again with the same table. The fixture's system runs nothing, so the tests
 * take ready clumps off its queue by hand. The end of the code tests the store beneath the
 * references, with a program that ends while its value is being deleted.
 */
#include "services/references/DataValueRefs.h"
#include "context/ContextImports.h"
#include "core/JQExcept.h"
#include "exec/cleanup/CleanupTable.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "exec/systems/ESystem.h"
#include "services/errors/ErrorClusters.h"
#include "services/references/VarStore.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/DSTM.h"
#include "types/kinds/TestDatum.h"
#include <algorithm>
#include <atomic>
#include <gtest/gtest.h>
#include <thread>

namespace {

// The execution system has no threads, so that a test can see which elements were made ready.
class DataValueRefs : public testing::Test, AlignedTypes {
protected:
    // Stands for the data of one locking structure. The lock functions get only the address of the
    // table, so the entries have to lie directly behind it: put no field in between. After a lock,
    // values holds the pointers through which the node reaches the values.
    struct Node {
        DataRefLockTable table{};
        DataRefLockRec entries[3]{};
        int32_t* values[3]{};
        int32_t own[3]{};
        ErrorIOClust errors[3]{};
        int32_t result = -1;
    };

    DataValueRefs()
    {
        // Calls name a type by its number in this map, so m_number and m_text stand for the two
        // types from here on.
        EXPECT_EQ(m_map.AddEntry(TypeMapEntry(GetiL(), 0), &m_number), kNoErr);
        EXPECT_EQ(m_map.AddEntry(TypeMapEntry(GetStringTD(), 0), &m_text), kNoErr);
        m_header.typeMap = &m_map;
        m_runner.system = &m_system;
        // All clumps share one header and one runner, so whichever is made ready lands in
        // m_system's queue, where NextReady finds it.
        for (QElement& clump : m_clumps) {
            clump.dataSpace = &m_header;
            clump.runner = &m_runner;
        }
    }
    // The store is shared by the whole process. Without this, values that a test leaves behind
    // would still be there for the next one.
    ~DataValueRefs() override { GetVarStorage()->UninitVarStorage(nullptr); }

    uint32_t New(int32_t value)
    {
        uint32_t ref = 0;
        EXPECT_EQ(NewDataValueReference(&m_header, &ref, &value, int32_t(m_number)), kNoErr);
        return ref;
    }
    int32_t Delete(uint32_t ref)
    {
        int32_t value = -1;
        EXPECT_EQ(DeleteDataValueReference(&m_header, &ref, &value, int32_t(m_number)), kNoErr);
        EXPECT_EQ(ref, 0u);
        return value;
    }
    // Returns whether the clump may go on, not whether each value was locked. A bad reference also
    // gives true, with the error in node->result. False means that the clump has to wait for a
    // lock.
    bool Lock(Node* node, std::initializer_list<uint32_t> refs, int clump = 0)
    {
        node->table.count = int32_t(refs.size());
        int32_t i = 0;
        for (const uint32_t ref : refs) {
            // The state has to be set explicitly, because a zero there reads as locked.
            node->entries[i] = {ref, kRefNotLocked, reinterpret_cast<void**>(&node->values[i]), &node->own[i], &node->errors[i], int32_t(m_number), 0, 0, 0, 0, 0};
            i++;
        }
        return LockAgain(node, clump);
    }
    // For a clump that was made ready after Lock had returned false. The table isn't filled in
    // again, so the entries keep the state and the order that the first attempt gave them.
    bool LockAgain(Node* node, int clump) { return DataValueReferenceLock(&node->table, &m_clumps[clump], &node->result, 0); }
    void Unlock(Node* node, int clump = 0) { DataValueReferenceUnlock(&node->table, &m_clumps[clump]); }
    // Returns null if no clump was made ready since the last call.
    QElement* NextReady() { return DeqUnprotected(&m_system.queue); }

    DSTM m_map;
    uint32_t m_number = 0, m_text = 0;
    DSHeader m_header{};
    PrEQ m_system;
    EContext m_runner;
    QElement m_clumps[3]{};
    DebugLines m_lines;
};

TEST_F(DataValueRefs, KeepAValueThatIsChangedInPlace)
{
    LStrHandle text = nullptr, back = nullptr;
    ASSERT_EQ(LStrFromPtr(&text, 4, "pump"), kNoErr);
    const LStrHandle given = text;
    uint32_t textRef = 0;
    EXPECT_EQ(NewDataValueReference(&m_header, &textRef, &text, int32_t(m_text)), kNoErr);
    EXPECT_NE(text, given) << "the reference must take the value over instead of copying it";
    EXPECT_EQ(DeleteDataValueReference(&m_header, &textRef, &back, int32_t(m_text)), kNoErr);
    EXPECT_EQ(StdStringFromLStr(back), "pump");
    // The reference took the original handle over, so text and back are separate and both have to
    // be disposed.
    DSDisposeHandle(text), DSDisposeHandle(back);

    const uint32_t ref = New(7);
    EXPECT_TRUE(IsDataValRefNum(nullptr, int32_t(ref), 0));
    // The 7 is multiplied by 6 under the lock, and the deletion hands back 42, which shows that
    // the pointer led to the stored value and not to a copy.
    Node node;
    ASSERT_TRUE(Lock(&node, {ref}));
    EXPECT_EQ(node.result, kNoErr);
    *node.values[0] *= 6;
    Unlock(&node);
    EXPECT_EQ(Delete(ref), 42);
    EXPECT_FALSE(IsDataValRefNum(nullptr, int32_t(ref), 0));
}

TEST_F(DataValueRefs, OneClumpAtATimeHasTheValue)
{
    const uint32_t ref = New(1);
    Node first, second, third;
    ASSERT_TRUE(Lock(&first, {ref}, 0));
    // The lock belongs to the clump, not to the node, and nests. Clump 0 now holds it through
    // first and third, so it takes two unlocks before clump 1 gets its turn.
    ASSERT_TRUE(Lock(&third, {ref}, 0)) << "a structure inside the first one can't lock the same value";
    EXPECT_FALSE(Lock(&second, {ref}, 1));
    Unlock(&third, 0);
    EXPECT_EQ(NextReady(), nullptr) << "the lock was passed on although the outer structure still has it";
    *first.values[0] = 5;
    Unlock(&first, 0);
    EXPECT_EQ(NextReady(), &m_clumps[1]);
    // Being ready isn't enough: only the second attempt gives the node its pointer, and through it
    // the 5 that first wrote.
    ASSERT_TRUE(LockAgain(&second, 1));
    EXPECT_EQ(*second.values[0], 5);
    EXPECT_FALSE(Lock(&first, {ref}, 2));
    // Clump 2 gives up waiting. It is made ready at once, and the unlock that follows finds nobody
    // to pass the lock to.
    DataValueReferenceCancelLock(&first.table, &m_clumps[2]);
    EXPECT_EQ(NextReady(), &m_clumps[2]);
    Unlock(&second, 1);
    EXPECT_EQ(NextReady(), nullptr);
    EXPECT_EQ(Delete(ref), 5);
}

// Whichever allocation fails, a call that returns no error has done its work.
TEST_F(DataValueRefs, NeedMemoryOrSaySo)
{
    const uint32_t other = New(1);  // makes the store, too
    // The result of the lambda tells whether the round went through without an error. After a
    // failed creation ref must still be 0, so there is nothing to delete.
    ForEachFailingAllocation([&] {
        uint32_t ref = 0;
        int32_t value = 7;
        if (const MgErr err = CodeOf([&] { return NewDataValueReference(&m_header, &ref, &value, int32_t(m_number)); })) {
            EXPECT_EQ(err, kMemErr);
            EXPECT_EQ(ref, 0u);
            return false;
        }
        Node node;
        const bool isLocked = Lock(&node, {ref});
        EXPECT_TRUE(isLocked);
        // A lock that runs out of memory still returns true. The error is in node.result, and the
        // pointer leads to a default of 0 instead of the 7. The stored value isn't touched, so the
        // deletion below gives 7 either way.
        EXPECT_EQ(*node.values[0], node.result ? 0 : 7);
        Unlock(&node);
        EXPECT_EQ(Delete(ref), 7);
        return !node.result;
    });
    EXPECT_EQ(Delete(other), 1);
}

// Several values are always locked in the same order, whatever order a node lists them in.
TEST_F(DataValueRefs, SeveralAreLockedWithoutADeadlock)
{
    const uint32_t a = New(1), b = New(2);
    Node first, inner, second;
    // Which reference is smaller isn't assumed, hence min and max. second lists the larger one
    // first, yet has to ask for the smaller one first and wait there empty-handed. If nodes locked
    // in the order of their lists, two of them could each hold what the other needs.
    ASSERT_TRUE(Lock(&first, {std::min(a, b)}, 0));
    EXPECT_FALSE(Lock(&second, {std::max(a, b), std::min(a, b)}, 1));
    EXPECT_TRUE(Lock(&inner, {std::max(a, b)}, 0)) << "a node that waits for its first value already holds the second";
    Unlock(&inner, 0);
    Unlock(&first, 0);
    EXPECT_TRUE(LockAgain(&second, 1));
    Unlock(&second, 1);
    EXPECT_EQ(Delete(a) + Delete(b), 3);
}

TEST_F(DataValueRefs, WhatCannotBeLockedHasADefaultValueAndAnError)
{
    const uint32_t ref = New(9);
    uint32_t text = 0;
    ASSERT_EQ(NewDataValueReference(&m_header, &text, nullptr, int32_t(m_text)), kNoErr);
    Node node;
    // Any value but 0 would do. If a pointer led to storage of the node that wasn't set to the
    // default, the 77 would show up below.
    node.own[0] = node.own[1] = node.own[2] = 77;
    ASSERT_TRUE(Lock(&node, {ref, ref, 0}));
    // Locking may reorder the entries, so the pairs of error and value are sorted and not checked
    // by position. Of the two copies of ref, one has no error and the other kLockedTwiceErr, but
    // both lead to 9. The reference 0 gets an error and a default.
    std::vector<std::pair<int32_t, int32_t>> found;
    for (int32_t i = 0; i < 3; i++)
        found.emplace_back(reinterpret_cast<ErrorIOClust*>(node.entries[i].error)->code, **reinterpret_cast<int32_t**>(node.entries[i].data));
    std::ranges::sort(found);
    EXPECT_EQ(found, (std::vector<std::pair<int32_t, int32_t>>{{0, 9}, {kBadDataValueRefErr, 0}, {kLockedTwiceErr, 9}})) << "a copy of the reference counts as locked";
    Unlock(&node);
    // The reference is good, but it holds a text while the entries that Lock makes ask for a
    // number.
    ASSERT_TRUE(Lock(&node, {text}));
    EXPECT_EQ(node.result, kOtherValueTypeErr);
    EXPECT_EQ(*node.values[0], 0);
    Unlock(&node);
    int32_t value = 3;
    // The wrong type is reported, but the reference is used up all the same, so the second call
    // finds it bad. Neither call writes to value.
    EXPECT_EQ(DeleteDataValueReference(&m_header, &text, &value, int32_t(m_number)), kOtherValueTypeErr);
    EXPECT_EQ(DeleteDataValueReference(&m_header, &text, &value, int32_t(m_number)), kBadDataValueRefErr);
    EXPECT_EQ(value, 3);
    for (ErrorIOClust& error : node.errors)
        DSDisposeHandle(error.source);
}

TEST_F(DataValueRefs, ADeletedValueStaysUntilItIsUnlocked)
{
    uint32_t ref = New(4);
    Node first, second;
    ASSERT_TRUE(Lock(&first, {ref}, 0));
    EXPECT_FALSE(Lock(&second, {ref}, 1));
    // A deletion may clear the variable it is given, and ref is left as it was.
    uint32_t same = ref;
    int32_t value = 0;
    // Deleting a locked value gives an error and no value, but the reference is dead from now on.
    // Clump 1 is therefore made ready at once, and learns of the deletion when it tries again.
    EXPECT_EQ(DeleteDataValueReference(&m_header, &same, &value, int32_t(m_number)), kBadDataValueRefErr);
    EXPECT_EQ(NextReady(), &m_clumps[1]);
    EXPECT_TRUE(LockAgain(&second, 1));
    EXPECT_EQ(second.result, kBadDataValueRefErr);
    std::vector<uint32_t> others;
    // If the place of the deleted value were already free, one of these forty would probably move
    // in and overwrite it. first still has its pointer, and must find its own 4 there, which
    // becomes 5.
    for (int32_t i = 0; i < 40; i++)
        others.push_back(New(i));
    EXPECT_EQ(++*first.values[0], 5);
    Unlock(&first, 0);
    Unlock(&second, 1);
    for (int32_t i = 0; i < 40; i++)
        EXPECT_EQ(Delete(others[i]), i);
    for (ErrorIOClust& error : second.errors)
        DSDisposeHandle(error.source);
}

// If a clump is stopped before it locks anything, its table is still as the compiler made it: all zeros, which looks like locked values.
TEST_F(DataValueRefs, OnlyWhoLockedAValueUnlocksIt)
{
    uint32_t ref = New(4);
    const uint32_t same = ref;
    Node first, stopped;
    ASSERT_TRUE(Lock(&first, {ref}, 0));
    // Lets clump 1 unlock what clump 0 holds, with a table that claims to have the lock. The
    // fields are set anew at each call, since an unlock may change them.
    const auto unlockByAnother = [&] {
        stopped.table.count = 1;
        stopped.entries[0].refnum = same;
        stopped.entries[0].state = kRefLocked;
        Unlock(&stopped, 1);
    };
    unlockByAnother();
    int32_t value = 0;
    // The error proves that the value is still locked. The second attempt to unlock comes after
    // the deletion, when a wrong unlock would free the value under the pointer that first still
    // uses.
    EXPECT_EQ(DeleteDataValueReference(&m_header, &ref, &value, int32_t(m_number)), kBadDataValueRefErr) << "another clump unlocked the value";
    unlockByAnother();
    EXPECT_EQ(++*first.values[0], 5);
    Unlock(&first, 0);
}

TEST_F(DataValueRefs, AValueMayGoWhileItsClassIsLookedUp)
{
    DataValueStoreDSInit(&m_header);
    std::atomic<uint32_t> ref = New(0);
    // The result is ignored, because the reference may be deleted between reading it and looking
    // it up. What counts is that the lookup survives this. The thread is declared after ref, so it
    // is joined before ref goes away.
    std::jthread looks([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            const uint32_t seen = ref;
            (void)DataValueReferenceCheckValidityOfDowncast(&m_header, &seen, int32_t(m_number));
        }
    });
    // The new value is made before the old one is deleted, and exchange returns the old reference:
    // round 0 deletes the value 0 and leaves 1. The last value, 3000, is left for the fixture's
    // destructor.
    for (int32_t i = 0; i < 3000; i++)
        EXPECT_EQ(Delete(ref.exchange(New(i + 1))), i);
}

TEST_F(DataValueRefs, ThreadsMakeAndDeleteTheirOwn)
{
    std::vector<std::jthread> threads;
    DataValueStoreDSInit(&m_header);
    // The values differ between all threads and rounds, such as 2017 for t = 2 and i = 17, so a
    // mix-up would be noticed. The vector joins the threads at the end of the test, before the
    // fixture takes the store down.
    for (int32_t t = 0; t < 4; t++)
        threads.emplace_back([&, t] {
            for (int32_t i = 0; i < 300; i++) {
                const uint32_t ref = New(t * 1000 + i);
                EXPECT_EQ(Delete(ref), t * 1000 + i);
            }
        });
}

// Keeps the last clean-up that was registered for the end of a program.
struct Registrations : ICleanupLeakReporter {
    uint32_t Register(Gexon*, uint32_t) override { return 0; }
    void Unregister(uint32_t) override {}
    bool Report(DataSpace*, CleanupProc proc, uint32_t, void* argument, uint32_t, Gexon*, const char*, bool) override
    {
        last = {proc, argument};
        return false;
    }
    void Summary(int32_t, int32_t, int32_t) override {}
    void Finish() override {}
    std::pair<CleanupProc, void*> last;
};

struct EndingProgram {
    std::unique_ptr<VarStore> store = VarStore::New();
    Registrations registrations;
    uint32_t value = 0;
    std::vector<uint32_t> others;

    uint32_t Keep() { return store->Keep(std::make_unique<JqVariant>()); }
    // The table has just removed the value's clean-up to call it. At this moment, another program deletes the value.
    static void End(void* self)
    {
        // The names are bound by position, so they have to follow the order of the struct's
        // fields.
        auto& [store, registrations, value, others] = *static_cast<EndingProgram*>(self);
        // This has to be a copy: each Keep below may register another clean-up, which overwrites
        // last.
        const auto [cleanUp, argument] = registrations.last;
        std::unique_ptr<JqVariant> deleted;
        EXPECT_EQ(RTSetCleanupProc(cleanUp, argument, kCleanupRemove), 1);
        EXPECT_EQ(store->Delete(value, &deleted), VarStore::kDeleted);
        for (int32_t i = 0; i < 40; i++)
            others.push_back(static_cast<EndingProgram*>(self)->Keep());
        // The argument still stands for the deleted value. If it led to a place that was used
        // again, the call would take one of the forty new values along.
        cleanUp(argument);
        EXPECT_TRUE(std::ranges::all_of(others, [&](uint32_t other) { return store->IsLive(other); }));
    }
};

TEST(VarStore, TheEndOfAProgramTakesNoOtherValueAlong)
{
    const AlignedTypes types;
    const RunningExec exec;
    TestKQ unit;
    DSHeader* const header = unit.MakeReady();
    EndingProgram program;
    ASSERT_EQ(InitCleanupTable(&program.registrations), kNoErr);
    header->entry.caller = &header->goElement;  // the unit runs by itself, without a caller
    GetCurrentECTX()->running = &header->clumps[0];
    // Registered before the value is kept, so the last clean-up that the reporter saw is the one
    // of program.value, as End expects.
    EXPECT_EQ(RTSetCleanupProc(EndingProgram::End, &program, kCleanupOnIdle), 1);
    program.value = program.Keep();
    CallCleanupProcsNow(unit.dataSpace);
    // The forty values were kept while the clean-up was already running. They belong to the ending
    // program too, so the same pass has to remove them.
    EXPECT_TRUE(std::ranges::none_of(program.others, [&](uint32_t other) { return program.store->IsLive(other); }));
    GetCurrentECTX()->running = nullptr;
    header->entry.caller = nullptr;
    DisposeCleanupTable();
}

}  // namespace
