// Peers of an engine, each on a thread of its own. The engine may disconnect them at any time.
#pragma once
#include "core/threads/ThEvent.h"
#include "engine/support/DebuggingHost.h"
#include "host/connection/RTEstablish.h"
#include "net/JQSocket.h"
#include "panels/connection/FPConnection.h"
#include "remotecall/Messages.h"
#include "remotecall/TCPServerPacket.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <optional>

// Plays viewers, callers and debugging hosts that talk to the engine over loopback sockets in raw
// messages: a header copied straight from memory, then its data. RawPeer sends and receives whole
// blocks and remembers when a call fails; from then on it sends nothing and hears zeros. RawViewer
// and RawCaller greet the engine in their constructors, then send requests and skip messages until
// the wanted one comes. RawHost repeats its greeting until it is accepted, and reports a lost
// connection with an exception.
template <class T> std::string BytesOf(const T& record) { return std::string(reinterpret_cast<const char*>(&record), sizeof record); }

// Notices only with the next call that the engine has disconnected it.
class RawPeer {
public:
    // Connect returns 0 on success. A failure isn't reported here, but makes IsThere false.
    explicit RawPeer(uint16_t port) : m_socket(SocketOpen(false)) { m_isThere = !m_socket.Connect({0x7F000001, port}); }

    bool IsThere() const { return m_isThere; }
    void Say(const std::string& bytes)
    {
        // One call may send only a part of the bytes, so the loop goes on after those that went.
        for (size_t done = 0; m_isThere && done < bytes.size();) {
            const int32_t sent = m_socket.Send(bytes.data() + done, int32_t(bytes.size() - done));
            m_isThere = sent > 0;
            // A failure can be negative, which would become a huge number as a size_t.
            done += size_t(std::max(sent, 0));
        }
    }
    // The result has the full size even if the engine disconnects midway: the rest stays zero, so
    // callers must ask IsThere before they use it.
    std::string Hear(size_t size)
    {
        std::string bytes(size, 0);
        for (size_t done = 0; m_isThere && done < size;) {
            const int32_t got = m_socket.Recv(&bytes[done], int32_t(size - done));
            m_isThere = got > 0;
            done += size_t(std::max(got, 0));
        }
        return bytes;
    }

private:
    JQSocket m_socket;
    bool m_isThere = false;
};

class RawViewer : public RawPeer {
public:
    explicit RawViewer(uint16_t port) : RawPeer(port)
    {
        Say(0, kFPConnectRequest, "\4Anna", {0x10008000, 0, 17});
        (void)HearUntil(kFPConnectReply);
    }
    // Returns the engine's number of the unit.
    uint32_t Show(const std::string& name)
    {
        // The name follows its length in one byte, so it can have at most 255 characters.
        Say(0, kFPClientKQRequest, char(name.size()) + name);
        const uint32_t unit = HearUntil(kFPKQDownload).serverRef;
        Say(unit, kFPClientDownloadKQAck);
        return unit;
    }
    // Hides RawPeer's Say and puts a header before the data. The sequence numbers start with 0,
    // which the greeting takes.
    void Say(uint32_t unit, int32_t opCode, const std::string& data = "", std::array<uint32_t, 7> args = {}, uint32_t answers = 0)
    {
        RawPeer::Say(BytesOf(FPHeader{unit, m_sequence++, FPOpCode(opCode), answers, kNoErr, args, uint32_t(data.size())}) + data);
    }
    FPHeader HearUntil(int32_t opCode)
    {
        FPHeader header{};
        while (IsThere() && header.opCode != opCode) {
            std::memcpy(&header, Hear(sizeof header).data(), sizeof header);
            // After a cut the length may be incomplete, so it isn't used.
            if (IsThere())
                (void)Hear(header.length);
            // Messages 5, 10 and so on are acknowledged, even if it is the awaited one. Number 0
            // is left out.
            if (header.sequence && header.sequence % 5 == 0)
                Say(0, kFPAck, "", {}, header.sequence);
        }
        return header;
    }

private:
    uint32_t m_sequence = 0;
};

inline std::string BodyOf(const std::function<void(TCPServerPacket&)>& put)
{
    TCPServerPacket packet;
    EXPECT_EQ(packet.Build([&] { put(packet); }), kNoErr);
    // The size is read before the packet gives its block away.
    const uint32_t size = packet.GetSize();
    const AutoDSPtr<uint8_t*> block(packet.ReleasePacket());
    return std::string(reinterpret_cast<const char*>(block.Get()), size);
}
// The message by which a client asks for a unit.
inline std::string RequestForUnit(const std::string& path, const TDR& pane)
{
    const PathRef place(path, PathRef::kStringUnix);
    // The size goes before the path, so the path is first put into a packet that only serves to
    // measure it.
    TCPServerPacket measured;
    const auto size = uint32_t(measured.PutPath(place));
    return BodyOf([&](TCPServerPacket& packet) {
        for (const uint32_t word : {0u, 0u, size})
            packet.PutLong(word);
        packet.PutPath(place);
        packet.Align2();
        if (pane)
            packet.PutTypeDescriptor(pane, gJQEditorVersion);
        else
            packet.PutLong(0);
    });
}

