/*
 * Wraps the system's IPv4 sockets, a pipe for waking a waiting thread, and look-ups of hosts and
 * interfaces. Addresses and ports are passed on unconverted, so callers give and get them in
 * network byte order. Most functions return the system's result; after a failure SocketError has
 * to be read on the same thread before another call changes errno. SocketsWait merges its waits in
 * a Polled that each thread keeps, asks poll, and writes the answers into the same records. If the
 * read end of the wake-up pipe is among them, WakeUp ends the wait, and WakeUpDrain then empties
 * the pipe.
 */
#include "platform/Sockets.h"
#include "platform/OrNull.h"
#include "platform/ThreadOwn.h"
#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <ifaddrs.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

static sockaddr_in ToSystem(const SocketAddress& address)
{
    sockaddr_in system{};
    system.sin_family = AF_INET;
    system.sin_addr.s_addr = address.ip;
    system.sin_port = address.port;
    return system;
}

static SocketAddress FromSystem(const sockaddr_in& system) { return {system.sin_addr.s_addr, system.sin_port}; }
static sockaddr* Plain(sockaddr_in& address) { return reinterpret_cast<sockaddr*>(&address); }
static const sockaddr* Plain(const sockaddr_in& address) { return reinterpret_cast<const sockaddr*>(&address); }

// The flag is set at creation because a separate call would leave a moment in which another thread
// could start a program that inherits the socket.
int32_t SocketOpen(bool datagram) { return socket(AF_INET, (datagram ? SOCK_DGRAM : SOCK_STREAM) | SOCK_CLOEXEC, 0); }

// The system resets a connection that is closed with unread data: the peer would lose what it hasn't received yet. So the data are read first,
// but no more than a megabyte.
int32_t SocketClose(int32_t fd)
{
    char unread[4096];
    // 256 parts of 4096 bytes make the megabyte. MSG_DONTWAIT keeps a silent but open connection
    // from blocking the close; the loop ends at the first result of 0 or -1.
    for (int32_t parts = 0; parts < 256 && recv(fd, unread, sizeof unread, MSG_DONTWAIT) > 0; parts++) {
    }
    return close(fd);
}

int32_t SocketListen(int32_t fd, int32_t backlog) { return listen(fd, backlog); }
// Unlike close, this also makes a thread that is blocked in accept return with an error. The
// descriptor stays open and still has to be closed.
int32_t SocketStopListening(int32_t fd) { return shutdown(fd, SHUT_RDWR); }
int32_t SocketError() { return errno; }

int32_t SocketBind(int32_t fd, const SocketAddress& address)
{
    const sockaddr_in system = ToSystem(address);
    return bind(fd, Plain(system), sizeof system);
}

int32_t SocketAccept(int32_t fd, SocketAddress* peer)
{
    sockaddr_in system{};
    socklen_t size = sizeof system;
    // An accepted socket doesn't inherit the close-on-exec flag from the listening one, so it is
    // asked for again.
    const int32_t accepted = accept4(fd, Plain(system), &size, SOCK_CLOEXEC);
    if (accepted >= 0)
        *peer = FromSystem(system);
    return accepted;
}

int32_t SocketConnect(int32_t fd, const SocketAddress& address)
{
    const sockaddr_in system = ToSystem(address);
    return connect(fd, Plain(system), sizeof system);
}

int32_t SocketReceive(int32_t fd, void* data, int32_t size, OrNull<SocketAddress*> from)
{
    // Zeroed because the system names no sender for a stream; *from then becomes address 0 and
    // port 0.
    sockaddr_in system{};
    socklen_t addressSize = sizeof system;
    const auto received = recvfrom(fd, data, size, 0, from ? Plain(system) : nullptr, from ? &addressSize : nullptr);
    if (received >= 0 && from)
        *from = FromSystem(system);
    return int32_t(received);
}

int32_t SocketSend(int32_t fd, const void* data, int32_t size, OrNull<const SocketAddress*> to)
{
    const sockaddr_in system = to ? ToSystem(*to) : sockaddr_in{};
    // Without MSG_NOSIGNAL, sending on a connection that the peer has closed would raise SIGPIPE,
    // which ends the process by default. So it is an ordinary error, EPIPE.
    return int32_t(sendto(fd, data, size, MSG_NOSIGNAL, to ? Plain(system) : nullptr, to ? sizeof system : 0));
}

