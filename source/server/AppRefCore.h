// References to applications. A client opens one to reach units, properties, methods and objects of an application: of this
// engine (ThisApp) or of another one. It holds a number, an application refnum, which resolves to the AppRefCore.
#pragma once
#include "components/IAppServerExec.h"
#include "core/Flags.h"
#include "core/lists/CookieJar.h"
#include "core/lists/GenericList.h"
#include "core/threads/Lock.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "server/ServerCalls.h"
#include <cstdarg>
#include <string>

using PeersWord = int32_t;  // as compiled code gives it: only the engine that carries the request out knows what it means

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

// How a reference is opened. They stay with it.
enum KQRefOptions : uint32_t {
    kKQRefPlain = 0,
    kKQRefAnyTemplate = 0x2,
    kKQRefPromptAtClose = 0x4,
    kKQRefOwnChoiceOfDS = 0x8,           // reserved while it opens, in a data space of its own
    kKQRefWithDialogs = 0x10,
    kKQRefNoProgress = 0x20,
    kKQRefKeepDS = 0x40,                 // becomes kKqroOwnDataSpace
    kKQRefNoAccessCheck = 0x80,
    kKQRefClonesHere = 0x100,            // when it is reserved. Else a proxy unit calls
    kKQRefTrusted = 0x200,
    kKQRefThisKQ = 0x400,                // the unit's own reference
    kKQRefReserve = 0x800,
    kKQRefUncounted = 0x1000,            // does not keep the unit
    kKQRefStays = 0x2000,                // becomes kKqroStaysOnRelease
    kKQRefWithPanel = 0x4000,
    kKQRefAnyKind = 0x8000,
    kKQRefInstantiates = 0x20000,
    kKQRefTypeReservesNot = 0x40000,
};
FLAGS(KQRefOptions)

// How somebody wants to open a unit.
struct KQRefRequest {
    TDR type = {};                  // of the connector pane, or of the references; null: any
    KQRefOptions options = kKQRefPlain;
    LStrHandle password = nullptr;  // null: none
    Gexon* caller = nullptr;        // the unit that asks; null: none does
    PStr errorText = nullptr;  // null: not wanted
    Caller client = {};             // who asks from elsewhere
};

// Results are error codes; kInProgressErr: the answer comes through the asynchronous reference that was handed out. Error texts
// are Pascal strings of up to 255 characters, of the caller.
class AppRefCore {
public:
    virtual ~AppRefCore();  // frees the refnums that are still open
    AppRefCore(const AppRefCore&) = delete;
    AppRefCore& operator=(const AppRefCore&) = delete;

    // -- Units
    virtual MgErr GetRefByName(uint32_t appRef, const QualifiedName& name, const KQRefRequest& request, KQRef** ref, GetKQAsyncRef** async) = 0;
    virtual MgErr GetRefByPath(uint32_t appRef, ConstPath path, const KQRefRequest& request, KQRef** ref, OrNull<GetKQAsyncRef**> async) = 0;  // async may only be null for a ThisApp
    virtual void CheckKQRefObj(KQRef* ref) = 0;

    // -- Properties and methods. An error of a vector: none of it was tried; else the outcome, which comes empty, has it.
    virtual MgErr KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr AppAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    virtual MgErr AppDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    // Of an object in a unit, or, without a unit's refnum, in another object.
    virtual MgErr GetObjRef(uint32_t kqRefOrNone, uint32_t objRefOrNone, const TDR& type, PeersWord word, OrNull<LStrHandle> lastText,
                            OrNull<_LStrArray**> names, PeersWord nextWord, OrNull<LStrHandle> text, uint32_t unused, JQObjRef** ref,
                            std::string* errorText, GetObjAsyncRef** async) = 0;  // one of the first two is needed

