// Development hosts that have connected properly send random data in the form of commands, also while the engine waits for a unit.
// The engine must still serve the next host.
#include "engine/support/DeployingHosts.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "server/refs/KQRef.h"
#include "support/Sequences.h"
#include "support/TimeLimit.h"
#include "support/Written.h"
#include <algorithm>

using namespace fq::jq::remoteobject;

namespace {

class HostileHosts : public DeployingHosts {
protected:
    // -- Messages of the host

    uint32_t Below(uint32_t limit) { return m_sequence->Below(limit); }
    std::string AnyUnit()
    {
        const std::vector<std::string>& units = Below(2) ? kWhole : kWithLibrary;
        return Below(8) ? units[Below(uint32_t(units.size()))] : "nobody.kq";
    }
    uint32_t Word()
    {
        switch (Below(8)) {
        case 0: return ~Below(16);
        case 1: return 0x7FFFFFF0 + Below(32);
        case 2: return Ref();
        case 3: return 1u << Below(32);
        default: return Below(12);
        }
    }
    // Returns the number of a unit's execution or debugger.
    uint32_t Ref() { return m_refs.empty() ? 0 : m_refs[Below(uint32_t(m_refs.size()))]; }
    std::string Words(uint32_t most)
    {
        std::string words;
        for (uint32_t left = Below(most); left; left--)
            words += Flat({Word()});
        return words;
    }
    std::string Method() { return Flat({11 + Below(25), Below(4)}) + (Below(4) ? Words(8) : Counted(Words(8))); }
    std::string Transaction()
    {
        const uint32_t count = Below(4);
        std::string transaction = Flat({Below(40), Below(2), Ref(), count});
        for (uint32_t i = 0; i < count; i++)
            transaction += Method();
        return transaction;
    }
    std::string Image()
    {
        std::string image = ImageOf(AnyUnit());
        if (!Below(3)) {  // appends its path, the values of its panel, and the marks in it
            image.resize(image.size() - 3 * sizeof(uint32_t));
            image += Counted(Below(2) ? FileMessage(kFiles[0], "") : Words(8)) + Counted(Words(20)) + Counted(Words(20));
        }
        for (uint32_t left = Below(4); left; left--)  // changes only the record, as changed code could do anything
            image[Below(sizeof(KQImageRecord))] = char(Below(3));
        return image;
    }
    std::string Data(int32_t opCode)
    {
        switch (opCode) {
        case kOpAttach:
        case kOpStatechartFireRTExec:
        case kOpStatechartConnectSess:
        case kOpStatechartDisconnectSess: return Counted(Counted(AnyUnit()));
        case kOpDownLoadImage: return Image();
        case kOpDownLoadJQLib: return LibraryImage(AnyUnit());
        case kOpAttachJQLib: return Counted(FlatIdentity(AnyUnit()));
        case kOpDownloadManifest: return ManifestOf({AnyUnit(), AnyUnit()});
        case kOpSendCfgInfo: return SettingMessage(m_sequence->OneOf(kSettings), Words(4));
        case kOpTransferFile: return FileMessage(m_sequence->OneOf(kFiles), Words(100));
        case kOpTurnProfileOn: return Flat({0, Below(2), 0}) + Flat({HostChannel(AnyUnit()), Word(), Below(4)});
        case kOpRAsyncMethod: return Flat({Ref()}) + Method();
        case kOpRTransaction: return Transaction();
        case kOpRTxList: return Flat({2}) + Transaction() + Transaction();
        default: return Below(2) ? Words(12) : Counted(Words(12));
        }
    }
    std::string Damaged(std::string data)
    {
        if (data.empty() || Below(3))
            return data;
        if (Below(2))
            return data.substr(0, Below(uint32_t(data.size())));
        const size_t notTheCode = std::min<size_t>(data.size(), sizeof(KQImageRecord));
        data[Below(uint32_t(notTheCode))] = char(Below(256));
        return data;
    }
    int32_t OpCode()
    {
        constexpr int32_t kOften[] = {kOpAttach, kOpRAsyncMethod, kOpRTransaction, kOpCloseInstrument, kOpCloseApp, kOpDoReset, kOpCloseJQLib,
                                      kOpCleanUpTestSet, kOpDownloadManifest, kOpDownLoadImage, kOpBeginDeployment, kOpEndDeployment};
        const int32_t opCode = Below(2) ? m_sequence->OneOf(kOften) : Below(60) ? int32_t(Below(kLastHostOpCode + 1)) : int32_t(kOpUQSynchronize);
        return opCode == kOpQuit || (opCode == kOpDisconnect && Below(20)) ? int32_t(kOpPing) : opCode;
    }
    void SayAnything(Host& host)
    {
        const int32_t opCode = OpCode();
        const char* const name = GetOpCodeName(RTOpCode(opCode));
        m_sequence->Note(name ? name : std::to_string(opCode));
        const std::string unit = AnyUnit();
        const uint32_t hostChannel = Below(8) ? HostChannel(unit) : Word();
        const uint32_t channel = Below(8) && host.channels.contains(unit) ? host.channels[unit] : Word();
        host.Tell(opCode, Damaged(Data(opCode)), hostChannel, channel, Word());
    }
    void BeforeHeSends(Host& host, int32_t) override
    {
        if (m_sequence)
            for (uint32_t left = Below(4); left; left--)
                SayAnything(host);
    }

