/*
 * Checks the queue calls one at a time: order, room, waiting, previews, timeouts, release, lack of
 * memory and application contexts. The calls return kCompletedErr if they were done at once and
 * kNoErr if the node now waits. The two kinds of waiters end differently: a reader that was served
 * has its element already, while a writer is only told that there is room and must enqueue again.
 * Until it does, the free place is reserved for it, and several tests check who gets that place
 * when the writer is stopped.
 */
#include "exec/interfaces/IExecKQ.h"
#include "services/queues/Waiters.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include <array>

namespace {

// In these tests, each unit is its own application context.
struct : IExecKQ {
    // The unit's address itself serves as the context, so a test changes context just by changing
    // header.unit. A null unit gives a null context.
    JQContext* GetKQContext(const Gexon* unit) override { return reinterpret_cast<JQContext*>(const_cast<Gexon*>(unit)); }
} gUnits;

struct Node : Waiter {
    Node(QElement* clump, MgErr (*timedOut)(RelaunchData*)) : Waiter(clump, timedOut) {}
    int32_t value = 0;
};

class QueueCallsTest : public QueuesTest {
protected:
    QueueCallsTest()
    {
        // Provided before any queue is obtained, because a queue belongs to the context it was
        // made in. The destructor withdraws it, as the provider is shared by the whole program.
        Component<IExecKQ>::Provide(&gUnits);
        EXPECT_EQ(m_types.AddEntry({GetiL(), 0}), kNoErr);
        EXPECT_EQ(m_types.AddEntry({GetStringTD(), 0}), kNoErr);
    }
    ~QueueCallsTest() { Component<IExecKQ>::Provide(nullptr); }

    // A size of -1 sets no limit. With create 0 the call only finds an existing queue. The result
    // is kept in m_isNew, which tells whether the latest call made a new one.
    MgErr Obtain(uint32_t* queue, int32_t size = -1, const std::string& name = "", int32_t type = 0, int32_t create = 1)
    {
        Text text(name);
        return QueueObtain(m_clump, &text.handle, &m_types, type, create, &m_isNew, queue, size, nullptr);
    }
    uint32_t NewQueue(int32_t size = -1, const std::string& name = "")
    {
        uint32_t queue = 0;
        EXPECT_EQ(Obtain(&queue, size, name), kNoErr);
        return queue;
    }
    // The element is set again for each call, also when a writer repeats its call after a wait,
    // because the queue may take over or change what it is given. Place 0 is the front.
    static MgErr Enqueue(uint32_t queue, Node& node, int32_t value, int32_t timeout = -1, int32_t place = kAtBack)
    {
        node.value = value;
        return QueueEnqueue(node.clump, queue, place, &node.value, timeout, &node.record);
    }
    static MgErr Dequeue(uint32_t queue, Node& node, int32_t timeout = -1, int32_t preview = 0)
    {
        return QueueDequeue(node.clump, queue, &node.value, timeout, &node.record, preview);
    }
    // If elements is given, it receives what was left in the queue, and the caller must free it.
    // With destroy set, the queue ends even if other refnums still name it.
    MgErr Release(uint32_t queue, void* elements = nullptr, int32_t destroy = 0, LStrHandle* name = nullptr)
    {
        return QueueRelease1(m_clump, queue, destroy, elements, &m_types, 0, name, nullptr);
    }
    // Gives readers, writers, elements and maximum size, in this order. The error is ignored
    // because the outputs are set for a dead refnum too, to 0, 0, 0 and -1.
    std::array<int32_t, 4> Status(uint32_t queue)
    {
        int32_t readers, writers, count, size;
        (void)QueueStatus(m_clump, queue, nullptr, &readers, &writers, &count, &size, nullptr, -1, nullptr, 0, nullptr);
        return {readers, writers, count, size};
    }

