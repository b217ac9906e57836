// Properties and methods of panels that are displayed on the development host.
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "exec/dataspace/DataSpace.h"
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"
#include "units/graph/DownLoadableLinkObj.h"

// Adds the unit's number, by which the host finds an object that has no number of its own.
static MgErr NameUnit(OrNull<RTProtocol*> protocol, JQObjReferenceInfo* info)
{
    if (info->remote)
        return kNoErr;
    auto* const dataSpace = reinterpret_cast<DataSpace*>(info->dataSpace);
    info->hostChannel = dataSpace ? LookupHostChannel(protocol, LinkObjOfDataSpace(dataSpace)) : 0;
    return info->hostChannel ? kNoErr : kNotConnectedErr;
}

MgErr RTEmbConnection::SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut,
                                      OrNull<AsyncRef*> ref, Bool32 asksProperties, int32_t)
{
    AutoDSPtr<uint8_t*> block(requestGivenAway);
    RTProtocol* const protocol = Protocol();
    if (!protocol || !protocol->HasHost())
        return kNotConnectedErr;
    DBG_REPORT(kDPrintf, "RJQSendAttrVector: sending, dsh " << DbgFmtPtr(dataSpace));
    if (const MgErr err = NameUnit(protocol, infoInOut))
        return err;
    MsgInfo message;
    RTMsgInfoInitForDS(Context(), &message, kOpDoDDOAttrCall, dataSpace, protocol);
    const uint32_t args[] = {uint32_t(size),    reinterpret_cast<uint32_t>(requestGivenAway), uint32_t(asksProperties),   infoInOut->remote,    infoInOut->recipeA,
                             infoInOut->hostChannel, infoInOut->recipeB[0],                    infoInOut->recipeB[1], infoInOut->recipeB[2]};
    std::copy(std::begin(args), std::end(args), message.args);
    if (ref)  // registered before the message is sent, because the host may answer at once
        if (const MgErr err = attributeCalls.Add(ref, message.sequence, infoInOut->local, dataSpace ? dataSpace->Header()->unit : nullptr))
            return err;
    (void)block.Detach();
    return attributeCalls.AfterSending(RTProtocolQueueMessage(protocol, message), ref, message.sequence);
}
