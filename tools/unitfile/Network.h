/* Sends and receives texts by TCP. Include this file before the unit's own header. A door accepts connections
   from other machines. Doors and connections are kept values of type U32: "keep door U32", "keep caller U32".

   Functions that may wait take a limit in milliseconds, or kForEver, and the function with which the clump
   continues. That function must ask NetworkError() first, and then IsStopped(). Once that has returned 1 to the
   clump, ConnectTo and the functions that read still wait, for 10 s at most; AcceptFrom and WriteTo don't. Only one
   clump at a time can wait at a door, read from a connection, or write to it. */
#pragma once
#include "unitfile/Files.h"

/* Returns the result of the clump's last network call: 0 for success, kTimeIsUp, kPeerHasGone, 8 if no port has
   that number, 54 if the machine doesn't exist, 57 if another clump is already waiting, 60 if another program
   uses the port, 63 if no program accepts connections there. */
static inline int NetworkError(void) { return OwnClumpState()->networkError; }
enum { kTimeIsUp = 56, kPeerHasGone = 66 };

/* A clump's wait for the network. The engine reads the first members, and stores the result in them. */
struct LinkWait {
    struct QElement* clump;
    int error;
    unsigned number;
    void *output, *port, *address;
    unsigned door;
    const int* limit;
    int wantsName;
    ResumePoint (*next)(struct QElement*);  /* not used by the engine; null if no clump waits */
};
struct NetworkLink {
    unsigned number;
    int users;               /* counts waits, keys, and the unit until it disconnects */
    int isEnding;
    struct LinkWait reading, writing;
    unsigned* opened;        /* receives the number of a new connection */
    struct LStr*** text;     /* receives the next line or packet */
    struct LStr** come;      /* text that the engine has just read, or is reading */
    struct LStr** ahead;     /* Text received earlier but not yet returned. Its first "seen" characters contain no end of a line. */
    int seen, limit, written;
    int wanted;              /* number of bytes to read, or kWholeLine */
    unsigned begun;
    unsigned stopped;        /* when a clump that reads here first noticed that it was being stopped; 0 if none has */
    unsigned short port;     /* only for a door */
};

static inline struct NetworkLink* NewLink(void)
{
    struct NetworkLink* link = DSNewPClr(sizeof *link);
    if (!link)
        return 0;
    link->users = 1;
    if (!AddText(&link->ahead, "") && !AddText(&link->come, ""))
        return link;
    DSDisposeHandle(link->ahead);
    DSDisposePtr(link);
    return 0;
}
static inline void LeaveLink(struct NetworkLink* link)
{
    if (__atomic_sub_fetch(&link->users, 1, __ATOMIC_ACQ_REL))
        return;
    RTSetCleanupProc(DSDisposeHandle, link->come, kTakesBack);
    RTSetCleanupProc(DSDisposeHandle, link->ahead, kTakesBack);
    RTSetCleanupProc(DSDisposePtr, link, kTakesBack);
    DSDisposeHandle(link->come);
    DSDisposeHandle(link->ahead);
    DSDisposePtr(link);
}

/* Programs know a link by a number. It consists of the link's address and, in the last bits, a count that
   distinguishes links which were at this address one after the other. A clump may disconnect while others
   still use the number. So each function that gets a number first takes one of the link's keys for a moment,
   and Disconnect takes all keys. The engine stores the keys as clean-up procedures for the end of the run;
   the routines used for this do nothing with the number. */
enum { kLinkKeys = 3 };
static inline int ChangeLinkKey(int key, unsigned connection, int mode)
{
    void* const number = (void*)connection;
    return key == 0 ? RTSetCleanupProc(HandlerTimedOut, number, mode) : key == 1 ? RTSetCleanupProc(MilliSecs, number, mode) : RTSetCleanupProc(TimeInSecs, number, mode);
}
static inline int TakeLinkKey(unsigned connection)  /* returns a value below 0 if no key is left */
{
    int key = kLinkKeys - 1;
    while (key >= 0 && !ChangeLinkKey(key, connection, kTakesBack))
        key--;
    return key;
}

