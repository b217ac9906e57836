// Development hosts come and go at random, deploy units, files and settings, and the engine is started anew between them: what is there
// equals what a small model says the last one has left.
#include "app/ScriptedEngine.h"
#include "config/ConfigManager.h"
#include "context/ContextIterators.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathFlatten.h"
#include "host/TalkingHost.h"
#include "host/connection/RTProtocol.h"
#include "support/FailingFiles.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "units/testset/TestSet.h"
#include <fstream>
#include <map>
#include <set>

namespace {

// The host acts on a thread of his own, while PlayHosts keeps the main loop going. Whatever
// touches units goes through OnMainLoop. The members at the end are the model: each action changes
// them only as far as the engine has confirmed it, and Compare holds them against the engine.
class HostSequences : public RestartedEngine {
protected:
    // A program calls two units, one of which a person changes now and then: it doubles or quadruples.
    static inline const std::string kProgram = "watched.kq", kChanging = "doubles.kq", kOther = "triples.kq";
    static constexpr const char* const kFiles[] = {"/c/data/a.txt", "/c/data/b.txt", "/c/new/deep/c.txt"};
    static constexpr const char* const kSettings[] = {"Site.Name", "Site.Limit", "Pump"};
    enum Terminal : int32_t { kNumber, kResult };

    // -- The host, on his thread

