// The properties of program units, accessed through a reference. Main loop.
#pragma once
#include "server/members/Member.h"
#include "server/refs/KQRef.h"

Property<KQRef&, Gexon&> FindKQProperty(uint32_t property);  // if there is none, returns a property that refuses access

// data has the property's type. If it is null, nothing is read.
MgErr KQGetAttribute(KQRef* ref, const Property<KQRef&, Gexon&>& property, OrNull<void*> data);
MgErr KQSetAttribute(KQRef* ref, const Property<KQRef&, Gexon&>& property, void* data);
