// Runs the commands of the development host.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "host/commands/HostCommand.h"
#include "host/messages/PrintMessage.h"
#include <algorithm>

static const HostCommandKind* FindKind(RTOpCode opCode)
{
    for (const auto& kinds : {CommandsForUnits(), CommandsForObjects(), CommandsForTheEngine(), CommandsThatDownload()})
        if (const auto kind = std::ranges::find(kinds, opCode, &HostCommandKind::opCode); kind != kinds.end())
            return &*kind;
    return nullptr;
}

// Runs a command. A host that waits for an answer gets one for every error.
static void Run(const HostCommandKind& kind, HostCommand& command)
{
    if (kind.needsSpace && !command.Space())
        return;
    const MgErr err = CodeOf([&] { kind.run(command); });
    if (!err)
        return;
    DBG_REPORT(kDWarn, "RTEmbConnection::CommandAction: opCode " << kind.opCode << " ends with error " << err);
    if (command.Waits())
        command.Acknowledge(err);
    else if (err == kMemErr && !kind.answer)  // other code may wait for what the command was to bring, and would never continue
        command.Connection().EndSoon(err);
}

int32_t RTEmbConnection::CommandAction(MgErr)
{
    const auto held = shared_from_this();
    NoteProtocolActivity();
    if (!Protocol())
        return 1;
    const Temporarily inCommand(&gInCommandAction, true);
    PrintMessage(true, this);
    if (lastReceived && lastReceived >= Header().sequence)
        DBG_REPORT(kDWarn, "RTEmbConnection::CommandAction: message received out of sequence (opCode = " << Header().opCode << ")");
    lastReceived = Header().sequence;
    const HostCommandKind* const kind = FindKind(Header().opCode);
    if (!kind) {
        DBG_REPORT(kDWarn, "RTEmbConnection::CommandAction: unknown opCode " << Header().opCode);
        return 1;
    }
    HostCommand command(this, *kind);
    Run(*kind, command);
    return 1;
}
