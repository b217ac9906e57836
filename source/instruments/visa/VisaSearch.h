// Finding instruments.
#pragma once
#include "instruments/SessionTagLists.h"
#include "instruments/visa/VisaLibrary.h"
#include "text/strings/LString.h"

extern "C" {

// Both outputs may be null. An empty expression finds all.
int32_t VisaFindRsrc(OrNull<LStrHandle> expression, OrNull<LStrArrayHandle*> list, OrNull<uint32_t*> count, VisaValue32 findMode);

}

ITagResources* GetVisaTagResources();  // for the lists of names, with a resource manager of their own
