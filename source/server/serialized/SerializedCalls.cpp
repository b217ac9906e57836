#include "server/serialized/SerializedCalls.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "text/strings/StringUtils.h"
#include <atomic>
#include <deque>
#include <memory>

// -- Calls that wait

static constinit std::atomic<int32_t> gActive = 0;

void CKQServerMethPropActive::Raise() { gActive++; }
void CKQServerMethPropActive::Lower()
{
    if (--gActive < 0)
        DBG_REPORT(kDWarn, "negative m_cntKQServerMethPropActive");
}
bool CKQServerMethPropActive::IsKQServerMethPropActive() { return gActive > 0; }

namespace {

struct Waiting {
    Lock<"SerializedCalls"> lock;
    int32_t inProgress = 0;
    std::deque<std::unique_ptr<AsyncRef>> calls;
};

Waiting& TheWaiting()
{
    static Waiting waiting;
    return waiting;
}

std::unique_ptr<AsyncRef> TakeNext()
{
    Waiting& waiting = TheWaiting();
    const std::lock_guard lock(waiting.lock);
    if (waiting.calls.empty())
        return nullptr;
    std::unique_ptr<AsyncRef> next = std::move(waiting.calls.front());
    waiting.calls.pop_front();
    return next;
}

void RunThoseThatWait()
{
    const CKQServerMethPropActive active;
    while (const std::unique_ptr<AsyncRef> call = TakeNext())
        call->Finish(kNoErr, "", nullptr);
}

// -- One waiting call

// Makes the delayed call. It can't wait a second time, so kInProgressErr becomes kFailureErr. A call that fails has no outputs.
template <class Outcome, class Run> MgErr Replay(const Run& run, Outcome* outcome, const char* className, std::string* errorText)
{
    MgErr err = CodeOf([&] { return run(outcome); });
    *errorText = StdStringFromPStr(outcome->errorText);
    if (err == kInProgressErr) {
        DBG_REPORT(kDWarn, className << "::Finish : Unable to handle ncInProgress here");
        err = kFailureErr;
    }
    if (err)
        errorText->insert(0, "\n\n");
    return err;
}

class SerializeMethAsyncRef final : public MethAsyncRef {
public:
    SerializeMethAsyncRef(OrNull<AppRefCore*> app, int32_t classId, const JQMethCallRec& call, ReplayedMethod replay)
        : MethAsyncRef(app, classId, call.method, call.count, call.parameters), m_call(std::move(replay))
    {
    }
    const char* GetClassString() const override { return "SerializeMethAsyncRef"; }
    void Finish(MgErr given, const std::string& errorText, ConnInfo*) override
    {
        if (HasLostCaller())  // the parameters were deleted with the caller
            return MethAsyncRef::Finish(given, errorText, nullptr);
        std::string text = errorText;
        MethodOutcome outcome{.mayWait = false};
        const MgErr result = given ? given : Replay(m_call, &outcome, GetClassString(), &text);
        if (result)
            ResetVectToDefault(pVec, 0, nPar);
        MethAsyncRef::Finish(result, text, nullptr);
    }

private:
    const ReplayedMethod m_call;
};

class SerializePropAsyncRef final : public PropAsyncRefBase {
public:
    SerializePropAsyncRef(AppRefCore* app, int32_t classId, PropertyVector vector, ReplayedVector call)
        : PropAsyncRefBase(app, classId, uint32_t(vector.size()), vector.data()), m_call(std::move(call))
    {
    }
    const char* GetClassString() const override { return "SerializePropAsyncRef"; }
    void Finish(MgErr given, const std::string& errorText, ConnInfo*) override
    {
        if (HasLostCaller())
            return PropAsyncRefBase::Finish(given, errorText, nullptr);
        std::string text = errorText;
        VectorOutcome outcome{.mayWait = false};
        const MgErr result = given ? given : Replay(m_call, &outcome, GetClassString(), &text);
        ierr = outcome.error;
        erri = outcome.failingIndex;
        if (result)
            ResetVectToDefault(pVec, int32_t(erri), int32_t(nEnt));
        PropAsyncRefBase::Finish(result, text, nullptr);
    }

private:
    const ReplayedVector m_call;
};

template <class Ref, class Out> MgErr Keep(std::unique_ptr<Ref> ref, Out** async)
{
    Waiting& waiting = TheWaiting();
    const std::lock_guard lock(waiting.lock);
    Ref* const kept = ref.get();
    waiting.calls.push_back(std::move(ref));
    *async = kept;
    return kInProgressErr;
}

}  // namespace

MgErr SerializeMethod(AppRefCore* app, int32_t classId, const JQMethCallRec& call, ReplayedMethod replay, MethAsyncRef** async)
{
    *async = nullptr;
    return CodeOf([&] { return Keep(std::make_unique<SerializeMethAsyncRef>(app, classId, call, std::move(replay)), async); });
}

MgErr SerializeVector(AppRefCore* app, int32_t classId, PropertyVector vector, ReplayedVector call, PropAsyncRefBase** async)
{
    *async = nullptr;
    return CodeOf([&] { return Keep(std::make_unique<SerializePropAsyncRef>(app, classId, vector, std::move(call)), async); });
}

// -- Calls that run

SerializeKQServerCall::SerializeKQServerCall(bool isMarked) : m_isMarked(isMarked)
{
    if (!m_isMarked)
        return;
    Waiting& waiting = TheWaiting();
    const std::lock_guard lock(waiting.lock);
    m_mustWait = waiting.inProgress++ > 0;
}

SerializeKQServerCall::~SerializeKQServerCall()
{
    if (!m_isMarked)
        return;
    Waiting& waiting = TheWaiting();
    {
        const std::lock_guard lock(waiting.lock);
        if (--waiting.inProgress > 0 || waiting.calls.empty())
            return;
    }
    RunThoseThatWait();
}
