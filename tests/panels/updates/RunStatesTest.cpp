#include "exec/mirror/RemoteKQObjMethods.h"
#include "net/ConnWriteQueue.h"
#include "panels/connection/FPConnWriteQueElm.h"
#include <gtest/gtest.h>
#include <map>

using namespace fq::jq::remoteobject;

namespace {

// The state of a unit's run as a client sees it.
struct Mirror {
    int32_t state = 1, reserved = 0;
    bool looksReserved = false;
    bool operator==(const Mirror&) const = default;

    void Take(const RTransaction& transaction)
    {
        for (const RMethod* method : transaction.Methods()) {
            const auto& words = static_cast<const RemoteKQMethod*>(method)->Arguments();
            switch (method->ID()) {
            case kSetKQExecStatePrivate: state = words[0]; break;
            case kIncDecReservedCountPrivate: reserved += words[0]; break;
            case kKQIsReservedPrivate: looksReserved = true; break;
            case kKQIsReservedClearPrivate: looksReserved = false; break;
            }
        }
    }
};

CountedPtr<RTransaction> Change(uint32_t unit, RTxID kind, std::initializer_list<RemoteKQMethod*> methods)
{
    CountedPtr<RTransaction> change = new RTransaction(0, kind, unit, 0);
    for (RemoteKQMethod* const method : methods)
        change->Add(method);
    return change;
}

// Returns the changes that one call of a unit causes: the unit is reserved, runs, and is released.
std::vector<CountedPtr<RTransaction>> ChangesOfCall(uint32_t unit)
{
    return {Change(unit, kSetKQReservedRTxID, {new RemoteKQMethod(kIncDecReservedCountPrivate, {1}), new RemoteKQMethod(kSetKQExecStatePrivate, {4, 1}),
                                               new RemoteKQMethod(kKQIsReservedPrivate, {0, 1})}),
            Change(unit, kExecDebugEventRTxID, {new RemoteKQMethod(kCallCleanupProcsPrivate, {1})}),
            Change(unit, kClearKQReservedRTxID, {new RemoteKQMethod(kIncDecReservedCountPrivate, {-1}), new RemoteKQMethod(kSetKQExecStatePrivate, {5, 4}),
                                                 new RemoteKQMethod(kSetKQExecStatePrivate, {1, 5}), new RemoteKQMethod(kKQIsReservedClearPrivate, {})})};
}

}  // namespace

// Units that run over and over cause more changes than a slow connection to a debugger can take. They are summed up: the last state counts.
TEST(RunStatesThatWait, AreToldInShort)
{
    constexpr uint32_t kUnits[] = {2, 4, 6};
    constexpr int32_t kOthers = 100, kChanges = 2000;
    ASSERT_EQ(FPConnWriteQueElm::InitPool(), kNoErr);
    ConnWriteQueue queue;
    std::map<uint32_t, Mirror> expected, seen;
    for (int32_t i = 0; i < kOthers; i++)
        queue.Enqueue(std::make_unique<FPConnWriteQueElm>(FPMsgInfo(kFPControlTime)));
    for (int32_t i = 0; i < kChanges; i++)
        for (const uint32_t unit : kUnits) {
            FPMsgInfo message(kFPTransactionCommit);
            message.transaction = ChangesOfCall(unit)[(i + unit) % 3];
            expected[unit].Take(*message.transaction);
            queue.Enqueue(std::make_unique<FPConnWriteQueElm>(std::move(message)));
        }
    EXPECT_EQ(queue.Count(), kOthers + int32_t(std::size(kUnits)));
    while (const auto element = queue.Dequeue())
        if (const RTransaction* const change = static_cast<FPConnWriteQueElm&>(*element).Message().transaction)
            seen[change->ServerRef()].Take(*change);
    EXPECT_TRUE(seen == expected);
}

// The changes of a caller that has come and gone cancel each other. What else they cause is sent with the next change, in one message.
TEST(RunStatesThatWait, AreToldInShortAlsoWhenTheyUndoEachOther)
{
    constexpr int32_t kOthers = 100;
    ASSERT_EQ(FPConnWriteQueElm::InitPool(), kNoErr);
    ConnWriteQueue queue;
    for (int32_t i = 0; i < kOthers; i++)
        queue.Enqueue(std::make_unique<FPConnWriteQueElm>(FPMsgInfo(kFPControlTime)));
    for (int32_t i = 0; i < 1000; i++) {
        FPMsgInfo message(kFPTransactionCommit);
        message.transaction = Change(2, kExecDebugEventRTxID, {new RemoteKQMethod(kIncDecReservedCountPrivate, {i % 2 ? -1 : 1})});
        queue.Enqueue(std::make_unique<FPConnWriteQueElm>(std::move(message)));
    }
    EXPECT_EQ(queue.Count(), kOthers + 1);
    while (const auto element = queue.Dequeue())
        if (const RTransaction* const change = static_cast<FPConnWriteQueElm&>(*element).Message().transaction) {
            EXPECT_FALSE(change->Methods().empty()) << "an empty change was sent to the host";
        }
}
