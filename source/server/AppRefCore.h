// References to applications. A client opens one to reach the units, properties, methods and
// objects of an application in this engine (ThisApp) or in another one. The client holds an
// application refnum, which resolves to the AppRefCore.
#pragma once
#include "components/IAppServerExec.h"
#include "core/Flags.h"
#include "core/lists/CookieJar.h"
#include "core/lists/GenericList.h"
#include "core/threads/Lock.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "server/ServerCalls.h"
#include <atomic>
#include <cstdarg>
#include <string>

class AsyncRef;
class GetKQAsyncRef;
class GetObjAsyncRef;
class JQObjRef;
class JQTargetRef;
class ProjRef;
class QualifiedName;
class TypeCastAsyncRef;
struct KQRef;

constexpr uint32_t kLocalAppRef = 0xFFFFFFFF;  // the application of this machine; never in the jar

class AppRefCore;
extern CookieJar<AppRefCore*> gAppRefJar;

// The options with which a reference is opened. They are kept with the reference.
enum KQRefOptions : uint32_t {
    kKQRefPlain = 0,
    kKQRefAnyTemplate = 0x2,
    kKQRefPromptAtClose = 0x4,
    kKQRefOwnChoiceOfDS = 0x8,           // reserved when it is opened, with a data space of its own
    kKQRefWithDialogs = 0x10,
    kKQRefNoProgress = 0x20,
    kKQRefKeepDS = 0x40,                 // becomes kKqroOwnDataSpace
    kKQRefNoAccessCheck = 0x80,
    kKQRefClonesHere = 0x100,            // runs a clone when it is reserved; otherwise a proxy unit makes the calls
    kKQRefTrusted = 0x200,
    kKQRefThisKQ = 0x400,                // the unit's own reference
    kKQRefReserve = 0x800,
    kKQRefUncounted = 0x1000,            // does not keep the unit in memory
    kKQRefStays = 0x2000,                // becomes kKqroStaysOnRelease
    kKQRefWithPanel = 0x4000,
    kKQRefAnyKind = 0x8000,
    kKQRefInstantiates = 0x20000,
    kKQRefTypeReservesNot = 0x40000,
};
FLAGS(KQRefOptions)

// A request to open a unit.
struct KQRefRequest {
    TDR type = {};                  // of the connector pane or of the references; null accepts any
    KQRefOptions options = kKQRefPlain;
    LStrHandle password = nullptr;  // null: none
    Gexon* caller = nullptr;        // the unit that makes the request, or null
    PStr errorText = nullptr;  // null if the text isn't wanted
    Caller client = {};             // what the client may do, and whether it still waits
};

// Functions return error codes; kInProgressErr means that the answer will come through the
// asynchronous reference that was handed out. Error texts are Pascal strings of up to 255
// characters, and belong to the caller.
class AppRefCore {
public:
    virtual ~AppRefCore();  // frees the refnums that are still open
    AppRefCore(const AppRefCore&) = delete;
    AppRefCore& operator=(const AppRefCore&) = delete;

    // -- Units
    virtual MgErr GetRefByName(uint32_t appRef, const QualifiedName& name, const KQRefRequest& request, KQRef** ref, GetKQAsyncRef** async) = 0;
    // async may be null only for a ThisApp.
    virtual MgErr GetRefByPath(uint32_t appRef, ConstPath path, const KQRefRequest& request, KQRef** ref, OrNull<GetKQAsyncRef**> async) = 0;
    virtual void CheckKQRefObj(KQRef* ref) = 0;

    // -- Properties and methods. If the vector functions return an error, no property was tried.
    // Errors of single properties are in *outcome, which must be empty before the call.
    virtual MgErr KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr AppAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    virtual MgErr AppDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    // Makes a reference to an object in a unit or, without kqRefOrNone, in another object. One of
    // kqRefOrNone and objRefOrNone is needed. `word` and nextWord come from compiled code, as do
    // the `flags` of type casts; only the engine that carries out the request knows their meaning.
    virtual MgErr GetObjRef(uint32_t kqRefOrNone, uint32_t objRefOrNone, const TDR& type, int32_t word, OrNull<LStrHandle> lastText,
                            OrNull<_LStrArray**> names, int32_t nextWord, OrNull<LStrHandle> text, uint32_t unused, JQObjRef** ref,
                            std::string* errorText, GetObjAsyncRef** async) = 0;

    // -- Release
    virtual MgErr ReleaseAppRef(uint32_t appRef) = 0;
    virtual MgErr Release(KQRef* ref) = 0;  // closes the reference, and also its unit if nothing else uses it
    virtual int32_t DieIfUnreferenced() = 0;

