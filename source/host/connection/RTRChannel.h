// Sends the changes of units to their mirrors on the development host.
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

// Carry out the contents of the host's last message: one transaction, several, or a single method. Parts that can't be read, or whose
// object has been deleted, are reported and skipped.
void ReceiveTransaction(RTConnection& connection);
void ReceiveTxList(RTConnection& connection);
void ReceiveAsyncMethod(RTConnection& connection);
