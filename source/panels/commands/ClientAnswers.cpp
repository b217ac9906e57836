// What clients say to what they were asked. Each names the question by its number.
#include "panels/commands/ClientCommand.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/OpenPanel.h"

static void Answered(ClientCommand& command) { command.connection.questions.Finish(command.header.args[0]); }

static void DialogAnswered(ClientCommand& command)
{
    const std::unique_ptr<FPAsyncRef> dialog = command.connection.questions.Take(command.header.args[0]);
    if (!dialog)
        return;
    dialog->TakeAnswer(command.header.args[1] != 0);
    dialog->Finish();
}

static void ObjectAnswered(ClientCommand& command)
{
    const FPHeader& header = command.header;
    FinishObjectCall({header.answers, header.error, header.args[1], header.args[0], command.data}, command.Space(), command.connection.attributeCalls,
                     command.connection.objects);
}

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
        {kFPAttrVectorReply, ObjectAnswered, true},
        {kFPSubKQDone, Answered},
        {kFPDialogDone, Answered},
        {kFPDialogAnswer, DialogAnswered},
        {kFPMenuDone, Answered},
        {kFPClientDownloadKQAckWithRef, SubKQOpened},
        {kFPCancelAsync, Cancelled},
    };
    return kKinds;
}
