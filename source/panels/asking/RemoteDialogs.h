// Dialogs of programs whose panel a client controls.
#pragma once
#include "components/RemoteDialog.h"
#include "panels/asking/FPAsyncRef.h"

// He controls the unit, or one that calls it. Main loop.
RemoteDialogState ShowRemoteDialog(const RemoteDialog& dialog);

// Gives the program the answer, and lets it go on. The unit is the one whose panel the person controls; null: none.
std::unique_ptr<FPAsyncRef> NewDialogAnswer(OrNull<const Gexon*> controlled, const RemoteDialog& dialog);  // std::bad_alloc
