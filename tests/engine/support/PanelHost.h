// A development host that shows a unit's panel. The test, which plays it over a socket, is also the engine's main loop.
#pragma once
#include "context/ContextApi.h"
#include "exec/mirror/RemoteKQObjMethods.h"
#include "exec/panel/DisplayPacket.h"
#include "host/TalkingHost.h"
#include "host/TestHost.h"
#include "host/connection/RTProtocol.h"
#include "panels/units/UnitState.h"
#include "support/DebugLines.h"
#include <cstring>
#include <deque>
#include <map>
#include <span>
#include <vector>

using Words = std::vector<uint32_t>;

inline Words WordsOf(const std::string& bytes)
{
    Words words(bytes.size() / 4);
    if (!words.empty())
        std::memcpy(words.data(), bytes.data(), words.size() * 4);
    return words;
}

// What an update of a number shows, and the new points of its chart.
struct Shown {
    Shown(std::span<const uint32_t> words, uint32_t charts) : value(words[3 * charts])
    {
        if (charts)
            points.assign(words.begin() + 3 * charts + 3, words.end());
    }
    uint32_t value;
    Words points;
};

class PanelHost : public TestHost {
public:
    PanelHost(const std::string& unit, RunUntil runUntil) : PanelHost(PortForHosts(), unit, std::move(runUntil)) {}
    PanelHost(uint16_t port, const std::string& unit, RunUntil runUntil) : TestHost(port, std::move(runUntil))  // connects to any engine
    {
        EXPECT_EQ(Establish(), 0u);
        m_ref = Attach(unit).executionRef;
    }
    HostUnitState Attach(const std::string& unit, uint32_t hostChannel = 0)
    {
        SendCommand(kOpAttach, Counted(Counted(unit)), 0, {}, hostChannel);
        const Message answer = Await(kOpAttachAck);
        EXPECT_EQ(answer.header.error, kNoErr) << unit;
        HostUnitState state{};
        std::memcpy(&state, answer.tail.data(), std::min(answer.tail.size(), sizeof state));
        m_channel = m_channel ? m_channel : answer.header.targetChannel;
        return state;
    }
    // Takes control of the panel, even if others want to operate it.
    void TakeControl()
    {
        SendCommand(kOpControlKQ, "", m_channel, {1});
        SendCommand(kOpPing);
        (void)Await(kOpPingAck);
    }
    uint32_t Execution() const { return m_ref; }  // the engine's number, by which it tells of values
    // Tells the engine that there is a panel and that its window is open. After only one of these, it tells of values, but not of emptied charts.
    void OpenPanel(bool open = true)
    {
        SayThatPanelIsThere(open);
        OpenWindow(open);
        SendCommand(kOpPing);
        for (Message message = TestHost::ReceiveMessage(); message.header.opCode != kOpPingAck; message = TestHost::ReceiveMessage())
            m_kept.push_back(std::move(message));
    }
    Message ReceiveMessage()
    {
        if (m_kept.empty())
            return TestHost::ReceiveMessage();
        Message message = std::move(m_kept.front());
        m_kept.pop_front();
        return message;
    }
    void SayThatPanelIsThere(bool isThere) { Change({fq::jq::remoteobject::kSetDSFPHeapStatusPrivate, 0, isThere, 0, 0}); }
    void OpenWindow(bool open) { Change({fq::jq::remoteobject::kSetDSWindowStatusPrivate, 0, open}); }
    void AskForValue(uint32_t element, bool alsoIfKnown) { Change({fq::jq::remoteobject::kOpValueUpdatePrivate, 0, element, alsoIfKnown}); }
    void Run() { Change({fq::jq::remoteobject::kGoPrivate, 0}); }
    // All values become their elements' defaults, or all defaults become the values.
    void UseDefaults(bool makes) { Change({fq::jq::remoteobject::kSetDefaultValPrivate, 0, ~0u, makes}); }
    void SetValue(uint32_t element, const std::string& flat)
    {
        const Words method = {m_ref, fq::jq::remoteobject::kUpdateDCOFromOpData, 0, element};
        SendCommand(kOpRAsyncMethod, Bytes(method.data(), method.size() * 4) + Counted(flat));
    }
    Message Await(int32_t opCode)
    {
        Message message = ReceiveMessage();
        while (message.header.opCode != opCode)
            message = ReceiveMessage();
        return message;
    }

