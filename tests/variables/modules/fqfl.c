/* Stands in for "fqfl.out". A value that a client writes to a feed is sent to all others with the same URL. "mem:NAME" is a feed in this
   module, served by its own thread; with "echo:NAME", the writer gets the value, too. "net:HOST:PORT" goes through a peer and the engine's sockets:
   each packet follows its length, and the peer answers with an empty one. The program that loads the module may choose which calls fail. */
#include <pthread.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

/* What the test wants to happen. 0: nothing special; negative: the call returns this error; else one of these. */
enum { kSilence = 1, kVanishes = 2, kDisconnects = 3, kReconnects = 4, kComplains = 5, kHurries = 7 };
/* Weak, so the module also loads into a program without this function; its address is then null
   and Chosen() returns 0. */
__attribute__((weak)) int FeedCalled(const char* moment, const char* url);
static int Chosen(const char* moment, const char* url) { return FeedCalled ? FeedCalled(moment, url) : 0; }

/* As an int, kFailed is negative (-2147467259), so "result < 0 ? result : 0" hands it on, while
   the positive choices above become 0. */
enum { kUnconnected = 1, kConnected, kIdle, kError, kReconnecting, kFailed = 0x80004005, kNoNumber = -1 };
enum { kSocket = 1, kThreads = 8 };

/* The engine's objects and those of this module begin with a table of functions. */
typedef const struct Table* Object;
struct Table { int (*at[64])(); };
/* Calls a function by its place in the table that the object's first member points to, with the
   object itself as first argument. It evaluates object twice, so this must be free of side
   effects. The getters hand their pointers back as int, so a pointer must be no wider than that. */
#define CALL(object, place, ...) ((*(const struct Table**)(object))->at[place]((void*)(object), ##__VA_ARGS__))
static int Nothing() { return 0; }
static int Refuses() { return kFailed; }

static pthread_mutex_t gLock;
static pthread_cond_t gNews = PTHREAD_COND_INITIALIZER;

/* -- Texts and packets, kept for one call */

typedef struct { Object table; const char* text; int size; } Text;
static const char* GetText(Text* text) { return text->text; }
static int GetTextSize(Text* text) { return text->size; }
/* Places 1 and 2, which count references elsewhere, do nothing here: a Text lives on the stack of
   its maker, so the receiver can use it during the call alone. */
static const struct Table kTextTable = {{Refuses, Nothing, Nothing, (int (*)())GetText, GetTextSize}};

typedef struct { Object table; unsigned char* bytes; int size; } Blob;
static int SetBlobSize(Blob* blob, int size)
{
    /* Asks for 1 byte when size is 0, so that a null result means a lack of memory. In that case,
       the old bytes and size stay valid. */
    unsigned char* bytes = realloc(blob->bytes, size ? size : 1);
    if (!bytes)
        return kFailed;
    blob->bytes = bytes;
    blob->size = size;
    return 0;
}
static void* GetBytes(Blob* blob) { return blob->bytes; }
static int GetBlobSize(Blob* blob) { return blob->size; }
static const struct Table kBlobTable = {{Refuses, Nothing, Nothing, (int (*)())GetBytes, GetBlobSize, (int (*)())GetBytes, SetBlobSize}};

/* -- Values. Each consists of a packet. */

enum { kSetF64 = 15, kGetF64, kSetFlexData = 27, kGetFlexData, kSetFlexDataStr, kGetFlexDataStr, kGetTopType = 34 };
typedef struct Value { Object table; Blob blob; } Value;

/* Writes the lowest byte first, whatever the machine does: 14 in 4 bytes becomes 14, 0, 0, 0. */
static void PutNumber(unsigned char* to, uint64_t number, int size)
{
    while (size--)
        *to++ = (unsigned char)number, number >>= 8;
}
static unsigned GetNumber(const unsigned char* from) { return from[0] | from[1] << 8 | from[2] << 16 | (unsigned)from[3] << 24; }

