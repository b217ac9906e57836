// The connection of one application context to its development host. Messages are a header and, after it, as many bytes as
// the header says (the tail). Everything but queueing a message belongs to the main loop.
#pragma once
#include "host/MsgInfo.h"
#include "net/Connection.h"
#include <array>
#include <span>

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
};

class RTConnection : public Connection {
public:
    ~RTConnection() override;

    RTProtocol* Protocol() const { return m_protocol; }
    JQContext* Context() const { return m_context; }
    MgErr SetProtocol(RTProtocol* protocol);  // 42: it has another one

    bool IsEstablished() const { return m_established; }
    void SetEstablished() { m_established = true; }
    bool HostIsLittleEndian() const { return m_hostIsLittleEndian; }
    void SetHostIsLittleEndian(bool little) { m_hostIsLittleEndian = little; }

    // The message received last. Its tail stays until the next read is armed.
    const RTCommandHeader& Header() const { return m_received.command; }
    const RTEstablishHeader& EstablishHeader() const { return m_received.establish; }
    std::span<const uint8_t> Tail() const;

    // What is called with a whole message. Not 0: the next one may be read; else whoever took it over arms the read.
    virtual int32_t EstablishAction(MgErr error) = 0;
    virtual int32_t CommandAction(MgErr error) = 0;
    // Fills the packet, which grows as needed. With size 0 there is nothing to send.
    virtual MgErr BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size) = 0;

    uint32_t NextSequence() { return m_nextSequence++; }

    int32_t channelCount = 0;
    uint32_t lastReceived = 0;  // sequence number
    bool skipNextReadEvent = false;
    std::array<RTSyncCall, 256> syncCalls;
    std::vector<RTPendingSync> pendingSyncs;

protected:
    RTConnection(JQContext* context, const NCAddr& peer);

private:
    JQContext* m_context;
    RTProtocol* m_protocol = nullptr;
    bool m_established = false;
    bool m_hostIsLittleEndian = false;
    uint32_t m_nextSequence = 0;
    union {
        RTCommandHeader command = {};
        RTEstablishHeader establish;
    } m_received;
};

inline constinit std::vector<RTConnection*> gRTConnectionList;  // those that exist: ask it before you use one again
bool RTConnectionIsListed(const RTConnection* connection);

// Puts a copy on the connection's queue (null: the protocol's own), on any thread. The main loop sends it.
MgErr RTProtocolQueueMessage(RTProtocol* protocol, const MsgInfo& message, RTConnection* connection = nullptr);
MgErr RTProtocolWriteQueuedMessages(RTProtocol* protocol);  // as many as the connection takes now
MgErr RJQReadPendingMsges(RTProtocol* protocol);            // arms the next read
