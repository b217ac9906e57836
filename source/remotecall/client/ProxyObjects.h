// Requests that wait until another machine has found an object, or has cast a reference to another type.
#pragma once
#include "remotecall/Messages.h"
#include "server/AsyncRef.h"

class GetObjAsyncRef final : public AsyncRefWithCallback<GetObjAsyncRef> {
public:
    GetObjAsyncRef(AppRefCore* app, uint32_t objRef) : AsyncRefWithCallback(app), oRef(objRef) {}
    const char* GetClassString() const override { return "GetObjAsyncRef"; }
    void ReleaseOpened() override;
    void DBPrint(const char* prefix) const override;

    uint32_t oRef;

private:
    void ReadReply(ConnInfo* reply) override;
    void OpeningFailed() override { ReleaseOpened(); }
};

class TypeCastAsyncRef final : public AsyncRefWithCallback<TypeCastAsyncRef> {
public:
    // releaseMessage is used if the peer returns a new reference instead of the old one.
    TypeCastAsyncRef(AppRefCore* app, uint32_t localRef, uint32_t serverRef, TSMessage releaseMessage)
        : AsyncRefWithCallback(app), lRef(localRef), cRef(serverRef), release(releaseMessage) {}
    const char* GetClassString() const override { return "TypeCastAsyncRef"; }
    void DBPrint(const char* prefix) const override;

    const uint32_t lRef, cRef;
    const TSMessage release;
    uint32_t result = 0;  // lRef if the cast succeeded

private:
    void ReadReply(ConnInfo* reply) override;
};