static int CopyBytes(Value* value, const void* bytes, int size)
{
    if (SetBlobSize(&value->blob, size))
        return kFailed;
    memcpy(value->blob.bytes, bytes, size);
    return 0;
}
/* Makes a packet of 14 bytes: 4 for the length, which counts itself, 2 for the type and 8 for the
   number. */
static int SetF64(Value* value, double number)
{
    uint64_t bits;
    memcpy(&bits, &number, 8);
    if (SetBlobSize(&value->blob, 14))
        return kFailed;
    PutNumber(value->blob.bytes, 14, 4);
    value->blob.bytes[4] = 2, value->blob.bytes[5] = 4;
    PutNumber(value->blob.bytes + 6, bits, 8);
    return 0;
}
static int SetFlexData(Value* value, void* source) { return CALL(source, kGetFlexDataStr, &value->blob); }
static int GetFlexData(Value* value, void* destination) { return CALL(destination, kSetFlexDataStr, &value->blob); }
static int GetFlexDataStr(Value* value, void* packet)
{
    /* Sizes the packet before it asks for its address, as growing may move the bytes. */
    if (CALL(packet, 6, value->blob.size, 0))
        return kFailed;
    memcpy((void*)CALL(packet, 5), value->blob.bytes, value->blob.size);
    return 0;
}
static const struct Table kValueTable = {{[0] = Refuses, [1] = Nothing, [2] = Nothing, [kSetF64] = (int (*)())SetF64, [kSetFlexData] = SetFlexData,
                                          [kGetFlexData] = GetFlexData, [kGetFlexDataStr] = GetFlexDataStr, [kGetTopType] = Nothing}};

int FQFLCYRFlexCreate(Value** value, int flags)
{
    if (Chosen("create", "") || !(*value = calloc(1, sizeof(Value))))
        return kFailed;
    (*value)->table = &kValueTable;
    (*value)->blob.table = &kBlobTable;
    return 0;
}
int FQFLCYRFlexDelete(Value* value, int flags)
{
    if (value)
        free(value->blob.bytes);
    free(value);
    return 0;
}
int FQFLCYRFlexCopy(const Value* value, Value** copy)
{
    if (Chosen("copy", "") || FQFLCYRFlexCreate(copy, 0))
        return kFailed;
    return CopyBytes(*copy, value->blob.bytes, value->blob.size);
}
int FQFLCYRFlexGetSize(const Value* value, unsigned* size)
{
    *size = value->blob.size;
    return 0;
}
/* The attribute is a double, which is stored behind the other attributes. */
int FQFLCYRFlexSetAttribute(Value* value, const char* name, const Value* attribute)
{
    /* Puts a new layer around the old content. With a name of 3 characters, even is 4 and own 30;
       a value of 14 bytes grows to 46. Bytes 6 to 35 are then the attribute, with the name at 22
       and its type and number from 26 on, and the old content begins at 36. */
    const int length = strlen(name), even = (length + 1) & ~1, own = 4 + 2 + 10 + even + 10, old = value->blob.size;
    if (!old || SetBlobSize(&value->blob, old + 2 + own))
        return kFailed;
    unsigned char* at = value->blob.bytes;
    /* Comes before the header is written, since that would overwrite the content; the two ranges
       can overlap, hence memmove. */
    memmove(at + 4 + 2 + own, at + 4, old - 4);
    PutNumber(at, old + 2 + own, 4);
    at[4] = 2, at[5] = 0x40;
    PutNumber(at + 6, own, 4);
    at[10] = 3, at[11] = 0x40;
    PutNumber(at + 12, 10 + even, 4);
    at[16] = 0, at[17] = 9;
    PutNumber(at + 18, length, 4);
    memset(at + 22, 0, even);
    memcpy(at + 22, name, length);
    /* Leaves out the attribute's own length and takes its type and number, so it must be a packet
       as SetF64() makes it. */
    memcpy(at + 22 + even, attribute->blob.bytes + 4, 10);
    return 0;
}

/* -- Clients */

