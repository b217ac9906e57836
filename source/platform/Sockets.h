// IPv4 sockets and the wait for them. Addresses and ports are in network byte order. What fails gives -1, and
// SocketError tells why, with the codes of <cerrno>.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>
#include <string>
#include <vector>

struct SocketAddress {
    uint32_t ip = 0;    // 0: any
    uint16_t port = 0;  // 0: the system's choice
    friend bool operator==(const SocketAddress&, const SocketAddress&) = default;
};

enum class SocketOption { kReuseAddress, kSendBuffer, kReceiveBuffer, kBroadcast, kNoDelay, kMulticastTTL, kMostUnsent };  // ORDER SOCKETOPTION

int32_t SocketOpen(bool datagram);
int32_t SocketClose(int32_t fd);
int32_t SocketBind(int32_t fd, const SocketAddress& address);
int32_t SocketListen(int32_t fd, int32_t backlog);
int32_t SocketStopListening(int32_t fd);  // at once, also while somebody waits for it
int32_t SocketAccept(int32_t fd, SocketAddress* peer);  // the new descriptor
// The process can hardly open any more: the last descriptors are for its files, and for its end.
bool SocketIsAmongLast(int32_t fd);
int32_t SocketConnect(int32_t fd, const SocketAddress& address);
int32_t SocketReceive(int32_t fd, void* data, int32_t size, OrNull<SocketAddress*> from = nullptr);  // 0: the peer has closed
// A peer that has gone is an error, never a signal.
int32_t SocketSend(int32_t fd, const void* data, int32_t size, OrNull<const SocketAddress*> to = nullptr);
int32_t SocketSetNonBlocking(int32_t fd);
int32_t SocketSetOption(int32_t fd, SocketOption option, int32_t value);  // value: 0 or 1; of buffers and kMostUnsent bytes; of kMulticastTTL hops
// The system asks a silent peer for signs of life. One who gives none for so long, or takes nothing of what waits for him, is gone: the
// connection fails.
int32_t SocketWatchPeer(int32_t fd, int32_t periodMs);
int32_t SocketJoinGroup(int32_t fd, uint32_t groupIP, uint32_t interfaceIP);
int32_t SocketSendThrough(int32_t fd, uint32_t interfaceIP);  // of multicasts
int32_t SocketGetAddress(int32_t fd, SocketAddress* own);
int32_t SocketGetPending(int32_t fd, int32_t* error);  // of a connect that went on in the background
int32_t SocketError();

// A channel that wakes a wait: readable once something was written to it.
int32_t WakeUpChannelOpen(int32_t ends[2]);  // read, write; both are closed with SocketClose
void WakeUp(int32_t writeEnd);
void WakeUpDrain(int32_t readEnd);

struct SocketWait {
    int32_t fd;        // may come more than once
    bool read, write;  // what is waited for: a descriptor with neither is passed over
    bool canRead = false, canWrite = false;
    bool isBad = false;  // it is not open
};
// The number that are ready. Below 0 milliseconds it waits without limit.
int32_t SocketsWait(std::vector<SocketWait>& sockets, int32_t timeoutMs);

// Names and interfaces. Empty: none, or nobody could tell.
std::vector<uint32_t> AddressesOfHost(const char* name);
std::string HostOfAddress(uint32_t ip);
bool AddressesOfInterfaces(std::vector<uint32_t>* addresses);  // in the system's order; false: it doesn't tell
