// Shows dialogs of a program at the client that controls its panel.
#pragma once
#include "components/RemoteDialog.h"
#include "panels/asking/FPAsyncRef.h"

// Shows the dialog at the client that controls the unit, or one of its callers. Main loop only.
RemoteDialogState ShowRemoteDialog(const RemoteDialog& dialog);

// Makes the object that gives the answer to the program, which then continues. `controlled` is the unit whose panel the client
// controls; null: none. Throws std::bad_alloc.
std::unique_ptr<FPAsyncRef> NewDialogAnswer(OrNull<const Gexon*> controlled, const RemoteDialog& dialog);
