// Development hosts connect at random, deploy units, files and settings, and the engine is restarted between them. The result must
// equal what a small model says the last host has left.
#include "config/ConfigManager.h"
#include "engine/support/DeployingHosts.h"
#include "engine/support/OtherEngine.h"
#include "host/commands/Preferences.h"
#include "linker/graph/LinkTable.h"
#include "platform/Clock.h"
#include "server/refs/KQRef.h"
#include "support/FailingFiles.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"

namespace {

// Plays random hosts against an engine and keeps a model beside it: m_units, m_files, m_settings
// and m_preferences say what must be there. Do picks an action, the action talks to the engine and
// updates the model, and Compare checks one against the other. HostSequences has the engine in the
// test's process, so it can move the clock and make memory or files fail. HostsOfAKilledEngine
// runs it as another process, ends it in the middle of an action and compares what is on disk
// after the next start. Host code reaches the engine's tables through OnMainLoop.
class HostSequences : public DeployingHosts {
protected:
    static inline const std::string kEndless = "endless.kq";  // runs until it is stopped

    void BeforeHeSends(Host&, int32_t asked) override
    {
        if (asked != m_thinksAt)
            return;
        // These milliseconds are an hour; the clock is moved, so the test doesn't wait. The second
        // host must then be turned away, because the silent one still has the engine.
        AdvanceClock(3'600'000);
        const TalkingHost other(PortForHosts(), kOtherHostConnected);
    }

    // -- Actions of a host

