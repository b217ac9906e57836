// Dialogs of programs are shown by the client that controls their panel, or else by the development host.
#include "components/IJQMain.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "engine/support/PanelClients.h"
#include "engine/support/ScriptedEngine.h"
#include "host/RTEmbEditor.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "loading/KQLoad.h"
#include "support/TimeLimit.h"
#include "text/strings/StringUtils.h"

namespace {

// Lets programs ask questions while a development host played by the test is connected, and checks
// who is asked, which program gets the answer, and that other programs go on meanwhile. The script
// given to Play speaks as the host, and hands the loading, starting and reading of units to the
// main loop by OnMainLoop. HearQuestion yields the sequence number that the answer has to repeat.
// The host ends with the script, so AwaitEndOfHost follows before units are removed. One test adds
// a panel client, and keeps its host in a thread of its own.
class DialogsOnHost : public ScriptedEngine {
protected:
    enum Terminal : int32_t { kQuestion, kAnswer };
    enum { kFile, kRounds, kCount };  // terminals of the program that uses references

    DialogsOnHost() : ScriptedEngine("RT_FPProtocol.Port=0\n") {}

    // Returns while the unit is still waiting for its answer. The name differs from call to call,
    // so that one file, asks.kq, can be in memory as several programs that ask at the same time.
    Gexon* StartAsking(const std::string& name, const std::string& question)
    {
        Gexon* const unit = Load("asks.kq", name);
        const AutoDSHandle<LStrHandle> text(NewLStrFromStdString(question));
        Set(unit, kQuestion, text.Get());
        EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr);
        return unit;
    }
    // The unit works on /c/tally.kq, so a test has to call Place("tally.kq") before this unit
    // runs. A count of 10 afterwards equals the 10 rounds set here, and so proves that the program
    // ran to its end.
    Gexon* LoadCaller()
    {
        Gexon* const unit = Load("byref.kq");
        const AutoDSHandle<LStrHandle> file(NewLStrFromStdString("/c/tally.kq"));
        Set(unit, kFile, file.Get());
        Set(unit, kRounds, 10);
        return unit;
    }
    static std::string QuestionIn(const TalkingHost& host)
    {
        constexpr size_t kText = 528;
        // The text starts at byte 532 of the tail: a tail of 540 bytes gives the last 8. One of
        // 532 bytes or less gives an empty text, which fails the comparison in HearQuestion
        // instead of making substr throw.
        return host.tail.size() > kText + 4 ? host.tail.substr(kText + 4) : "";
    }
    // Awaits the question, and returns the sequence number of its message.
    static uint32_t HearQuestion(TalkingHost& host, const std::string& question)
    {
        const uint32_t number = host.HearUntil(kOpTwoButtonAlert).sequence;
        EXPECT_EQ(QuestionIn(host), question);
        return number;
    }
    static void AwaitEndOfHost()
    {
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }

    const TimeLimit m_limit;
};

}  // namespace

// A library that asks on the main thread blocks until the answer comes, so the main loop has to go on within its call.
TEST_F(DialogsOnHost, OfOutsideCodeHoldUpNobodyElse)
{
    // The posted procedures are plain function pointers and can't capture anything, so what they
    // share with the script is static. Static variables outlive a run of the test, so each one is
    // reset before Play. The answer -1 differs from the 2 that is sent later.
    static Gexon* other;
    static std::atomic<int32_t> answer;
    static std::atomic<bool> hasStarted;
    other = nullptr;
    hasStarted = false;
    answer = -1;
    Place("tally.kq");
    const auto post = [](PostedProc proc) { EXPECT_EQ(Component<IJQMain>::Get().WPostUserProc({.proc = proc}), kNoErr); };
    Play([&] {
        TalkingHost host(PortForHosts());
        OnMainLoop([this] { other = LoadCaller(); });
        post([](void*, void*, void*, void*) { answer = TwoButtonAlert(53, "\5Stop?", nullptr, nullptr, 1, 0, 0); });
        const uint32_t question = HearQuestion(host, "Stop?");
        post([](void*, void*, void*, void*) { hasStarted = !ContextRunKQ(other, 0, false, 0); });
        // IsActive alone would also be false before the program has started, so the loop first
        // waits for hasStarted. This start has to happen while the earlier procedure is still
        // inside TwoButtonAlert, which the unchanged answer -1 confirms below.
        while (!hasStarted || IsActive(other))
            ThSleep(1);
        EXPECT_EQ(answer, -1);
        host.Answer(kOpTwoButtonAlertAck, question, 2);
        Until([] { return answer == 2; });
        OnMainLoop([&] { EXPECT_EQ(Get(other, kCount), 10); });
    });
    AwaitEndOfHost();
    RemoveUnit(other);
}

