#include "core/memory/MemoryManager.h"
#include "host/RTEmbConnection.h"
#include <cstring>

MgErr RTEmbConnection::BuildPacket(MsgInfo* message, UHandle packet, uint32_t* size)
{
    RTCommandHeader header{};
    header.sequence = message->sequence;
    header.opCode = message->opCode;
    header.hostChannel = message->hostChannel;
    header.targetChannel = message->targetChannel;
    header.answers = message->answers;
    header.error = message->error;
    header.dataWord = message->dataWord;
    memcpy(*packet, &header, sizeof header);
    *size = sizeof header;
    return kNoErr;
}
