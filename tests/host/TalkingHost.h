// A development host that runs on its own thread, and the units that it sends.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThEvent.h"
#include "host/connection/RTEstablish.h"
#include "net/JQSocket.h"
#include "panels/units/KQImageRecord.h"
#include "support/TimeLimit.h"
#include "text/streams/OutputBuf.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataWriter.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <optional>
#include <stdexcept>

inline std::string Bytes(const void* data, size_t size) { return {static_cast<const char*>(data), size}; }
inline std::string Counted(const std::string& text)
{
    const uint32_t length = uint32_t(text.size());  // this machine is big-endian
    return Bytes(&length, 4) + text;
}

// A complete message of a host.
inline std::string HostMessage(uint32_t sequence, int32_t opCode, const std::string& data, uint32_t hostChannel, uint32_t targetChannel, uint32_t argument)
{
    RTCommandHeader header{};
    header.sequence = sequence;
    header.opCode = RTOpCode(opCode);
    header.hostChannel = hostChannel;
    header.targetChannel = targetChannel;
    header.args[0] = argument;
    header.tailLength = uint32_t(data.size());
    return Bytes(&header, sizeof header) + data;
}

// A host on its own thread. It answers while the engine waits for it.
class TalkingHost {
public:
    // Connects and expects that answer of the engine. 0 (accepted) tries again until the engine has forgotten the host before.
    explicit TalkingHost(uint16_t port, uint32_t expected = 0, uint32_t version = kRTProtocolVersion)
    {
        uint32_t result = Greet(port, version);
        for (LongWait wait; !expected && result == kOtherHostConnected && wait.GoesOn(); result = Greet(port, version))
            ThSleep(1);
        EXPECT_EQ(result, expected);
    }
    // Sends a message whose header announces one byte more than is sent.
    void TellPart(int32_t opCode, const std::string& data)
    {
        RTCommandHeader header{};
        header.sequence = ++m_sequence;
        header.opCode = RTOpCode(opCode);
        header.tailLength = uint32_t(data.size()) + 1;
        Send(Bytes(&header, sizeof header) + data);
    }
    void Tell(int32_t opCode, const std::string& data, uint32_t hostChannel = 0, uint32_t targetChannel = 0, uint32_t argument = 0)
    {
        Send(HostMessage(++m_sequence, opCode, data, hostChannel, targetChannel, argument));
    }
    // Answers the engine's question of that number.
    void Answer(int32_t opCode, uint32_t question, uint32_t answer = 0)
    {
        RTCommandHeader header{};
        header.sequence = ++m_sequence;
        header.opCode = RTOpCode(opCode);
        header.answers = question;
        header.dataWord = answer;
        Send(Bytes(&header, sizeof header));
    }
    // Sends the first bytes of a message, calls `between`, and sends the rest.
    template <class Between> void TellSlowly(int32_t opCode, const std::string& data, size_t first, Between between)
    {
        const std::string message = HostMessage(++m_sequence, opCode, data, 0, 0, 0);
        Send(message.substr(0, first));
        between();
        Send(message.substr(std::min(first, message.size())));
    }
    RTCommandHeader Hear()
    {
        RTCommandHeader header{};
        Receive(&header, sizeof header);
        tail.resize(header.tailLength);
        Receive(tail.data(), tail.size());
        return header;
    }
    RTCommandHeader HearUntil(int32_t opCode)
    {
        RTCommandHeader header = Hear();
        while (header.opCode != opCode)
            header = Hear();
        return header;
    }
    uint32_t Sequence() const { return m_sequence; }  // of the last message that was sent
    std::string tail;  // the data of the last message that was received

private:
    uint32_t Greet(uint16_t port, uint32_t version)
    {
        m_socket.emplace(SocketOpen(false));
        EXPECT_EQ(m_socket->Connect({0x7F000001, port}), 0);
        RTEstablishHeader header{};
        header.verifier = kRTVerifier;
        header.protocolVersion = version;
        Send(Bytes(&header, sizeof header));
        Receive(&header, sizeof header);
        return header.result;
    }
    static size_t Moved(int32_t size)
    {
        if (size <= 0)
            throw std::runtime_error("the engine says no more");  // otherwise the test would wait for ever
        return size_t(size);
    }
    void Send(const std::string& bytes)
    {
        for (size_t done = 0; done < bytes.size();) {
            done += Moved(m_socket->Send(bytes.data() + done, int32_t(bytes.size() - done)));
        }
    }
    void Receive(void* to, size_t size)
    {
        for (size_t done = 0; done < size;) {
            done += Moved(m_socket->Recv(static_cast<char*>(to) + done, int32_t(size - done)));
        }
    }
    std::optional<JQSocket> m_socket;
    uint32_t m_sequence = 0;
};

// The message that lists the units of a program by name.
inline std::string DownloadManifest(const std::vector<std::string>& units, JQContext* context)
{
    HandleOutputBuf buffer(100);
    JQDataWriter writer(&buffer, gJQAPIVersion, GetNonSwappingEndianizer());
    writer.WriteU32(uint32_t(units.size()));
    for (const std::string& name : units) {
        EXPECT_EQ(LinkIdentity(QualifiedName(name), context, nullptr).Flatten(&writer, nullptr), kNoErr);
        writer.Write4Char(kAnyKQLinkObjType);
        writer.WriteBytes(&gNullJQGuid, sizeof gNullJQGuid);
    }
    const AutoDSHandle<UHandle> bytes(buffer.GetHandle(true));
    return Counted(Bytes(*bytes, DSGetHandleSize(bytes)));
}

// The message with one of these units, its marks, and the flat path under which the host knows it.
inline std::string UnitImage(const std::string& name, const std::string& file, const std::string& debuggerState = "", const std::string& path = "")
{
    KQImageRecord record{};
    record.name[0] = uint8_t(name.size());
    std::memcpy(record.name + 1, name.data(), name.size());
    record.hostWords[0] = 5;
    record.instrState = debuggerState.empty() ? 0 : kKQDebugCapable.GetBits();
    const std::string signature = Counted(std::string(16, '\0'));
    return Bytes(&record, sizeof record) + signature + signature + signature + Counted(file) + Counted("") + Counted("") + Counted(path) +
           Counted("") + Counted(debuggerState);
}