    void Deploy(Host& host, Sequence& sequence)
    {
        const std::vector<std::string>& units = sequence.OneIn(3) ? kWithLibrary : kWhole;
        const bool vanishes = sequence.OneIn(6);
        m_wanted = sequence.OneIn(2) ? 2 : 4;
        sequence.Note("deploy " + units[0] + ", times " + std::to_string(m_wanted) + (vanishes ? ", and vanish" : ""));
        // m_wanted is new even if the units are there already. DeployAgain leaves m_factor alone,
        // because the engine keeps its old units: with 2 deployed and 4 wanted now, Run goes on
        // expecting 3 * 2 = 6. Otherwise the old units are closed first, so that the new ones can
        // take their place.
        if (m_units.contains(units[0])) {
            if (sequence.OneIn(4))
                return DeployAgain(host, units, vanishes);
            Close(host, units);
        }
        if (!vanishes && sequence.OneIn(3))
            return DeployWithoutMemory(host, units, sequence);
        m_thinksAt = int32_t(sequence.Below(10));
        // A host that vanishes leaves at request 0, 1 or 2, and -1 means that it stays to the end.
        // After a break the units aren't noted, since the engine must drop an unfinished
        // deployment.
        m_hasVanished = !Download(host, units, vanishes ? int32_t(sequence.Below(3)) : -1);
        if (m_hasVanished)
            return;
        EXPECT_EQ(m_error, kNoErr);
        NoteDeployed(units);
    }
    // Deploys the same units again: the engine keeps its own, and asks for none.
    void DeployAgain(Host& host, const std::vector<std::string>& units, bool vanishes)
    {
        if (vanishes) {
            host.Tell(kOpBeginDeployment, "");
            m_hasVanished = true;
            return;
        }
        m_thinksAt = 0;
        // With 0 the host would leave at the first request, so a result of true shows that the
        // engine asked for nothing.
        EXPECT_TRUE(Download(host, units, 0));
        EXPECT_EQ(m_error, kNoErr);
    }
    // Closing the program takes its other units along, so the whole group leaves the model. Their
    // channels are forgotten too, or a later action would use a dead channel instead of attaching
    // anew. A host that has no channel for the program yet must attach first, because the message
    // needs one.
    void Close(Host& host, const std::vector<std::string>& units)
    {
        const std::string& program = units[0];
        if (!host.channels.contains(program))
            Attach(host, program);
        host.Tell(kOpCloseApp, "", HostChannel(program), host.channels[program]);
        EXPECT_EQ(host.HearUntil(kOpCloseAppAck).error, kNoErr);
        for (const std::string& unit : units) {
            host.channels.erase(unit);
            m_units.erase(unit);
        }
    }
    // The two groups have different results to remember. A new whole program gives 3 * m_wanted
    // from now on; a new library starts its count again, so m_turns goes to 0 and the next Run
    // expects 1.
    void NoteDeployed(const std::vector<std::string>& units)
    {
        m_units.insert(units.begin(), units.end());
        (units == kWhole ? m_factor : m_turns) = units == kWhole ? m_wanted : 0;
    }
    // One allocation of the main loop, among the first 2^order, fails during the work.
    template <class Work> void WithoutMemory(Sequence& sequence, uint32_t order, Work work)
    {
        // Draws the exponent first and then the number, so early allocations are hit more often
        // than late ones. With order 16 the exponent is 0 to 15: 0 gives allocation 0, and 15
        // gives 0 to 32767.
        const auto allocation = int32_t(sequence.Below(1u << sequence.Below(order)));
        sequence.Note("  without memory, " + std::to_string(allocation));
        m_isDisturbed = true;
        DoWithoutMemory(allocation, work);
        m_isDisturbed = false;
    }
    // Either all units arrive, or the host is told that they haven't, and can begin anew.
    void DeployWithoutMemory(Host& host, const std::vector<std::string>& units, Sequence& sequence)
    {
        // Starts with an error, so a download that breaks off before a result is known doesn't
        // count as a success.
        m_error = kMemErr, m_thinksAt = 0;
        WithoutMemory(sequence, 16, [&] { (void)Download(host, units); });
        // If the connection was lost, it is unknown which units arrived, so the next host cleans
        // up before the model is compared again. A host that got an error and is still connected
        // does so at once.
        m_hasToCleanUp = m_hasVanished;
        if (m_error && !m_hasVanished)
            return CleanUp(host);
        if (!m_error)
            NoteDeployed(units);
    }
    // Another client opens a reference to each unit, and releases it.
    void LookAtUnits()
    {
        OnMainLoop([] {
            std::vector<uint32_t> refs;
            for (TestSetIterator unit(GetMyComputerJQContext()); unit; ++unit)
                if (!(*unit)->IsClone()) {
                    EXPECT_EQ(KQRefGetByPtr(*unit, &refs.emplace_back(), kKQRefTrusted | kKQRefAnyKind, nullptr, nullptr), kNoErr);
                }
            for (const uint32_t ref : refs)
                EXPECT_EQ(KQRefRelease(ref), kNoErr);
        });
    }
    // The first program gives 3 * m_factor, so 12 after a deployment with m_wanted 4. For the
    // second, m_turns is raised before the comparison, so the first run after a deployment expects
    // 1. Programs that the model doesn't have are skipped.
    void Run(Sequence& sequence)
    {
        sequence.Note("run");
        if (m_units.contains(kProgram))
            RunProgram(kProgram, int32_t(sequence.Below(1000)), 3 * m_factor);
        if (m_units.contains(kWithLibrary[0]))
            RunProgram(kWithLibrary[0], int32_t(sequence.Below(1000)), 100, ++m_turns);
    }
    void ChangeSetting(Host& host, Sequence& sequence, const std::string& value)
    {
        const std::string name = sequence.OneOf(kSettings);
        sequence.Note("set " + name + " = " + value);
        if (!sequence.OneIn(4)) {
            TellSetting(host, name, value);
            m_settings[name] = value;
            return;
        }
        WithoutMemory(sequence, 10, [&] { TellSetting(host, name, value); });
        OnMainLoop([&] {  // the host gets no answer: the setting has its old value or the new one
            std::string now;
            if (!CfgGetDefault(kCfgStdString, name.c_str(), &now) && now == value)
                m_settings[name] = value;
        });
    }
    void ChangeFile(Host& host, Sequence& sequence, const std::string& content)
    {
        const std::string name = sequence.OneOf(kFiles);
        // One of the steps 0 to 14 may fail. If the work has fewer steps than that number, nothing
        // fails, and then the file must arrive.
        const int32_t fails = sequence.OneIn(3) ? int32_t(sequence.Below(15)) : FileFaults::kNever;
        sequence.Note("send " + name + ", step that fails: " + std::to_string(fails));
        bool isSent = false;
        const auto send = [&, isSlow = sequence.OneIn(4)] {
            isSent = isSlow ? SendFileSlowly(host, name, content, sequence) : SendFile(host, name, content);
        };
        if (fails == FileFaults::kNever && sequence.OneIn(4)) {
            WithoutMemory(sequence, 8, send);
            if (m_hasVanished)
                OnMainLoop([&] { isSent = ContentOf(RootFolder() + name) == content; });  // the answer may have found no memory
        } else {
            OnMainLoop([=] { FileFaults::FailAfter(fails); });
            m_isDisturbed = fails != FileFaults::kNever;
            send();
            m_isDisturbed = false;
            // A refusal is accepted only if a fault really happened. The model then keeps the old
            // content, so Compare fails if the engine left half a file.
            OnMainLoop([=] {
                EXPECT_TRUE(isSent || FileFaults::HasFailed());
                FileFaults::Stop();
            });
        }
        if (isSent)
            m_files[name] = content;
    }
    // Sends the message in two parts. The engine doesn't block until the second part comes, and admits no other host meanwhile.
    bool SendFileSlowly(Host& host, const std::string& name, const std::string& content, Sequence& sequence)
    {
        const std::string message = FileMessage(name, content);
        // Below leaves out its limit, so at least one byte remains for the second part. The cut
        // may fall inside the header, and at 0 nothing is sent at first.
        const uint32_t first = sequence.Below(uint32_t(sizeof(RTCommandHeader) + message.size()));
        sequence.Note("  slowly, at first " + std::to_string(first) + " bytes");
        host.TellSlowly(kOpTransferFile, message, first, [&] { Meanwhile(sequence); });
        return host.HearUntil(kOpTransferFileAck).error == kNoErr;
    }
    // Fills the gap between two parts of a host's talk: up to 599 minutes pass, another host is
    // turned away, and programs run. Run needs the main loop, so it would get stuck if the engine
    // waited there for this host.
    void Meanwhile(Sequence& sequence)
    {
        AdvanceClock(sequence.Below(600) * 60'000);
        if (m_isDisturbed)  // the steps below would need memory and files, too
            return;
        const TalkingHost other(PortForHosts(), kOtherHostConnected);
        Run(sequence);
    }
    // Asks many questions before it reads any answer.
    void AskAndNotListen(Host& host, Sequence& sequence)
    {
        // The exponent is at most 11, so there are 0 to 2047 questions, small numbers more often.
        // Their answers pile up while Meanwhile runs.
        const uint32_t questions = sequence.Below(1u << sequence.Below(12));
        sequence.Note("ask " + std::to_string(questions) + " questions, and listen later");
        const auto ask = [&] {
            const uint32_t before = host.Sequence();
            for (uint32_t i = 0; i < questions; i++)
                host.Tell(kOpGetCfgInfo, "");
            Meanwhile(sequence);
            // Answers must come in the order of the questions. If Sequence gave 40 before, the
            // first answer bears 41 and the next 42, so a lost one is noticed at once.
            for (uint32_t i = 1; i <= questions; i++)
                EXPECT_EQ(host.HearUntil(kOpGetCfgInfoAck).answers, before + i);
        };
        if (sequence.OneIn(4))
            WithoutMemory(sequence, 14, ask);
        else
            ask();
    }
    void AttachAll(Host& host, Sequence& sequence)
    {
        sequence.Note("attach");
        if (sequence.OneIn(4))
            WithoutMemory(sequence, 8, [&] {
                host.Tell(kOpAttach, Counted(Counted(kOther)), HostChannel(kOther));
                (void)host.HearUntil(kOpAttachAck);
            });
        for (const auto& units : {kWhole, kWithLibrary})
            for (const std::string& unit : units)
                if (!m_hasVanished && !host.channels.contains(unit))
                    Attach(host, unit);
    }
    // Asks every kind of question.
    void AskQuestions(Host& host, Sequence& sequence)
    {
        sequence.Note("ask");
        constexpr std::pair<int32_t, int32_t> kQuestions[] = {
            {kOpGetCfgInfo, kOpGetCfgInfoAck},         {kOpGetEmbeddedPath, kOpGetEmbeddedPathAck},         {kOpGetEJQErrors, kOpGetEJQErrorsAck},
            {kOpKQHasReferences, kOpKQHasReferencesAck}, {kOpReportOSMemStatAck, kOpReportOSMemStatAckEJQ}, {kOpReportHierInfo, kOpJQHierInfo},
        };
        // kOpReportHierInfo has to stay last in the table, because the check below looks for unit
        // names in host.tail, which then holds the last answer. It works in both directions: units
        // in the model must be listed, and the others must not.
        for (const auto& [question, answer] : kQuestions) {
            host.Tell(question, "");
            EXPECT_EQ(host.HearUntil(answer).error, kNoErr) << question;
        }
        for (const std::string& unit : {kProgram, kChanging, kOther, kEndless})
            EXPECT_EQ(host.tail.find(unit) != std::string::npos, m_units.contains(unit)) << unit;
        host.Tell(kOpReportHierInfo, "");  // switches the reports off again
    }
    void ChangePreference(Host& host, Sequence& sequence)
    {
        constexpr uint32_t kNumbers[] = {192, 209, 210, 211, 212, 266}, kLists[] = {222, 246};
        const bool isNumber = sequence.OneIn(2);
        const uint32_t index = isNumber ? sequence.OneOf(kNumbers) : sequence.OneOf(kLists), on = sequence.Below(2);
        // A list entry is a length byte and the pattern: "+Pump" becomes the byte 5 and five
        // characters, so the size told in the value is 6.
        const std::string pattern = on ? "+Pump" : "-*", list = char(pattern.size()) + pattern;
        const std::string value = isNumber ? Flat({on}) : Flat({uint32_t(list.size()), 1}) + list;
        sequence.Note("preference " + std::to_string(index) + " = " + std::to_string(on));
        const std::string entry = Flat({index}) + Counted(value) + Flat({0});
        host.Tell(kOpSendCfgInfo, Flat({1, 1, 1}) + Counted(entry) + Flat({0, 0, 0}));
        // The preference gets no answer of its own. The engine reads the ping after it, so the
        // ping's answer shows that the preference has been read, too.
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
        m_preferences[int32_t(index)] = Counted(value);
    }
    void RunAndStop(Host& host, Sequence& sequence)
    {
        constexpr std::pair<int32_t, int32_t> kStops[] = {{kOpDoReset, kOpDoResetAck}, {kOpDoResetCommand, kOpDoResetCommandAck}, {kOpResetKQ, kOpResetKQAck}};
        const auto& [stop, answer] = sequence.OneOf(kStops);
        sequence.Note("run a program, and stop it by " + std::to_string(stop));
        m_thinksAt = 0;
        if (!m_units.contains(kEndless)) {
            EXPECT_TRUE(Download(host, {kEndless}));
            EXPECT_EQ(m_error, kNoErr);
            m_units.insert(kEndless);
        } else if (!host.channels.contains(kEndless)) {
            Attach(host, kEndless);
        }
        OnMainLoop([] { EXPECT_EQ(ContextRunKQ(FindKQByName(kEndless), 0, false, 0), kNoErr); });
        // Stopping ends the run but doesn't unload the unit, so it stays in m_units. The unit may
        // still be active when the answer comes, hence the wait below.
        host.Tell(stop, "", HostChannel(kEndless), host.channels[kEndless]);
        EXPECT_EQ(host.HearUntil(answer).error, kNoErr);
        Until([] { return !IsActive(FindKQByName(kEndless)); });
    }
    // A host may be silent for any length of time, and no other host is admitted meanwhile.
    void FallSilent(Host& host, Sequence& sequence)
    {
        const uint32_t minutes = sequence.Below(600);
        // A host that stops inside a message always vanishes, because the engine would take
        // anything it sent later for the rest of that message.
        const bool isInAMessage = sequence.OneIn(3), vanishes = isInAMessage || sequence.OneIn(3);
        sequence.Note("say nothing for " + std::to_string(minutes) + " minutes" + (isInAMessage ? ", in the middle of a message" : "") +
                      (vanishes ? ", and vanish" : ""));
        if (isInAMessage)
            host.TellPart(sequence.OneIn(2) ? kOpTransferFile : kOpDownloadManifest, std::string(sequence.Below(100'000), '\1'));
        AdvanceClock(minutes * 60'000);
        // This just ends the loop in BeHost. The socket closes when the Host is destroyed, so here
        // the engine still has its host and must refuse the other one.
        m_hasVanished = vanishes;
        const TalkingHost other(PortForHosts(), kOtherHostConnected);
    }
    void Do(Host& host, Sequence& sequence)
    {
        const std::string value = std::to_string(sequence.Below(1000));
        switch (sequence.Below(12)) {
        case 0: return Deploy(host, sequence);
        case 1: return ChangeSetting(host, sequence, value);
        case 2: return ChangeFile(host, sequence, value);
        case 3: return AttachAll(host, sequence);
        case 4: return Run(sequence);
        case 5: return FallSilent(host, sequence);
        case 6: return AskQuestions(host, sequence);
        case 7: return ChangePreference(host, sequence);
        case 8: return RunAndStop(host, sequence);
        case 9: return AskAndNotListen(host, sequence);
        case 10:
            sequence.Note("a client lists all units");
            return LookAtUnits();
        default:
            if (!sequence.OneIn(4))
                return;
            sequence.Note("clean up");
            CleanUp(host);
        }
    }
    // A client that doesn't say what it is keeps the next host out, but only for a minute.
    void BeNobody(Sequence& sequence)
    {
        sequence.Note("a client connects and sends nothing");
        RTProtocol* const protocol = GetMyComputerJQContext()->GetRTProtocol();
        JQSocket socket(SocketOpen(false));
        EXPECT_EQ(socket.Connect({0x7F000001, PortForHosts()}), 0);
        // The engine must be reading from this client before the clock moves, or its minute might
        // begin only after the jump. 61 seconds are then just past the limit.
        Until([=] { return protocol->ListedConnection() && protocol->ListedConnection()->IsReading(); });
        AdvanceClock(61'000);
        EXPECT_EQ(JQSocket(SocketOpen(false)).Connect({0x7F000001, PortForHosts()}), 0);  // makes the thread that watches the sockets look at the clock
        Until([=] { return !protocol->ListedConnection(); });
    }
    // Without memory a host is served or disconnected, and leaves nothing that the next host can't clean up.
    void ComeWithoutMemory(Sequence& sequence)
    {
        sequence.Note("a host connects, asks for the settings and deploys");
        // The host is made inside the work, so that accepting it can run out of memory too. It is
        // destroyed before the wait for the end of its connection, which it would otherwise keep
        // open.
        std::optional<Host> host;
        m_thinksAt = 0;
        WithoutMemory(sequence, 16, [&] {
            host.emplace(PortForHosts());
            host->Tell(kOpGetCfgInfo, "");
            (void)host->HearUntil(kOpGetCfgInfoAck);
            (void)Download(*host, sequence.OneIn(3) ? kWithLibrary : kWhole);
        });
        host.reset();
        m_hasToCleanUp = true;
        Until([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }
    void BeHost(Sequence& sequence)
    {
        // The engine serves one host at a time, and would refuse this one while an earlier
        // connection is still listed.
        Until([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        if (sequence.OneIn(6))
            ComeWithoutMemory(sequence);
        if (sequence.OneIn(6))
            BeNobody(sequence);
        if (sequence.OneIn(6)) {
            sequence.Note("a host of an older version connects");
            const TalkingHost old(PortForHosts(), kWrongProtocolVersion, kRTProtocolVersion - 1);
            Until([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        }
        Host host(PortForHosts());
        m_hasVanished = false;
        if (std::exchange(m_hasToCleanUp, false))
            CleanUp(host);
        for (uint32_t left = 1 + sequence.Below(8); left && !m_hasVanished && !HasFailure(); left--) {
            Do(host, sequence);
            if (!m_hasVanished)
                OnMainLoop([this] { Compare(); });
        }
        // Some hosts just drop the connection. The model is the same either way: units stay loaded
        // after the host that deployed them has gone.
        if (m_hasVanished || sequence.OneIn(2))
            return;
        sequence.Note("say goodbye");
        host.Tell(kOpDisconnect, "");
        (void)host.HearUntil(kOpDisconnectAck);
    }

    // -- What is there

    static std::string ContentOf(const std::string& path)
    {
        // A missing file gives an empty text, as an empty file does. The comparison after a kill
        // relies on this for files that were never written.
        std::ifstream file(path);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    void Compare()
    {
        std::set<std::string> units;
        for (TestSetIterator unit(GetMyComputerJQContext()); unit; ++unit)
            if (!(*unit)->IsClone())
                units.insert((*unit)->m_identity.GetDelimitedName());
        for (const LinkObjWatcher& library : WatchLinkObjs(kLibraryLinkObjType))
            units.insert(library.Get()->Identity().GetDelimitedName());
        EXPECT_EQ(units, m_units);
        for (const auto& [name, content] : m_files)
            EXPECT_EQ(ContentOf(RootFolder() + name), content) << name;
        for (const auto& [name, value] : m_settings) {
            std::string text;
            EXPECT_EQ(CfgGetDefault(kCfgStdString, name.c_str(), &text), kNoErr) << name;
            EXPECT_EQ(text, value) << name;
        }
        for (const auto& [index, value] : m_preferences) {
            std::string flat;
            WritePrefValue(&flat, ReadPreference(*IndexToPref(index), GetMyComputerJQContext(), PreferenceOf::kNow));
            EXPECT_EQ(flat, value) << index;
        }
    }

    void PlayHosts(Sequence& sequence)
    {
        constexpr int kHosts = 6;
        for (int i = 0; i < kHosts && !HasFailure(); i++) {
            sequence.Note("a host connects");
            Play([&] { BeHost(sequence); });
            RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
            if (!m_hasToCleanUp)
                Compare();
            if (!sequence.OneIn(3))
                continue;
            sequence.Note("start the engine anew");
            StopEngine();
            StartEngine();
            m_units.clear();  // units aren't saved
            m_hasToCleanUp = false;
            // Files, settings and preferences stay in the model, so they must have survived the
            // restart.
            Compare();
        }
    }

    std::map<std::string, std::string> m_files, m_settings;
    std::map<int32_t, std::string> m_preferences;  // flattened values, by the numbers that hosts use
    int32_t m_turns = 0;     // runs of the program that calls a library's member, which counts them
    int32_t m_thinksAt = 0;  // the image before which the host is silent for an hour, while another host tries to connect; 0: none
    // Set if a host lost its connection or came without memory, so that m_units may be wrong.
    // PlayHosts then skips Compare until the next host has cleaned up or the engine has started
    // anew.
    bool m_hasToCleanUp = false;
    bool m_isDisturbed = false;  // memory or files fail during the present action
};

// The same hosts use an engine in a process of its own, which is killed or interrupted during their actions.
class HostsOfAKilledEngine : public HostSequences {
protected:
    template <class Install> static OtherEngine Start(Install install)
    {
        // Port 0 lets the system choose, and the engine's output tells the number. The ports are
        // numbered in the order of this list, so Port(1) is the one for hosts.
        return OtherEngine({}, "RT_FPProtocol.Port=0\n", {OtherEngine::kCallsPort, "started on Internet on port = "}, install);
    }
    // After the next start, what the engine had acknowledged must be there, and other things whole or not at all. Units are never saved.
    void PlayHosts(Sequence& sequence)
    {
        constexpr int kLives = 3;
        // The engine below is a new one with a root of its own, so what earlier sequences left in
        // the model is dropped. Do, AttachAll and Compare mean the ones of this class, which hide
        // those of HostSequences.
        m_files.clear();
        m_settings.clear();
        OtherEngine engine = Start([this] { m_root = RootFolder(); });
        for (int i = 0; i < kLives && !HasFailure(); i++) {
            const TimeLimit limit;
            Host host(uint16_t(engine.Port(1)));
            m_units.clear();
            AttachAll(host);
            for (uint32_t left = sequence.Below(4); left; left--)
                Do(host, sequence);
            const int signal = sequence.OneIn(3) ? SIGTERM : SIGKILL;
            sequence.Note(signal == SIGTERM ? "interrupt it" : "kill it");
            // The action is begun and its answer not awaited, so the signal can hit the engine at
            // any point of it. An interrupted engine has to end in order with 0; for a killed one
            // End gives -1.
            const Begun begun = BeginSomething(host, sequence);
            EXPECT_EQ(engine.End(signal), signal == SIGTERM ? 0 : -1) << engine.Said();
            engine.Start();
            Compare(begun);
        }
    }

private:
    // The action under way when the signal came. A name that starts with a slash is a file,
    // another one is a setting, and an empty one means that nothing was begun that could outlive
    // the engine.
    struct Begun {
        std::string name, value;
    };
    using Texts = std::map<std::string, std::string>;

    void AttachAll(Host& host)
    {
        for (const std::string& unit : kWhole)
            Attach(host, unit);
    }
    void Do(Host& host, Sequence& sequence)
    {
        const std::string value = std::to_string(sequence.Below(1000));
        switch (sequence.Below(3)) {
        case 0: {
            const std::string name = sequence.OneOf(kSettings);
            sequence.Note("set " + name + " = " + value);
            TellSetting(host, name, value);
            m_settings[name] = value;
            return;
        }
        case 1: {
            const std::string name = sequence.OneOf(kFiles);
            sequence.Note("send " + name);
            EXPECT_TRUE(SendFile(host, name, value));
            m_files[name] = value;
            return;
        }
        default:
            if (m_units.empty()) {
                sequence.Note("deploy");
                EXPECT_TRUE(Download(host, kWhole));
                EXPECT_EQ(m_error, kNoErr);
                m_units = {kWhole.begin(), kWhole.end()};
            }
            AttachAll(host);
        }
    }
    Begun BeginSomething(Host& host, Sequence& sequence)
    {
        // Up to 1048575 letters after the number make files that take time to write, so the signal
        // may come in the middle. A setting takes the first three characters: 7 and many letters
        // give 7xx.
        const std::string value = std::to_string(sequence.Below(1000)) + std::string(sequence.Below(1 << 20), 'x');
        Begun begun;
        switch (sequence.Below(4)) {
        case 0:
            if (m_units.empty()) {
                const auto unit = int32_t(sequence.Below(3));
                sequence.Note("  as it asks for unit " + std::to_string(unit));
                EXPECT_FALSE(Download(host, kWhole, unit));
            }
            break;
        case 1:
            begun = {sequence.OneOf(kFiles), value};
            sequence.Note("  as it gets " + begun.name);
            host.Tell(kOpTransferFile, FileMessage(begun.name, value));
            break;
        case 2:
            begun = {sequence.OneOf(kSettings), value.substr(0, 3)};
            sequence.Note("  as it gets " + begun.name);
            host.Tell(kOpSendCfgInfo, SettingMessage(begun.name, begun.value));
            break;
        default: break;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(sequence.Below(20)));  // the engine may have done all of it, a part, or nothing
        return begun;
    }

    static Texts SettingsIn(const std::string& file)
    {
        // Reads the saved file itself rather than asking the engine. Lines without an equals sign
        // are passed over, and quotes and carriage returns are taken out, so name="7xx" gives 7xx.
        Texts settings;
        std::ifstream lines(file);
        for (std::string line; std::getline(lines, line);)
            if (const size_t end = line.find('='); end != line.npos) {
                std::string value = line.substr(end + 1);
                std::erase_if(value, [](char each) { return each == '"' || each == '\r'; });
                settings[line.substr(0, end)] = value;
            }
        return settings;
    }
    // If the host got no answer, the engine may have stored the new value or not.
    static void CompareOne(const Begun& begun, const std::string& name, std::string& expected, const std::string& found)
    {
        // The new value counts only for the name that was begun, and the model takes it over,
        // because later lives must still have it. Anything else, such as the first half of a new
        // file, equals neither value and fails.
        if (name == begun.name && found == begun.value)
            expected = found;
        EXPECT_TRUE(found == expected) << name << " has " << found.size() << " bytes: " << found.substr(0, 100) << ", and not " << expected.substr(0, 100);
    }
    void Compare(const Begun& begun)
    {
        // A name that the model doesn't have yet enters it with an empty text, which is also what
        // is found if the engine stored nothing. A known name keeps its value.
        if (!begun.name.empty())
            (begun.name[0] == '/' ? m_files : m_settings).try_emplace(begun.name);
        for (auto& [name, content] : m_files)
            CompareOne(begun, name, content, ContentOf(m_root + name));
        Texts settings = SettingsIn(m_root + "/c/fq-rt.ini");
        for (auto& [name, value] : m_settings)
            CompareOne(begun, name, value, settings[name]);
    }

    std::string m_root;
};

}  // namespace

TEST_F(HostsOfAKilledEngine, FindWhatTheModelSays)
{
    RunSequences(1, [this](Sequence& sequence) { PlayHosts(sequence); });
}

TEST_F(HostsOfAKilledEngine, DoNotKeepItWhenTheySayNothing)
{
    const TimeLimit limit;
    OtherEngine engine = Start([] {});
    Host host(uint16_t(engine.Port(1)));
    EXPECT_FALSE(Download(host, kWhole, 1));  // the engine waits for that unit
    EXPECT_EQ(engine.End(SIGTERM), 0) << engine.Said();
}

TEST_F(HostsOfAKilledEngine, AreNamedWhenTheyEndIt)
{
    const TimeLimit limit;
    OtherEngine engine = Start([] {});
    Host host(uint16_t(engine.Port(1)));
    host.Tell(kOpQuit, "");
    // Signal 0 does nothing to a process, so it is the host's command that ends the engine.
    EXPECT_EQ(engine.End(0), 0);
    EXPECT_NE(engine.Said().find("The development host 127.0.0.1:"), std::string::npos) << engine.Said();
}

TEST_F(HostSequences, LeaveWhatTheModelSays)
{
    RunSequences(2, [this](Sequence& sequence) { PlayHosts(sequence); });
}

// A client that opens a unit and closes it again doesn't take it away from the host.
TEST_F(HostSequences, KeepWhatSomebodyElseHasOpened)
{
    Play([&] {
        Host host(PortForHosts());
        ASSERT_TRUE(Download(host, kWhole));
        NoteDeployed(kWhole);
        LookAtUnits();
        Until([] { return !MessageConnection::AnyCalls(); });
        OnMainLoop([this] { Compare(); });
        Close(host, kWhole);
        // The other client has released its references, so nothing keeps the units once the host
        // closes them.
        OnMainLoop([this] { Compare(); });
    });
}

// Otherwise the next host would find some of these units, and its program would run with them.
TEST_F(HostSequences, FindNothingOfADeploymentThatBrokeOff)
{
    const std::vector<std::string> units = kWhole;
    const auto port = [] { return PortForHosts(); };
    Play([&] {
        Host host(port());
        EXPECT_FALSE(Download(host, units, 2));
    });
    // The units that had arrived go when the engine notices the end of the connection, so the
    // comparison with the empty model has to wait until it is no longer listed.
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    Compare();
    Play([&] {
        Host host(port());
        m_factor = m_wanted = 4;
        EXPECT_TRUE(Download(host, units));
        Sequence sequence(1);
        Run(sequence);
    });
}
