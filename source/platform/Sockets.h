// IPv4 sockets, and waiting for them. Addresses and ports are in network byte order. Functions return -1 on
// failure; SocketError then gives the reason, as a code of <cerrno>.
#pragma once
#include "platform/OrNull.h"
#include <cstdint>
#include <string>
#include <vector>

struct SocketAddress {
    uint32_t ip = 0;    // 0 means any address
    uint16_t port = 0;  // 0 lets the system choose
    friend bool operator==(const SocketAddress&, const SocketAddress&) = default;
};

enum class SocketOption { kReuseAddress, kSendBuffer, kReceiveBuffer, kBroadcast, kNoDelay, kMulticastTTL, kMostUnsent };  // ORDER SOCKETOPTION

int32_t SocketOpen(bool datagram);
int32_t SocketClose(int32_t fd);
int32_t SocketBind(int32_t fd, const SocketAddress& address);
int32_t SocketListen(int32_t fd, int32_t backlog);
int32_t SocketStopListening(int32_t fd);  // works at once, even while another thread waits for the socket
int32_t SocketAccept(int32_t fd, SocketAddress* peer);  // returns the new descriptor
uint32_t MostOpenFiles();  // the system's limit for this process, with its connections
// True if the process can hardly open more descriptors. The last ones are reserved for its files, and for ending
// it properly.
bool SocketIsAmongLast(int32_t fd);
int32_t SocketConnect(int32_t fd, const SocketAddress& address);
// Returns 0 if the peer has closed the connection.
int32_t SocketReceive(int32_t fd, void* data, int32_t size, OrNull<SocketAddress*> from = nullptr);
// Returns an error if the peer has disconnected; never raises a signal.
int32_t SocketSend(int32_t fd, const void* data, int32_t size, OrNull<const SocketAddress*> to = nullptr);
int32_t SocketSetNonBlocking(int32_t fd);
// value: 0 or 1; a number of bytes for buffers and kMostUnsent; a number of hops for kMulticastTTL.
int32_t SocketSetOption(int32_t fd, SocketOption option, int32_t value);
// Makes the system check a silent peer. If the peer doesn't answer, or accepts no data, for the given time, the
// connection fails.
int32_t SocketWatchPeer(int32_t fd, int32_t periodMs);
int32_t SocketJoinGroup(int32_t fd, uint32_t groupIP, uint32_t interfaceIP);
int32_t SocketSendThrough(int32_t fd, uint32_t interfaceIP);  // sets the interface that sends multicasts
int32_t SocketUseOnly(int32_t fd, uint32_t interfaceIP);      // ignores all other interfaces; ordinary users can set it once
int32_t SocketGetAddress(int32_t fd, SocketAddress* own);
int32_t SocketGetPending(int32_t fd, int32_t* error);  // gives the result of a connect that ran in the background
int32_t SocketError();

// A channel that ends a wait in another thread: its read end becomes readable when WakeUp is called.
int32_t WakeUpChannelOpen(int32_t ends[2]);  // read end, write end; close both with SocketClose
void WakeUp(int32_t writeEnd);
void WakeUpDrain(int32_t readEnd);

struct SocketWait {
    int32_t fd;        // may occur several times in the list
    bool read, write;  // what to wait for; entries with neither are ignored
    bool canRead = false, canWrite = false;
    bool isBad = false;  // the descriptor isn't open
};
// Waits until sockets are ready, and returns their number. A negative timeout waits without limit.
int32_t SocketsWait(std::vector<SocketWait>& sockets, int32_t timeoutMs);

// Names and interfaces. Results are empty if there are none, or if the look-up fails.
std::vector<uint32_t> AddressesOfHost(const char* name);
std::string HostOfAddress(uint32_t ip);
bool AddressesOfInterfaces(std::vector<uint32_t>* addresses);  // in the system's order; false if the system doesn't tell
