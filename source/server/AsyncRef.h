// Answers that come later. An operation that can't answer at once gives kInProgressErr and hands out one of these; its caller
// sets a callback in it and goes to sleep.
//
// While it waits it hangs in the list of its application reference, and whoever takes it out (RemoveAsyncRef gives 0 to one
// thread only) finishes and deletes it. Replies of other machines find it by its cookie, which ends with it.
#pragma once
#include "components/Forward.h"
#include "core/JQExcept.h"
#include "core/lists/CookieJar.h"
#include "core/memory/Counted.h"
#include "core/memory/MemoryWatch.h"
#include "server/ServerCalls.h"
#include <string>

class AppRefCore;
struct ConnInfo;
struct MemberReply;

class AsyncRef : public RefCounted<AsyncRef> {  // begins with its caller's reference
public:
    explicit AsyncRef(OrNull<AppRefCore*> app);
    AsyncRef(const AsyncRef&) = delete;
    AsyncRef& operator=(const AsyncRef&) = delete;
    virtual ~AsyncRef();

    virtual void UserCancel() = 0;  // the caller no longer waits: Finish will not call him
    // With the connection that brought the answer; null: there is nothing to read. Calls back once.
    virtual void Finish(MgErr err, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply) = 0;
    virtual void FinishWith(const MemberReply& reply) { Finish(kNoErr, "", nullptr); }  // the answer came over another protocol
    virtual void ReleaseOpened() {}  // what was opened for the caller, who will never take it
    virtual const char* GetClassString() const = 0;
    virtual void DBPrint(const char* prefix) const;
    virtual Gexon* GetOwnerKQ() const { return nullptr; }  // on whose behalf it was asked

    uint32_t GetCookie();           // made on the first call; 0: no memory
    static AsyncRef* FindByCookie(uint32_t cookie);

    AppRefCore* const apro;
    AsyncRef* next = nullptr;       // in the list of apro
    void* uDat = nullptr;           // the caller's, for his callback
    MgErr err = kNoErr;
    std::string eStr;
    const uint32_t startTime;
    const uint64_t number;          // counts them: an address may be that of a later one
    static uint64_t LastNumber();

    static constinit CookieJar<AsyncRef*> M_refJar;

private:
    uint32_t m_cookie = 0;
};

// Ref is the class that the callback is given.
template <class Ref> class AsyncRefWithCallback : public AsyncRef {
public:
    using Callback = void (*)(Ref*, void* uDat);
    using AsyncRef::AsyncRef;
    void UserCancel() override
    {
        cbak = nullptr;
        ReleaseOpened();
    }
    void Finish(MgErr result, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply) override
    {
        err = result;
        (void)CodeOf([&] { eStr = errorTextOrNone; });  // without memory the error must do
        if (!cbak)
            return;
        if (!err && reply && IsAwaited()) {
            const MemoryWatch memory;
            if (const MgErr failed = CodeOf([&] { ReadReply(reply); }))  // without memory the caller still hears of it
                err = failed;
            if (memory.WasShort())
                err = kMemErr;  // whatever it looked like
        }
        if (err)
            OpeningFailed();
        cbak(static_cast<Ref*>(this), uDat);
    }

    bool IsAwaited() const { return cbak && !HasLostCaller(); }
    bool HasLostCaller() const { return isAwaited && !isAwaited(uDat); }

    Callback cbak = nullptr;
    bool (*isAwaited)(const void* uDat) = nullptr;  // the reply goes into the caller's memory, which may have gone with him. Null: he waits

protected:
    virtual void ReadReply(ConnInfo* reply) {}  // into err, eStr and what the caller asked for
    virtual void OpeningFailed() {}       // before the caller hears of it
};

class PropAsyncRefBase : public AsyncRefWithCallback<PropAsyncRefBase> {
public:
    PropAsyncRefBase(AppRefCore* app, int32_t classId, uint32_t count, JQObjParamRec* entriesToKeep)
        : AsyncRefWithCallback(app), clas(classId), nEnt(count), pVec(entriesToKeep) {}

    int32_t clas;
    uint32_t erri = 0;              // the entry that failed, from 1, and its error
    MgErr ierr = kNoErr;
    uint32_t nEnt;
    JQObjParamRec* pVec;            // the caller's, valid until he is called back
};

class MethAsyncRef : public AsyncRefWithCallback<MethAsyncRef> {
public:
    MethAsyncRef(OrNull<AppRefCore*> app, int32_t classId, int32_t method, int32_t count, OrNull<JQObjParamRec*> parametersToKeep)
        : AsyncRefWithCallback(app), clas(classId), msel(method), nPar(count), pVec(parametersToKeep) {}
    void DBPrint(const char* prefix) const override;

    int32_t clas;
    int32_t msel;
    int32_t nPar;
    JQObjParamRec* pVec;
};

// References that another machine is opening. Their numbers are valid from the start, and used by nobody before the answer. Who
// cancels may find the object gone: with its last reference an application ends all that waits for it.
class GetAppAsyncRef : public AsyncRefWithCallback<GetAppAsyncRef> {
public:
    GetAppAsyncRef(AppRefCore* app, uint32_t appRef) : AsyncRefWithCallback(app), aRef(appRef) {}
    const char* GetClassString() const override { return "GetAppAsyncRef"; }
    void Finish(MgErr err, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply) override;  // the caller still hears the number of a failed one
    void ReleaseOpened() override;
    void DBPrint(const char* prefix) const override;

    uint32_t aRef;
};

class GetKQAsyncRef : public AsyncRefWithCallback<GetKQAsyncRef> {
public:
    GetKQAsyncRef(AppRefCore* app, uint32_t kqRef) : AsyncRefWithCallback(app), vRef(kqRef) {}
    const char* GetClassString() const override { return "GetKQAsyncRef"; }
    void ReleaseOpened() override;
    void DBPrint(const char* prefix) const override;

    uint32_t vRef;

private:
    void OpeningFailed() override { ReleaseOpened(); }
};

// -- Those that wait for an application. Any thread.
void AddAsyncRef(AsyncRef* refGivenAway);          // to the end of its application's list
// kFailureErr: it waits no longer, and may be gone: only its address is used.
MgErr RemoveAsyncRef(AppRefCore* app, AsyncRef* ref);
using AsyncRefTest = bool (*)(const AsyncRef*, const void* argument);
// Finishes those that pass the test, in their order; without a test, all of them.
void AwakenSleepers(AppRefCore* app, OrNull<AsyncRefTest> test, OrNull<const void*> argument, MgErr err, const std::string& errorTextOrNone);

inline void AwakenAllSleepers(AppRefCore* app, MgErr err, const std::string& errorTextOrNone)
{
    AwakenSleepers(app, nullptr, nullptr, err, errorTextOrNone);
}

bool AwakenSleeperIfKQMatches(const AsyncRef* ref, const void* unit);
uint32_t OldestAsyncRefAge(AppRefCore* app);  // in ms; 0: none waits

// The service "AsyncRef".
MgErr AsyncRefInit();
MgErr AsyncRefUninit();
