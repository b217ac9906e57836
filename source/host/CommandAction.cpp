#include "host/Channels.h"
#include "host/RTEmbConnection.h"

int32_t RTEmbConnection::CommandAction(MgErr)
{
    NoteProtocolActivity();
    if (Header().opCode == kOpPingReplyToEjq)
        ReceivedAck(this);
    if (Header().opCode != kOpPing)
        return 1;
    MsgInfo answer;
    RTMsgInfoInit(Context(), &answer, kOpPingAck, nullptr, Protocol(), this);
    answer.answers = Header().sequence;
    (void)RTProtocolQueueMessage(Protocol(), answer, this);
    return 1;
}
