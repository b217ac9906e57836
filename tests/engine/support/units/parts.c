#include "unitfile/Network.h"
#include "parts.h"

enum { kNoConnection = 1, kOver = -1 };
static ResumePoint Called(struct QElement* element);
static ResumePoint Connected(struct QElement* element) { return AcceptFrom(door, -1, &caller, Called); }
static ResumePoint Call(struct QElement* element) { return ConnectTo("127.0.0.1", PortOf(door), -1, &server, Connected); }

static ResumePoint Tried(struct QElement* element)
{
    if (NetworkError() != kNoConnection && NetworkError() != kPeerHasGone)
        failed++;
    __atomic_add_fetch(&tried, 1, __ATOMIC_RELEASE);
    return Listener(element);
}
ResumePoint Listener(struct QElement* element)
{
    const int now = __atomic_load_n(&turn, __ATOMIC_ACQUIRE);
    if (now == kOver || IsStopped())
        return ClumpIsDone(&running);
    return now == tried ? (ResumePoint)Listener : ReadLineFrom(former, -1, &heard, Tried);
}

static ResumePoint End(struct QElement* element)
{
    Set_late(NetworkError());
    Set_wrong(failed);
    __atomic_store_n(&turn, kOver, __ATOMIC_RELEASE);
    return ClumpIsDone(&running);
}
/* The present connection may use the memory of the former one. */
static ResumePoint TryFormer(struct QElement* element) { return ReadLineFrom(former, 60000, &heard, End); }

static ResumePoint Part(struct QElement* element)
{
    if (__atomic_load_n(&tried, __ATOMIC_ACQUIRE) != turn && !IsStopped())
        return Part;
    Disconnect(&server);
    return Call(element);
}
static ResumePoint Called(struct QElement* element)
{
    if (IsStopped() || NetworkError())
        return End(element);
    if (turn == Get_turns()) {
        SetText(&said, "not for you\n");
        return WriteTo(server, -1, said, TryFormer);
    }
    former = caller;
    __atomic_add_fetch(&turn, 1, __ATOMIC_RELEASE);
    Disconnect(&caller);
    return Part(element);
}

ResumePoint Main(struct QElement* element)
{
    turn = tried = failed = 0;
    running = 2;
    ListenAt(0, &door);
    Start_Listener();
    return Call(element);
}
