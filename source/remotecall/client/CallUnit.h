// Calls of units on other machines, with the values of a call record, in which the outputs then lie. Main loop.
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
    // Where the outputs go. Null: the caller or the unit has gone. Here: the record of who calls the unit's stand-in.
    virtual KQParamTable* GetKQParamTablePtr() const;

    const uint32_t vRef;  // of the unit

private:
    void ReadReply(ConnInfo* reply) override;
};

// A terminal travels when the second word of its parameter is 0: the caller gives a value, or wants it. kNoErr: the request's callback
// comes once, also when the connection ends, and then the request goes. After an error it is still the caller's.
[[nodiscard]] MgErr TSMarshallPxCallBase(uint32_t kqRef, KQParamTable* table, ProxyCalleeAsyncRef* request);  // without an error the request isn't the caller's any more

IRemoteKQCalls* GetRemoteKQCalls();  // those of compiled code