    Shown AwaitValue(uint32_t element)
    {
        const Packet packet = AwaitPacket(element);
        return Shown(packet.words, packet.charts);
    }

    bool answersPings = true;
    int32_t pings = 0;
    bool hasSeenAll = false;  // the host has answered a ping since the last value, and the engine has received the answer

    struct Packet {
        Words words;
        uint32_t charts;
    };
    // The flat values that have come until now, by element: set by people, programs and clients, or written by the unit.
    void Update(std::map<uint32_t, std::string>* shown)
    {
        constexpr size_t kWord = 4, kElement = 3 * kWord, kSet = 5 * kWord, kWritten = 8 * kWord + DisplayPacket::kHeaderSize;
        SendCommand(kOpPing);
        hasSeenAll = m_hasAnswered;
        for (Message message = ReceiveMessage(); message.header.opCode != kOpPingAck; message = ReceiveMessage()) {
            const Words words = WordsOf(message.tail);
            if (message.header.opCode == kOpPingFromEJQ && ++pings && answersPings)
                AnswerPing(message.header.sequence);
            const auto show = [&](uint32_t element, const std::string& value) {
                (*shown)[element] = value;
                m_hasAnswered = hasSeenAll = false;
            };
            if (message.header.opCode == kOpScheduleUpdateDCODisplay)
                show(message.header.args[0], message.tail.substr(0, message.header.args[1]));
            else if (message.header.opCode == kOpRAsyncMethod && words.at(0) == m_ref && words.at(1) == fq::jq::remoteobject::kUpdateDCOFromOpData)
                show(words.at(kElement / kWord), message.tail.substr(kSet));
            else if (message.header.opCode == kOpRAsyncMethod && words.at(0) == m_ref && words.at(1) == fq::jq::remoteobject::kUpdateDCOFromExecData)
                show(words.at(kElement / kWord), message.tail.substr(kWritten));
        }
    }

    // The next value of an element comes as a method, or as a message while panel clients show the unit, too.
    Packet AwaitPacket(uint32_t element)
    {
        for (;;) {
            const Message message = ReceiveMessage();
            const Words words = WordsOf(message.tail);
            enum { kTarget, kMethod, kFlags, kElement, kCharts, kSize, kWord, kLength, kPacket };
            if (message.header.opCode == kOpScheduleUpdateDCODisplay && message.header.args[0] == element)
                return {words, message.header.args[2]};
            if (message.header.opCode == kOpRAsyncMethod && words.at(kTarget) == m_ref && words.at(kMethod) == fq::jq::remoteobject::kUpdateDCOFromExecData &&
                words.at(kElement) == element)
                return {Words(words.begin() + kPacket + DisplayPacket::kHeaderSize / 4, words.end()), words.at(kCharts)};
        }
    }

private:
    void AnswerPing(uint32_t ping)
    {
        RTCommandHeader header{};
        header.opCode = kOpPingReplyToEjq;
        header.answers = ping;
        EXPECT_EQ(Send(&header, sizeof header), kNoErr);
        m_hasAnswered = true;
    }
    void Change(const Words& method)
    {
        Words words = {m_ref};
        words.insert(words.end(), method.begin(), method.end());
        SendCommand(kOpRAsyncMethod, Bytes(words.data(), words.size() * 4));
    }
    uint32_t m_ref = 0, m_channel = 0;  // the engine's numbers of the unit that the host attached to first
    bool m_hasAnswered = false;         // it has answered a ping, and has seen no value since
    std::deque<Message> m_kept;  // messages that came while the host waited for another one
};
