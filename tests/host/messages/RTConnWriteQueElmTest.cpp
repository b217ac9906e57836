/*
 * Checks how the queue of messages to a host drops repeats, joins transactions and keeps data of
 * its own. Add wraps a message in a queue element and reports whether the queue took it, and Next
 * takes out the oldest. The pool of elements must be initialized before the first one is made,
 * which the fixture's constructor does.
 */
#include "host/messages/RTConnWriteQueElm.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include <gtest/gtest.h>

using namespace fq::jq::remoteobject;

class HostMessages : public testing::Test {
protected:
    HostMessages() { EXPECT_EQ(RTConnWriteQueElm::InitPool(), kNoErr); }

    bool Add(const MsgInfo& message)
    {
        bool added = false;
        m_queue.Enqueue(std::make_unique<RTConnWriteQueElm>(message), {true, false}, &added);
        return added;
    }
    static MsgInfo Message(int32_t opCode, uint32_t channel = 0, uint32_t argument = 0)
    {
        MsgInfo message;
        message.opCode = RTOpCode(opCode);
        message.targetChannel = channel;
        message.args[0] = argument;
        return message;
    }
    // Names an object and one of its elements but carries no value, so two updates of the same
    // element say the same.
    static MsgInfo Update(uint32_t object, int32_t element)
    {
        MsgInfo message = Message(kOpRTransaction);
        message.transaction = new RTransaction(0, kUpdateDCOValueRtxID, object, 0);
        message.transaction->Add(new RemoteKQMethod(kUpdateDCOFromExecData, {element, 0, 0, 0}));
        return message;
    }
    std::unique_ptr<RTConnWriteQueElm> Next()
    {
        // The cast holds because Add puts in nothing but RTConnWriteQueElm.
        return std::unique_ptr<RTConnWriteQueElm>(static_cast<RTConnWriteQueElm*>(m_queue.Dequeue().release()));
    }

    ConnWriteQueue m_queue;
};

TEST_F(HostMessages, TellOfEachChangeOnce)
{
    EXPECT_TRUE(Add(Message(kOpScheduleUpdateDCODisplay, 1, 5)));
    EXPECT_TRUE(Add(Message(kOpScheduleUpdateDCODisplay, 1, 6)));
    EXPECT_TRUE(Add(Message(kOpScheduleUpdateDCODisplay, 2, 5)));
    // Only this one repeats an earlier opcode, channel and argument together. Ping answers are
    // kept even when they are equal, as each belongs to a ping.
    EXPECT_FALSE(Add(Message(kOpScheduleUpdateDCODisplay, 1, 5)));
    EXPECT_TRUE(Add(Message(kOpPingAck)));
    EXPECT_TRUE(Add(Message(kOpPingAck)));
}

TEST_F(HostMessages, CarryTransactionsTogether)
{
    for (int32_t element : {1, 2, 3})
        EXPECT_TRUE(Add(Update(9, element)));
    EXPECT_FALSE(Add(Update(9, 2)));  // already queued; its value is read only when it is sent
    // A different message ends the joining. Element 4 can't move ahead of it, so the queue holds a
    // list of three, the ping answer and a single transaction.
    EXPECT_TRUE(Add(Message(kOpPingAck)));
    EXPECT_TRUE(Add(Update(9, 4)));
    const auto list = Next();
    EXPECT_EQ(list->CurrentOpCode(), kOpRTxList);
    ASSERT_EQ(list->Message().transactions.size(), 3u);
    // The third transaction is that of element 3: the order is kept and the repeat of 2 left no
    // trace.
    EXPECT_EQ(static_cast<RemoteKQMethod*>(list->Message().transactions[2]->Methods()[0].Get())->Arguments()[0], 3);
    Next();
    EXPECT_EQ(Next()->CurrentOpCode(), kOpRTransaction);
}

TEST_F(HostMessages, OwnWhatTheySay)
{
    MsgInfo alert = Message(kOpOneButtonAlert);
    ASSERT_EQ(MsgInfoSetStringData(&alert, 52, "Hot", nullptr, 1, 2), kNoErr);
    EXPECT_TRUE(Add(alert));
    // The queued element has to hold its own copy, since the original text is released before it
    // is read.
    alert.ReleaseData();
    const auto queued = Next();
    const auto text = reinterpret_cast<LStrHandle>(queued->Message().data);
    EXPECT_EQ((*text)->cnt, 3);
}