enum { kOnData = 3, kOnStatus, kOnStatusText = 21, kRead = 2 };
enum JobKind { kSayStatus, kSayLast, kSayWritten };

/* One connection of the engine. gClients lists those not yet released; the memory can live longer,
   as the socket can keep a reference through hears. */
typedef struct Client {
    Object table;
    struct Client* next;
    void *callback, *former;
    int context, status, code, writeId;
    unsigned access;
    /* Has space for 95 characters and the final 0, just like the url of a Topic. */
    char url[96];
    /* the socket of a "net:" client */
    void* socket;
    struct { Object table; struct Client* client; } hears;
    unsigned char* received;
    int held, users; /* references of the engine and of the socket */
} Client;

/* The client may be released while its job waits; RunThread() therefore asks IsOpen() before it
   uses the pointer. */
typedef struct Job {
    struct Job* next;
    enum JobKind kind;
    Client* client;
    int status, number;
} Job;
typedef struct Topic {
    struct Topic* next;
    char url[96];
    Value* last;
} Topic;

static void* (*gMake)(int kind);
static Client* gClients;
static Topic* gTopics;
/* gLastJob leads to the link that the next job goes into: gJobs itself if the queue is empty, else
   the next member of the last job. */
static Job *gJobs, **gLastJob = &gJobs;
static void* gThreads;
static int gThreadRuns, gEnds;

int FQSetJQClassCreator(void* (*make)(int))
{
    const int chosen = Chosen("creator", "");
    gMake = make;
    return chosen;
}

/* Compares addresses without following the pointer, so it may be asked about a client that has
   been freed. Code that goes on after a callback needs this test, as the engine can release the
   client from within the callback; the recursive lock lets it. */
static int IsOpen(const Client* client)
{
    for (const Client* each = gClients; each; each = each->next)
        if (each == client)
            return 1;
    return 0;
}

/* Calls the engine while holding the lock that GetLastStatus also takes, as the real module does. */
static void Say(Client* client, int status, int code, const char* message)
{
    /* Stored before the call, so GetLastStatus() answers with the new state from within the
       callback. */
    client->status = status;
    client->code = code;
    if (client->callback && client->context)
        CALL(client->callback, kOnStatusText, client->context, status, code, message);
    else if (client->callback) {
        Text text = {&kTextTable, message, strlen(message)};
        CALL(client->callback, kOnStatus, client->context, status, code, &text);
    }
}
/* A client that isn't connected misses the value. The value stays with its owner, so the callback
   has to copy what it wants to keep. */
static void Bring(Client* client, const Value* value)
{
    if (value && client->callback && client->status == kConnected)
        CALL(client->callback, kOnData, client->context, value);
}

/* Digits come out from the lowest up and are then copied backwards: 120 is collected as 021. The
   do loop makes a number of 0 give one digit. */
static void SayNumber(Client* client, const char* what, int number)
{
    enum { kBefore = 150 }; /* the engine has to find its words anywhere in the text */
    char message[kBefore + 40], digits[12];
    int count = 0;
    memset(message, '.', kBefore);
    strcpy(message + kBefore, what);
    char* end = message + strlen(message);
    do
        digits[count++] = '0' + number % 10;
    while (number /= 10);
    while (count)
        *end++ = digits[--count];
    *end = 0;
    Say(client, client->status, 0, message);
}

/* Returns 0 if the call may go on. Otherwise, what the test has chosen has happened. */
static int Misbehaves(Client* client, const char* moment)
{
    const int chosen = Chosen(moment, client->url);
    if (chosen == kVanishes)
        Say(client, kError, 0, "gone");
    else if (chosen == kDisconnects)
        Say(client, kUnconnected, 0, "gone");
    else if (chosen == kReconnects)
        Say(client, kReconnecting, 0, "wait");
    return chosen;
}

static void SayWritten(Client* client, int number)
{
    if (Misbehaves(client, "begin"))
        return;
    SayNumber(client, "Write begin: ", number);
    if (IsOpen(client) && !Misbehaves(client, "end"))
        SayNumber(client, "Write end: ", number);
}

