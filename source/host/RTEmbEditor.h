// What stands in for the editor on a controller: alerts go to the development host, and a unit that would have to be compiled
// again can't run.
#pragma once
#include "components/IEditor.h"
#include <string>

IEditor* GetRTEmbEditorInterface();

// The error that has stopped the unit's run, with its text if there is one; empty: none has. Asked once for each end. Main thread.
std::string TakeErrorOfRun(const Gexon* unit);

void HandleBuildKQHier(const uint32_t unused[8]);

// For the code of a plug-in's node: its routine in an outside library, which is loaded at the first call. The data space holds the
// names of both at namesOffset, and what was found at stateOffset. What the routine answers; or, once, why there is none.
int32_t PlugInDDOGenCodeCallBack(DSHeader* dataSpace, void* unused, void* argument3, void* argument4, void* argument5, void* argument6,
                                 int32_t namesOffset, int32_t stateOffset, void* argument9, void* argument10);

extern "C" {
// Shown on the development host. The kinds of text: 52 a C string, 53 a Pascal string, 48 a handle's.
int32_t OneButtonAlert(TextPointerKind kind, OrNull<const void*> text, OrNull<ConstPStr> button, AlertPlace x, AlertPlace y, OrNull<ConstPStr> unused);
int32_t TwoButtonAlert(TextPointerKind kind, OrNull<const void*> text, OrNull<ConstPStr> first, OrNull<ConstPStr> second, int32_t defaultButtonNumber,
                       AlertPlace x, AlertPlace y);
}
