// A command of a panel client or remote debugger that is allowed to send it.
#pragma once
#include "components/IJQMain.h"
#include "panels/serving/FPServerConnection.h"

struct ClientCommand {
    FPServerConnection& connection;
    const FPHeader header;  // a copy, because further messages may arrive while the command waits
    const std::span<const uint8_t> data;

    // The unit that the header names, which may be a clone, and its data space. Null if it has been deleted; that may happen whenever
    // the command waits.
    Gexon* Unit() const { return UnitOfRefnum(header.serverRef); }
    DataSpace* Space() const { return TargetDSOfRefnum(header.serverRef); }

    std::string Text() const;  // reads a Pascal string at the start of the data

    // Runs the rest of the command when a loop is reached in which `disturbs` is allowed, if the connection still exists. The client's
    // next command waits for it. Returns kMemErr.
    [[nodiscard]] MgErr RunLater(void (*run)(ClientCommand& command), Disturbs disturbs) const;
    [[nodiscard]] MgErr RunAtRootLevel(void (*run)(ClientCommand& command)) const;  // the same for what opens units or sends many
    void Reply(FPOpCode opCode, MgErr err = kNoErr) const { (void)connection.Reply(opCode, header, err); }
};

// The functions that carry out the commands, as named in FP_COMMANDS. Each source file has those of one subject.
namespace commands {
#define FP_WORK(name, number, rights, work) void work(ClientCommand& command);
FP_COMMANDS(FP_WORK)
#undef FP_WORK
}  // namespace commands
