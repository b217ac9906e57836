// Some properties and methods must not run inside of another one: the tables of classes mark them. A marked call that comes
// while another runs is kept, and its caller gets kInProgressErr; when the last one in progress has ended, those that wait
// run one after the other, on its thread.
#pragma once
#include "context/TargetExecBehavior.h"
#include "server/AsyncRef.h"
#include <functional>

// What the public operation holds as long as it runs.
class SerializeKQServerCall {
public:
    explicit SerializeKQServerCall(bool isMarked);
    ~SerializeKQServerCall();  // runs what waits
    SerializeKQServerCall(const SerializeKQServerCall&) = delete;
    SerializeKQServerCall& operator=(const SerializeKQServerCall&) = delete;

    bool ShouldSerialize() const { return m_mustWait; }

private:
    const bool m_isMarked;
    bool m_mustWait = false;
};

// The call as it will be made: whatever it needs may have ended by then, so it looks for it by refnum. The parameters stay the
// caller's until he is called back.
using ReplayedMethod = std::function<MgErr(MethodOutcome* outcome)>;
using ReplayedVector = std::function<MgErr(VectorOutcome* outcome)>;

// kInProgressErr: *async will be called back, and then ends by itself. kMemErr.
[[nodiscard]] MgErr SerializeMethod(AppRefCore* app, int32_t classId, const JQMethCallRec& call, ReplayedMethod replay, MethAsyncRef** async);
[[nodiscard]] MgErr SerializeVector(AppRefCore* app, int32_t classId, PropertyVector vector, ReplayedVector call, PropAsyncRefBase** async);

// Whether a posted property or method is under way, or one that had to wait.
class CKQServerMethPropActive {
public:
    CKQServerMethPropActive() { Raise(); }
    ~CKQServerMethPropActive() { Lower(); }
    CKQServerMethPropActive(const CKQServerMethPropActive&) = delete;
    CKQServerMethPropActive& operator=(const CKQServerMethPropActive&) = delete;

    static void Raise();  // these two for work that ends elsewhere
    static void Lower();
    static bool IsKQServerMethPropActive();
};