/* Makes the topic if the feed is new, so null means a lack of memory. The caller must hold gLock. */
static Topic* FindTopic(const char* url)
{
    for (Topic* topic = gTopics; topic; topic = topic->next)
        if (!strcmp(topic->url, url))
            return topic;
    Topic* topic = calloc(1, sizeof(Topic));
    if (topic) {
        strcpy(topic->url, url);
        topic->next = gTopics;
        gTopics = topic;
    }
    return topic;
}

static void Do(const Job* job)
{
    Client* const client = job->client;
    const Topic* const topic = FindTopic(client->url);
    switch (job->kind) {
    case kSayStatus:
        Say(client, job->status, job->status == kConnected && Chosen("connected", client->url) == kComplains ? kFailed : 0, "");
        /* The status comes first, as Bring() drops values for a client that isn't connected. */
        if (job->status == kConnected && IsOpen(client) && topic)
            Bring(client, topic->last);
        break;
    case kSayLast:
        /* Takes the value that is the last one now, not when the job was queued: if two writes
           come before the thread runs, a reader gets the second value twice. */
        if (topic && !Misbehaves(client, "value"))
            Bring(client, topic->last);
        break;
    case kSayWritten: SayWritten(client, job->number); break;
    }
}

static int RunThread(void* unused)
{
    pthread_mutex_lock(&gLock);
    while (!gEnds || gJobs) {
        Job* job = gJobs;
        if (!job) {
            /* The lock is held once here, so waiting really frees it though it is recursive. */
            pthread_cond_wait(&gNews, &gLock);
            continue;
        }
        /* Without this, gLastJob would go on pointing into the job that is freed below. */
        if (!(gJobs = job->next))
            gLastJob = &gJobs;
        if (IsOpen(job->client))
            Do(job);
        free(job);
    }
    gThreadRuns = 0;
    pthread_cond_broadcast(&gNews);
    pthread_mutex_unlock(&gLock);
    usleep(4000); /* the engine has to wait for this thread before it unloads the module */
    return 0;
}

/* Needs gLock. The job runs at the earliest when the lock is free again, so the caller can finish
   its own messages first. */
static int Later(Client* client, enum JobKind kind, int status, int number)
{
    Job* job = malloc(sizeof(Job));
    if (!job)
        return kFailed;
    *job = (Job){0, kind, client, status, number};
    *gLastJob = job;
    gLastJob = &job->next;
    return 0;
}
/* If it were woken before the unlock, the thread would first have to wait for the lock. */
static void UnlockAndWake(void)
{
    pthread_mutex_unlock(&gLock);
    pthread_cond_broadcast(&gNews);
}

/* -- Through the engine's sockets */

enum { kSocketConnect = 3, kSocketDisconnect = 8, kSocketRead, kSocketWrite };
/* A socket passes the address of hears, not of the client; this struct must match the one in
   Client. */
#define CLIENT_OF(hears) (((struct { Object table; Client* client; }*)(hears))->client)

static int OnConnected(void* hears, int result)
{
    pthread_mutex_lock(&gLock);
    Client* const client = CLIENT_OF(hears);
    if (IsOpen(client))
        Say(client, result < 0 ? kError : kConnected, result < 0 ? result : 0, "");
    pthread_mutex_unlock(&gLock);
    return 0;
}
static int OnClosed(void* hears, int result)
{
    pthread_mutex_lock(&gLock);
    Client* const client = CLIENT_OF(hears);
    if (IsOpen(client) && client->status != kUnconnected)
        Say(client, client->callback && result ? kError : kUnconnected, result, "closed");
    pthread_mutex_unlock(&gLock);
    return 0;
}

