// Replaces the editor on a controller: alerts are shown on the development host, and units that would have to be recompiled can't run.
#pragma once
#include "components/IEditor.h"
#include <string>

IEditor* GetRTEmbEditorInterface();

// For clean-up procedures at the end of a run: returns the error that has stopped it, with its text if there is one. Returns an empty
// string if there was no error. Main thread only.
std::string ErrorOfRun(const Gexon* unit);

void HandleBuildKQHier(const uint32_t unused[8]);

// Called by the code of a plug-in's node: calls the node's routine in an outside library, which is loaded at the first call. In the
// data space, the names of the library and the routine lie at namesOffset, and the node's state at stateOffset. Returns the routine's
// result. If the routine can't be found, returns the error at the first call, and 0 later.
int32_t PlugInDDOGenCodeCallBack(DSHeader* dataSpace, void* unused, void* argument3, void* argument4, void* argument5, void* argument6,
                                 int32_t namesOffset, int32_t stateOffset, void* argument9, void* argument10);

extern "C" {
// Show an alert on the development host. MsgInfoSetStringData explains the kinds of text.
int32_t OneButtonAlert(int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> button, int32_t x, int32_t y, OrNull<ConstPStr> unused);
int32_t TwoButtonAlert(int32_t kind, OrNull<const void*> text, OrNull<ConstPStr> first, OrNull<ConstPStr> second, int32_t defaultButtonNumber,
                       int32_t x, int32_t y);
}
