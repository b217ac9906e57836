// The connection of an application context to its development host. Messages have a header, followed by as many bytes (the tail) as the
// header says. Main loop only, but any thread may queue a message.
#pragma once
#include "config/CPUInformation.h"
#include "config/OpSystemInfo.h"
#include "host/connection/ToldValues.h"
#include "host/messages/MsgInfo.h"
#include "net/MessageConnection.h"
#include "platform/OutsideApi.h"
#include <array>
#include <string_view>
#include <vector>

enum HostRefusal : uint32_t;

struct RTCommandHeader {
    uint32_t sequence;  // counts the sender's messages
    RTOpCode opCode;
    // The host's and the engine's number for the object that the message is about.
    uint32_t hostChannel;
    uint32_t targetChannel;
    uint32_t answers;  // the sequence number of the message that this one answers, or 0
    MgErr error;
    uint32_t dataWord;
    uint32_t fixed[2];
    uint32_t args[15];
    uint32_t tailLength;
};
static_assert(sizeof(RTCommandHeader) == 100);

// The first message of either side.
struct RTEstablishHeader {
    uint32_t verifier;
    uint32_t protocolVersion;
    uint32_t apiVersion;
    JQAppCPUTarget cpu;
    uint32_t unitCount;
    uint32_t zero[8];
    HostRefusal result;
    uint32_t flags;
    JQAppOSTarget system;
    uint32_t language;
    uint8_t cpuFeatures;
    uint8_t alsoZero[7];
};
static_assert(sizeof(RTEstablishHeader) == 76);

// A message to the host, for a caller that waits for the answer.
struct RTSyncCall {
    uint32_t sequence = 0;
    RTOpCode opCode = kNoOp;  // 0: unused entry
    RTOpCode awaited = kNoOp;
    bool returned = false;
    MgErr error = kNoErr;
    uint32_t size = 0;
    void* result = nullptr;
    bool resultIsHandle = false;  // `result` is a handle, and is resized to the answer's tail
};

// A queue element that waits until the host has updated the panel of its data space.
struct RTPendingSync {
    int32_t element;
    DataSpace* dataSpace;
    bool operator==(const RTPendingSync&) const = default;
};

class RTConnection : public MessageConnection {
public:
    static constexpr uint32_t kFirstSize = 4096;  // of the buffer for packets, which can grow

    ~RTConnection() override;

    RTProtocol* Protocol() const { return m_protocol; }  // null if the connection has ended
    JQContext* Context() const { return m_context; }

    void SetHostIsLittleEndian(bool little) { m_hostIsLittleEndian = little; }

    // The last message received. A command that has to read further messages must copy the tail first.
    const RTCommandHeader& Header() const { return m_received.command; }
    const RTEstablishHeader& EstablishHeader() const { return m_received.establish; }
    std::span<const uint8_t> Tail() const { return m_tail; }

    void SendEstablishReply(const RTEstablishHeader& reply);  // answers the host's first header

    // Called with a complete message; the argument is always 0. They return 0 if the next message must not be read yet: the code that
    // handles this one then calls Listen later.
    virtual int32_t EstablishAction(MgErr unused) = 0;
    virtual int32_t CommandAction(MgErr unused) = 0;
    // Fills the packet, which grows as necessary. If *size is 0, nothing is sent.
    virtual MgErr BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size) = 0;

    MgErr ReceivedError() const override { return m_received.command.error; }
    bool IsServer() const override { return true; }

    int32_t channelCount = 0;
    uint32_t lastReceived = 0;  // sequence number
    std::array<RTSyncCall, 256> syncCalls;
    std::vector<RTPendingSync> pendingSyncs;  // guarded by gRTRights
    ToldValues toldValues;
    uint32_t fetchedErrors = 0;  // last entry of the target's error log that the host has fetched

protected:
    RTConnection(JQContext* context, RTProtocol* protocol, const NCAddr& peer);

private:
    friend class RTProtocol;
    friend uint32_t NextRTSequence(RTProtocol* protocol, OrNull<RTConnection*> connection);

    void Accept(uint32_t socket);
    void Detach();  // detaches it from its protocol, and closes its socket; the object lives on while it is in use

    std::span<uint8_t> HeaderPlace() override;
    uint32_t BodySize() override { return m_established ? m_received.command.tailLength : 0; }
    uint32_t LongestBody() const override { return 256 << 20; }  // far more than this engine could load
    void RefuseBody() override;
    bool HandleMessage(OrNull<UHandle> body) override;
    std::span<const uint8_t> PacketOf(ConnWriteQueElm& message) override;
    void HasSent(const ConnWriteQueElm& message) override;
    int32_t TimeLeft() const override { return m_established ? -1 : 5000; }  // else a silent client would keep hosts from connecting
    void End(MgErr why) override;

    JQContext* const m_context;
    RTProtocol* m_protocol;
    bool m_hostIsLittleEndian = false;
    uint32_t m_nextSequence = 0;
    UHandle m_sendHandle = nullptr;
    union {
        RTCommandHeader command = {};
        RTEstablishHeader establish;
    } m_received;
    std::span<const uint8_t> m_tail;
};

// Guards the lists of protocols and connections, each protocol's connection, and the records of channels. While it is held, only the
// locks of cookies, link watchers and memory may be taken.
extern constinit ThMutex gRTRights;

extern constinit std::vector<RTConnection*> gRTConnectionList;  // changed by the main loop only
CPP_API bool RTConnectionIsListed(const RTConnection* connection);

// Returns the number for the next message to the host. If `connection` is null, the protocol's own is used. Returns 0 without a host.
uint32_t NextRTSequence(RTProtocol* protocol, OrNull<RTConnection*> connection = nullptr);

// Keeps the element out of its run queue until the host resumes it or disconnects. Returns false without a host. Throws std::bad_alloc.
bool ParkElement(RTProtocol* protocol, const RTPendingSync& waiting);
// Removes the element from the list, and returns it to its run queue. Returns false if it isn't in the list.
bool ResumeWaitingElement(RTConnection& connection, const RTPendingSync& waiting);
void ResumeWaitingElements(RTConnection& connection, OrNull<const Gexon*> unit = nullptr);  // those of one unit, or all
void ResumeStoppedClumps();  // those of all hosts

// Adds a copy of the message to the queue of the protocol's connection. The main loop sends it. Does nothing without a host. Any thread
// may call it.
MgErr RTProtocolQueueMessage(RTProtocol* protocol, const MsgInfo& message, OrNull<RTConnection*> connection = nullptr);
// The answer to a request of the host. If there is no memory to send it, the host is disconnected, since it would wait for ever.
struct RTAnswer {
    RTOpCode opCode;
    uint32_t answers;  // sequence number of the request
    uint32_t hostChannel = 0;
    DownLoadableWatcher object{};
    MgErr error = kNoErr;
    uint32_t dataWord = 0;
    std::string_view data = {};
};
void AnswerHost(RTConnection& connection, const RTAnswer& answer);  // does nothing if the host has disconnected
void PingHost(RTConnection& connection);  // detects a host that has disappeared without closing the connection
// Sends a ping, now or soon, to find out whether the host has seen the values that were sent.
void PingHostForValues(RTConnection& connection);
void PingHostsForValues();  // called by the timer
constexpr int32_t kHostPingTimer = 20;
void RTProtocolWriteQueuedMessages(RTProtocol* protocol);  // as many as the connection takes now. Main thread only
