// One command of a panel client or remote debugger, who may send it.
#pragma once
#include "panels/serving/FPServerConnection.h"

struct ClientCommand {
    FPServerConnection& connection;
    const FPHeader header;  // a copy: what a command waits for may bring further messages
    const std::span<const uint8_t> data;

    // The unit that the header names, perhaps a clone, and where it runs. Null: it has gone, which may happen in whatever waits.
    Gexon* Unit() const { return UnitOfRefnum(header.serverRef); }
    DataSpace* Space() const { return TargetDSOfRefnum(header.serverRef); }

    std::string Text() const;  // a Pascal string at the start of the data

    // When the loop comes by, if the connection is still there. The client's next command waits for it. kMemErr
    [[nodiscard]] MgErr RunLater(void (*run)(ClientCommand& command)) const;
    void Reply(int32_t opCode, MgErr err = kNoErr) const { (void)connection.Reply(opCode, header, err); }
};

struct ClientCommandKind {
    int32_t opCode;
    void (*run)(ClientCommand& command);
    bool needsSpace = false;  // without the unit's data space it does nothing, and isn't answered
};
const ClientCommandKind* FindClientCommandKind(int32_t opCode);  // null: nothing is to be done

// Each file has the kinds of one subject.
std::span<const ClientCommandKind> CommandsForConnections();
std::span<const ClientCommandKind> CommandsForPanels();
std::span<const ClientCommandKind> CommandsAboutUnits();
std::span<const ClientCommandKind> ClientAnswers();
std::span<const ClientCommandKind> CommandsOfDebuggers();

void DisposeKQForDebugger(ClientCommand& command);
