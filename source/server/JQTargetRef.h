// References to targets, which are the machines that run units. They give access to a target's
// properties and commands.
#pragma once
#include "platform/OutsideApi.h"
#include "server/AppRefCore.h"

class JQTarget;

class JQTargetRef {
public:
    // classId must be kJQTargetClass.
    JQTargetRef(AppRefCore* app, int32_t classId, JQTarget* target) : m_app(app), m_classId(classId), m_target(target) { app->openRefs++; }
    virtual ~JQTargetRef() { m_app->openRefs--; }
    JQTargetRef(const JQTargetRef&) = delete;
    JQTargetRef& operator=(const JQTargetRef&) = delete;

    virtual uint32_t GetObroFlags() { return m_flags; }
    // The flags are only stored; this engine doesn't read them.
    virtual void SetObroFlags(uint32_t flags) { m_flags = flags; }
    virtual int32_t IsProxy() const { return 0; }  // whether the target belongs to another engine
    virtual MgErr Release() { return delete this, kNoErr; }
    virtual MgErr Disconnect() { return kNoErr; }
    virtual MgErr Register() { return kNoErr; }
    virtual MgErr Clone(JQTargetRef** out);
    virtual JQTarget* GetJQTarget() { return m_target; }

    AppRefCore* App() const { return m_app; }
    int32_t ClassId() const { return m_classId; }
    uint32_t SelfRef() const { return m_selfRef; }

private:
    friend MgErr NewJQTargetRefObj(AppRefCore* app, int32_t classId, uint32_t flags, JQTarget* target, JQTargetRef** out);

    AppRefCore* const m_app;
    uint32_t m_flags = 0;
    const int32_t m_classId;
    uint32_t m_selfRef = 0;
    JQTarget* const m_target;
};

constexpr int32_t kJQTargetClass = 91;

extern CookieJar<JQTargetRef*> gJQTargetRefJar;
[[nodiscard]] MgErr JQTargetRefJarInit();
void JQTargetRefJarUninit();

bool IsJQTargetRefClass(int32_t classId);

// Makes a reference, which the application releases. Does nothing if `out` is null. Returns kMemErr
// if there is no memory, or if classId isn't kJQTargetClass.
[[nodiscard]] MgErr NewJQTargetRefObj(AppRefCore* app, int32_t classId, uint32_t flags, JQTarget* target, JQTargetRef** out);
CPP_API [[nodiscard]] MgErr NewJQTargetRefFromAppRef(uint32_t appRef, JQTarget* target, uint32_t* ref, bool neverCloses);
// Returns kBadObjRefErr. With checked set, it returns that also for a reference without a target.
MgErr ResolveJQTargetRef(uint32_t ref, JQTargetRef** out, bool checked);
MgErr JQTargetRefRelease(uint32_t ref);
MgErr JQTargetRefReleaseCore(JQTargetRef* ref);  // called by the functions that carry out a release
inline MgErr JQTargetRefTypeCastRef() { return kNotSupportedErr; }

MgErr JQTargetRefAttrVectorEntry(uint32_t ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome);
MgErr JQTargetRefDoMethodEntry(uint32_t ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome);