class RawCaller : public RawPeer {
public:
    explicit RawCaller(uint16_t port) : RawPeer(port)
    {
        // The greeting carries the version in the field where other messages have their id.
        Tell(kTSClientSaysHeaveno, "", gJQEditorVersion);
        (void)HearUntil(kTSServerSaysHeaveno);
    }
    // Returns the engine's number of the unit, or 0. With a pane the client may call the unit, otherwise it may only have it run.
    uint32_t Open(const std::string& path, const TDR& pane = TDR())
    {
        Tell(kTSGetKQRefSend, RequestForUnit(path, pane));
        const std::string answer = HearUntil(kTSGetKQRefReturn);
        uint32_t ref = 0;
        // An error gives an empty answer, and the number stays 0.
        if (answer.size() >= sizeof ref)
            std::memcpy(&ref, answer.data(), sizeof ref);
        return ref;
    }
    // These two don't wait for the answers, which may come at any time.
    void Call(uint32_t ref) { Call(ref, 4); }
    // Each terminal is sent as one zero word: with 4 terminals the body has 4 + 16 = 20 bytes.
    void Call(uint32_t ref, uint32_t terminals) { Tell(kTSCallSend, Words({ref}) + std::string(terminals * sizeof(uint32_t), 0)); }
    // Here the number travels in the header's id, and the body is empty.
    void StopCall(uint32_t ref) { Tell(kTSResetDownSend, "", ref); }
    void Run(uint32_t ref) { Do(ref, 1003, 3); }
    void Abort(uint32_t ref) { Do(ref, 1004, 1); }
    void GiveBack(uint32_t ref) { Tell(kTSReleaseRef, "", ref); }

private:
    static std::string Words(std::initializer_list<uint32_t> words)
    {
        return std::string(reinterpret_cast<const char*>(words.begin()), words.size() * sizeof(uint32_t));  // this machine is big-endian
    }
    void Tell(uint32_t message, const std::string& body, uint32_t id = 5)
    {
        Say(BytesOf(TSMessageHeader{kNoErr, TSMessage(message), id, uint32_t(body.size())}) + body);
    }
    // Each parameter takes two zero words after the four leading ones: 3 parameters make 16 + 24 =
    // 40 bytes.
    void Do(uint32_t ref, uint32_t method, uint32_t parameters)  // without any parameters
    {
        constexpr uint32_t kUnits = 2;
        Tell(kTSKQDoMethodSend, Words({ref, kUnits, method, parameters}) + std::string(parameters * 2 * sizeof(uint32_t), 0));
    }
    // Compares only the kind of message, not the id, so answers to earlier calls are dropped on
    // the way.
    std::string HearUntil(uint32_t message)
    {
        TSMessageHeader header{};
        std::string body;
        while (IsThere() && header.msg != message) {
            std::memcpy(&header, Hear(sizeof header).data(), sizeof header);
            body = IsThere() ? Hear(header.length) : "";
        }
        return header.err ? "" : body;
    }
};

struct WasCutOff {};

// A link for DebuggingHost. It waits until the host before it has disconnected.
class RawHost {
public:
    // While the engine ends, units may have been removed already.
    RawHost(uint16_t port, const std::atomic<bool>& engineEnds) : m_engineEnds(engineEnds) { Connect(port); }
    void Tell(int32_t opCode, const std::string& data, uint32_t hostChannel = 0, uint32_t targetChannel = 0, uint32_t argument = 0)
    {
        m_peer->Say(HostMessage(++m_sequence, opCode, data, hostChannel, targetChannel, argument));
    }
    RTCommandHeader Hear()
    {
        RTCommandHeader header{};
        Receive(&header, sizeof header);
        tail = m_peer->Hear(header.tailLength);
        // Hear fills a lost tail with zeros, so the connection is checked before the message is
        // returned.
        if (!m_peer->IsThere() || (header.error && m_engineEnds))
            throw WasCutOff();
        return header;
    }
    std::string tail;  // data of the message that was received last

private:
    void Connect(uint16_t port)
    {
        RTEstablishHeader header{};
        // Repeats only when the engine answers with a refusal. If it can't be reached or hangs up,
        // Receive throws out of the constructor.
        do {
            ThSleep(1);
            m_peer.emplace(port);
            // After a refusal the header holds the engine's answer, so it is filled anew.
            header = {};
            header.verifier = kRTVerifier;
            header.protocolVersion = kRTProtocolVersion;
            m_peer->Say(BytesOf(header));
            Receive(&header, sizeof header);
        } while (header.result);
    }
    void Receive(void* to, size_t size)
    {
        const std::string bytes = m_peer->Hear(size);
        if (!m_peer->IsThere())
            throw WasCutOff();
        std::memcpy(to, bytes.data(), size);
    }

    // Belongs to the caller and must outlive the host.
    const std::atomic<bool>& m_engineEnds;
    // A RawPeer connects in its constructor, so each attempt needs a new one.
    std::optional<RawPeer> m_peer;
    uint32_t m_sequence = 0;
};
