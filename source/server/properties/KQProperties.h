// The properties of program units, through a reference. Main loop.
#pragma once
#include "server/members/Member.h"
#include "server/refs/KQRef.h"

Property<KQRef&, Gexon&> FindKQProperty(uint32_t property);  // one that refuses, where there is none

// The datum is of the property's type; null: nothing is read.
MgErr KQGetAttribute(KQRef* ref, const Property<KQRef&, Gexon&>& property, OrNull<void*> data);
MgErr KQSetAttribute(KQRef* ref, const Property<KQRef&, Gexon&>& property, void* data);
