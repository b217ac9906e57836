// Shows dialogs of a program at the client that controls its panel.
#pragma once
#include "components/RemoteDialog.h"
#include "panels/asking/FPAsyncRef.h"

// The client may control the unit itself, or one that calls it. Main loop only.
RemoteDialogState ShowRemoteDialog(const RemoteDialog& dialog);

// Makes the object that gives the answer to the program, which then continues. `controlled` is the unit whose panel the client
// controls; null: none. Throws std::bad_alloc.
std::unique_ptr<FPAsyncRef> NewDialogAnswer(OrNull<const Gexon*> controlled, const RemoteDialog& dialog);  // std::bad_alloc