int32_t SocketSetNonBlocking(int32_t fd)
{
    const int flags = fcntl(fd, F_GETFL);
    return flags < 0 ? -1 : fcntl(fd, F_SETFL, flags | O_NONBLOCK);
}

int32_t SocketSetOption(int32_t fd, SocketOption option, int32_t value)
{
    struct Known {
        int level, name;
    };
    static constexpr Known known[] = {  // ORDER SOCKETOPTION
        {SOL_SOCKET, SO_REUSEADDR}, {SOL_SOCKET, SO_SNDBUF},    {SOL_SOCKET, SO_RCVBUF},
        {SOL_SOCKET, SO_BROADCAST}, {IPPROTO_TCP, TCP_NODELAY}, {IPPROTO_IP, IP_MULTICAST_TTL},
        {IPPROTO_TCP, TCP_NOTSENT_LOWAT},
    };
    // The option's value is the index, without a range check: 4 selects TCP_NODELAY. A new option
    // needs its row at the matching place.
    const Known& one = known[int(option)];
    return setsockopt(fd, one.level, one.name, &value, sizeof value);
}

int32_t SocketWatchPeer(int32_t fd, int32_t periodMs)
{
    struct Setting {
        int level, name, value;
    };
    // A silent peer is probed after one interval, and five unanswered probes take five more, hence
    // a sixth of the period: 60000 ms gives 10 s. TCP_USER_TIMEOUT covers the other case, sent
    // data that stay unacknowledged.
    const int interval = std::clamp(periodMs / 6000, 1, 32767);  // seconds, in the range that the system accepts
    const Setting settings[] = {
        {IPPROTO_TCP, TCP_KEEPIDLE, interval}, {IPPROTO_TCP, TCP_KEEPINTVL, interval}, {IPPROTO_TCP, TCP_KEEPCNT, 5},
        {IPPROTO_TCP, TCP_USER_TIMEOUT, periodMs},   {SOL_SOCKET, SO_KEEPALIVE, 1},
    };
    int32_t result = 0;
    // Each result is 0 or -1, so the sum of bits is -1 if one setting failed. The rest are tried
    // nevertheless.
    for (const Setting& each : settings)
        result |= setsockopt(fd, each.level, each.name, &each.value, sizeof each.value);
    return result;
}

int32_t SocketJoinGroup(int32_t fd, uint32_t groupIP, uint32_t interfaceIP)
{
    const ip_mreq request{{groupIP}, {interfaceIP}};
    return setsockopt(fd, IPPROTO_IP, IP_ADD_MEMBERSHIP, &request, sizeof request);
}

int32_t SocketUseOnly(int32_t fd, uint32_t interfaceIP)
{
    ifaddrs* interfaces = nullptr;
    int32_t result = -1;
    (void)getifaddrs(&interfaces);
    // Goes on until one binding succeeds. The result stays -1 if no interface has the address or
    // the list couldn't be read.
    for (const ifaddrs* one = interfaces; one && result; one = one->ifa_next) {
        if (!one->ifa_addr || one->ifa_addr->sa_family != AF_INET || reinterpret_cast<const sockaddr_in*>(one->ifa_addr)->sin_addr.s_addr != interfaceIP)
            continue;
        const std::string name(one->ifa_name, strcspn(one->ifa_name, ":"));  // a further address of an interface has a name like eth0:1
        result = setsockopt(fd, SOL_SOCKET, SO_BINDTODEVICE, name.c_str(), socklen_t(name.size()));
    }
    freeifaddrs(interfaces);
    return result;
}

// The emulator doesn't know this option. But the system sends the multicasts of a socket that is bound to an interface's address through that
// interface anyway.
int32_t SocketSendThrough(int32_t fd, uint32_t interfaceIP)
{
    const in_addr address{interfaceIP};
    const int32_t result = setsockopt(fd, IPPROTO_IP, IP_MULTICAST_IF, &address, sizeof address);
    SocketAddress own;
    // The order matters: errno must be tested before SocketGetAddress can change it, and `own` is
    // filled only if that call returns 0.
    return result && errno == ENOPROTOOPT && !SocketGetAddress(fd, &own) && own.ip == interfaceIP ? 0 : result;
}

