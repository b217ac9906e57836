/*
 * Checks the order in which a LinkObjQueue hands out objects of different contexts. Each context
 * gets one object, and both are closed down in turn: objects first, then contexts.
 */
#include "context/ContextTesting.h"
#include "linker/TestGraph.h"

class RemoveQueueTest : public ContextTest {
protected:
    RemoveQueueTest() { InitLinker(); }
    ~RemoveQueueTest() override { UninitLinker(); }
};

TEST_F(RemoveQueueTest, OrdinaryContextsLeaveFirst)
{
    const struct { const char* name; uint32_t flags; } contexts[] = {
        {"FQ.JQ.NoKQs", kPrivateContext}, {"FQ.JQ.Hexlet", kPrivateContext}, {"Mine", kPrivateContext}, {"Cell", 0}};
    std::vector<JQContext*> opened;
    std::vector<LinkObj*> expected;
    LinkObjQueue queue;
    for (const auto& c : contexts) {
        opened.push_back(Open(c.name, c.flags));
        // Inserting at the front reverses the order of pushing, so the objects of "Cell" and
        // "Mine" are expected before those of the two "FQ.JQ" contexts.
        expected.insert(expected.begin(), TestObj::Make(Ident("a", "", opened.back())));
        queue.Push(expected.front());
    }
    for (LinkObj* object : expected) {
        EXPECT_EQ(queue.Pop(), object);
        EXPECT_EQ(object->RemoveNoRecurse(), kNoErr);
    }
    EXPECT_EQ(queue.Pop(), nullptr);
    // By now the queue is empty and the objects are gone, so no context is closed under a living
    // object.
    for (JQContext*& context : opened)
        EXPECT_EQ(CloseJQContextObj(&context), kNoErr);
}
