// The connection of one application context to its development host. Messages are a header and, after it, as many bytes as
// the header says (the tail). Everything but queueing a message belongs to the main loop.
#pragma once
#include "host/messages/MsgInfo.h"
#include "net/Connection.h"
#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <vector>

struct RTCommandHeader {
    uint32_t sequence;  // the sender's own count
    int32_t opCode;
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
    uint32_t cpu;
    uint32_t unitCount;
    uint32_t zero[8];
    uint32_t result;
    uint32_t flags;
    uint32_t system;
    uint32_t language;
    uint8_t cpuFeatures;
    uint8_t alsoZero[7];
};
static_assert(sizeof(RTEstablishHeader) == 76);

// A message to the host whose answer somebody waits for.
struct RTSyncCall {
    uint32_t sequence = 0;
    int32_t opCode = 0;  // 0: the slot is free
    int32_t awaited = 0;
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

class RTConnection : public Connection, public std::enable_shared_from_this<RTConnection> {
public:
    static constexpr uint32_t kFirstSize = 4096;  // of the two buffers, which grow

    ~RTConnection() override;

    RTProtocol* Protocol() const { return m_protocol; }  // null: the connection has ended
    JQContext* Context() const { return m_context; }

    bool HostIsLittleEndian() const { return m_hostIsLittleEndian; }
    void SetHostIsLittleEndian(bool little) { m_hostIsLittleEndian = little; }

    // The message received last. Its tail stays until the next read is armed.
    const RTCommandHeader& Header() const { return m_received.command; }
    const RTEstablishHeader& EstablishHeader() const { return m_received.establish; }
    std::span<const uint8_t> Tail() const;

    // The answer to the first header. An error has ended the connection.
    MgErr SendEstablishReply(const RTEstablishHeader& reply);

    // What is called with a whole message; the error is always 0. Not 0: the next one may be read; else whoever took it over
    // arms the read.
    virtual int32_t EstablishAction(MgErr error) = 0;
    virtual int32_t CommandAction(MgErr error) = 0;
    // Fills the packet, which grows as needed. With size 0 there is nothing to send.
    virtual MgErr BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size) = 0;

    MgErr ReceivedError() const override { return m_received.command.error; }
    bool IsServer() const override { return true; }

    int32_t channelCount = 0;
    uint32_t lastReceived = 0;  // sequence number
    bool skipNextReadEvent = false;
    std::array<RTSyncCall, 256> syncCalls;
    std::vector<RTPendingSync> pendingSyncs;  // under gRTRights

protected:
    RTConnection(JQContext* context, RTProtocol* protocol, const NCAddr& peer);

private:
    friend class RTProtocol;
    friend uint32_t NextRTSequence(RTProtocol* protocol, RTConnection* connection);
    friend MgErr RTProtocolQueueMessage(RTProtocol* protocol, const MsgInfo& message, RTConnection* connection);
    friend bool RJQAnyContextHasPendingMsgs();
    friend MgErr RTProtocolWriteQueuedMessages(RTProtocol* protocol);
    friend MgErr RJQReadPendingMsges(RTProtocol* protocol);

    void Accept(uint32_t socket) { m_socket = socket; }
    void End();  // the object stays while somebody works with it

    // Reading. Each step may end the connection.
    using Step = int32_t (RTConnection::*)();
    MgErr ReadHeader();
    MgErr Read(void* to, uint32_t size, int32_t limitMs, Step next);
    void ReadComplete(MgErr err);
    int32_t TakeEstablishHeader();
    int32_t TakeHeader();
    int32_t TakeTail() { return CommandAction(kNoErr); }
    void ArmNextRead();
    void ReadOn();  // if reading was held back, and needn't be any more
    static void ReadCallBack(struct NCEvt* event, uint32_t socket);

    // Writing
    MgErr WriteQueued();
    uint32_t BuildCurrent();  // the packet's size; 0: nothing is to be sent
    MgErr SendPacket(uint32_t size);
    MgErr WriteComplete(MgErr err);
    static void WriteCallBack(struct NCEvt* event, uint32_t socket);

    JQContext* const m_context;
    RTProtocol* m_protocol;
    bool m_hostIsLittleEndian = false;
    uint32_t m_nextSequence = 0;
    Step m_next = nullptr;
    bool m_readHeldBack = false;
    std::atomic<bool> m_lostMessage = false;  // one that should have been queued: the host would wait for it
    UHandle m_sendHandle = nullptr;
    union {
        RTCommandHeader command = {};
        RTEstablishHeader establish;
    } m_received;
};

// Guards the two lists of what exists, what a protocol's connection is, and the channels' records. Nothing is taken under it but
// the locks of cookies and memory.
extern constinit ThMutex gRTRights;

inline constinit std::vector<RTConnection*> gRTConnectionList;  // changed by the main loop only
bool RTConnectionIsListed(const RTConnection* connection);

// The number of the next message to the host. Without connection, the protocol's own; 0 without a host.
uint32_t NextRTSequence(RTProtocol* protocol, RTConnection* connection = nullptr);

// The element stays out of its run queue until the host resumes it, or goes. False: there is no host. std::bad_alloc
bool ParkElement(RTProtocol* protocol, const RTPendingSync& waiting);
// Takes the element off the list and puts it back on its run queue. False: it doesn't wait. ResumeAll: those of the connection.
bool ResumeWaitingElement(RTConnection& connection, const RTPendingSync& waiting);
void ResumeAllWaitingElements(RTConnection& connection);

// Puts a copy on the queue of the protocol's connection, on any thread; nothing happens without a host. The main loop sends it.
MgErr RTProtocolQueueMessage(RTProtocol* protocol, const MsgInfo& message, RTConnection* connection = nullptr);
// Main thread. 64: there is no connection.
MgErr RTProtocolWriteQueuedMessages(RTProtocol* protocol);  // as many as the connection takes now
MgErr RJQReadPendingMsges(RTProtocol* protocol);            // arms the next read

// For the main loop.
bool RJQAnyContextHasPendingMsgs();
void RJQProcessPendingMsgs();
bool RJQReadIsDue();  // a host may have sent more already: the loop should not pause before it looks