    DSTM m_types;
    DebugLines m_lines;
    QElement* const m_clump = NewClump();
    uint8_t m_isNew = 0;
    // Writers and readers need different timeout routines, so a node is used for one kind of call
    // only.
    Node m_writer{NewClump(), QueueTimeoutWrite}, m_writer2{NewClump(), QueueTimeoutWrite};
    Node m_reader{NewClump(), QueueTimeoutRead}, m_reader2{NewClump(), QueueTimeoutRead}, m_reader3{NewClump(), QueueTimeoutRead};
};

using Numbers = std::vector<int32_t>;
// Frees the array, so the caller's handle must not be used again without being reset.
Numbers TakeNumbers(Int32ArrayHandle array)
{
    if (!array)
        return {};
    const Numbers numbers((*array)->elements, (*array)->elements + (*array)->count);
    DSDisposeHandle(array);
    return numbers;
}

}  // namespace

TEST_F(QueueCallsTest, ElementsComeOutInTheirOrder)
{
    const uint32_t queue = NewQueue();
    EXPECT_EQ(Enqueue(queue, m_writer, 1), kCompletedErr);
    EXPECT_EQ(Enqueue(queue, m_writer, 2), kCompletedErr);
    // Goes in at the front, so the order becomes 3, 1, 2.
    EXPECT_EQ(Enqueue(queue, m_writer, 3, -1, 0), kCompletedErr);
    EXPECT_EQ(Dequeue(queue, m_reader, -1, 1), kCompletedErr);  // only a preview
    EXPECT_EQ(m_reader.value, 3);
    for (const int32_t value : {3, 1, 2}) {
        EXPECT_EQ(Dequeue(queue, m_reader), kCompletedErr);
        EXPECT_EQ(m_reader.value, value);
    }
    EXPECT_EQ(Status(queue), (std::array{0, 0, 0, -1}));
}

TEST_F(QueueCallsTest, AnElementGoesToThoseWhoWait)
{
    const uint32_t queue = NewQueue();
    // The first node only looks, the other two want to take the element.
    EXPECT_EQ(Dequeue(queue, m_reader, -1, 1), kNoErr);
    EXPECT_EQ(Dequeue(queue, m_reader2), kNoErr);
    EXPECT_EQ(Dequeue(queue, m_reader3), kNoErr);
    EXPECT_EQ(Enqueue(queue, m_writer, 8), kCompletedErr);
    EXPECT_TRUE(m_reader.TakeOff() && m_reader2.TakeOff());
    // The 8 was delivered twice, to the node that looks and to the first that takes. The third
    // still waits, and nothing was stored.
    EXPECT_EQ(m_reader.value + m_reader2.value, 16);
    EXPECT_EQ(Status(queue), (std::array{1, 0, 0, -1}));
    EXPECT_EQ(m_reader2.record.unsatisfied, 0);
}

TEST_F(QueueCallsTest, AFullQueueLetsWritersWaitForRoom)
{
    const uint32_t queue = NewQueue(1);
    EXPECT_EQ(Enqueue(queue, m_writer, 1), kCompletedErr);
    EXPECT_EQ(Enqueue(queue, m_writer, 2), kNoErr);
    EXPECT_EQ(Enqueue(queue, m_writer2, 3), kNoErr);
    // No readers, two waiting writers, one element and a maximum of one.
    EXPECT_EQ(Status(queue), (std::array{0, 2, 1, 1}));
    EXPECT_EQ(Dequeue(queue, m_reader), kCompletedErr);
    EXPECT_TRUE(m_writer.TakeOff());
    EXPECT_EQ(m_writer.record.unsatisfied, 0);
    // The first writer is stopped and doesn't try again. The next writer must not wait for ever while there is a reader.
    EXPECT_EQ(Dequeue(queue, m_reader), kNoErr);
    EXPECT_TRUE(m_writer2.TakeOff());
    // Being woken put nothing in, so the writer repeats its call. The 3 then goes straight to the
    // waiting reader.
    EXPECT_EQ(Enqueue(queue, m_writer2, 3), kCompletedErr);
    EXPECT_TRUE(m_reader.TakeOff());
    EXPECT_EQ(m_reader.value, 3);
}

