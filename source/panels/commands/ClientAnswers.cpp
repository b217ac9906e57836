// What clients say to what they were asked. Each names the question by its number.
#include "panels/commands/ClientCommand.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/OpenPanel.h"

static void Answered(ClientCommand& command) { command.connection.questions.Finish(command.header.args[0]); }

static void SubKQOpened(ClientCommand& command)
{
    PanelHasArrived(command);
    Answered(command);
}

static void Cancelled(ClientCommand& command)
{
    Answered(command);
    (void)SendKQState(command.connection, command.header.serverRef);
}

std::span<const ClientCommandKind> ClientAnswers()
{
    static constexpr ClientCommandKind kKinds[] = {
        {kFPSubKQDone, Answered},
        {kFPClientDownloadKQAckWithRef, SubKQOpened},
        {kFPCancelAsync, Cancelled},
    };
    return kKinds;
}
