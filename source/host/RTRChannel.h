// Carries the changes of units to their mirrors on the development host.
#pragma once
#include "objects/remote/RemoteObj.h"

class RTProtocol;

class RTRChannel final : public fq::jq::remoteobject::RChannel {
public:
    explicit RTRChannel(RTProtocol* protocol) : m_protocol(protocol) {}
    MgErr SendCommit(const fq::jq::remoteobject::RTransaction& transaction) override;
    MgErr SendCommit(uint32_t serverRef, const fq::jq::remoteobject::AsyncMethod& method) override;

private:
    RTProtocol* const m_protocol;
};