/* Returns the number of a new link. The link is freed at the latest when the program ends, after its
   connections have been closed and their waits have ended. */
static inline unsigned KeepLink(struct NetworkLink* link)
{
    const unsigned connection = (unsigned)link | (link->number >> 20 & 7);
    RTSetCleanupProc(DSDisposeHandle, link->come, kWhenRunEnds);
    RTSetCleanupProc(DSDisposeHandle, link->ahead, kWhenRunEnds);
    RTSetCleanupProc(DSDisposePtr, link, kWhenRunEnds);
    __atomic_add_fetch(&link->users, kLinkKeys, __ATOMIC_ACQ_REL);
    for (int key = 0; key < kLinkKeys; key++)
        if (!ChangeLinkKey(key, connection, kWhenRunEnds))
            LeaveLink(link);
    return connection;
}
/* Returns the link, which then exists until LeaveLink is called. Returns null if it has been disconnected: no key is left then, nor
   does any come back. While other clumps have them all, each is back in a moment. */
static inline struct NetworkLink* HoldLink(unsigned connection)
{
    struct NetworkLink* const link = (struct NetworkLink*)(connection & ~7u);
    enum { kMostTries = 50 };
    int key = -1;
    for (int tries = 0; link && (key = TakeLinkKey(connection)) < 0 && tries < kMostTries; tries++)
        RealWait(0, MilliSecs() + 1, MilliSecs(), 0);
    if (key < 0)
        return 0;
    __atomic_add_fetch(&link->users, 1, __ATOMIC_ACQ_REL);
    const int isBack = ChangeLinkKey(key, connection, kWhenRunEnds);
    if (!isBack || (__atomic_load_n(&link->isEnding, __ATOMIC_SEQ_CST) && ChangeLinkKey(key, connection, kTakesBack)))
        LeaveLink(link);  /* for the key */
    return link;
}

static inline ResumePoint EndLinkCall(int error, ResumePoint (*next)(struct QElement*))
{
    OwnClumpState()->networkError = error;
    return next;
}
/* Begins a wait. Returns 0, or an error if the clump can't wait. After success the link must be held until
   the wait has ended. */
static inline int BeginLinkWait(struct NetworkLink* link, struct LinkWait* wait, ResumePoint (*next)(struct QElement*))
{
    enum { kNoConnection = 1, kOthersWait = 57 };
    ResumePoint (*nobody)(struct QElement*) = 0;
    if (!link)
        return kNoConnection;
    if (__atomic_compare_exchange_n(&wait->next, &nobody, next, 0, __ATOMIC_ACQ_REL, __ATOMIC_ACQUIRE))
        return 0;
    LeaveLink(link);
    return kOthersWait;
}
static inline ResumePoint EndLinkWait(struct NetworkLink* link, struct LinkWait* wait, int error)
{
    ResumePoint (*next)(struct QElement*) = wait->next;
    __atomic_store_n(&wait->next, 0, __ATOMIC_RELEASE);
    LeaveLink(link);
    return EndLinkCall(error, next);
}
/* Call PrepareLinkWait before, and AwaitLink after, an engine function that returns a result at once or lets
   the clump wait. If the clump waits, it may continue on another thread at any time, so the caller must not
   use the link or the wait any more. */
static inline void PrepareLinkWait(struct NetworkLink* link, struct LinkWait* wait, ResumePoint (*answered)(struct QElement*))
{
    wait->clump = gElement;
    gElement->codeWord = (unsigned)link;
    LetClumpWait(answered);
}
static inline ResumePoint AwaitLink(struct LinkWait* wait, int error)
{
    enum { kWaits = 55 };
    if (error == kWaits)
        return 0;
    wait->error = error;
    return GoOnBehindWait;
}

/* -- Doors and connections */

/* Returns 0 or an error. Refuses numbers that aren't ports, since the engine would use their last 16 bits. */
static inline int NewLinkAt(int port, struct NetworkLink** link)
{
    enum { kNoSuchPort = 8 };
    const int isPort = port >= 0 && port <= 0xFFFF;
    *link = isPort ? NewLink() : 0;
    return *link ? 0 : isPort ? kNoMemory : kNoSuchPort;
}

