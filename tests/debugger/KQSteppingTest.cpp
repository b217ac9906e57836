/*
 * Checks how KQStepping turns pausing and going on into state bits, marks and events, and how it
 * passes marks on to clones. Debugger stands in for the rest of a debugger: it holds the state
 * that KQStepping asks for and records what it is told to do. Listener collects the IDs of the
 * events that are raised meanwhile.
 */
#include "debugger/KQStepping.h"
#include "debugger/DebuggerEvent.h"
#include "exec/interfaces/IDebuggee.h"
#include "units/Gexon.h"
#include "units/UnitsFixture.h"

namespace {

using Changes = std::vector<std::vector<int32_t>>;  // node, flags, on

struct Debugger : KQStepping {
    using KQStepping::KQStepping;
    bool IsPaused() const override { return state & kDebugPaused; }
    bool IsSingleStepping() const override { return state & kDebugStepping; }
    bool IsHiliting() const override { return state & kDebugHiliting; }
    void ChangeDebugState(DebugStateBits bits, bool on) override { state = on ? state | bits : state & ~bits; }
    void ChangeUserBreakPoints(int32_t node, NodeDebugFlags flags, bool on) override { changes.push_back({node, flags, on}); }
    void StopStep() override { stops++; }
    fq::jq::remoteobject::TxBuilder& Transactions() override { return transactions; }

    fq::jq::remoteobject::TxBuilder transactions{nullptr, nullptr, 0, 0};
    uint32_t state = 0;
    int32_t stops = 0;
    Changes changes;
};

struct Listener : fq::jq::services::INotificationEventHandler {
    Listener()
    {
        EXPECT_EQ(InitNotifireModule(), kNoErr);
        const std::vector<uint32_t> all = {1, 2, 4, 5, 6, 7, 8, 10};
        cookie = CreateNotifier(this, &all);
    }
    ~Listener() override { EXPECT_EQ(DestroyNotifier(cookie), kNoErr); }
    // The listener lives on the stack of its test, so its references aren't counted.
    int32_t AddRef() override { return 1; }
    int32_t Release() override { return 1; }
    void Process(const fq::jq::services::INotificationEvent** events, unsigned int count) override
    {
        for (unsigned int i = 0; i < count; i++)
            heard.push_back(events[i]->ID());
    }
    uint32_t cookie = 0;
    std::vector<uint32_t> heard;
};

class KQSteppingTest : public UnitsTest {
protected:
    std::unique_ptr<Gexon> m_unit = Unit(kStandardKQ);
    // The unit owns the debugger once the constructor has published it. This pointer only gives
    // the tests access to its records.
    Debugger* const m_debugger = new Debugger(m_unit.get());
    KQSteppingTest() { m_unit->m_debugger.Publish(std::unique_ptr<IDebugger>(m_debugger)); }
};

}  // namespace

TEST_F(KQSteppingTest, APausedUnitStepsUntilItGoesOn)
{
    Listener listener;
    m_debugger->SetKQOn();
    EXPECT_TRUE(listener.heard.empty() && m_debugger->stops == 0);
    // Drops what the first SetKQOn may have recorded, so that the list below covers one pause and
    // one release.
    m_debugger->changes.clear();
    m_debugger->SetKQPaused();
    EXPECT_TRUE(m_debugger->IsPaused() && m_debugger->IsSingleStepping());
    m_debugger->SetKQOn();
    EXPECT_EQ(m_debugger->state, 0u);
    EXPECT_EQ(m_debugger->changes, (Changes{{-1, kNodeStep, 1}, {-1, kNodeStep, 0}}));
    EXPECT_EQ(m_debugger->stops, 1);
    m_debugger->state = kDebugStepping | kDebugHiliting;
    m_debugger->SetKQOn();
    // Covers the whole test, so the earlier pause and release may not have raised any event
    // besides these two.
    EXPECT_EQ(listener.heard, (std::vector<uint32_t>{8, 7}));
    EXPECT_EQ(DebuggerEvent::gNumDebuggerEvent, 0);
}

TEST_F(KQSteppingTest, ClonesShareBreakPoints)
{
    const std::unique_ptr<Gexon> clone = Unit(kStandardKQ, "Clone");
    auto* const debugger = new Debugger(clone.get());
    clone->m_debugger.Publish(std::unique_ptr<IDebugger>(debugger));
    m_unit->m_clones = std::make_unique<GenericList<Gexon*>>();
    EXPECT_EQ(m_unit->m_clones->Insert(clone.get(), kListEnd), kNoErr);
    for (const int32_t flags : {0x8, 0x10, 0x18, 0x1})
        m_debugger->ChgDSNodeDBGFlagsFlags(3, flags, true);
    EXPECT_EQ(m_debugger->changes.size(), 4u);
    // A clone gets a change only if it is exactly one of the marks 0x8 and 0x10. Both together,
    // 0x18, and the mark 0x1 stay with the unit itself, which records all four.
    EXPECT_EQ(debugger->changes, (Changes{{3, 0x8, 1}, {3, 0x10, 1}}));
    // The list holds a plain pointer to the clone, which ends with this test and before m_unit.
    m_unit->m_clones.reset();
}
