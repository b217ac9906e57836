// References to objects in a unit: controls, indicators, decorations, panes. They belong to the
// unit, which lists them, and are deleted with it at the latest.
//
// Programs create and release their references, and ask about refnums, on their own threads. All
// other functions are for the main thread. gKQRefMutex guards the units' lists. The refnum is
// deleted first, under that lock; then the main thread deletes the record.
#pragma once
#include "core/Flags.h"
#include "server/AppRefCore.h"
#include <atomic>
#include <memory>

enum JQObroFlags : uint32_t {
    kObroPlain = 0,
    kObroMarked = 0x10000,         // is being released, and can't be used any more
    kObroAuthenticated = 0x40000,  // always set together with kObroAccessGranted
    kObroOwnedByKQ = 0x80000,      // clients can't release it
    kObroAccessGranted = 0x20000000,
    // For a control that a program names without having a reference.
    kObroImplicit = kObroAuthenticated | kObroOwnedByKQ | kObroAccessGranted,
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
    virtual int32_t GetObjIndex() const { return m_index; }  // number of the part of the object that is meant; -1 for the object itself
    virtual void SetObjIndex(int32_t partIndexOrNone) { m_index = partIndexOrNone; }
    virtual int32_t GetObjSubKind() const { return m_subKind; }
    // The kind of the part; 0 if there is none. Any number is allowed: its meaning is up to the
    // code that makes the reference.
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
    std::atomic<uint32_t> m_flags = 0;  // atomic, because programs mark the references that they release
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

// Returns kMemErr. The meaning of keys and kinds of parts is up to the caller.
[[nodiscard]] MgErr JQObjNewRef(Gexon* unit, int32_t uid, uint32_t keyOrNone, JQObroFlags flags, uint32_t kqRefFlags, int32_t partIndexOrNone,
                                int32_t partKindOrNone, JQObjRef** out);
// Returns the unit's own reference to the object, and makes it on the first call. Key 0 matches
// any.
[[nodiscard]] MgErr JQObjUIDGetImplicitControlRef(Gexon* unit, int32_t uid, uint32_t keyOrAny, int32_t partIndexOrNone, int32_t partKindOrNone,
                                                  OrNull<uint32_t*> ref);

// Gives a new reference its refnum, and adds it to the list of its unit if it has one. Returns
// kMemErr if that fails; the reference is deleted then.
[[nodiscard]] MgErr EnterJQObjRef(std::unique_ptr<JQObjRef> ref, JQObjRef** out);
MgErr ObroReleaseCore(JQObjRef* ref);  // called by the functions that carry out a release

MgErr ResolveJQObjRef(uint32_t ref, JQObjRef** out);                      // returns kBadObjRefErr if there is none
MgErr ResolveUnmarkedJQObjRef(uint32_t ref, JQObjRef** out);              // also returns kBadObjRefErr if it was released already
// Returns the data space of the unit that the reference leads to, or that owns the object. Returns
// null if there is none, or if it is on another machine. Compiled code calls it.
DSHeader* GetDSFromRef(uint32_t ref, Bool32 isKQRef);
bool CompareJQObjRefs(uint32_t a, uint32_t b);                            // whether they lead to the same object
// Accepts any class of objects, also applications and units.
int32_t IsJQObjRefNum(OrNull<JQContext*> context, int32_t ref, int32_t classId);
MgErr JQObjRefRelease(uint32_t ref);
MgErr JQObjRefArrayRelease(OrNull<const UHandle> refs);
MgErr CleanUpKQObjReferences(Gexon* unit);                                // deletes all references into a unit that is being deleted
void DestroyObjRefsIn(Gexon* unit, OrNull<const AppRefCore*> app);        // null: of all applications

// These find the reference by its refnum, which may be invalid.
MgErr JQObjRefAttrVector(uint32_t ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome);
MgErr JQObjRefDoMethod(uint32_t ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome);