/* ListenAt(7000, &door) opens a door at that port of this machine. Returns 0 or an error. With port 0 the
   system chooses a port, which PortOf(door) returns. */
static inline int ListenAt(int port, unsigned* door)
{
    struct NetworkLink* link;
    int error = NewLinkAt(port, &link);
    if (!error)
        error = TCPCreateListenCover(&link->reading, 0, port, 0, 0, &link->number, &link->port);
    *door = error ? 0 : KeepLink(link);
    if (error && link)
        LeaveLink(link);
    return error;
}
static inline int PortOf(unsigned door)
{
    struct NetworkLink* link = HoldLink(door);
    const int port = link ? link->port : 0;
    if (link)
        LeaveLink(link);
    return port;
}

static ResumePoint LinkHasCaller(struct QElement* element)
{
    struct NetworkLink *door = (struct NetworkLink*)gElement->codeWord, *link = 0;
    int error = TCPFinishWait(&door->reading);
    if (!error && !(link = NewLink())) {
        TCPCloseConCover(door->reading.number);
        error = kNoMemory;
    }
    if (link)
        link->number = door->reading.number;
    *door->opened = link ? KeepLink(link) : 0;
    return EndLinkWait(door, &door->reading, error);
}
/* "return AcceptFrom(door, kForEver, &caller, Greet);" waits for a connection and continues with Greet. After
   an error caller is 0. */
static inline MUST_BE_RETURNED ResumePoint AcceptFrom(unsigned door, int milliseconds, unsigned* caller, ResumePoint (*next)(struct QElement*))
{
    struct NetworkLink* link = HoldLink(door);
    const int error = BeginLinkWait(link, &link->reading, next);
    *caller = 0;
    if (error)
        return EndLinkCall(error, next);
    link->opened = caller;
    link->limit = LimitWhileRunning(milliseconds);
    link->reading.output = 0;
    link->reading.door = link->number;
    link->reading.limit = &link->limit;
    PrepareLinkWait(link, &link->reading, LinkHasCaller);
    return AwaitLink(&link->reading, TCPWaitListenCover(&link->reading));
}
#define AcceptFrom(door, milliseconds, caller, next) (CHECK_KEPT(caller), AcceptFrom(door, TIME_LIMIT(milliseconds), caller, next))

static ResumePoint LinkIsOpen(struct QElement* element)
{
    struct NetworkLink* link = (struct NetworkLink*)gElement->codeWord;
    const int error = link->reading.error;
    gElement->codeWord = 0;  /* see ConnectingIsOver */
    (*link->ahead)->cnt = 0;
    if (error)
        LeaveLink(link);  /* no other code has the link yet */
    else
        *link->opened = KeepLink(link);
    return EndLinkWait(link, &link->reading, error);
}
/* The run may end without a clump that is still connecting. Its wait then ends, too, and nothing else knows the link. If another unit has called this
   one, that happens only when the program ends. Until then the clump may connect again, so it doesn't take the end of a former wait for its own. */
static ResumePoint ConnectingIsOver(struct QElement* element)
{
    struct NetworkLink* link = (struct NetworkLink*)gElement->codeWord;
    if (!link || link->reading.clump)
        return 0;
    if (OwnClumpState()->next)
        return GoOnBehindWait(gElement);
    gElement->codeWord = 0;
    LeaveLink(link);  /* for the wait */
    LeaveLink(link);  /* for the unit */
    return 0;
}
/* "return ConnectTo("10.0.0.5", 7000, 3000, &server, Ask);" connects to another machine, by its address or
   name, and continues with Ask. After an error server is 0. */
