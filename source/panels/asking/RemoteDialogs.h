// Dialogs of programs whose panel a client controls.
#pragma once
#include "components/RemoteDialog.h"

// He controls the unit, or one that calls it. Main loop.
RemoteDialogState ShowRemoteDialog(const RemoteDialog& dialog);