// A preview takes no element, so it must not wake writers. They would find no room, and start their wait again behind all others.
TEST_F(QueueCallsTest, ALookLetsNobodyIn)
{
    const uint32_t queue = NewQueue(2);
    for (const int32_t value : {1, 2})
        EXPECT_EQ(Enqueue(queue, m_writer, value), kCompletedErr);
    EXPECT_EQ(Enqueue(queue, m_writer, 3), kNoErr);
    EXPECT_EQ(Enqueue(queue, m_writer2, 4), kNoErr);
    EXPECT_EQ(Dequeue(queue, m_reader, -1, 1), kCompletedErr);
    EXPECT_FALSE(m_writer.IsWoken() || m_writer2.IsWoken());
    // Takes the 1 and frees a single place, which goes to the first writer.
    EXPECT_EQ(Dequeue(queue, m_reader), kCompletedErr);
    EXPECT_TRUE(m_writer.TakeOff());
    // The queue now holds one element of two. The call finds a free place that is already
    // promised, which is the case where a careless check would wake the second writer.
    EXPECT_EQ(Dequeue(queue, m_reader, -1, 1), kCompletedErr);
    EXPECT_FALSE(m_writer2.IsWoken()) << "a preview woke the second writer, but the free place belongs to the first";
}

// A woken writer that is stopped passes its place on to the next one. Otherwise that one could wait for ever, as no reader may follow.
TEST_F(QueueCallsTest, AWriterWhoIsStoppedOnceHeIsLetInLetsInTheNext)
{
    const uint32_t queue = NewQueue(1);
    EXPECT_EQ(Enqueue(queue, m_writer, 1), kCompletedErr);
    EXPECT_EQ(Enqueue(queue, m_writer, 2), kNoErr);
    EXPECT_EQ(Enqueue(queue, m_writer2, 3), kNoErr);
    // One place became free, so one writer is woken and the second keeps waiting.
    EXPECT_EQ(Dequeue(queue, m_reader), kCompletedErr);
    EXPECT_TRUE(m_writer.IsWoken());
    EXPECT_FALSE(m_writer2.IsWoken());
    EXPECT_EQ(FireOccurHdlr(m_writer.record.handler), kNoErr);  // as a reset does
    // The place is handed on after the occurrence fires and not necessarily before that call
    // returns, so the test waits for it.
    m_writer2.WaitUntilWoken();
    EXPECT_TRUE(m_writer.TakeOff() && m_writer2.TakeOff());
    EXPECT_EQ(Enqueue(queue, m_writer2, 3), kCompletedErr);

    {
        Node stopped(NewClump(), QueueTimeoutWrite);  // its record ends before the reset fires the occurrence
        EXPECT_EQ(Enqueue(queue, stopped, 2), kNoErr);
        EXPECT_EQ(Enqueue(queue, m_writer2, 3), kNoErr);
        EXPECT_EQ(Dequeue(queue, m_reader), kCompletedErr);
        EXPECT_TRUE(stopped.TakeOff());
    }
    // The record of the stopped writer ended with the block, after it was let in and before it put
    // anything in. That too must pass the place on.
    EXPECT_TRUE(m_writer2.TakeOff());
    EXPECT_EQ(Enqueue(queue, m_writer2, 3), kCompletedErr);

    EXPECT_EQ(Enqueue(queue, m_writer, 4), kNoErr);
    EXPECT_EQ(Enqueue(queue, m_writer2, 5), kNoErr);
    EXPECT_EQ(Dequeue(queue, m_reader), kCompletedErr);
    EXPECT_TRUE(m_writer.TakeOff());
    // The writer uses its place, so the queue is full again. Firing its occurrence after this must
    // not let in another writer, who would find no room.
    EXPECT_EQ(Enqueue(queue, m_writer, 4), kCompletedErr);
    (void)FireOccurHdlr(m_writer.record.handler);
    // Lets pending occurrences take effect first. Otherwise a wrong wake could come after the
    // check and go unnoticed.
    ProcessThreadOccurrences();
    EXPECT_FALSE(m_writer2.IsWoken()) << "the second writer was woken, but the first has already used its free place";
}

