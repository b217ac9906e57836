/*
 * Tests who is asked when an event wants a panel opened or closed, and whether the element that
 * waits for it is resumed. GoesOn puts the callee into a waiting state, passes a hand-made event
 * to HandleExecEvent and then looks into the run queue. Panels stands on the other side and notes
 * the requests in their order. If nobody accepts a request, the element has to go on by itself,
 * because no answer will come.
 */
#include "exec/running/PanelNotices.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "exec/running/ExecEvents.h"
#include "exec/systems/ExecQ.h"
#include "support/RunningExec.h"
#include "support/TestKQ.h"

namespace {

// Stands in for panel clients and a host. The test decides whether they accept the engine's requests.
struct Panels : IRemotePanel, IRTProtocol {
    Panels()
    {
        Component<IRemotePanel>::Provide(this);
        Component<IRTProtocol>::Provide(this);
    }
    ~Panels()
    {
        Component<IRemotePanel>::Provide(nullptr);
        Component<IRTProtocol>::Provide(nullptr);
    }
    bool OpenSubPanel(Gexon*, QElement*, uint32_t flags) override { return Note("client opens " + std::to_string(flags), clientTakes); }
    // A null clump means that no element waits for the closing any more, and the note says so.
    bool CloseSubPanel(Gexon*, QElement* clump) override { return Note(clump ? "client closes" : "client closes late", clientTakes); }
    bool SendExecOpenFP(DataSpace*, uint32_t flags, QElement*) override { return Note("host opens " + std::to_string(flags), hostTakes); }
    bool SendExecCloseFP(DataSpace*, QElement* clump) override { return Note(clump ? "host closes" : "host closes late", hostTakes); }
    // Notes the request before it answers, so refused requests appear in the list too.
    bool Note(const std::string& what, bool takes) { return asked.push_back(what), takes; }

    std::vector<std::string> asked;
    bool clientTakes = false, hostTakes = false;
};

class PanelNotices : public testing::Test {
protected:
    // Returns whether the waiting element is resumed at once.
    bool GoesOn(int32_t code, QElementState state, uint32_t call, uint32_t panelFlags = kPanelIsShown | kPanelIsLogged)
    {
        m_clump.state = state;
        // An event consists of 32-bit words, so a pointer is passed as its low 32 bits.
        const auto word = [](const void* object) { return uint32_t(uintptr_t(object)); };
        const uint32_t args[8] = {word(m_unit.Unit()), word(&m_clump), word(m_header), call, panelFlags};
        m_panels.asked.clear();
        HandleExecEvent(CodeEvent(code), args);
        // The answer is 1 if the element was queued. It is taken off at the same time, so the next
        // call begins with an empty queue.
        return RemESystemRunQ(ESystemOf(&m_clump), &m_clump);
    }

    RunningExec m_exec;
    TestKQ m_unit;
    // The header comes from the unit and the clump from the header, so these members have to stay
    // in this order.
    DSHeader* const m_header = m_unit.MakeReady();
    QElement& m_clump = m_header->entry.callee;
    Panels m_panels;
};

using Asked = std::vector<std::string>;

}  // namespace

TEST_F(PanelNotices, GoToClientsThenToTheHost)
{
    const struct {
        int32_t code;
        QElementState state;
        // `goesOn` is true only where neither side accepts. Once the clients accept, the host is
        // not asked.
        bool clientTakes, hostTakes, goesOn;
        Asked asked;
        uint32_t panelFlags = kPanelIsShown | kPanelIsLogged;
    } cases[] = {
        {kPanelOpenEvent, kQESuspendedForPanel, true, true, false, {"client opens 8"}},
        {kPanelOpenEvent, kQESuspendedForPanel, false, true, false, {"client opens 8", "host opens 8"}},
        {kPanelOpenEvent, kQESuspendedForPanel, false, false, true, {"client opens 8", "host opens 8"}},
        {kPanelOpenEvent, kQESuspendedForPanel, true, true, false, {"host opens 8"}, kPanelIsLogged},  // clients don't log panels
        {kPanelCloseEvent, kQESuspendedForNotice, true, true, false, {"client closes"}},
        {kPanelCloseEvent, kQESuspendedForNotice, false, false, true, {"client closes", "host closes"}},
    };
    for (const auto& c : cases) {
        m_panels.clientTakes = c.clientTakes;
        m_panels.hostTakes = c.hostTakes;
        EXPECT_EQ(GoesOn(c.code, c.state, DSCallCounter(m_header), c.panelFlags), c.goesOn);
        EXPECT_EQ(m_panels.asked, c.asked);
        // The waiting state ends even if a request was accepted and the element is not queued yet.
        EXPECT_EQ(m_clump.state, kQEBusy);
    }
}

TEST_F(PanelNotices, OfWhatNoLongerWaitsAreDropped)
{
    const uint32_t call = DSCallCounter(m_header);
    EXPECT_FALSE(GoesOn(kPanelOpenEvent, kQESuspendedForPanel, call + 1));  // belongs to another run
    // The element waits, but for a notice of another kind, so an event about opening must not
    // resume it.
    EXPECT_FALSE(GoesOn(kPanelOpenEvent, kQESuspendedForNotice, call));
    m_unit.isWatched = false;  // the unit no longer exists
    EXPECT_FALSE(GoesOn(kPanelOpenEvent, kQESuspendedForPanel, call));
    m_unit.isWatched = true;
    m_clump.isBeingStopped = 1;  // a clump that is being stopped goes on without a panel
    EXPECT_TRUE(GoesOn(kPanelOpenEvent, kQESuspendedForPanel, call));
    // Covers the last call only, as GoesOn empties the list each time.
    EXPECT_TRUE(m_panels.asked.empty());
    m_clump.isBeingStopped = 0;
}

TEST_F(PanelNotices, CanComeOnceTheCallIsOver)
{
    const uint32_t call = DSCallCounter(m_header);
    // The counter grows by 0, 1 and 1, so it is 0, 1 and then 2 ahead of the event. A late closing
    // is still passed on when one further call was counted, but not after two.
    for (const uint32_t later : {0u, 1u, 2u}) {
        m_header->callCounter += later ? 1 : 0;
        // The element is idle, so nothing may be queued, although both sides refuse the request.
        EXPECT_FALSE(GoesOn(kPanelLateCloseEvent, kQEIdle, call));
        EXPECT_EQ(m_panels.asked, later < 2 ? (Asked{"host closes late", "client closes late"}) : Asked{});
    }
}
