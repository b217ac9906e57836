#include "server/cinterface/OpenRefs.h"
#include "context/ContextApi.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include "exec/dataspace/DataSpace.h"
#include "server/cinterface/MainCall.h"
#include "server/cinterface/TypeForms.h"
#include "server/proxy/ProxyCallerAsyncRef.h"
#include "server/refs/KQRef.h"
#include "server/refs/Opening.h"
#include <algorithm>
#include <atomic>
#include <vector>

namespace {

struct Tracked {
    Lock<"OpenRefs"> lock;
    std::atomic<bool> isReady = false;
    std::vector<uint32_t> open, called;
};

Tracked& TheTracked()
{
    static Tracked tracked;
    return tracked;
}

MgErr Add(std::vector<uint32_t> Tracked::*list, uint32_t ref)
{
    Tracked& tracked = TheTracked();
    return CodeOf([&]() -> MgErr {
        const std::lock_guard hold(tracked.lock);
        if (!tracked.isReady)
            return kFailureErr;
        (tracked.*list).push_back(ref);
        return kNoErr;
    });
}

void RemoveOne(std::vector<uint32_t> Tracked::*list, uint32_t ref)
{
    Tracked& tracked = TheTracked();
    const std::lock_guard hold(tracked.lock);
    std::vector<uint32_t>& refs = tracked.*list;
    if (const auto found = std::ranges::find(refs, ref); found != refs.end())
        refs.erase(found);
}

}  // namespace

MgErr NoteOpenRef(uint32_t kqRef) { return Add(&Tracked::open, kqRef); }

MgErr CloseOpenRef(uint32_t kqRef)
{
    RemoveOne(&Tracked::open, kqRef);
    ForgetFlatPane(kqRef);
    return KQRefRelease(kqRef);
}

MgErr MayRunKQ(uint32_t kqRef)
{
    const KQRef* const ref = ResolveKQRef(kqRef);
    if (!ref || !ref->targetKQ)
        return kBadKQRefErr;
    return ref->kqroFlags & kKqroAccessDenied ? kLibraryAccessErr : ref->kqroFlags & kKqroNeedsFriends ? kNeedsFriendsErr : kNoErr;
}

CallInProgress::CallInProgress(uint32_t kqRef) : m_kqRef(kqRef), m_error(Add(&Tracked::called, kqRef)) {}
CallInProgress::~CallInProgress()
{
    if (!m_error)
        RemoveOne(&Tracked::called, m_kqRef);
}

// -- Start and stop with the engine

bool IsCInterfaceReady() { return TheTracked().isReady; }
void StartCInterface() { TheTracked().isReady = true; }

// Stops a call by outside code. The caller gets an error, and closes the reference itself.
static void StopCall(uint32_t kqRef)
{
    constexpr int32_t kAndWait = 1;
    DataSpace* const caller = KQRefIsARefNum(kqRef) && IsLocalKQRef(kqRef) ? PxCallerDS(kqRef) : nullptr;
    const auto* const call = caller ? static_cast<const ProxyCallerAsyncRef*>(caller->Header()->proxyCallerRef) : nullptr;
    if (call && call->InSyncGo())
        ContextResetDataSpace(caller, kAndWait);
}

static std::vector<uint32_t> RefuseNewCalls()
{
    Tracked& tracked = TheTracked();
    const std::lock_guard hold(tracked.lock);
    tracked.isReady = false;
    return tracked.called;
}

// Repeats until no call is left: a call that has only just begun can't be stopped yet.
void StopCallsFromOutside()
{
    constexpr int32_t kMostSleeps = 1000;
    std::vector<uint32_t> called = RefuseNewCalls();
    for (int32_t sleeps = 0; !called.empty() && sleeps < kMostSleeps; sleeps++) {
        for (const uint32_t ref : called)
            StopCall(ref);
        ThSleep(1);
        called = RefuseNewCalls();
    }
}

void StopCInterface()
{
    StopCallsFromOutside();
    AwaitExplanations();
    Tracked& tracked = TheTracked();
    std::vector<uint32_t> open;
    {
        const std::lock_guard hold(tracked.lock);
        open.swap(tracked.open);
    }
    for (const uint32_t ref : open)
        (void)CloseOpenRef(ref);
    ReleaseTypeForms();
}
