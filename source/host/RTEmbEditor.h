// What stands in for the editor on a controller: alerts go to the development host, and a unit that would have to be compiled
// again can't run.
#pragma once
#include "components/IEditor.h"

IEditor* GetRTEmbEditorInterface();

void HandleBuildKQHier(const uint32_t args[8]);

// For the code of a plug-in's node: its routine in an outside library, which is loaded at the first call. The data space holds the
// names of both behind names, and what was found behind state. What the routine answers; or, once, why there is none.
int32_t PlugInDDOGenCodeCallBack(DSHeader* dataSpace, void*, void* a3, void* a4, void* a5, void* a6, int32_t names, int32_t state, void* a9,
                                 void* a10);

extern "C" {
// Shown on the development host. The kinds of text: 52 a C string, 53 a Pascal string, 48 a handle's.
int32_t OneButtonAlert(int32_t kind, const void* text, ConstPStr button, int32_t x, int32_t y, ConstPStr help);
int32_t TwoButtonAlert(int32_t kind, const void* text, ConstPStr first, ConstPStr second, int32_t defaultButton, int32_t x, int32_t y);
}
