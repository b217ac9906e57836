// Finds who carries out a command of the development host.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "host/commands/HostCommand.h"
#include "host/messages/PrintMessage.h"
#include <algorithm>

static const HostCommandKind* FindKind(int32_t opCode)
{
    for (const auto& kinds : {CommandsForUnits(), CommandsForObjects(), CommandsForTheEngine(), CommandsThatDownload()})
        if (const auto kind = std::ranges::find(kinds, opCode, &HostCommandKind::opCode); kind != kinds.end())
            return &*kind;
    return nullptr;
}

static void Run(HostCommand& command)
{
    const int32_t opCode = command.Header().opCode;
    const HostCommandKind* const kind = FindKind(opCode);
    if (!kind)
        DBG_REPORT(kDWarn, "RTEmbConnection::CommandAction: unknown opCode " << opCode);
    else if (!kind->needsSpace || command.Space())
        if (const MgErr err = CodeOf([&] { kind->run(command); })) {
            DBG_REPORT(kDWarn, "RTEmbConnection::CommandAction: opCode " << opCode << " ends with error " << err);
            if (err == kMemErr)  // the host, or who waits here for what it brought, would wait for ever
                command.Connection().EndSoon(err);
        }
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
    HostCommand command(this);
    Run(command);
    return command.readsOn;
}