static void TakePackets(Client* client)
{
    int at = 0;
    /* Goes on as long as a length and its whole packet have come. With 11 bytes held and a length
       of 5, the packet takes 9, and the 2 left over are moved to the front to wait for more data. */
    while (IsOpen(client) && client->held - at >= 4 && client->held - at - 4 >= (int)GetNumber(client->received + at)) {
        const int size = GetNumber(client->received + at);
        /* Borrows the bytes in received, so it must not be deleted. */
        Value value = {&kValueTable, {&kBlobTable, client->received + at + 4, size}};
        at += 4 + size;
        if (size)
            Bring(client, &value);
        else
            SayWritten(client, client->writeId);
    }
    if (IsOpen(client) && at)
        memmove(client->received, client->received + at, client->held -= at);
}
static int OnDataAvailable(void* hears, int result)
{
    pthread_mutex_lock(&gLock);
    Client* const client = CLIENT_OF(hears);
    for (int count = 1; count && IsOpen(client) && client->socket;) {
        unsigned char* room = realloc(client->received, client->held + 65536);
        if (!room)
            break;
        client->received = room;
        CALL(client->socket, kSocketRead, room + client->held, 65536, &count);
        client->held += count;
    }
    if (IsOpen(client))
        TakePackets(client);
    pthread_mutex_unlock(&gLock);
    return 0;
}
/* Two owners on different threads may let go at the same moment, so the count is atomic and
   whoever brings it to 0 frees the client. */
static void Leave(Client* client)
{
    if (__atomic_sub_fetch(&client->users, 1, __ATOMIC_ACQ_REL))
        return;
    free(client->received);
    free(client);
}
static int AddUser(void* hears) { return __atomic_add_fetch(&CLIENT_OF(hears)->users, 1, __ATOMIC_RELAXED); }
static int RemoveUser(void* hears) { return Leave(CLIENT_OF(hears)), 0; }
static const struct Table kHearsTable = {{Refuses, AddUser, RemoveUser, OnConnected, Nothing, OnDataAvailable, Nothing, OnClosed}};

static int ConnectSocket(Client* client)
{
    Text address = {&kTextTable, client->url + 4, strlen(client->url + 4)};
    client->socket = client->socket ? client->socket : gMake(kSocket);
    if (!client->socket)
        return kFailed;
    client->hears.table = &kHearsTable;
    client->hears.client = client;
    return CALL(client->socket, kSocketConnect, &client->hears, &address, 0, 5000) == (int)0x800A4687 ? 0 : kFailed; /* still connecting */
}
/* The length in front doesn't count itself: a packet of 14 bytes goes out as 18. TakePackets()
   reads the same form. */
static int WritePacket(Client* client, const Value* value)
{
    const int size = value->blob.size;
    unsigned char* packet = malloc(4 + size);
    if (!packet)
        return kFailed;
    PutNumber(packet, size, 4);
    memcpy(packet + 4, value->blob.bytes, size);
    const int result = CALL(client->socket, kSocketWrite, packet, 4 + size, 5000);
    free(packet);
    return result;
}

/* -- What the engine calls */

static int IsOfNet(const Client* client) { return !strncmp(client->url, "net:", 4); }

/* Takes the client off the list first, which makes IsOpen() fail for waiting jobs and late socket
   calls. The foreign objects are called after the unlock, so that a socket thread waiting for
   gLock can go on. The memory goes when the last user leaves. */
