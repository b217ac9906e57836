// Answers that come later. An operation that can't answer at once returns kInProgressErr and hands
// out an AsyncRef. Its caller sets a callback in that object and waits.
//
// A waiting AsyncRef is in the list of its application reference. The thread that removes it
// (RemoveAsyncRef returns 0 to one thread only) finishes and deletes it. Replies of other machines
// find it by its cookie, which is deleted with it.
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

class AsyncRef : public RefCounted<AsyncRef> {  // the caller has the first reference
public:
    explicit AsyncRef(OrNull<AppRefCore*> app);
    AsyncRef(const AsyncRef&) = delete;
    AsyncRef& operator=(const AsyncRef&) = delete;
    virtual ~AsyncRef();

    virtual void UserCancel() = 0;  // the caller no longer waits: Finish won't call it back
    // Ends the wait and calls the caller back, once. reply is the connection that brought the
    // answer; null if there is nothing to read.
    virtual void Finish(MgErr err, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply) = 0;
    virtual void FinishWith(const MemberReply& reply) { Finish(kNoErr, "", nullptr); }  // for an answer that came over another protocol
    virtual void ReleaseOpened() {}  // releases what was opened for a caller that no longer waits
    virtual const char* GetClassString() const = 0;
    virtual void DBPrint(const char* prefix) const;
    virtual Gexon* GetOwnerKQ() const { return nullptr; }  // the unit for which the request was made

    uint32_t GetCookie();           // made on the first call; 0 if there is no memory
    static AsyncRef* FindByCookie(uint32_t cookie);

    AppRefCore* const apro;
    AsyncRef* next = nullptr;       // in the list of apro
    void* uDat = nullptr;           // the caller's own, for its callback
    MgErr err = kNoErr;
    std::string eStr;
    const uint32_t startTime;
    const uint64_t number;          // identifies the object, because a later one may have the same address
    static uint64_t LastNumber();

    static constinit CookieJar<AsyncRef*> M_refJar;

private:
    uint32_t m_cookie = 0;
};

// Ref is the class of object that the callback receives.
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
        (void)CodeOf([&] { eStr = errorTextOrNone; });  // without memory for the text, the code alone has to do
        if (!cbak)
            return;
        if (!err && reply && IsAwaited()) {
            const MemoryWatch memory;
            if (const MgErr failed = CodeOf([&] { ReadReply(reply); }))  // without memory the caller is notified all the same
                err = failed;
            if (memory.WasShort())
                err = kMemErr;  // whatever error the reply seemed to have
        }
        if (err)
            OpeningFailed();
        cbak(static_cast<Ref*>(this), uDat);
    }

    bool IsAwaited() const { return cbak && !HasLostCaller(); }
    bool HasLostCaller() const { return isAwaited && !isAwaited(uDat); }

    Callback cbak = nullptr;
    // The reply is written to the caller's memory, which may have been freed. This function tells
    // whether the caller still waits; null if it always does.
    bool (*isAwaited)(const void* uDat) = nullptr;

protected:
    virtual void ReadReply(ConnInfo* reply) {}  // fills err, eStr and what the caller asked for
    virtual void OpeningFailed() {}       // called before the caller is notified
};

class PropAsyncRefBase : public AsyncRefWithCallback<PropAsyncRefBase> {
public:
    PropAsyncRefBase(AppRefCore* app, int32_t classId, uint32_t count, JQObjParamRec* entriesToKeep)
        : AsyncRefWithCallback(app), clas(classId), nEnt(count), pVec(entriesToKeep) {}

    int32_t clas;
    uint32_t erri = 0;              // the entry that failed, counted from 1; its error is ierr
    MgErr ierr = kNoErr;
    uint32_t nEnt;
    JQObjParamRec* pVec;            // the caller's, valid until the callback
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

// References that another machine is opening. Their numbers are valid from the start, but not used
// before the answer. A caller that cancels may find the object deleted: when the last reference to
// an application is released, everything that waits for it ends.
class GetAppAsyncRef : public AsyncRefWithCallback<GetAppAsyncRef> {
public:
    GetAppAsyncRef(AppRefCore* app, uint32_t appRef) : AsyncRefWithCallback(app), aRef(appRef) {}
    const char* GetClassString() const override { return "GetAppAsyncRef"; }
    // After an error the caller still gets the refnum.
    void Finish(MgErr err, const std::string& errorTextOrNone, OrNull<ConnInfo*> reply) override;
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

// -- Objects that wait for an application. Any thread may call these functions.
void AddAsyncRef(AsyncRef* refGivenAway);          // appends it to its application's list
// Removes the object from its application's list. Returns kFailureErr if it isn't there any more.
// It may be deleted by then, so only its address is compared.
MgErr RemoveAsyncRef(AppRefCore* app, AsyncRef* ref);
using AsyncRefTest = bool (*)(const AsyncRef*, const void* argument);
// Finishes the waiting objects that pass the test, in their order. Without a test it finishes all.
void AwakenSleepers(AppRefCore* app, OrNull<AsyncRefTest> test, OrNull<const void*> argument, MgErr err, const std::string& errorTextOrNone);

inline void AwakenAllSleepers(AppRefCore* app, MgErr err, const std::string& errorTextOrNone)
{
    AwakenSleepers(app, nullptr, nullptr, err, errorTextOrNone);
}

bool AwakenSleeperIfKQMatches(const AsyncRef* ref, const void* unit);
uint32_t OldestAsyncRefAge(AppRefCore* app);  // in ms; 0 if none waits

// Start and end the service "AsyncRef".
MgErr AsyncRefInit();
MgErr AsyncRefUninit();
