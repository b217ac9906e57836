// Some panels lie inside of others. The client that operates the outer panel also operates the inner one, unless another client does.
#include "engine/support/PanelClients.h"

namespace {

// Tests who operates a panel that lies inside of another one when several clients show both.
// Clients connect through Come, which opens two panels and tells the engine how they are nested;
// then they ask for control, release it or open the panels again. The engine answers each request
// with a number in kFPControlGranted: 2 grants control, 1 makes the client wait. Answers for
// several units share one connection, so AwaitOf picks out those of the unit in question.
enum Answer : uint32_t { kLater = 1, kYes };

class InnerPanels : public PanelClientsOfTheEngine {
protected:
    struct Person {
        PanelClient& client;
        uint32_t outer, inner;
    };

    void SetUp() override
    {
        PanelClientsOfTheEngine::SetUp();
        Load("doubles.kq");
        Load("sum.kq");
    }
    // Connects a client that shows one panel inside of the other.
    Person Come(const std::string& outside = "doubles.kq", const std::string& inside = "sum.kq")
    {
        PanelClient& client = Connect();
        const uint32_t outer = Show(client, outside), inner = Open(client, inside);
        // The second word names the outer unit, which tells the engine of the nesting. The state
        // is the last message that a newly opened panel brings, so after it the test hears answers
        // to its own requests.
        client.SayOf(inner, kFPClientDownloadSubKQAck, "", {0, outer});
        (void)AwaitOf(client, inner, kFPKQState);
        return {client, outer, inner};
    }
    static PanelClient::Message AwaitOf(PanelClient& client, uint32_t unit, int32_t opCode)
    {
        // Messages of the same kind for other units are dropped on the way, so a test has to await
        // answers in the order in which they arrive.
        PanelClient::Message message = HearUntil(client, opCode);
        while (message.header.serverRef != unit)
            message = HearUntil(client, opCode);
        return message;
    }
    static uint32_t AnswerTo(PanelClient& client, uint32_t unit) { return AwaitOf(client, unit, kFPControlGranted).header.args[0]; }
    static uint32_t AskForControl(PanelClient& client, uint32_t unit)
    {
        client.SayOf(unit, kFPRequestControl);
        return AnswerTo(client, unit);
    }
};

TEST_F(InnerPanels, GoToWhoWaitsForThemWhenTheOuterOneIsGivenUp)
{
    const Person first = Come();
    PanelClient& second = Connect();
    const uint32_t shown = Show(second, "sum.kq");
    EXPECT_EQ(AskForControl(first.client, first.outer), kYes);
    EXPECT_EQ(AskForControl(second, shown), kLater);
    first.client.SayOf(first.outer, kFPReleaseControl);
    // The second client waits for sum.kq alone. Giving up doubles.kq must free the sum.kq inside
    // of it, too, so the earlier 1 is followed by a 2.
    EXPECT_EQ(AnswerTo(second, shown), kYes);
    (void)AwaitOf(first.client, first.inner, kFPControlLost);
}

// The first client operates the inner panel already.
TEST_F(InnerPanels, StayWithWhoAsksForTheOuterOne)
{
    const Person first = Come(), second = Come();
    EXPECT_EQ(AskForControl(first.client, first.inner), kYes);
    EXPECT_EQ(AskForControl(second.client, second.outer), kYes);
    EXPECT_EQ(AskForControl(first.client, first.outer), kLater);
    first.client.SayOf(first.inner, kFPSetControlValues, Word(7), {0, 4, 0});
    // The first client waits for the outer panel, but it must still operate the inner one. Its 7
    // has to reach the other client, perhaps after earlier values.
    while (AwaitOf(second.client, second.inner, kFPControlValue).data != Word(7)) {}
}

// Each client has its own nesting of the panels.
TEST_F(InnerPanels, GoToOneOfThoseWhoWaitThoughOthersHaveThemTheOtherWayRound)
{
    const Person first = Come(), second = Come("sum.kq", "doubles.kq");
    PanelClient& third = Connect();
    const uint32_t shown = Show(third, "doubles.kq");
    EXPECT_EQ(AskForControl(first.client, first.outer), kYes);
    EXPECT_EQ(AskForControl(second.client, second.outer), kLater);
    EXPECT_EQ(AskForControl(third, shown), kLater);
    first.client.SayOf(first.outer, kFPReleaseControl);
    EXPECT_EQ(AnswerTo(third, shown), kYes);
    EXPECT_EQ(AnswerTo(second.client, second.outer), kYes);
    // Whatever was sent before the reply to this ping is heard in the loop, so a wrong grant can't
    // go unnoticed.
    second.client.Say(kFPPing);
    for (int32_t heard = 0; heard != kFPPingReply;) {
        heard = second.client.HearOfUnits().header.opCode;
        EXPECT_NE(heard, kFPControlGranted) << "control was granted although the third client has it";
    }
}

// A page that is loaded anew has forgotten its panels and whether it operates them.
TEST_F(InnerPanels, AreToldOfWithTheirControlWhenSomebodyOpensThemAgain)
{
    const Person first = Come(), second = Come();
    EXPECT_EQ(AskForControl(first.client, first.outer), kYes);
    EXPECT_EQ(AnswerTo(first.client, first.inner), kYes) << "the client that controls the outer panel must control the inner one, too";
    EXPECT_EQ(AskForControl(second.client, second.inner), kLater);
    first.client.Say(kFPClientKQRequest, "\012doubles.kq");
    (void)AwaitOf(first.client, first.outer, kFPKQDownload);
    first.client.SayOf(first.outer, kFPClientDownloadKQAck);
    EXPECT_EQ(AnswerTo(first.client, first.outer), kYes);
    second.client.SayOf(second.inner, kFPClientDownloadKQAck);
    EXPECT_EQ(AnswerTo(second.client, second.inner), kLater);
}

}  // namespace