TEST_F(QueueCallsTest, WaitsEndWithTheirTime)
{
    const uint32_t queue = NewQueue(1);
    for (const int32_t timeout : {0, 3}) {
        EXPECT_EQ(Dequeue(queue, m_reader, timeout), kNoErr);
        m_reader.WaitUntilWoken();
        EXPECT_TRUE(m_reader.TakeOff());
        // Unsatisfied without invalidated is how a record tells a timeout from the end of the
        // queue.
        EXPECT_EQ(m_reader.record.unsatisfied, 1);
        EXPECT_EQ(m_reader.record.invalidated, 0);
    }
    EXPECT_EQ(Enqueue(queue, m_writer, 1), kCompletedErr);
    EXPECT_EQ(Enqueue(queue, m_writer, 2, 0), kNoErr);
    m_writer.WaitUntilWoken();
    EXPECT_TRUE(m_writer.TakeOff());
    // The writer that timed out has left the list, and its 2 was not put in.
    EXPECT_EQ(Status(queue), (std::array{0, 0, 1, 1}));
}

TEST_F(QueueCallsTest, AClumpThatIsStoppedDoesNotWait)
{
    const uint32_t queue = NewQueue();
    // The wait has no time limit, so only this flag can end it.
    m_reader.clump->isBeingStopped = 1;
    EXPECT_EQ(Dequeue(queue, m_reader), kNoErr);
    m_reader.WaitUntilWoken();
    m_reader.clump->isBeingStopped = 0;
    EXPECT_TRUE(m_reader.TakeOff());
    EXPECT_EQ(m_reader.record.unsatisfied, 1);
}

TEST_F(QueueCallsTest, ARefnumEndsAndTakesItsWaitersAlong)
{
    // Two refnums for one queue. The second call found the queue that the first had made, hence
    // m_isNew is 0.
    const uint32_t first = NewQueue(-1, "shared"), second = NewQueue(-1, "shared");
    EXPECT_EQ(m_isNew, 0);
    EXPECT_EQ(Dequeue(first, m_reader), kNoErr);
    EXPECT_EQ(Dequeue(second, m_reader2), kNoErr);
    Text name;
    // The queue lives on through the other refnum. Only the node that waited through the released
    // one is invalidated.
    EXPECT_EQ(Release(first, nullptr, 0, &name.handle), kNoErr);
    EXPECT_EQ(name.Get(), "shared");
    EXPECT_TRUE(m_reader.TakeOff());
    EXPECT_EQ(m_reader.record.invalidated, 1);
    EXPECT_EQ(Dequeue(first, m_reader), kArgErr);
    // The second reader was not disturbed by the release and receives the 4.
    EXPECT_EQ(Enqueue(second, m_writer, 4), kCompletedErr);
    EXPECT_TRUE(m_reader2.TakeOff());
    EXPECT_EQ(m_reader2.value, 4);

    EXPECT_EQ(Enqueue(second, m_writer, 5), kCompletedErr);
    EXPECT_EQ(Enqueue(second, m_writer, 6), kCompletedErr);
    const uint32_t third = NewQueue(-1, "shared");
    Int32ArrayHandle left = nullptr;
    EXPECT_EQ(Release(third, &left, 1), kNoErr);  // released by force
    EXPECT_EQ(TakeNumbers(left), (Numbers{5, 6}));
    // The forced release also ended this refnum, although it was never released itself.
    EXPECT_EQ(Release(second), kArgErr);
    EXPECT_EQ(Status(second), (std::array{0, 0, 0, -1}));
    // The left operand runs first and sets m_isNew, so the order matters. The name is free again
    // and gives a new queue.
    EXPECT_EQ(NewQueue(-1, "shared") && m_isNew, true);
}