// After binding to port 0, this tells which port the system chose.
int32_t SocketGetAddress(int32_t fd, SocketAddress* own)
{
    sockaddr_in system{};
    socklen_t size = sizeof system;
    const int32_t result = getsockname(fd, Plain(system), &size);
    if (!result)
        *own = FromSystem(system);
    return result;
}

// The return value only says whether the query worked; the socket's own error goes to *error, 0 if
// there is none. Reading it clears it. This is how the outcome of a non-blocking connect is learnt
// once the socket is writable.
int32_t SocketGetPending(int32_t fd, int32_t* error)
{
    socklen_t size = sizeof *error;
    return getsockopt(fd, SOL_SOCKET, SO_ERROR, error, &size);
}

// ends[0] is for reading, ends[1] for writing. Both are non-blocking: WakeUp must not hang on a
// full pipe, nor WakeUpDrain on an empty one.
int32_t WakeUpChannelOpen(int32_t ends[2]) { return pipe2(ends, O_NONBLOCK | O_CLOEXEC); }

// Writes a byte to the pipe. If the pipe is full, it is readable already, so the error doesn't matter.
void WakeUp(int32_t writeEnd) { [[maybe_unused]] const auto written = write(writeEnd, "w", 1); }

void WakeUpDrain(int32_t readEnd)
{
    char bytes[64];
    // A short read means that the pipe is empty: 70 bytes are read as 64 and 6. After exactly 64,
    // the next read fails and ends the loop too.
    while (read(readEnd, bytes, sizeof bytes) == sizeof bytes) {}
}

uint32_t MostOpenFiles()
{
    rlimit files{};
    return getrlimit(RLIMIT_NOFILE, &files) ? UINT32_MAX : uint32_t(std::min<rlim_t>(files.rlim_cur, UINT32_MAX));
}

bool SocketIsAmongLast(int32_t fd)
{
    constexpr uint32_t kReserve = 32;
    const uint32_t most = MostOpenFiles();
    // New descriptors get the lowest free number, so a high one shows that few are left. A limit
    // of 1024 reserves 32, so 992 is the first among the last; a limit of 64 reserves 8, starting
    // at 56.
    return uint32_t(fd) >= most - std::min(kReserve, most / 8);
}

namespace {

// The request to the system, kept between waits because the same thread waits again and again. Each
// descriptor appears once, however many waits name it.
struct Polled {
    std::vector<pollfd> asked;
    std::vector<int32_t> places;  // index in `asked` for each descriptor; kNowhere if it isn't there

    static constexpr int32_t kNowhere = -1;
    // Resets only the places used last time, not the whole table, which is as long as the highest
    // descriptor seen. It needs the old `asked` for that, so it must run before the clear.
    void Begin(size_t most)
    {
        for (const pollfd& one : asked)
            places[size_t(one.fd)] = kNowhere;
        asked.clear();
        asked.reserve(most);
    }
    void Add(const SocketWait& socket)
    {
        if (size_t(socket.fd) >= places.size())
            places.resize(size_t(socket.fd) + 1, kNowhere);
        // Taken after the resize, which may move the elements.
        int32_t& place = places[size_t(socket.fd)];
        if (place == kNowhere) {
            place = int32_t(asked.size());
            asked.push_back({socket.fd, 0, 0});
        }
        // Waits on the same descriptor are combined: one for reading and one for writing ask for
        // both events in a single entry.
        asked[size_t(place)].events |= short((socket.read ? POLLIN : 0) | (socket.write ? POLLOUT : 0));
    }
    // Only for sockets that were added in this round; for others the place is kNowhere, which is
    // no valid index.
    short SeenOf(const SocketWait& socket) const { return asked[size_t(places[size_t(socket.fd)])].revents; }
};

}  // namespace

// Returns whether anything is awaited on the socket. Others are left out, since the system always reports
// hang-ups.
static bool IsAwaited(const SocketWait& socket) { return socket.fd >= 0 && (socket.read || socket.write); }

