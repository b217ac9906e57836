// Some properties and methods must not run while another of them does; the tables of classes mark
// them. If one is called at such a time, the call is stored, and its caller gets kInProgressErr.
// When the last one in progress has ended, its thread makes the stored calls, one after the other.
#pragma once
#include "context/TargetExecBehavior.h"
#include "server/AsyncRef.h"
#include <functional>

// Create one for the time of each public operation.
class SerializeKQServerCall {
public:
    explicit SerializeKQServerCall(bool isMarked);
    ~SerializeKQServerCall();  // makes the stored calls
    SerializeKQServerCall(const SerializeKQServerCall&) = delete;
    SerializeKQServerCall& operator=(const SerializeKQServerCall&) = delete;

    bool ShouldSerialize() const { return m_mustWait; }

private:
    const bool m_isMarked;
    bool m_mustWait = false;
};

// A stored call. The objects that it needs may be deleted before it is made, so it finds them by
// refnum. The caller keeps the parameters valid until the callback.
using ReplayedMethod = std::function<MgErr(MethodOutcome* outcome)>;
using ReplayedVector = std::function<MgErr(VectorOutcome* outcome)>;

// Store a call, and return kInProgressErr. *async will call the caller back, and then deletes
// itself. Return kMemErr if there is no memory.
[[nodiscard]] MgErr SerializeMethod(AppRefCore* app, int32_t classId, const JQMethCallRec& call, ReplayedMethod replay, MethAsyncRef** async);
[[nodiscard]] MgErr SerializeVector(AppRefCore* app, int32_t classId, PropertyVector vector, ReplayedVector call, PropAsyncRefBase** async);

// Tells whether a posted property or method is in progress, or waits as a stored call.
class CKQServerMethPropActive {
public:
    CKQServerMethPropActive() { Raise(); }
    ~CKQServerMethPropActive() { Lower(); }
    CKQServerMethPropActive(const CKQServerMethPropActive&) = delete;
    CKQServerMethPropActive& operator=(const CKQServerMethPropActive&) = delete;

    static void Raise();  // Raise and Lower are for work that ends in another function
    static void Lower();
    static bool IsKQServerMethPropActive();
};