// A release must succeed without memory: the program wouldn't repeat it, and clumps that wait for the queue would wait for ever.
TEST_F(QueueCallsTest, AQueueIsReleasedWithoutMemory)
{
    // Each round lets a later allocation fail, until a release gets through without meeting the
    // failure. If a release allocated twice, rounds 0 and 1 would fail one allocation each, and
    // round 2 would end the loop.
    bool wasHit = true;
    for (int32_t after = 0; wasHit; after++) {
        // Made outside the scope below, so that only the release runs short of memory.
        const uint32_t queue = NewQueue(-1, "a name that takes memory of its own");
        {
            const FailingAllocation noMemory(after);
            EXPECT_EQ(QueueRelease1(m_clump, queue, 0, nullptr, nullptr, -1, nullptr, nullptr), kNoErr) << after;
            wasHit = FailingAllocation::HasFailed();
        }
        EXPECT_FALSE(IsQueueRefNum(nullptr, int32_t(queue), 0)) << after;
    }
}

// If the element can't be copied for a preview, enqueuing it fails. Otherwise the preview would report a timeout, and the element be lost.
TEST_F(QueueCallsTest, WithoutMemoryForALookNothingIsPutIn)
{
    uint32_t queue = 0;
    ASSERT_EQ(Obtain(&queue, -1, "", 1), kNoErr);
    Text put("an element"), seen, taken;
    // One node looks and one takes. The element itself can move to the second, but the first needs
    // a copy.
    EXPECT_EQ(QueueDequeue(m_reader.clump, queue, &seen.handle, -1, &m_reader.record, 1), kNoErr);
    EXPECT_EQ(QueueDequeue(m_reader2.clump, queue, &taken.handle, -1, &m_reader2.record, 0), kNoErr);
    {
        const FailingAllocation noMemory(0);
        EXPECT_EQ(QueueEnqueue(m_writer.clump, queue, kAtBack, &put.handle, -1, &m_writer.record), kMemErr);
    }
    EXPECT_FALSE(m_reader.IsWoken() || m_reader2.IsWoken());
    // Both readers still wait and nothing was stored, so the repeated call can serve them as if
    // the first had not happened.
    EXPECT_EQ(Status(queue), (std::array{2, 0, 0, -1}));
    EXPECT_EQ(put.Get(), "an element");
    EXPECT_EQ(QueueEnqueue(m_writer.clump, queue, kAtBack, &put.handle, -1, &m_writer.record), kCompletedErr);
    EXPECT_TRUE(m_reader.TakeOff() && m_reader2.TakeOff());
    EXPECT_FALSE(m_reader.record.unsatisfied || m_reader2.record.unsatisfied);
    EXPECT_EQ(seen.Get() + ", " + taken.Get(), "an element, an element");
}

TEST_F(QueueCallsTest, WithoutMemoryForAllLooksNobodySeesAnything)
{
    uint32_t queue = 0;
    ASSERT_EQ(Obtain(&queue, -1, "", 1), kNoErr);
    Text put("an element"), seen[3];
    Node* const lookers[] = {&m_reader, &m_reader2, &m_reader3};
    for (int32_t i = 0; i < 3; i++)
        EXPECT_EQ(QueueDequeue(lookers[i]->clump, queue, &seen[i].handle, -1, &lookers[i]->record, 1), kNoErr);
    // Three nodes that look need three copies. Wherever memory runs out, either all of them are
    // woken with the text or none is, and no text may be left with a node that still waits.
    ForEachFailingAllocation([&] {
        const MgErr err = QueueEnqueue(m_writer.clump, queue, kAtBack, &put.handle, -1, &m_writer.record);
        for (int32_t i = 0; i < 3; i++) {
            EXPECT_EQ(lookers[i]->IsWoken(), err == kCompletedErr) << i;
            EXPECT_EQ(seen[i].Get(), err == kCompletedErr ? "an element" : "") << i;
        }
        // On success the string moves into the queue and leaves the caller's handle empty. On
        // failure the caller keeps it, so the next attempt can send it again.
        EXPECT_EQ(put.Get(), err == kCompletedErr ? "" : "an element");
        return err == kCompletedErr;
    });
    // Looking removes nothing, so the element is still stored after serving all three.
    EXPECT_EQ(Status(queue), (std::array{0, 0, 1, -1}));
    for (Node* const looker : lookers)
        EXPECT_TRUE(looker->TakeOff());
}