// Polls in several calls, since the system refuses more descriptors at once than the process may have open
// files. That limit can be lowered while files are open.
static int32_t PollInParts(std::vector<pollfd>& asked, int32_t timeoutMs)
{
    constexpr int32_t kPauseMs = 10;
    size_t most = asked.size();
    for (int32_t waitedMs = 0;; waitedMs += kPauseMs) {
        int32_t ready = 0;
        for (size_t begin = 0; begin < asked.size();) {
            const size_t count = std::min(most, asked.size() - begin);
            // Doesn't wait, since waiting for one part would miss events in the others. The pause
            // between rounds does the waiting.
            const int32_t seen = poll(&asked[begin], count, 0);
            if (seen < 0 && (errno != EINVAL || most == 1))
                return seen;
            if (seen < 0) {
                // Rounds up, so it reaches 1 but not 0: 5, 3, 2, 1. The same part is then tried
                // again, and later rounds keep the smaller size.
                most = (most + 1) / 2;
                continue;
            }
            ready += seen;
            begin += count;
        }
        // Only pauses are counted, in steps of 10 ms: a timeout of 25 ends after 30, and 0 allows
        // a single round.
        if (ready || (timeoutMs >= 0 && waitedMs >= timeoutMs))
            return ready;
        usleep(kPauseMs * 1000);
    }
}

int32_t SocketsWait(std::vector<SocketWait>& sockets, int32_t timeoutMs)
{
    Polled& polled = ThreadOwn<Polled>();
    polled.Begin(sockets.size());
    for (const SocketWait& one : sockets)
        if (IsAwaited(one))
            polled.Add(one);
    int32_t ready = poll(polled.asked.data(), polled.asked.size(), timeoutMs);
    if (ready < 0 && errno == EINVAL)
        ready = PollInParts(polled.asked, timeoutMs);
    // Runs after a timeout or failure too, so that no answers of an earlier wait remain in the
    // records.
    for (SocketWait& one : sockets) {
        const short seen = ready > 0 && IsAwaited(one) ? polled.SeenOf(one) : short(0);
        one.isBad = seen & POLLNVAL;
        // Hang-ups and errors count as readable and writable, so the caller tries the operation
        // and learns the reason from it.
        one.canRead = one.read && seen & (POLLIN | POLLHUP | POLLERR);
        one.canWrite = one.write && seen & (POLLOUT | POLLHUP | POLLERR);
    }
    // Counts descriptors, not records: two waits on one ready socket give 1.
    return ready;
}

std::vector<uint32_t> AddressesOfHost(const char* name)
{
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;  // otherwise each address is returned once for each kind of socket
    std::vector<uint32_t> addresses;
    if (getaddrinfo(name, nullptr, &wanted, &found) != 0)
        return addresses;
    for (const addrinfo* one = found; one; one = one->ai_next)
        addresses.push_back(reinterpret_cast<const sockaddr_in*>(one->ai_addr)->sin_addr.s_addr);
    freeaddrinfo(found);
    return addresses;
}

std::string HostOfAddress(uint32_t ip)
{
    const sockaddr_in system = ToSystem({ip, 0});
    char name[NI_MAXHOST];
    // NI_NAMEREQD makes the look-up fail if the address has no name; otherwise the result would be
    // the address in digits.
    return getnameinfo(Plain(system), sizeof system, name, sizeof name, nullptr, 0, NI_NAMEREQD) ? "" : name;
}

bool AddressesOfInterfaces(std::vector<uint32_t>* addresses)
{
    ifaddrs* interfaces = nullptr;
    if (getifaddrs(&interfaces) != 0)
        return false;
    for (const ifaddrs* one = interfaces; one; one = one->ifa_next) {
        // Interfaces without an address have a null ifa_addr. Addresses are appended to what the
        // vector already holds.
        if (one->ifa_addr && one->ifa_addr->sa_family == AF_INET)
            addresses->push_back(reinterpret_cast<const sockaddr_in*>(one->ifa_addr)->sin_addr.s_addr);
    }
    freeifaddrs(interfaces);
    return true;
}