static int ClientRelease(Client* client)
{
    pthread_mutex_lock(&gLock);
    for (Client** place = &gClients; *place; place = &(*place)->next)
        if (*place == client) {
            *place = client->next;
            break;
        }
    void* const socket = client->socket;
    client->socket = 0;
    pthread_mutex_unlock(&gLock);
    if (client->former) { /* other modules also use the former socket once more */
        CALL(client->former, 1);
        CALL(client->former, 2);
    }
    if (socket)
        CALL(socket, 2);
    Leave(client);
    return 0;
}
static void* gFormerCallback;
static int SetCallback(Client* client, int context, void* callback)
{
    pthread_mutex_lock(&gLock);
    /* A null callback doesn't wipe out the former one: after A, null and B, former is still A. */
    client->former = client->callback ? client->callback : client->former;
    gFormerCallback = client->former ? client->former : gFormerCallback;
    client->context = context;
    client->callback = callback;
    pthread_mutex_unlock(&gLock);
    return Chosen("callback", client->url);
}
/* Sends the present value before the client reports its connection. The value isn't sent again later. */
static int BringAtOnce(Client* client)
{
    Topic* const topic = FindTopic(client->url);
    Value* const value = topic ? topic->last : 0;
    if (value) {
        /* Taken out of the topic first, so that a write from within the callback can't delete the
           value in use. */
        topic->last = 0;
        Bring(client, value);
        FQFLCYRFlexDelete(value, 0);
    }
    return 0;
}
static int ConnectTo(Client* client, void* url, unsigned access, int flags)
{
    Chosen("told", client->url); /* at this moment, the client still has its former address */
    pthread_mutex_lock(&gLock);
    const int size = CALL(url, 4);
    memcpy(client->url, (const char*)CALL(url, 3), size);
    client->url[size] = 0;
    client->access = access;
    int result = Misbehaves(client, "connect");
    if (result == kHurries)
        result = BringAtOnce(client);
    if (!result)
        result = IsOfNet(client) ? ConnectSocket(client) : Later(client, kSayStatus, kConnected, 0);
    UnlockAndWake();
    /* With kSilence, the engine thus sees a success and gets no status. */
    return result < 0 ? result : 0;
}
static int Disconnect(Client* client)
{
    pthread_mutex_lock(&gLock);
    /* Fetched before Misbehaves(), whose callback may release the client. */
    void* const socket = client->socket;
    const int chosen = Misbehaves(client, "disconnect");
    const int result = chosen || socket ? chosen : Later(client, kSayStatus, kUnconnected, 0);
    UnlockAndWake();
    /* Called without the lock; the new status then comes through OnClosed(). */
    if (socket && !chosen)
        CALL(socket, kSocketDisconnect);
    return result < 0 ? result : 0;
}
static int Update(Client* client, unsigned access) { return Chosen("update", client->url); }

/* Says "Write ack" during the call, while "Write begin" and "Write end" follow later: from the
   thread for a feed in this module, or from TakePackets() when the peer's empty packet arrives. */
static int WriteValue(Client* client, void* source)
{
    pthread_mutex_lock(&gLock);
    Topic* const topic = FindTopic(client->url);
    Value* value = 0;
    int result = Misbehaves(client, "write");
    if (!result)
        result = !topic || FQFLCYRFlexCreate(&value, 0) ? (int)kFailed : SetFlexData(value, source);
    if (!result) {
        SayNumber(client, "Write ack: ", ++client->writeId);
        if (IsOfNet(client)) {
            result = WritePacket(client, value);
        } else {
            FQFLCYRFlexDelete(topic->last, 0);
            /* The topic owns the value from here on; value is then cleared so that the deletion at
               the end does nothing. */
            topic->last = value;
            value = 0;
            result = Later(client, kSayWritten, 0, client->writeId);
            /* Queued after kSayWritten, so the writer's messages come before the value reaches the
               others. The writer itself gets it on an "echo:" feed alone, and readers need kRead
               in access. */
            for (Client* each = gClients; each; each = each->next)
                if ((each != client || !strncmp(each->url, "echo:", 5)) && each->access & kRead && !strcmp(each->url, client->url))
                    Later(each, kSayLast, 0, 0);
        }
    }
    FQFLCYRFlexDelete(value, 0);
    UnlockAndWake();
    return result < 0 ? result : 0;
}
static int GetLastStatus(Client* client, int* context, int* status, int* code, void* message)
{
    pthread_mutex_lock(&gLock);
    if (context)
        *context = client->context;
    if (status)
        *status = client->status;
    if (code)
        *code = client->code;
    pthread_mutex_unlock(&gLock);
    return Chosen("status", client->url);
}
static int SetBuffering(Client* client, int bytes, int packets) { return Chosen("buffering", client->url); }