static inline MUST_BE_RETURNED ResumePoint ConnectTo(struct GivenText machine, int port, int milliseconds, unsigned* server, ResumePoint (*next)(struct QElement*))
{
    struct NetworkLink* link;
    const int refused = NewLinkAt(port, &link);
    *server = 0;
    if (refused)
        return EndLinkCall(refused, next);
    link->users++;
    BeginLinkWait(link, &link->reading, next);
    link->opened = server;
    PrepareLinkWait(link, &link->reading, LinkIsOpen);
    gElement->resumePoint = ConnectingIsOver;
    enum { kThoughStopped = -0x7FFFFFFF - 1 };  /* plus the limit: see TCPOpenConCover */
    const int limit = OwnClumpState()->knowsOfStop ? kThoughStopped + LimitThoughStopped(milliseconds, 0) : LimitWhileRunning(milliseconds);
    const int error = AddBytes(&link->ahead, machine.start, machine.length);
    return AwaitLink(&link->reading, error ? error : TCPOpenConCover(&link->reading, limit, 0, port, &link->number, link->ahead));
}
#define ConnectTo(machine, port, milliseconds, server, next) \
    (CHECK_KEPT(server), ConnectTo(TEXT_OF(machine), port, TIME_LIMIT(milliseconds), server, next))

/* Disconnect(&caller); closes a connection or a door, and sets it to 0. A clump that waits there continues
   with the error kPeerHasGone. */
static inline void Disconnect(unsigned* connection)
{
    const unsigned ended = __atomic_exchange_n(connection, 0, __ATOMIC_ACQ_REL);
    struct NetworkLink* link = HoldLink(ended);
    if (!link)
        return;
    if (!__atomic_exchange_n(&link->isEnding, 1, __ATOMIC_SEQ_CST)) {
        TCPCloseConCover(link->number);
        while (TakeLinkKey(ended) >= 0)
            LeaveLink(link);
        LeaveLink(link);  /* for the unit */
    }
    LeaveLink(link);
}

/* -- Sending and receiving */

static ResumePoint LinkHasWritten(struct QElement* element)
{
    struct NetworkLink* link = (struct NetworkLink*)gElement->codeWord;
    return EndLinkWait(link, &link->writing, link->writing.error);
}
/* "return WriteTo(caller, 3000, answer, Next);" sends a text and continues with Next. Don't change the text
   before that. After an error, a part of the text may have been sent. */
static inline MUST_BE_RETURNED ResumePoint WriteTo(unsigned connection, int milliseconds, struct LStr** text, ResumePoint (*next)(struct QElement*))
{
    struct NetworkLink* link = HoldLink(connection);
    const int error = BeginLinkWait(link, &link->writing, next);
    if (error)
        return EndLinkCall(error, next);
    link->writing.output = &link->written;
    PrepareLinkWait(link, &link->writing, LinkHasWritten);
    return AwaitLink(&link->writing, TCPWriteCover(link->number, text, LimitWhileRunning(milliseconds), &link->writing, 0));
}
#define WriteTo(connection, milliseconds, text, next) WriteTo(connection, TIME_LIMIT(milliseconds), text, next)

enum { kWholeLine = -1 };
/* Returns whether the wanted line or number of bytes has been received. Lines end with LF, or with CR and LF. A
   line of more than 1 MB is returned in pieces. */
static inline int LinkHasText(struct NetworkLink* link)
{
    enum { kLongest = 1 << 20 };
    const struct LStr* ahead = *link->ahead;
    if (link->wanted != kWholeLine)
        return ahead->cnt >= link->wanted;
    while (link->seen < ahead->cnt && ahead->str[link->seen] != '\n')
        link->seen++;
    return link->seen < ahead->cnt || link->seen >= kLongest;
}
static inline int TakeLinkText(struct NetworkLink* link)
{
    struct LStr* ahead = *link->ahead;
    int length = link->seen, taken = length + (length < ahead->cnt);
    if (link->wanted != kWholeLine)
        length = taken = link->wanted < ahead->cnt ? link->wanted : ahead->cnt;
    else if (taken > length && length && ahead->str[length - 1] == '\r')
        length--;
    SetText(link->text, "");
    const int error = AddBytes(link->text, ahead->str, length);
    if (error)
        return error;
    link->seen = 0;
    ahead->cnt -= taken;
    memmove(ahead->str, ahead->str + taken, ahead->cnt);
    return 0;
}

