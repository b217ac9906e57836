// A socket, which is closed when the object is deleted. Functions return the system's results: if one is below 0,
// GetSockError tells why.
//
// A protocol with sockets of its own derives a class from this one, and can then change the bytes on their way, for
// example.
#pragma once
#include "core/DebugStream.h"
#include "platform/Sockets.h"
#include <memory>
#include <utility>

class JQSocket : public DbgFmtToDebugStream {
public:
    explicit JQSocket(int32_t fdOrNone) : m_fd(fdOrNone) {}
    virtual ~JQSocket();
    JQSocket(const JQSocket&) = delete;
    JQSocket& operator=(const JQSocket&) = delete;

    DebugStream& ToDebugStream(DebugStream& stream) const override;
    virtual int32_t CloseSock();
    virtual int32_t Connect(const SocketAddress& address) { return SocketConnect(m_fd, address); }
    virtual MgErr FinishConnect(MgErr err) { return err; }  // may replace the error code of a connect
    virtual int32_t Recv(void* data, int32_t size) { return SocketReceive(m_fd, data, size); }
    virtual bool MayKeepBytes() const { return false; }  // true if it may hold received bytes that only another Recv returns
    virtual int32_t Send(const void* data, int32_t size) { return SocketSend(m_fd, data, size); }
    virtual int32_t SetNonBlocking() { return SocketSetNonBlocking(m_fd) ? GetSockError() : 0; }  // 0 or the error
    virtual int32_t GetSockError() const { return SocketError(); }

    bool IsValid() const { return m_fd >= 0; }
    int32_t GetFd() const { return IsValid() ? m_fd : -1; }
    // Never returns null. If it fails, the socket isn't valid.
    static std::unique_ptr<JQSocket> Open(bool isForDatagrams);
    std::unique_ptr<JQSocket> Accept(SocketAddress* peer);
    // Sets up sending, receiving or both through one interface. Returns 0 or the system's error.
    int32_t SetMulticast(uint32_t groupOrNone, uint32_t interfaceIP, bool receive, bool send);
    int32_t SetMulticastTTL(uint8_t ttl) { return SocketSetOption(m_fd, SocketOption::kMulticastTTL, ttl) ? GetSockError() : 0; }

protected:
    int32_t TakeFd() { return std::exchange(m_fd, -1); }  // the caller has to close it

private:
    int32_t m_fd;
};
