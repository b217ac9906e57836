// One command of a panel client or remote debugger, who may send it.
#pragma once
#include "components/IJQMain.h"
#include "panels/serving/FPServerConnection.h"

struct ClientCommand {
    FPServerConnection& connection;
    const FPHeader header;  // a copy: what a command waits for may bring further messages
    const std::span<const uint8_t> data;

    // The unit that the header names, perhaps a clone, and where it runs. Null: it has gone, which may happen in whatever waits.
    Gexon* Unit() const { return UnitOfRefnum(header.serverRef); }
    DataSpace* Space() const { return TargetDSOfRefnum(header.serverRef); }

    std::string Text() const;  // a Pascal string at the start of the data

    // When a loop comes by that may, if the connection is still there. The client's next command waits for it. kMemErr
    [[nodiscard]] MgErr RunLater(void (*run)(ClientCommand& command), Disturbs disturbs) const;
    void Reply(FPOpCode opCode, MgErr err = kNoErr) const { (void)connection.Reply(opCode, header, err); }
};

// What the commands do, by the names in the rows of FP_COMMANDS. Each file has those of one subject.
namespace commands {
#define FP_WORK(name, number, rights, work) void work(ClientCommand& command);
FP_COMMANDS(FP_WORK)
#undef FP_WORK
}  // namespace commands