    // -- Actions of the host

    static void AwaitAnswers(Host& host)
    {
        host.Tell(kOpSync, "");
        while (host.HearUntil(kOpSyncAck).answers != host.Sequence()) {}
    }
    void FindRefs(Host& host)
    {
        m_refs.clear();
        for (const auto& units : {kWhole, kWithLibrary})
            for (const std::string& unit : units) {
                host.Tell(kOpAttach, Counted(Counted(unit)), HostChannel(unit));
                HostUnitState state{};
                if (host.HearUntil(kOpAttachAck).error || host.tail.size() < sizeof state)
                    continue;
                std::memcpy(&state, host.tail.data(), sizeof state);
                m_refs.insert(m_refs.end(), {state.executionRef, state.debuggerRef});
            }
    }
    // Another client has references to some of the units.
    void HoldSome()
    {
        OnMainLoop([this] {
            for (TestSetIterator unit(GetMyComputerJQContext()); unit; ++unit)
                if (uint32_t held = 0; m_sequence->OneIn(4) && !KQRefGetByPtr(*unit, &held, kKQRefTrusted | kKQRefAnyKind, nullptr, nullptr))
                    m_heldRefs.push_back(held);
        });
    }
    void BeHostile(Sequence& sequence)
    {
        m_sequence = &sequence;
        try {
            Host host(PortForHosts());
            for (uint32_t left = 1 + sequence.Below(6); left; left--) {
                sequence.Note("  deploy");
                (void)Download(host, sequence.OneIn(3) ? kWithLibrary : kWhole);
                host.Tell(kOpDownLoadImageError, "");  // the engine may still wait for a unit, and its main loop does nothing else then
                AwaitAnswers(host);
                FindRefs(host);
                HoldSome();
                for (uint32_t messages = sequence.Below(30); messages; messages--)
                    SayAnything(host);
                AwaitAnswers(host);
            }
        } catch (const std::runtime_error&) {
            sequence.Note("  the engine has disconnected the host");
        }
        m_sequence = nullptr;
    }
    void BeHonest()
    {
        Host host(PortForHosts());
        CleanUp(host);
        EXPECT_TRUE(Download(host, kWhole));
        EXPECT_EQ(m_error, kNoErr);
        if (!HasFailure())
            RunProgram(kProgram, 21, 3 * m_factor);
        CleanUp(host);
    }
    void ReleaseRefs()
    {
        for (const uint32_t ref : std::exchange(m_heldRefs, {}))
            (void)KQRefRelease(ref);  // many were deleted with their units
    }
    static void AwaitEndOfHost()
    {
        RunUntil([] { return !GetMyComputerJQContext()->GetRTProtocol()->ListedConnection(); });
    }

    Sequence* m_sequence = nullptr;  // set while a hostile host is connected
    std::vector<uint32_t> m_refs, m_heldRefs;
};

}  // namespace

TEST_F(HostileHosts, LeaveAnEngineThatServesTheNextOne)
{
    RunSequences(5, [this](Sequence& sequence) {
        const TimeLimit limit;
        Play([&] { BeHostile(sequence); });
        AwaitEndOfHost();
        ReleaseRefs();
        sequence.Note("an honest host connects");
        Play([&] { BeHonest(); });
        AwaitEndOfHost();
        for (const DebugLine& line : m_lines.Take())
            EXPECT_LT(line.severity, kDAbort) << line.text;  // an abort ends the engine
    });
}

// A host may believe that a program is ready, though a unit is missing: its code would call what isn't there.
TEST_F(HostileHosts, CantRunWhatLacksAUnit)
{
    const TimeLimit limit;
    MgErr err = kNoErr;
    Gexon* const unit = LoadUnitFile(kProgram, GetMyComputerJQContext(), &err);  // the units that it calls aren't there
    ASSERT_TRUE(unit && unit->IsBad()) << err;
    Play([&] {
        Host host(PortForHosts());
        const uint32_t execution = host.Attach(kProgram, HostChannel(kProgram)).execution;
        const auto tell = [&](RemoteKQMethodID id, std::initializer_list<int32_t> arguments) {
            const RemoteKQMethod method(id, arguments);
            host.Tell(kOpRAsyncMethod, Written([&](BinDataWriter& writer) {
                writer.WriteU32(execution);
                method.Serialize(writer, nullptr, nullptr);
            }));
        };
        tell(kSetKQExecStatePrivate, {kKQIdle, kKQBad, 0});
        tell(kGoPrivate, {});
        AwaitAnswers(host);
    });
    AwaitEndOfHost();
    EXPECT_EQ(unit->m_execution.GetKQExecState(), uint32_t(kKQBad));
    EXPECT_EQ(ContextRunKQ(unit, 0, false, 0), kKQBadErr);
    RemoveUnit(unit);
}
