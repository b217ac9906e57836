// What is fetched for a message to a panel client when its turn comes: words of its header, and its data.
#pragma once
#include "panels/serving/FPServerConnection.h"

struct FPPacketKind {
    int32_t opCode;
    void (*fill)(FPServerConnection& connection, FPMsgInfo& message);  // throws: there is nothing to tell
};
const FPPacketKind* FindFPPacketKind(int32_t opCode);  // null: the message has all that it needs

// Each file has the kinds of one subject.
std::span<const FPPacketKind> PacketsOfChanges();
