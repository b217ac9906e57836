// Sends the changes of units to their mirrors at a panel client or remote debugger.
#pragma once
#include "objects/remote/RemoteObj.h"

class RDRChannel final : public fq::jq::remoteobject::RChannel {
public:
    explicit RDRChannel(uint32_t conn) : m_connection(conn) {}  // number of the connection

    MgErr SendCommit(const fq::jq::remoteobject::RTransaction& transaction) override;
    MgErr SendCommit(uint32_t serverRef, const fq::jq::remoteobject::AsyncMethod& method) override;
    void MissesChange(MgErr why) override;

private:
    const uint32_t m_connection;
};
