// References to what lies in a unit: controls, indicators, decorations, panes. They belong to the unit, which lists them, and end
// with it at the latest.
//
// Programs make and release theirs, and ask about refnums, on their own threads; the rest is for the main thread. gKQRefMutex guards
// the units' lists. A record ends on the main thread only, and after its refnum, which ends under the lock.
#pragma once
#include "core/Flags.h"
#include "server/AppRefCore.h"
#include <atomic>
#include <memory>

enum JQObroFlags : uint32_t {
    kObroPlain = 0,
    kObroMarked = 0x10000,         // it is ending: nothing goes through it any more
    kObroAuthenticated = 0x40000,  // together with kObroAccessGranted
    kObroOwnedByKQ = 0x80000,      // clients can't release it
    kObroAccessGranted = 0x20000000,
    kObroImplicit = kObroAuthenticated | kObroOwnedByKQ | kObroAccessGranted,  // of a control that a program names without a reference
};
FLAGS(JQObroFlags)

class JQObjRef {
public:
    JQObjRef(AppRefCore* app, OrNull<Gexon*> unit, int32_t uid) : m_app(app), m_owner(unit), m_uid(uid) {}
    virtual ~JQObjRef() = default;
    JQObjRef(const JQObjRef&) = delete;
    JQObjRef& operator=(const JQObjRef&) = delete;

    Gexon* GetOwnerKQ() const { return m_owner; }
    int32_t GetUID() const { return m_uid; }
    virtual int32_t GetObjIndex() const { return m_index; }  // of a part of the object; -1: the object itself
    virtual void SetObjIndex(int32_t partIndexOrNone) { m_index = partIndexOrNone; }
    virtual int32_t GetObjSubKind() const { return m_subKind; }
    // partKindOrNone: of what kind the part is, as whoever makes the reference counts them: any number will do. 0: none.
    virtual void SetObjSubKind(int32_t partKindOrNone) { m_subKind = partKindOrNone; }
    JQObroFlags GetObroFlags() const { return JQObroFlags(m_flags.load()); }
    void SetObroFlags(JQObroFlags flags) { m_flags = flags; }
    uint32_t GetKqRefFlags() const { return m_kqRefFlags; }

    AppRefCore* App() const { return m_app; }
    uint32_t SelfRef() const { return m_selfRef; }
    uint32_t Key() const { return m_key; }

private:
    friend MgErr JQObjNewRef(Gexon* unit, int32_t uid, uint32_t keyOrNone, JQObroFlags flags, uint32_t kqRefFlags, int32_t partIndexOrNone,
                             int32_t partKindOrNone, JQObjRef** out);
    friend MgErr EnterJQObjRef(std::unique_ptr<JQObjRef> ref, JQObjRef** out);

    AppRefCore* const m_app;
    uint32_t m_selfRef = 0;
    std::atomic<uint32_t> m_flags = 0;  // programs mark what they release
    uint32_t m_kqRefFlags = 0;
    uint32_t m_key = 0;
    Gexon* const m_owner;
    const int32_t m_uid;
    int32_t m_index = -1;
    int32_t m_subKind = 0;
};

extern CookieJar<JQObjRef*> gJQObjRefJar;
[[nodiscard]] MgErr JQObjRefJarInit();
void JQObjRefJarUninit();

// kMemErr. Keys and kinds of parts are the makers'.
[[nodiscard]] MgErr JQObjNewRef(Gexon* unit, int32_t uid, uint32_t keyOrNone, JQObroFlags flags, uint32_t kqRefFlags, int32_t partIndexOrNone,
                                int32_t partKindOrNone, JQObjRef** out);
// The unit's own for that object, made on the first call. Key 0: any.
[[nodiscard]] MgErr JQObjUIDGetImplicitControlRef(Gexon* unit, int32_t uid, uint32_t keyOrAny, int32_t partIndexOrNone, int32_t partKindOrNone,
                                                  OrNull<uint32_t*> ref);

// Gives a new one its refnum, and its place in the list of its unit, if it has one. kMemErr: it is gone.
[[nodiscard]] MgErr EnterJQObjRef(std::unique_ptr<JQObjRef> ref, JQObjRef** out);
MgErr ObroReleaseCore(JQObjRef* ref);  // for those that carry out a release

MgErr ResolveJQObjRef(uint32_t ref, JQObjRef** out);                      // kBadObjRefErr
MgErr ResolveUnmarkedJQObjRef(uint32_t ref, JQObjRef** out);              // kBadObjRefErr also once somebody has released it
// Of the unit that the reference is to, or that owns the object. Null: none, or elsewhere. Compiled code calls it.
DSHeader* GetDSFromRef(uint32_t ref, Bool32 isKQRef);
bool CompareJQObjRefs(uint32_t a, uint32_t b);                            // the same object
int32_t IsJQObjRefNum(OrNull<JQContext*> context, int32_t ref, int32_t classId);  // of any class of objects, also applications and units
MgErr JQObjRefRelease(uint32_t ref);
MgErr JQObjRefArrayRelease(OrNull<const UHandle> refs);
MgErr CleanUpKQObjReferences(Gexon* unit);                                // all of a unit that goes
void DestroyObjRefsIn(Gexon* unit, OrNull<const AppRefCore*> app);        // those of one application; null: of all

// For the refnum, which may be none.
MgErr JQObjRefAttrVector(uint32_t ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome);
MgErr JQObjRefDoMethod(uint32_t ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome);
