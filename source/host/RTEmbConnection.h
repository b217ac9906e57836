// The connection to the development host: what it says first, its commands, and the messages to it each have a file.
#pragma once
#include "host/ExtraDCOInfo.h"
#include "host/RTConnection.h"

class RTEmbConnection final : public RTConnection {
public:
    RTEmbConnection(JQContext* context, RTProtocol* protocol, const NCAddr& peer) : RTConnection(context, protocol, peer) {}  // std::bad_alloc

    int32_t EstablishAction(MgErr error) override;
    int32_t CommandAction(MgErr error) override;
    MgErr BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size) override;

    EJQExtraDCOInfoList extraDCOInfo;
};
