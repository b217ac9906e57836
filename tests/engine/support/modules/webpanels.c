/* A module of the web server for panel clients: accepts them on a thread of its own, and hands each to the engine. It says the
   port, which webserver.c also notes in a file. */
#include <arpa/inet.h>
#include <errno.h>
#include <fcntl.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/socket.h>
#include <unistd.h>

struct Conn {
    const void* const* functions;
    int fd;
    char address[INET_ADDRSTRLEN];
};

struct Callbacks {
    unsigned version, unused[3];
    int (*tcpAccessAllowed)(const char* address);
    int (*adoptConnection)(struct Conn* conn);
};

static struct Callbacks engine;
char gPanelClientsPort[8];

static void Destroy(struct Conn* conn) { free(conn); }
static void Release(struct Conn* conn)
{
    close(conn->fd);
    free(conn);
}
static int Port(struct Conn* conn) { return 80; }
static const char* Address(struct Conn* conn) { return conn->address; }
static int Descriptor(struct Conn* conn) { return conn->fd; }
static int SetBlocking(struct Conn* conn, int on) { return fcntl(conn->fd, F_SETFL, on ? 0 : O_NONBLOCK); }
static int Result(int result) { return result >= 0 ? result : errno == EAGAIN ? -1 : -errno; }
static int Receive(struct Conn* conn, char* to, int size) { return Result(recv(conn->fd, to, size, 0)); }
static int Send(struct Conn* conn, const char* from, int size) { return Result(send(conn->fd, from, size, MSG_NOSIGNAL)); }

/* In the order of the engine's class, whose destructor takes two places. */
static const void* const kFunctions[] = {Destroy, Destroy, Release, Port, Address, Descriptor, SetBlocking, Receive, Send};

static void* Serve(void* listener)
{
    for (;;) {
        struct sockaddr_in peer;
        socklen_t size = sizeof peer;
        const int fd = accept((int)(long)listener, (struct sockaddr*)&peer, &size);
        struct Conn* const conn = fd < 0 ? NULL : malloc(sizeof *conn);
        if (!conn)
            return NULL;
        conn->functions = kFunctions;
        conn->fd = fd;
        inet_ntop(AF_INET, &peer.sin_addr, conn->address, sizeof conn->address);
        if (engine.tcpAccessAllowed(Address(conn)))
            engine.adoptConnection(conn);
        else
            Release(conn);
    }
}

/* Each start of the web server calls it. */
int SetJQCallback_webpanels(const struct Callbacks* callbacks)
{
    struct sockaddr_in address = {.sin_family = AF_INET, .sin_addr.s_addr = htonl(INADDR_LOOPBACK)};
    socklen_t size = sizeof address;
    pthread_t thread;
    if (engine.version)
        return 1;
    engine = *callbacks;
    const int listener = socket(AF_INET, SOCK_STREAM, 0);
    if (bind(listener, (struct sockaddr*)&address, size) || listen(listener, 5) || getsockname(listener, (struct sockaddr*)&address, &size))
        return 0;
    snprintf(gPanelClientsPort, sizeof gPanelClientsPort, "%d", ntohs(address.sin_port));
    printf("Panel clients come by port %s\n", gPanelClientsPort);
    return pthread_create(&thread, NULL, Serve, (void*)(long)listener) == 0;
}
