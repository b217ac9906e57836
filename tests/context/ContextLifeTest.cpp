/*
 * Checks when a context is created, shared, closed and deleted. Opening a name again with the same
 * flags returns the same object with one more reference, and the last release starts the close.
 * That close may be finished at once, wait in a queue while the linker is busy, or be posted to
 * the main loop, so the tests run the queue or m_main before they expect the context to be gone.
 * Further tests cover failing opens, failing allocations, several threads and the flags.
 */
#include "ContextTesting.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"

namespace {

using testing::Contains;
using testing::ElementsAre;

class ContextLife : public ContextTest {};

TEST_F(ContextLife, ClosesWithItsLastReference)
{
    JQContext* first = Open("Cell 1");
    JQContext* second = Open("Cell 1");
    ASSERT_EQ(first, second);
    EXPECT_EQ(CloseJQContextObj(&second), kNoErr);
    EXPECT_TRUE(JQContext::IsValidContext(first));
    // CloseJQContextObj gets the address of the pointer, so the old value is kept apart for the
    // checks after the close.
    JQContext* const gone = first;
    EXPECT_EQ(CloseJQContextObj(&first), kNoErr);
    EXPECT_FALSE(JQContext::IsValidContext(gone));
    JQContext* stale = gone;
    EXPECT_EQ(CloseJQContextObj(&stale), kNoContextErr);
    // A close that fails leaves the caller's pointer as it was.
    EXPECT_EQ(stale, gone);
}

TEST_F(ContextLife, OpensByNameAndFlags)
{
    JQContext* context = Open("Cell", kPrivateContext);
    // The first case asks for the existing "Cell" with other flags, the second has the right flags
    // but insists on a new context, and the third has no name.
    struct { const char* name; uint32_t flags; bool mustBeNew; MgErr err; } const cases[] = {
        {"Cell", 0, false, kOtherContextFlagsErr}, {"Cell", kPrivateContext, true, kFileLockedErr}, {"", 0, false, 1420}};
    for (const auto& c : cases) {
        MgErr err = 0;
        EXPECT_EQ(OpenJQContextUnder(nullptr, PText(c.name), JQContextFlags(c.flags), kContextOpen, c.mustBeNew, nullptr, 1, &err), nullptr);
        EXPECT_EQ(err, c.err) << c.name << c.flags;
    }
    // A name must match in full; the beginning of one isn't enough.
    EXPECT_FALSE(Exists("Cel"));
    EXPECT_TRUE(Exists("Cell"));
    CloseJQContextObj(&context);
}

// A linker that is closing other objects: a context that wants to close waits until that operation has ended.
class BusyLinker : public ILinker {
public:
    MgErr DoOperationUnderCloseOperation(MgErr (*operation)(JQContext*), JQContext* context) override
    {
        // Runs the operation at once. The waiting comes from IsCloseOpInProgress, which reports
        // true throughout the test.
        return operation(context);
    }
    bool IsCloseOpInProgress() override { return true; }
    MgErr CloseAllLinkObjs(JQContext*, const CloseOptions&) override { return m_closed++, kNoErr; }
    int m_closed = 0;
};

TEST_F(ContextLife, WaitsInTheQueueAndMayBeHeldAgain)
{
    Provided<ILinker, BusyLinker> linker;
    JQContext* context = Open("Cell");
    // This was the last reference. The close begins and the link objects are closed, but the
    // context itself stays in the queue because the linker is busy.
    context->ReleaseRef();
    EXPECT_EQ(linker.m_closed, 1);
    EXPECT_TRUE(JQContext::IsValidContext(context));
    EXPECT_EQ(context->StateFlags(), kContextCloseBegun | kContextMarked);

    JQContext* other = Open("Cell");  // a context that is closing isn't returned
    EXPECT_NE(other, context);
    // The closing context is held again, so the queue must pass over it.
    context->AddRef();
    JQContext::ProcessCtxtUninitQueue();
    EXPECT_TRUE(JQContext::IsValidContext(context));

    context->ReleaseRef();
    context->ReleaseRef();  // the context is in the queue twice
    other->ReleaseRef();
    // Drops the earlier lines, so the warning checked below must come from the queue run itself.
    m_lines.Take();
    JQContext::ProcessCtxtUninitQueue();
    EXPECT_THAT(m_lines.Take(), Contains(DebugLine{kDWarnInternal, "Someone killed this ctxt early."}));
    EXPECT_FALSE(JQContext::IsValidContext(context));
    EXPECT_EQ(linker.m_closed, 2);  // each context was closed once
}

TEST_F(ContextLife, MethodsOfTheServerKeepItAlive)
{
    JQContext* context = Open("Cell");
    // Returns the new count. This reference is separate from the one that ReleaseRef gives up, and
    // either kind keeps the context.
    EXPECT_EQ(context->AddAppServerIncDecMethodRefCount(), 1u);
    context->ReleaseRef();
    EXPECT_TRUE(JQContext::IsValidContext(context));
    context->Mark(kMarkNoMoreAppRefs);
    EXPECT_EQ(context->AddAppServerIncDecMethodRefCount(), 1u) << "a marked context must accept no further references";
    // The last method reference is gone, but the deletion is left to a posted procedure, which
    // m_main runs further down.
    EXPECT_EQ(context->ReleaseAppServerIncDecMethodRefCount(), 0u);
    EXPECT_TRUE(JQContext::IsValidContext(context)) << "the context was deleted while the method's caller may still use it";
    m_main.RunPosted();
    EXPECT_FALSE(JQContext::IsValidContext(context));
}

TEST_F(ContextLife, OtherThreadsLeaveTheCloseToTheMainLoop)
{
    JQContext* context = Open("Cell");
    // The thread has ended before the checks, so the context is valid because its close was
    // posted, not because the release is still to come.
    EngineThread([&] { context->ReleaseRef(); }).Join();
    EXPECT_TRUE(JQContext::IsValidContext(context));
    EXPECT_EQ(m_main.RunPosted(), 1);
    EXPECT_FALSE(JQContext::IsValidContext(context));
}

TEST_F(ContextLife, EightThreadsLeaveNoneBehind)
{
    constexpr int kRounds = 60;
    const char* const names[] = {"a", "b", "c"};
    std::atomic<int> running = 8;
    std::vector<std::unique_ptr<EngineThread>> threads;
    for (int t = 0; t < 8; t++)
        threads.push_back(std::make_unique<EngineThread>([&, t] {
            for (int i = 0; i < kRounds; i++) {
                // The index shifts with the thread, so at t = 1 and i = 4 the name is "c". The
                // flags are the same in each call, since other flags for an open name would be an
                // error.
                JQContext* context = Open(names[(t + i) % 3], kAtomicContext);
                if (!context || !JQContext::IsValidContext(context))
                    ADD_FAILURE() << "the context was deleted while it is held";
                else if (i % 7 == 0)
                    context->Mark(kMarkNoMoreAppRefs);
                Exists(names[i % 3]);
                CloseJQContextObj(&context);
            }
            // Comes after the thread's last close, so once the count is 0 whatever the threads
            // posted is already in the queue.
            running--;
        }));
    // The main thread has to run the posted closes while the others work, as they don't finish a
    // close themselves.
    while (running > 0)
        m_main.RunPosted();
    threads.clear();
    // Picks up closes that were posted after the loop's last pass.
    m_main.RunPosted();
    for (const char* name : names)
        EXPECT_FALSE(Exists(name));
}

TEST_F(ContextLife, AFailedOpenLeavesNothing)
{
    // Static because the lambda below captures nothing. It is cleared first, since its content
    // would outlast a repeated run of the test.
    static std::vector<std::string> log;
    log.clear();
    gNewDefaultExecBehavior = [] { return static_cast<TargetExecBehavior*>(new TestBehavior(&log, 77)); };
    MgErr err = 0;
    EXPECT_EQ(OpenJQContextUnder(nullptr, PText("Cell"), kPlainContext, kContextOpen, false, nullptr, 1, &err), nullptr);
    // Reset before any other context is opened, or that one would get the failing behaviour too.
    gNewDefaultExecBehavior = nullptr;
    EXPECT_EQ(err, 77);
    // A behaviour whose initialization failed is still uninitialized before it is deleted.
    EXPECT_THAT(log, ElementsAre("init", "uninit", "deleted"));
    EXPECT_FALSE(Exists("Cell"));
}

TEST_F(ContextLife, MemoryMayRunOutAnywhere)
{
    ForEachFailingAllocation([&] {
        MgErr err = 0;
        JQContext* context = OpenJQContextUnder(nullptr, PText("Cell"), kPlainContext, kContextOpen, false, nullptr, 1, &err);
        EXPECT_EQ(context == nullptr, err != 0);
        // Read before the close, which may change the pointer. The result tells the helper whether
        // the open succeeded this time.
        const bool made = context;
        CloseJQContextObj(&context);
        return made;
    });
    while (Exists("Cell"))  // a context whose close failed stays queued for the next call
        JQContext::ProcessCtxtUninitQueue();
}

struct FlagsCase { uint32_t given, kept; };
TEST(ContextFlags, ContradictionsAreSettled)
{
    DebugLines lines;
    // Bit 0x2 is dropped when it stands alone but kept beside 0x1, and 0x8000 behaves likewise.
    // 0xA001 loses 0x2000, while 0x2120 keeps it. 0xC loses 0x4.
    for (FlagsCase c : {FlagsCase{0x2, 0}, {0x3, 0x3}, {0xA001, 0x8001}, {0x8000, 0}, {0xC, 0x8}, {0x2120, 0x2120}})
        EXPECT_EQ(JQContext::SanitizeFlags(JQContextFlags(c.given), false), c.kept) << std::hex << c.given;
    EXPECT_THAT(lines.Take(), testing::IsEmpty());
    // With true as second argument the corrections are also logged, here as two lines; the calls
    // above passed false and logged nothing.
    JQContext::SanitizeFlags((kUserPriorityContext | kAtomicContext), true);
    EXPECT_EQ(lines.Take().size(), 2u);
}

TEST_F(ContextLife, AtomicGroupsDiffer)
{
    JQContext* contexts[] = {Open("a", kAtomicContext), Open("b", kAtomicContext), Open("c", kPrivateContext),
                             Open("d", kPrivateContext | kUserPriorityContext), Open("e")};
    // The atomic contexts count up from 0xAAAAAAAA + 1 in the order of opening, the private one
    // gets 0xAAAAAAAA itself, and the one with user priority gets 0 although it is private.
    const uint32_t ids[] = {0xAAAAAAAB, 0xAAAAAAAC, 0xAAAAAAAA, 0, 0};
    for (size_t i = 0; i < std::size(contexts); i++) {
        EXPECT_EQ(contexts[i]->GetAtomicID(), ids[i]) << i;
        CloseJQContextObj(&contexts[i]);
    }
}

}  // namespace
