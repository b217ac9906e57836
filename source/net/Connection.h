// What all protocols' connections have in common: a socket, and a queue of messages to send. Only the queue may be
// used outside the main loop.
#pragma once
#include "components/Forward.h"
#include "net/ConnWriteQueue.h"
#include "net/NCAddr.h"

class AsyncRef;
struct JQObjReferenceInfo;

class Connection {
public:
    virtual ~Connection();
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    uint32_t Socket() const { return m_socket; }  // 0: closed
    const NCAddr& Peer() const { return m_peer; }
    bool IsEstablished() const { return m_established; }
    ConnWriteQueue& Queue() { return m_queue; }

    // Gives the peer's reference number for an object with a local reference. Returns kArgErr if the peer has none.
    virtual MgErr FindRemoteJQObjRefOrRecepe(uint32_t localRef, uint32_t* remote, OrNull<JQObjReferenceInfo*> info) { return kArgErr; }
    // Asks the peer to read or write properties, or to call methods, of a panel. `ref` ends when the answer arrives.
    virtual MgErr SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut,
                                 OrNull<AsyncRef*> ref, Bool32 asksProperties, int32_t kqRefOrNone)
    {
        return kNotSupportedErr;
    }
    virtual MgErr ReceivedError() const = 0;  // of the last message received
    virtual bool IsServer() const = 0;
    virtual bool IsRemotePanelServer() const { return false; }

protected:
    explicit Connection(const NCAddr& peer) : m_peer(peer) {}
    MgErr CloseSocket();  // pending operations end with kConnClosedErr

    uint32_t m_socket = 0;
    bool m_established = false;

private:
    const NCAddr m_peer;
    ConnWriteQueue m_queue;
};