TEST_F(DialogsOnHost, HoldUpNobodyElse)
{
    // 1000 characters are more than the 255 that a length byte can count, so this question shows
    // that a long text reaches the host whole.
    const std::string longQuestion(1000, '?');
    Gexon *first = nullptr, *second = nullptr, *third = nullptr;
    Place("tally.kq");
    Play([&] {
        TalkingHost host(PortForHosts());
        OnMainLoop([&] { first = StartAsking("first.kq", "Stop the pump?"); });
        const uint32_t firstQuestion = HearQuestion(host, "Stop the pump?");
        OnMainLoop([&] { second = StartAsking("second.kq", longQuestion); });
        const uint32_t secondQuestion = HearQuestion(host, longQuestion);
        OnMainLoop([&] {
            third = LoadCaller();
            EXPECT_EQ(ContextRunKQ(third, 0, false, 0), kNoErr);
        });
        Until([&] { return !IsActive(third); });
        // The later question is answered first. Only its sequence number tells the two apart, so
        // the second program must end with 1 while the first is still active.
        host.Answer(kOpTwoButtonAlertAck, secondQuestion, 1);
        Until([&] { return !IsActive(second); });
        OnMainLoop([&] {
            EXPECT_EQ(Get(third, kCount), 10);
            EXPECT_EQ(Get(second, kAnswer), 1);
            EXPECT_TRUE(IsActive(first));
        });
        host.Answer(kOpTwoButtonAlertAck, firstQuestion, 0);
        Until([&] { return !IsActive(first); });
        OnMainLoop([&] { EXPECT_EQ(Get(first, kAnswer), 0); });
    });
    AwaitEndOfHost();
    for (Gexon* const unit : {first, second, third})
        RemoveUnit(unit);
}

TEST_F(DialogsOnHost, EndWithTheHostOrTheProgram)
{
    Gexon *stopped = nullptr, *left = nullptr;
    Play([&] {
        TalkingHost host(PortForHosts());
        OnMainLoop([&] { stopped = StartAsking("stopped.kq", "Really?"); });
        const uint32_t question = HearQuestion(host, "Really?");
        OnMainLoop([&] { EXPECT_EQ(ContextResetKQ(stopped->m_execution.dataBlock, 0), kNoErr); });
        Until([&] { return !IsActive(stopped); });
        host.Answer(kOpTwoButtonAlertAck, question, 1);  // no program waits for this answer any more
        OnMainLoop([&] { left = StartAsking("left.kq", "Anybody there?"); });
        (void)HearQuestion(host, "Anybody there?");
    });
    // The host left with the script while this question was still open. The program has to end
    // nevertheless, and it gets 0 as its answer.
    RunUntil([&] { return !IsActive(left); });
    EXPECT_EQ(Get(left, kAnswer), 0);
    AwaitEndOfHost();
    for (Gexon* const unit : {stopped, left})
        RemoveUnit(unit);
}

