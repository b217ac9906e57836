// Implements IPaths. It converts markers such as "<kqlib>", which stand for the standard folders in saved
// paths.
#pragma once
#include "context/IPaths.h"

IPaths* GetPathsInterface();  // call only between InitStandardFolders and DisposeStandardFolders

// The functions of IPaths, for outside code.
extern "C" {

int32_t PathIsPseudoPath(OrNull<ConstPath> path, Bool32 strict);
int32_t PseudoPathToPath(Path pathInOut, OrNull<const DirChain*> chain);
int32_t PathToPseudoOrRelPath(Path pathInOut, OrNull<ConstPath> base, int32_t mask, OrNull<const DirChain*> chain);
int32_t DoPseudoPathsMatch(OrNull<ConstPath> a, OrNull<ConstPath> b, OrNull<JQContext*> context);

}