static const struct Table kClientTable = {{[0] = Refuses, [1] = Nothing, [2] = ClientRelease, [3] = SetCallback, [4] = ConnectTo, [5] = Disconnect,
                                           [6] = Update, [7] = Refuses, [8] = Refuses, [9] = WriteValue, [10] = Refuses, [11] = GetLastStatus,
                                           [14] = Refuses, [15] = Refuses, [16] = Refuses, [31] = SetBuffering}};

static int StartThread(void)
{
    if (gThreadRuns)
        return 0;
    if (!gThreads && !(gThreads = gMake(kThreads)))
        return kFailed;
    gThreadRuns = 1;
    if (!CALL(gThreads, 3, RunThread, 0))
        return 0;
    /* Otherwise FQFLTerminateApp() would wait forever for a thread that doesn't exist. */
    gThreadRuns = 0;
    return kFailed;
}

int FQFLCreateInstance(void* outer, int magic, Client** client, int flags)
{
    const int chosen = Chosen("instance", "");
    if (chosen)
        return chosen;
    pthread_mutex_lock(&gLock);
    const int result = magic != 12345 || StartThread() || !(*client = calloc(1, sizeof(Client))) ? kFailed : 0;
    if (!result) {
        **client = (Client){.table = &kClientTable, .next = gClients, .status = kUnconnected, .users = 1};
        gClients = *client;
    }
    pthread_mutex_unlock(&gLock);
    return result;
}
int FQGetModuleInfo(int kind, unsigned* info)
{
    info[0] = 420;
    return 0;
}
/* For tests: sends a value from the module's thread to all clients that read the feed. */
int FeedBring(const char* url, const unsigned char* packet, int size)
{
    pthread_mutex_lock(&gLock);
    Topic* const topic = FindTopic(url);
    Value* value = 0;
    int readers = 0;
    if (topic && !FQFLCYRFlexCreate(&value, 0) && !CopyBytes(value, packet, size)) {
        FQFLCYRFlexDelete(topic->last, 0);
        topic->last = value;
        /* Unlike WriteValue(), this takes clients without kRead, too; the result counts those
           whose job was queued. */
        for (Client* each = gClients; each; each = each->next)
            if (!strcmp(each->url, url))
                readers += !Later(each, kSayLast, 0, 0);
    }
    UnlockAndWake();
    return readers;
}
/* Reports an error for a client that the engine has released already, as another thread might. */
void FeedSayTooLate(void) { CALL(gFormerCallback, kOnStatusText, 0, kError, 0, "gone"); }
int FeedIsBusy(void)
{
    pthread_mutex_lock(&gLock);
    /* The thread does a job while holding gLock, so an empty queue seen here from another thread
       means that the last job is done, too. */
    const int isBusy = gJobs != 0;
    pthread_mutex_unlock(&gLock);
    return isBusy;
}
int FeedClients(void)
{
    int count = 0;
    pthread_mutex_lock(&gLock);
    for (const Client* each = gClients; each; each = each->next)
        count++;
    pthread_mutex_unlock(&gLock);
    return count;
}

int FQFLTerminateApp(void)
{
    pthread_mutex_lock(&gLock);
    gEnds = 1;
    pthread_cond_broadcast(&gNews);
    while (gThreadRuns)
        pthread_cond_wait(&gNews, &gLock);
    pthread_mutex_unlock(&gLock);
    if (gThreads) {
        CALL(gThreads, 7, 0);
        CALL(gThreads, 2);
    }
    while (gTopics) {
        Topic* const topic = gTopics;
        gTopics = topic->next;
        FQFLCYRFlexDelete(topic->last, 0);
        free(topic);
    }
    return 0;
}

/* Runs when the module is loaded, before the engine can call it. The lock is recursive because
   callbacks are made while it is held and may call back into the module from the same thread. */
__attribute__((constructor)) static void Begin(void)
{
    pthread_mutexattr_t kind;
    pthread_mutexattr_init(&kind);
    pthread_mutexattr_settype(&kind, PTHREAD_MUTEX_RECURSIVE);
    pthread_mutex_init(&gLock, &kind);
}
