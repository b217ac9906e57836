// Finds instruments.
#pragma once
#include "instruments/SessionTagLists.h"
#include "instruments/visa/VisaLibrary.h"
#include "text/strings/LString.h"

extern "C" {

// An empty expression finds all instruments. Both outputs may be null.
int32_t VisaFindRsrc(OrNull<LStrHandle> expression, OrNull<LStrArrayHandle*> list, OrNull<uint32_t*> count, uint32_t findMode);

}

ITagResources* GetVisaTagResources();  // for TagList; uses a resource manager of its own