// The queue was made without memory for its elements, and still gets none.
TEST_F(QueueCallsTest, WhatAQueueHasNoRoomForNobodySees)
{
    // Matches the cluster type registered below: a string handle followed by 1000 bytes. The size
    // makes room for elements easy to tell from small allocations.
    struct Element { LStrHandle text; uint8_t rest[1000]; };
    ASSERT_EQ(m_types.AddEntry({TDRCluster(TDWCluster("") << TDWString("") << TDWAlignedBlock(sizeof Element::rest, 1, nullptr)), 0}), kNoErr);
    const Text text("an element");
    // The handle still belongs to text. This works because the enqueue fails and so doesn't take
    // the string over.
    Element put{text.handle, {}}, seen{};
    uint32_t queue = 0;
    // Refuses only blocks large enough for an element. Smaller ones, such as a copy of the text,
    // can still be had, so the failure comes from the queue's own storage.
    gAllocRefuseProc = [](size_t size) { return size >= sizeof(Element); };
    EXPECT_EQ(Obtain(&queue, -1, "", 2), kNoErr);
    EXPECT_EQ(QueueDequeue(m_reader.clump, queue, &seen, -1, &m_reader.record, 1), kNoErr);
    EXPECT_EQ(QueueEnqueue(m_writer.clump, queue, kAtBack, &put, -1, &m_writer.record), kMemErr);
    gAllocRefuseProc = nullptr;
    EXPECT_FALSE(m_reader.IsWoken());
    // The preview must not be served before the queue has room, or the reader would have seen an
    // element that was never put in.
    EXPECT_EQ(seen.text, nullptr);
    // The reader is still waiting, and the release is what wakes it.
    EXPECT_EQ(Release(queue), kNoErr);
    EXPECT_TRUE(m_reader.TakeOff());
}

TEST_F(QueueCallsTest, ALossyQueueDropsTheOldest)
{
    const uint32_t queue = NewQueue(2);
    uint8_t overflow;
    for (int32_t value = 1; value <= 3; value++) {
        int32_t datum = value;
        // The third call finds the queue full with 1 and 2. It drops the 1, returns it in datum
        // and sets overflow. The first two calls leave 0 in datum.
        EXPECT_EQ(QueueLossyEnqueue(m_clump, queue, &datum, &overflow, nullptr), kNoErr);
        EXPECT_EQ(overflow, value == 3);
        EXPECT_EQ(datum, overflow ? 1 : 0);
    }
    Int32ArrayHandle all = nullptr;
    // The second round passes in the array from the first. If elements aren't wanted, it is
    // emptied and doesn't keep the old two.
    for (const uint8_t wanted : {1, 0}) {
        EXPECT_EQ(QueueStatus(m_clump, queue, nullptr, nullptr, nullptr, nullptr, nullptr, &m_types, 0, &all, wanted, nullptr), kNoErr);
        EXPECT_EQ((*all)->count, wanted ? 2 : 0);
    }
    // The queue is full, so this waits. The flush below makes room and wakes the writer.
    EXPECT_EQ(Enqueue(queue, m_writer, 9), kNoErr);
    EXPECT_EQ(QueueFlush(m_clump, queue, &m_types, 0, &all, nullptr), kNoErr);
    EXPECT_EQ(TakeNumbers(all), (Numbers{2, 3}));
    EXPECT_TRUE(m_writer.TakeOff());
    // TakeNumbers has freed the array. The woken writer hasn't repeated its call, so the second
    // flush finds no 9 and gives an empty array.
    all = nullptr;
    EXPECT_EQ(QueueFlush(m_clump, queue, &m_types, 0, &all, nullptr), kNoErr);
    EXPECT_EQ(TakeNumbers(all), Numbers());
}