    // -- Objects, projects, targets
    virtual MgErr ReleaseObjRef(JQObjRef* ref) = 0;
    virtual MgErr DestroyObjRef(JQObjRef* ref) = 0;
    virtual MgErr ReleaseProjRef(ProjRef* ref) = 0;
    virtual MgErr DestroyProjRef(ProjRef* ref) = 0;
    virtual MgErr ReleaseJQTargetRef(JQTargetRef* ref) = 0;
    virtual MgErr DestroyJQTargetRef(JQTargetRef* ref) = 0;
    virtual MgErr ObjAttrVector(JQObjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr ObjDoMethod(JQObjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    virtual MgErr TypeCastObjRef(JQObjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                 TypeCastAsyncRef** async) = 0;
    virtual MgErr ProjAttrVector(ProjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr ProjDoMethod(ProjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    virtual MgErr TypeCastProjRef(ProjRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                  TypeCastAsyncRef** async) = 0;
    virtual MgErr TypeCastKQRef(KQRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                TypeCastAsyncRef** async) = 0;
    virtual MgErr JQTargetAttrVector(JQTargetRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr JQTargetDoMethod(JQTargetRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    virtual MgErr TypeCastJQTargetRef(JQTargetRef* ref, const TDR& from, const TDR& to, int32_t flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                      TypeCastAsyncRef** async) = 0;

    virtual bool Equal(const AppRefCore* other) const = 0;
    virtual bool IsThisApp() const = 0;
    virtual void DPrintfAppRef(OrNull<const char*> format, ...) const = 0;

    // Keeps the object alive for a scope. An answer from another machine can release the last
    // reference to an application there, which then ends. Code that uses the object after such an
    // answer needs an Inside. Main thread only.
    class Inside {
    public:
        explicit Inside(AppRefCore* app) : m_app(app) { m_app->m_inside++; }
        ~Inside()
        {
            if (--m_app->m_inside == 0 && m_app->m_hasEnded)
                delete m_app;
        }
        Inside(const Inside&) = delete;
        Inside& operator=(const Inside&) = delete;

    private:
        AppRefCore* const m_app;
    };

    JQContext* GetContext() const { return m_context; }
    AsyncRef*& AsyncRefs() { return m_asyncRefs; }  // the first of the references that wait for an answer of this application
    int32_t NumAppRefs() const;  // number of open refnums
    std::atomic<int32_t> openRefs = 0;  // number of references to units and targets that were opened through the application

protected:
    explicit AppRefCore(JQContext* context) : m_context(context) {}
    uint32_t NewAppRef();  // makes another refnum of this object, which NumAppRefs counts; returns 0 if there is no memory
    uint32_t NewUncountedAppRef() { return gAppRefJar.NewCookie(this); }
    MgErr FreeAppRef(uint32_t appRef);  // for counted and uncounted refnums
    static std::string FormatLine(OrNull<const char*> format, va_list args, const char* withoutFormat);  // for the log

    bool m_hasEnded = false;  // the object is deleted as soon as no Inside exists

private:
    int32_t m_inside = 0;
    JQContext* const m_context;
    AsyncRef* m_asyncRefs = nullptr;
    mutable Lock<"AppRefCore"> m_appRefsLock;
    GenericList<uint32_t> m_appRefs;
};

// These find applications by refnum, from any thread. An application of another machine can end at
// any moment, so only the main thread may use its object. They return kBadAppRefErr if the refnum
// is invalid.
AppRefCore* ResolveJQAppRef(uint32_t appRef);  // null for 0 and for invalid refnums; the latter are reported
JQContext* GetContextFromAppRef(uint32_t appRef);
bool JQAppRefIsARefNum(uint32_t appRef);
bool CompareJQAppRefs(uint32_t a, uint32_t b);  // whether they lead to the same application
uint32_t NewAppRefByContextName(const AppRefCore* app, ConstPStr name);  // 0 if there is no such context, or if it hands out no refnum
// Returns kArgErr if the refnum is invalid. Refnums for applications on other machines are released
// later, by the main thread.
MgErr JQAppRefRelease(uint32_t appRef);
CPP_API void JQAppRefReleaseProc(void* appRef, void* unused, void* unused2, void* unused3);
// Releases an array of refnums, which compiled code stores as a count and the refnums. Returns the
// first error.
MgErr JQAppRefArrayRelease(OrNull<const UHandle> refs);
MgErr JQAppRefDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome);
inline MgErr JQAppRefDoMethod(uint32_t appRef, const JQMethCallRec& call)  // for callers that neither wait nor read the error text
{
    MethodOutcome unwanted{.mayWait = false};
    return JQAppRefDoMethod(appRef, call, &unwanted);
}
MgErr JQAppRefAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome);
