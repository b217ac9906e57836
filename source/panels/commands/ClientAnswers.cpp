// Clients' answers to this engine's questions. Each answer names its question by number.
#include "panels/commands/ClientCommand.h"
#include "panels/messages/UnitMessages.h"

void commands::Answered(ClientCommand& command) { command.connection.questions.Finish(command.header.Words<FPQuestionWords>().question); }

void commands::DialogAnswered(ClientCommand& command)
{
    const auto [question, button] = command.header.Words<FPDialogAnswerWords>();
    // Taking the question out of the list means that a repeated answer finds nothing and is
    // ignored.
    const std::unique_ptr<FPAsyncRef> dialog = command.connection.questions.Take(question);
    if (!dialog)
        return;
    // Any button but 0 counts as 1, so button 3 is passed on as 1. This must precede Finish, which
    // hands the choice to the program.
    dialog->TakeAnswer(button != 0);
    dialog->Finish();
}

void commands::ObjectAnswered(ClientCommand& command)
{
    const FPHeader& header = command.header;
    const auto [offset, made] = header.Words<FPObjectAnswerWords>();
    FinishObjectCall({header.answers, header.error, made, offset, command.data}, command.Space(), command.connection.attributeCalls,
                     command.connection.objects);
}

void commands::CalledPanelHasArrived(ClientCommand& command)
{
    // The arrival is dealt with before the waiting call is allowed to continue.
    PanelHasArrived(command);
    Answered(command);
}

void commands::Cancelled(ClientCommand& command)
{
    // Ends the wait first, then sends the client the unit's state; a failure to send is ignored.
    Answered(command);
    (void)SendKQState(command.connection, command.header.serverRef);
}