TEST_F(QueueCallsTest, ObtainsOrSaysWhyNot)
{
    (void)NewQueue(-1, "there");
    // Each row after the first differs in what is wrong: another type for an existing name, a name
    // that isn't found and may not be created, a size of 0, or a type index of -1.
    const struct { int32_t size; const char* name; int32_t type, create; MgErr err; } cases[] = {
        {-1, "there", 0, 0, kNoErr},
        {-1, "there", 1, 1, kTypeDiffersErr},
        {-1, "", 0, 0, kNoSuchNameErr},
        {-1, "other", 0, 0, kNoSuchNameErr},
        {0, "none", 0, 1, kZeroLengthErr},
        {1, "bad", -1, 1, kFailureErr},
        {INT32_MAX, "large", 0, 1, kNoErr},  // its room is allocated when it is needed
    };
    for (const auto& c : cases) {
        // Starts with a value other than 0, so that the check below notices a failed call that
        // doesn't clear it.
        uint32_t queue = 1;
        EXPECT_EQ(Obtain(&queue, c.size, c.name, c.type, c.create), c.err) << c.name;
        EXPECT_EQ(queue != 0, c.err == kNoErr);
    }
}

TEST_F(QueueCallsTest, QueuesBelongToAnApplicationContext)
{
    const uint32_t queue = NewQueue(-1, "mine");
    EXPECT_TRUE(IsQueueRefNum(nullptr, int32_t(queue), 0));
    int32_t other;
    // Only the address counts, as gUnits returns it as the context. The variable therefore needs
    // no value.
    m_space.header.unit = reinterpret_cast<Gexon*>(&other);
    EXPECT_FALSE(IsQueueRefNum(reinterpret_cast<JQContext*>(&other), int32_t(queue), 0));
    // The refnum is valid but belongs elsewhere, which has an error of its own and isn't reported
    // as kArgErr.
    EXPECT_EQ(Enqueue(queue, m_writer, 1), kQueueContextErr);
    EXPECT_EQ(Dequeue(queue, m_reader), kQueueContextErr);
    EXPECT_EQ(Release(queue), kQueueContextErr);
    (void)NewQueue(-1, "mine");
    // Names are separate for each context, so "mine" makes a second queue here instead of finding
    // the first.
    EXPECT_EQ(m_isNew, 1);
    m_space.header.unit = nullptr;
    // Back in its own context the queue works as before, so the refused release had no effect.
    EXPECT_EQ(Enqueue(queue, m_writer, 1), kCompletedErr);
}

TEST_F(QueueCallsTest, RefusesWhatIsNone)
{
    const uint32_t queue = NewQueue();
    const uint32_t dead = NewQueue();
    EXPECT_EQ(Release(dead), kNoErr);
    // Covers zero, a small number that was not handed out, a refnum that has been released and the
    // largest value.
    for (const uint32_t refnum : {0u, 1u, dead, ~0u}) {
        EXPECT_EQ(Enqueue(refnum, m_writer, 1), kArgErr);
        EXPECT_EQ(Dequeue(refnum, m_reader), kArgErr);
        EXPECT_EQ(Release(refnum), kArgErr);
        EXPECT_EQ(QueueFlush(m_clump, refnum, nullptr, -1, nullptr, nullptr), kArgErr);
    }
    // A valid queue doesn't help if the element or the record is missing: the calls must refuse
    // null pointers rather than start a wait.
    EXPECT_EQ(QueueDequeue(m_clump, queue, nullptr, -1, nullptr, 0), kArgErr);
    EXPECT_EQ(QueueEnqueue(m_clump, queue, kAtBack, nullptr, -1, &m_writer.record), kArgErr);
    EXPECT_EQ(QueueTimeoutRead(nullptr), kArgErr);
    EXPECT_EQ(QueueObtain(m_clump, nullptr, nullptr, 0, 1, nullptr, nullptr, 1, nullptr), kArgErr);
}
