// One command of a panel client or remote debugger, who may send it.
#pragma once
#include "panels/serving/FPServerConnection.h"

struct ClientCommand {
    FPServerConnection& connection;
    const FPHeader header;  // a copy: what a command waits for may bring further messages
    const std::span<const uint8_t> data;

    void Reply(int32_t opCode, MgErr err = kNoErr) const { (void)connection.Reply(opCode, header, err); }
};

struct ClientCommandKind {
    int32_t opCode;
    void (*run)(ClientCommand& command);
};
const ClientCommandKind* FindClientCommandKind(int32_t opCode);  // null: nothing is to be done

// Each file has the kinds of one subject.
std::span<const ClientCommandKind> CommandsForConnections();
