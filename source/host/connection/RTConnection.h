// The connection of one application context to its development host. Messages are a header and, after it, as many bytes as
// the header says (the tail). Everything but queueing a message belongs to the main loop.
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
    uint32_t sequence;  // the sender's own count
    RTOpCode opCode;
    uint32_t hostChannel;    // the host's and the engine's number of the object that the message is about
    uint32_t targetChannel;
    uint32_t answers;  // the sequence number of the message that this one answers; else 0
    MgErr error;
    uint32_t dataWord;
    uint32_t fixed[2];
    uint32_t args[15];
    uint32_t tailLength;
};
static_assert(sizeof(RTCommandHeader) == 100);

// What both sides send first.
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

// A message to the host whose answer somebody waits for.
struct RTSyncCall {
    uint32_t sequence = 0;
    RTOpCode opCode = kNoOp;  // 0: the slot is free
    RTOpCode awaited = kNoOp;
    bool returned = false;
    MgErr error = kNoErr;
    uint32_t size = 0;
    void* result = nullptr;
    bool resultIsHandle = false;  // it gets the size of the answer's tail
};

// A queue element that waits until the host has caught up with its data space.
struct RTPendingSync {
    int32_t element;
    DataSpace* dataSpace;
    bool operator==(const RTPendingSync&) const = default;
};

class RTConnection : public MessageConnection {
public:
    static constexpr uint32_t kFirstSize = 4096;  // of the buffer for packets, which grows

    ~RTConnection() override;

    RTProtocol* Protocol() const { return m_protocol; }  // null: the connection has ended
    JQContext* Context() const { return m_context; }

    void SetHostIsLittleEndian(bool little) { m_hostIsLittleEndian = little; }

    // The message received last. What reads on in a command keeps its tail.
    const RTCommandHeader& Header() const { return m_received.command; }
    const RTEstablishHeader& EstablishHeader() const { return m_received.establish; }
    std::span<const uint8_t> Tail() const { return m_tail; }

    void SendEstablishReply(const RTEstablishHeader& reply);  // to the first header

    // What is called with a whole message; the error is always 0. Not 0: the next one may be read; else whoever took it over
    // calls Listen.
    virtual int32_t EstablishAction(MgErr unused) = 0;
    virtual int32_t CommandAction(MgErr unused) = 0;
    // Fills the packet, which grows as needed. With size 0 there is nothing to send.
    virtual MgErr BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size) = 0;

    MgErr ReceivedError() const override { return m_received.command.error; }
    bool IsServer() const override { return true; }

    int32_t channelCount = 0;
    uint32_t lastReceived = 0;  // sequence number
    std::array<RTSyncCall, 256> syncCalls;
    std::vector<RTPendingSync> pendingSyncs;  // under gRTRights
    ToldValues toldValues;
    uint32_t fetchedErrors = 0;  // the last entry of the target's error log that the host has

protected:
    RTConnection(JQContext* context, RTProtocol* protocol, const NCAddr& peer);

private:
    friend class RTProtocol;
    friend uint32_t NextRTSequence(RTProtocol* protocol, OrNull<RTConnection*> connection);

    void Accept(uint32_t socket);
    void Detach();  // from its protocol, with its socket; the object stays while somebody works with it

    std::span<uint8_t> HeaderPlace() override;
    uint32_t BodySize() override { return m_established ? m_received.command.tailLength : 0; }
    uint32_t LongestBody() const override { return 256 << 20; }  // far more than this engine could load
    void RefuseBody() override;
    bool HandleMessage(OrNull<UHandle> body) override;
    std::span<const uint8_t> PacketOf(ConnWriteQueElm& message) override;
    void HasSent(const ConnWriteQueElm& message) override;
    int32_t TimeLeft() const override { return m_established ? -1 : 5000; }  // a connection that says nothing keeps hosts out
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

// Guards the two lists of what exists, what a protocol's connection is, and the channels' records. Nothing is taken under it but
// the locks of cookies, link watchers and memory.
extern constinit ThMutex gRTRights;

extern constinit std::vector<RTConnection*> gRTConnectionList;  // changed by the main loop only
OUTSIDE_API bool RTConnectionIsListed(const RTConnection* connection);

// The number of the next message to the host. Without connection, the protocol's own; 0 without a host.
uint32_t NextRTSequence(RTProtocol* protocol, OrNull<RTConnection*> connection = nullptr);

// The element stays out of its run queue until the host resumes it, or goes. False: there is no host. std::bad_alloc
bool ParkElement(RTProtocol* protocol, const RTPendingSync& waiting);
// Takes the element off the list and puts it back on its run queue. False: it doesn't wait.
bool ResumeWaitingElement(RTConnection& connection, const RTPendingSync& waiting);
void ResumeWaitingElements(RTConnection& connection, OrNull<const Gexon*> unit = nullptr);  // those of the unit, or all
void ResumeStoppedClumps();  // of all hosts

// Puts a copy on the queue of the protocol's connection, on any thread; nothing happens without a host. The main loop sends it.
MgErr RTProtocolQueueMessage(RTProtocol* protocol, const MsgInfo& message, OrNull<RTConnection*> connection = nullptr);
// What a host hears of something that he has asked for. Without memory for that he is disconnected: he would wait for ever.
struct RTAnswer {
    RTOpCode opCode;
    uint32_t answers;  // the number of his message
    uint32_t hostChannel = 0;
    DownLoadableWatcher object{};
    MgErr error = kNoErr;
    uint32_t dataWord = 0;
    std::string_view data = {};
};
void AnswerHost(RTConnection& connection, const RTAnswer& answer);  // nothing happens once he has gone
void PingHost(RTConnection& connection);  // one that has gone without a word is found out so
// Asks him whether he has seen the values that he was told, now or soon.
void PingHostForValues(RTConnection& connection);
void PingHostsForValues();  // when the timer says so
constexpr int32_t kHostPingTimer = 20;
void RTProtocolWriteQueuedMessages(RTProtocol* protocol);  // as many as the connection takes now. Main thread