TEST_F(DialogsOnHost, OfTheEngineTakeTheirTextsFromItsFile)
{
    enum KnownTerminal : int32_t { kRecords, kKnownQuestion, kTaken };
    constexpr const char* kText = "This file holds 12 records of another type. Convert them?";
    Gexon* const unit = Load("converts.kq");
    const auto run = [=] { EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kNoErr); };
    const auto isOver = [=] { return !IsActive(unit); };
    Play([&] {
        TalkingHost host(PortForHosts());
        OnMainLoop(run);
        Until(isOver);
        OnMainLoop([=] {
            EXPECT_EQ(Get(unit, kTaken), 0) << "a question without a text must not be answered";
            InstallTexts();
        });
        for (const int32_t answer : {1, 0}) {
            OnMainLoop(run);
            const uint32_t question = HearQuestion(host, kText);
            EXPECT_NE(host.tail.find("\7Convert"), std::string::npos);
            host.Answer(kOpTwoButtonAlertAck, question, uint32_t(answer));
            Until(isOver);
            OnMainLoop([=] { EXPECT_EQ(Get(unit, kTaken), answer); });
        }
    });
    AwaitEndOfHost();
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kTaken), 0) << "the question was answered although no host is connected";
    PutPrefs("[jqrt]\nsilentDatalogConvert=True\n");
    RunToEnd(unit);
    EXPECT_EQ(Get(unit, kTaken), 1);
    Set(unit, kKnownQuestion, 1);
    RunToEnd(unit);
    // 7 is neither of the two answers 0 and 1, so it can't come from a dialog or from the setting.
    EXPECT_EQ(Get(unit, kTaken), 7) << "an unknown question must leave the result unchanged";
    RemoveUnit(unit);
}

// The client that controls the panel is asked, even while a development host is connected.
TEST_F(PanelClientsOfTheEngine, AreAskedInPlaceOfTheHost)
{
    Gexon* const unit = Load("asks.kq");
    unit->SetPurgeability(false);
    std::atomic<bool> goes = false;
    const RTProtocol& protocol = *GetMyComputerJQContext()->GetRTProtocol();
    EngineThread thread([&] {
        const TalkingHost host(PortForHosts());
        // Blocks until the value is no longer false, which keeps the host connected but silent.
        // The main thread therefore has to store true before it notifies, or the wait would go on.
        goes.wait(false);
    });
    RunUntil([&] { return protocol.HasHost(); });
    PanelClient& client = Connect();
    const uint32_t ref = Show(client, "asks.kq");
    TakeControlAndRun(client, ref);
    // The answer carries back the word read from the question at 3, together with the choice 1,
    // which the unit then shows at its terminal 1.
    client.SayOf(ref, kFPDialogAnswer, "", {WordAt(HearUntil(client, kFPQuestion).data, 3), 1});
    RunUntil([=] { return !IsActive(unit); });
    EXPECT_EQ(Get(unit, 1), 1);
    goes = true;
    goes.notify_all();
    RunUntil([&] { return !protocol.ListedConnection(); });
    unit->SetPurgeability(true);
}

TEST_F(DialogsOnHost, OfTheEngineItselfSayWhatAPersonHasToKnow)
{
    InstallTexts();
    Gexon* const unit = Load("tally.kq");
    unit->m_persistFlags2 |= kKQTemplate;
    const auto open = [=] {
        Gexon* again = nullptr;
        EXPECT_TRUE(GetInstHandle(unit->m_identity, &again, LoadStateFlags::kOpenFP, nullptr, nullptr));
    };
    // Without a host the message goes to the printed lines. The same call within Play sends it to
    // the host as an alert with one button, whose text has to begin with these words.
    open();  // no host is connected, as during the start
    EXPECT_NE(Lines().find("This template is already in memory."), std::string::npos);
    Play([&] {
        TalkingHost host(PortForHosts());
        OnMainLoop(open);
        (void)host.HearUntil(kOpOneButtonAlert);
        EXPECT_EQ(QuestionIn(host).find("This template is already in memory."), 0u);
    });
    AwaitEndOfHost();
    RemoveUnit(unit);
}
