// Carries the changes of units to their mirrors on the development host.
#pragma once
#include "objects/remote/RemoteObj.h"

class RTConnection;
class RTProtocol;

class RTRChannel final : public fq::jq::remoteobject::RChannel {
public:
    explicit RTRChannel(RTProtocol* protocol) : m_protocol(protocol) {}
    MgErr SendCommit(const fq::jq::remoteobject::RTransaction& transaction) override;
    MgErr SendCommit(uint32_t serverRef, const fq::jq::remoteobject::AsyncMethod& method) override;
    void MissesChange(MgErr why) override;

private:
    RTProtocol* const m_protocol;
};

// Carry out what a message of the host's brought: one transaction, several, or a method by itself. What can't be read, or is for
// an object that has gone, is reported and left out.
void ReceiveTransaction(RTConnection& connection);
void ReceiveTxList(RTConnection& connection);
void ReceiveAsyncMethod(RTConnection& connection);
