// Gives chains that readers hold a refnum, for older interfaces.
#pragma once
#include "files/resources/ResFile.h"

// file is null if the chain can only be searched. Returns 0 if memory runs out.
int32_t PublishChain(ResChain* chain, OrNull<ResFile*> file);
MgErr UnpublishChain(int32_t refnum);                  // doesn't close the chain