    // -- Release
    virtual MgErr ReleaseAppRef(uint32_t appRef) = 0;
    virtual MgErr Release(KQRef* ref) = 0;  // closes the reference, and its unit when nobody else has it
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
    virtual MgErr TypeCastObjRef(JQObjRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                 TypeCastAsyncRef** async) = 0;
    virtual MgErr ProjAttrVector(ProjRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr ProjDoMethod(ProjRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    virtual MgErr TypeCastProjRef(ProjRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                  TypeCastAsyncRef** async) = 0;
    virtual MgErr TypeCastKQRef(KQRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                TypeCastAsyncRef** async) = 0;
    virtual MgErr JQTargetAttrVector(JQTargetRef* ref, int32_t classId, const PropertyCall& call, VectorOutcome* outcome) = 0;
    virtual MgErr JQTargetDoMethod(JQTargetRef* ref, int32_t classId, const JQMethCallRec& call, MethodOutcome* outcome) = 0;
    virtual MgErr TypeCastJQTargetRef(JQTargetRef* ref, const TDR& from, const TDR& to, PeersWord flags, OrNull<PStr**> out, OrNull<PStr> errorText,
                                      TypeCastAsyncRef** async) = 0;

    virtual bool Equal(const AppRefCore* other) const = 0;
    virtual bool IsThisApp() const = 0;
    virtual void DPrintfAppRef(OrNull<const char*> format, ...) const = 0;

    // Any answer may release the last reference to an application elsewhere, which then ends. Whoever goes on with it after that is
    // inside of it. Main thread.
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
    AsyncRef*& AsyncRefs() { return m_asyncRefs; }  // the first of those that wait for an answer of this application
    int32_t NumAppRefs() const;  // that are open

protected:
    explicit AppRefCore(JQContext* context) : m_context(context) {}
    uint32_t NewAppRef();  // one more refnum of this object, which NumAppRefs counts. 0: no memory
    uint32_t NewUncountedAppRef() { return gAppRefJar.NewCookie(this); }
    MgErr FreeAppRef(uint32_t appRef);  // either
    static std::string FormatLine(OrNull<const char*> format, va_list args, const char* withoutFormat);  // for the log

    bool m_hasEnded = false;  // goes as soon as nobody is inside

private:
    int32_t m_inside = 0;
    JQContext* const m_context;
    AsyncRef* m_asyncRefs = nullptr;
    mutable Lock<"AppRefCore"> m_appRefsLock;
    GenericList<uint32_t> m_appRefs;
};

// By refnum, from any thread; but only the main thread may go on with an application of another machine, where it can end at any
// moment. kBadAppRefErr: it is none.
AppRefCore* ResolveJQAppRef(uint32_t appRef);  // null for 0, and for what is none, which is reported
JQContext* GetContextFromAppRef(uint32_t appRef);
bool JQAppRefIsARefNum(uint32_t appRef);
bool CompareJQAppRefs(uint32_t a, uint32_t b);  // whether they lead to the same application
uint32_t NewAppRefByContextName(const AppRefCore* app, ConstPStr name);  // 0: no such context, or it hands out none
MgErr JQAppRefRelease(uint32_t appRef);        // kArgErr: it is none. Of another machine: the main thread does it later
OUTSIDE_API void JQAppRefReleaseProc(void* appRef, void* unused, void* unused2, void* unused3);
MgErr JQAppRefArrayRelease(OrNull<const UHandle> refs);  // as compiled code has them: a count, then the refnums. The first error
MgErr JQAppRefDoMethod(uint32_t appRef, const JQMethCallRec& call, MethodOutcome* outcome);
inline MgErr JQAppRefDoMethod(uint32_t appRef, const JQMethCallRec& call)  // for those who neither wait nor read a text
{
    MethodOutcome unwanted{.mayWait = false};
    return JQAppRefDoMethod(appRef, call, &unwanted);
}
MgErr JQAppRefAttrVector(uint32_t appRef, const PropertyCall& call, VectorOutcome* outcome);