static inline int LinkTimeLeft(const struct NetworkLink* link)
{
    const unsigned passed = MilliSecs() - link->begun;
    return LimitWhileRunning(link->limit < 0 ? kForEver : passed < link->limit ? link->limit - passed : 0);
}
/* The engine ends all waits of a stopped clump at once. But an answer may be on its way, so the clump looks for it again and again. If it doesn't
   know of the stop yet, it does so for 0.7 s in all: otherwise a program that reads what a device sends by itself might never end. */
static inline int MayLookAgain(struct NetworkLink* link)
{
    enum { kLongestQuestion = 10000, kForAllAnswers = 700 };
    const unsigned now = MilliSecs(), limit = link->limit;  /* kForEver is the longest */
    if (!IsBeingStopped() || limit > kLongestQuestion || now - link->begun >= limit)
        return 0;
    link->stopped = link->stopped ? link->stopped : now | 1;
    return OwnClumpState()->knowsOfStop || (int)(now - link->stopped) < kForAllAnswers;
}
static ResumePoint LinkHasRead(struct QElement* element)
{
    enum { kChunk = 4096, kWhatThereIs = 3 };
    struct NetworkLink* link = (struct NetworkLink*)gElement->codeWord;
    struct LinkWait* wait = &link->reading;
    const int error = AddBytes(&link->ahead, (*link->come)->str, (*link->come)->cnt);
    if (error)
        return EndLinkWait(link, wait, error);  /* the text remains in link->come for the next call */
    (*link->come)->cnt = 0;
    if (LinkHasText(link))
        return EndLinkWait(link, wait, TakeLinkText(link));
    if (wait->error == kPeerHasGone)
        TakeLinkText(link);
    if (wait->error == kTimeIsUp && MayLookAgain(link)) {
        wait->error = 0;
        return GoOnThoughStopped(kLeastPause, LinkHasRead);
    }
    if (wait->error)
        return EndLinkWait(link, wait, wait->error);
    wait->output = &link->come;  /* not the program's own text, which another clump may change during the wait */
    PrepareLinkWait(link, wait, LinkHasRead);
    /* during a pause of a stopped clump, another one may have disconnected */
    return AwaitLink(wait, link->isEnding ? kPeerHasGone : TCPReadCover(link->number, kChunk, LinkTimeLeft(link), wait, kWhatThereIs));
}
static inline ResumePoint ReadLink(struct NetworkLink* link, int milliseconds, int wanted, struct LStr*** text, ResumePoint (*next)(struct QElement*))
{
    const int error = BeginLinkWait(link, &link->reading, next);
    SetText(text, "");
    if (error)
        return EndLinkCall(error, next);
    link->text = text;
    link->wanted = wanted;
    link->limit = LimitThoughStopped(milliseconds, -1);
    link->begun = MilliSecs();
    link->reading.error = 0;
    gElement->codeWord = (unsigned)link;
    return LinkHasRead;
}
/* "return ReadLineFrom(caller, 60000, &line, Next);" reads the next line, without its end, and continues with
   Next. After an error line is empty, and the part received so far is kept for the next call. Only after
   kPeerHasGone does line contain the text after the last whole line, which may be incomplete. */
static inline MUST_BE_RETURNED ResumePoint ReadLineFrom(unsigned connection, int milliseconds, struct LStr*** line, ResumePoint (*next)(struct QElement*))
{
    return ReadLink(HoldLink(connection), milliseconds, kWholeLine, line, next);
}
#define ReadLineFrom(connection, milliseconds, line, next) (CHECK_KEPT(line), ReadLineFrom(connection, TIME_LIMIT(milliseconds), line, next))

/* "return ReadBytesFrom(device, 2000, 7, &packet, Next);" does the same with the next seven bytes, whatever they
   are. Fails with error 1 if the number is below 0, such as one calculated from a damaged packet. */
static inline MUST_BE_RETURNED ResumePoint ReadBytesFrom(unsigned connection, int milliseconds, int count, struct LStr*** packet, ResumePoint (*next)(struct QElement*))
{
    return ReadLink(count < 0 ? 0 : HoldLink(connection), milliseconds, count, packet, next);
}
#define ReadBytesFrom(connection, milliseconds, count, packet, next) \
    (CHECK_KEPT(packet), ReadBytesFrom(connection, TIME_LIMIT(milliseconds), count, packet, next))
