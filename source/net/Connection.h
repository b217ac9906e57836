// What others see of a connection, whatever it speaks: a socket, and what waits to be sent. All but the queue belongs to the main
// loop.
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

    // The other side's number of an object that this one knows by its reference. kArgErr: it has none.
    virtual MgErr FindRemoteJQObjRefOrRecepe(uint32_t localRef, uint32_t* remote, OrNull<JQObjReferenceInfo*> info) { return kArgErr; }
    // Asks the other side for properties or methods of a panel; the answer ends the reference.
    virtual MgErr SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut,
                                 OrNull<AsyncRef*> ref, Bool32 asksProperties, int32_t kqRefOrNone)
    {
        return kNotSupportedErr;
    }
    virtual MgErr ReceivedError() const = 0;  // of the message received last
    virtual bool IsServer() const = 0;
    virtual bool IsRemotePanelServer() const { return false; }

protected:
    explicit Connection(const NCAddr& peer) : m_peer(peer) {}
    MgErr CloseSocket();  // what is pending on it ends with kConnClosedErr

    uint32_t m_socket = 0;
    bool m_established = false;

private:
    const NCAddr m_peer;
    ConnWriteQueue m_queue;
};