    struct Host : TalkingHost {
        using TalkingHost::TalkingHost;
        // Filled from the acknowledgements of images and attaches. A unit without an entry has to
        // be attached before this host can address it.
        std::map<std::string, uint32_t> channels;  // the engine's
    };
    static std::string FileOf(const std::string& name)
    {
        std::ifstream file(std::string(UNIT_FILES) + "/" + name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    // The code of the first letter: 119 for watched.kq, 100 for doubles.kq, 116 for triples.kq.
    // The three have to begin with different letters, or their channels would be mixed up.
    static uint32_t HostChannel(const std::string& unit) { return uint32_t(unit[0]); }
    std::string ImageOf(const std::string& unit) const
    {
        // Only the content changes, never the name: the engine gets quadruples.kq as a new
        // doubles.kq.
        return UnitImage(unit, FileOf(unit == kChanging && m_wanted == 4 ? "quadruples.kq" : unit));
    }
    // False: he vanishes as soon as he is asked for the unit of that number.
    bool Download(Host& host, const std::vector<std::string>& units, int32_t vanishes = -1)
    {
        host.Tell(kOpBeginDeployment, "");
        host.Tell(kOpDownloadManifest, DownloadManifest(units, GetMyComputerJQContext()));
        // Counts the requests for images from 0. With vanishes = 2, two are answered and the third
        // isn't; -1 never matches, so all are.
        for (int32_t asked = 0;;) {
            const RTCommandHeader header = host.Hear();
            if (header.opCode == kOpDownloadManifestAck) {
                host.Tell(kOpEndDeployment, "");
                m_error = header.error;
                return true;
            }
            // The acknowledgement names no unit, so the host's channel tells which one the
            // engine's channel belongs to.
            if (header.opCode == kOpDownLoadAck) {
                for (const std::string& unit : units)
                    if (HostChannel(unit) == header.hostChannel)
                        host.channels[unit] = header.targetChannel;
            }
            if (header.opCode != kOpRequestLinkObjImage)
                continue;
            // The deployment stays open: neither the image nor the end of the deployment is sent.
            if (asked++ == vanishes)
                return false;
            for (const std::string& unit : units)
                if (host.tail.find(unit) != std::string::npos)
                    host.Tell(kOpDownLoadImage, ImageOf(unit), HostChannel(unit));
        }
    }
    void Attach(Host& host, const std::string& unit)
    {
        host.Tell(kOpAttach, Counted(Counted(unit)), HostChannel(unit));
        const RTCommandHeader answer = host.HearUntil(kOpAttachAck);
        // An attach has to succeed exactly when the model has the unit, so a unit too many is
        // noticed as well as one too few.
        EXPECT_EQ(answer.error == kNoErr, m_units.contains(unit)) << unit;
        if (!answer.error)
            host.channels[unit] = answer.targetChannel;
    }
    static void TellSetting(Host& host, const std::string& name, const std::string& value)
    {
        const uint32_t words[] = {1, 2, 1};  // one section, of pairs, with one of them
        host.Tell(kOpSendCfgInfo, Bytes(words, sizeof words) + Counted(Counted(name) + Counted(value)));
        // The setting's own message gets no answer that is waited for here. The ping comes after
        // it, so its answer shows that the setting has had its turn.
        host.Tell(kOpPing, "");
        (void)host.HearUntil(kOpPingAck);
    }
    // False: it is as it was.
    static bool SendFile(Host& host, const std::string& name, const std::string& content)
    {
        const PathRef path(name, PathRef::kStringUnix);
        // The first call, without a buffer, gives the size, and the second one fills it. The
        // content follows directly behind the flat path.
        std::string flat(FFlattenPath(&path, nullptr), '\0');
        (void)FFlattenPath(&path, flat.data());
        host.Tell(kOpTransferFile, flat + content);
        return host.HearUntil(kOpTransferFileAck).error == kNoErr;
    }

    // -- What he does

    void CleanUp(Host& host)
    {
        host.Tell(kOpCleanUpTestSet, "");
        (void)host.HearUntil(kOpCleanedUpTestSet);
        host.channels.clear();
        m_units.clear();
    }
    void Deploy(Host& host, Sequence& sequence)
    {
        const bool vanishes = sequence.OneIn(6);
        m_wanted = sequence.OneIn(2) ? 2 : 4;
        sequence.Note("deploy, times " + std::to_string(m_wanted) + (vanishes ? ", and vanish" : ""));
        // A program that is there has to be closed before the next deployment, and that needs the
        // engine's channel. A host who has just come doesn't have it and attaches first. Closing
        // takes all three units with it, so the model is empty from here on, also if the host
        // vanishes.
        if (m_units.contains(kProgram)) {
            if (!host.channels.contains(kProgram))
                Attach(host, kProgram);
            host.Tell(kOpCloseApp, "", HostChannel(kProgram), host.channels[kProgram]);
            EXPECT_EQ(host.HearUntil(kOpCloseAppAck).error, kNoErr);
            host.channels.clear();
            m_units.clear();
        }
        if (!vanishes && std::getenv("FQ_SOAK") && sequence.OneIn(3))  // in long runs only
            return DeployWithoutMemory(host, sequence);
        // Three units are asked for, so 0, 1 or 2 says at which request he vanishes.
        m_hasVanished = !Download(host, {kProgram, kChanging, kOther}, vanishes ? int32_t(sequence.Below(3)) : -1);
        if (m_hasVanished)
            return;
        EXPECT_EQ(m_error, kNoErr);
        m_units = {kProgram, kChanging, kOther}, m_factor = m_wanted;
    }
    // One allocation of the main loop fails. Then all has come, or he hears that it hasn't, and can begin anew.
    void DeployWithoutMemory(Host& host, Sequence& sequence)
    {
        // Each thread has its own count, and it is set on the main loop, so allocations of the
        // host's thread stay at -1 and never fail. It is static because the procedure below
        // captures nothing.
        static thread_local int32_t left = -1;
        const auto refuse = [this](int32_t allocation) { OnMainLoop([=] { left = allocation; }); };
        // The limit itself is a random power of two, from 1 to 32768. Early allocations are thus
        // hit often, and late ones now and then.
        const auto allocation = int32_t(sequence.Below(1u << sequence.Below(16)));
        sequence.Note("  without memory, " + std::to_string(allocation));
        // With 2, two allocations pass and the third is refused. That leaves -1, so none after it
        // fails.
        gAllocRefuseProc = [](size_t) { return left >= 0 && left-- == 0; };
        refuse(allocation);
        // Download sets the error only when the manifest is acknowledged. If it throws before,
        // this value keeps the units out of the model.
        m_error = kMemErr;
        try {
            (void)Download(host, {kProgram, kChanging, kOther});
        } catch (const std::runtime_error&) {
            // Nobody knows how much has arrived, so comparisons are left out until the next host
            // has cleaned up or the engine is started anew.
            m_hasVanished = m_hasToCleanUp = true;  // it has let him go
        }
        // If the allocation wasn't reached, the count still runs and would hit something later.
        refuse(-1);
        // He is still connected and has heard of the error, so he can clean up himself.
        if (m_error && !m_hasVanished)
            return CleanUp(host);
        if (!m_error)
            m_units = {kProgram, kChanging, kOther}, m_factor = m_wanted;
    }
    void Run(Sequence& sequence)
    {
        const int32_t number = int32_t(sequence.Below(1000));
        sequence.Note("run");
        OnMainLoop([=] {
            Gexon* const program = FindKQByName(kProgram);
            Set(program, kNumber, number);
            EXPECT_EQ(ContextRunKQ(program, 0, 0, 0), kNoErr);
        });
        // The host waits on his own thread, so the main loop stays free to run the program.
        Until([] { return !IsActive(FindKQByName(kProgram)); });
        // One unit triples and the other multiplies by the factor: 10 becomes 3 * 4 * 10 = 120
        // with the quadrupling one. A stale doubles.kq would give 60.
        OnMainLoop([=, this] { EXPECT_EQ(Get(FindKQByName(kProgram), kResult), 3 * m_factor * number); });
    }
    void Do(Host& host, Sequence& sequence)
    {
        const std::string value = std::to_string(sequence.Below(1000));
        switch (sequence.Below(6)) {
        case 0: return Deploy(host, sequence);
        case 1: {
            const std::string name = sequence.OneOf(kSettings);
            sequence.Note("set " + name + " = " + value);
            TellSetting(host, name, value);
            m_settings[name] = value;
            return;
        }
        case 2: {
            const std::string name = sequence.OneOf(kFiles);
            // In one of three cases a step from 0 to 14 fails.
            const int32_t fails = sequence.OneIn(3) ? int32_t(sequence.Below(15)) : FileFaults::kNever;
            sequence.Note("send " + name + ", step that fails: " + std::to_string(fails));
            OnMainLoop([=] { FileFaults::FailAfter(fails); });
            const bool isSent = SendFile(host, name, value);
            OnMainLoop([=] {
                // A refusal needs a failure as its reason. The opposite isn't demanded: a file may
                // arrive in spite of one.
                EXPECT_TRUE(isSent || FileFaults::HasFailed());
                FileFaults::Stop();
            });
            // Otherwise the model keeps the old content, and Compare demands that the file still
            // has it.
            if (isSent)
                m_files[name] = value;
            return;
        }
        case 3:
            sequence.Note("attach");
            for (const std::string& unit : {kProgram, kChanging, kOther})
                if (!host.channels.contains(unit))
                    Attach(host, unit);
            return;
        case 4:
            if (m_units.contains(kProgram))
                Run(sequence);
            return;
        default:
            // Cleaning up is kept rare, at one action in 24, so that units mostly stay for the
            // other actions.
            if (!sequence.OneIn(4))
                return;
            sequence.Note("clean up");
            CleanUp(host);
        }
    }
    void BeHost(Sequence& sequence)
    {
        // The host before may still be listed, and this one would meet his connection.
        Until([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
        Host host(GetMyComputerJQContext()->GetRTProtocol()->Port());
        m_hasVanished = false;
        if (std::exchange(m_hasToCleanUp, false))
            CleanUp(host);
        // One to eight actions, fewer if he vanishes or something has failed.
        for (uint32_t left = 1 + sequence.Below(8); left && !m_hasVanished && !HasFailure(); left--) {
            Do(host, sequence);
            // After he has vanished, the engine may not have noticed yet. PlayHosts compares once
            // the connection is gone.
            if (!m_hasVanished)
                OnMainLoop([this] { Compare(); });
        }
        // Half of those who are left go without a word, so the engine has to cope with a lost
        // connection, too.
        if (m_hasVanished || sequence.OneIn(2))
            return;
        sequence.Note("say goodbye");
        host.Tell(kOpDisconnect, "");
        (void)host.HearUntil(kOpDisconnectAck);
    }

    // -- What is there

    void Compare()
    {
        std::set<std::string> units;
        // Clones are left out, as the model knows only the units that were deployed.
        for (TestSetIterator unit(GetMyComputerJQContext()); unit; ++unit)
            if (!(*unit)->IsClone())
                units.insert((*unit)->m_identity.GetDelimitedName());
        EXPECT_EQ(units, m_units);
        // Only files and settings that the model knows are looked at; others would not be noticed.
        // Units are compared as whole sets.
        for (const auto& [name, content] : m_files) {
            std::ifstream file(std::string(RootFolder()) + name);
            EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), content) << name;
        }
        for (const auto& [name, value] : m_settings) {
            std::string text;
            EXPECT_EQ(CfgGetDefault(kCfgStdString, name.c_str(), &text), kNoErr) << name;
            EXPECT_EQ(text, value) << name;
        }
    }

    void PlayHosts(Sequence& sequence)
    {
        constexpr int kHosts = 6;
        for (int i = 0; i < kHosts && !HasFailure(); i++) {
            sequence.Note("a host comes");
            Play([&] { BeHost(sequence); });
            // The units of a broken deployment may stay until its connection is gone, so the
            // comparison has to wait for that.
            RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
            if (!m_hasToCleanUp)
                Compare();
            if (!sequence.OneIn(3))
                continue;
            sequence.Note("start the engine anew");
            StopEngine();
            StartEngine();
            // Files and settings stay in the model, so they have to outlast the new start.
            m_units.clear();  // they weren't saved
            m_hasToCleanUp = false;
            Compare();
        }
    }

    std::set<std::string> m_units;
    // Deploy sets m_wanted before it sends anything, and m_factor follows only when all has come.
    // Run reckons with m_factor.
    int32_t m_factor = 2, m_wanted = 2;  // of the unit that changes: as it is there, and as the host has it
    std::map<std::string, std::string> m_files, m_settings;
    MgErr m_error = kNoErr;  // of the last deployment
    // The second is set only after a deployment without memory. It outlives the host, while the
    // first is reset for each one.
    bool m_hasVanished = false, m_hasToCleanUp = false;
};

}  // namespace

TEST_F(HostSequences, LeaveWhatTheModelSays)
{
    RunSequences(2, [this](Sequence& sequence) { PlayHosts(sequence); });
}

// The next host would find some of its units, and the program would run with them.
TEST_F(HostSequences, FindNothingOfADeploymentThatBrokeOff)
{
    const std::vector<std::string> units = {kProgram, kChanging, kOther};
    const auto port = [] { return GetMyComputerJQContext()->GetRTProtocol()->Port(); };
    Play([&] {
        Host host(port());
        // Two images have arrived when he vanishes at the third request.
        EXPECT_FALSE(Download(host, units, 2));
    });
    RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    // The model is still empty, so none of the units that did arrive may be there.
    Compare();
    Play([&] {
        Host host(port());
        // The first host had the doubling unit, this one has the quadrupling one. A leftover would
        // show in the result: 6 times the number instead of 12.
        m_factor = m_wanted = 4;
        EXPECT_TRUE(Download(host, units));
        Sequence sequence(1);
        Run(sequence);
    });
}
