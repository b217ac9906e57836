// How readers publish the chain that they hold, for older interfaces.
#pragma once
#include "files/resources/ResFile.h"

int32_t PublishChain(ResChain* chain, OrNull<ResFile*> file);  // file: null when it is only searchable. 0: no memory
MgErr UnpublishChain(int32_t refnum);                  // the chain stays
