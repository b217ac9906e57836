// Calls units on other machines. A call record holds the values, and receives the outputs. Main loop only.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "server/AsyncRef.h"
#include "server/proxy/PxCallees.h"

class ProxyCalleeAsyncRef : public AsyncRefWithCallback<ProxyCalleeAsyncRef> {
public:
    ProxyCalleeAsyncRef(AppRefCore* app, uint32_t kqRef) : AsyncRefWithCallback(app), vRef(kqRef) {}
    const char* GetClassString() const override { return "ProxyCalleeAsyncRef"; }
    void UserCancel() override;
    void DBPrint(const char* prefix) const override;
    // Returns the call record that receives the outputs: here that of the caller of the unit's stand-in. Returns null if the caller or
    // the unit has been deleted.
    virtual KQParamTable* GetKQParamTablePtr() const;

    const uint32_t vRef;  // reference to the unit

private:
    void ReadReply(ConnInfo* reply) override;
};

// Sends a call. A terminal's value is sent, or its output requested, if the second word of its parameter is 0. After kNoErr the
// callback of `request` is called once, even if the connection ends, and the request is then deleted. After an error the caller still
// owns it.
[[nodiscard]] MgErr TSMarshallPxCallBase(uint32_t kqRef, KQParamTable* table, ProxyCalleeAsyncRef* request);

IRemoteKQCalls* GetRemoteKQCalls();  // for calls by compiled code
