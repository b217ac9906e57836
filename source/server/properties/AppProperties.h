// The properties of applications: what they are, the settings, and the servers that show them to the network.
#pragma once
#include "server/members/Member.h"
#include "server/ServerCalls.h"

class ThisApp;

Property<ThisApp&> FindAppProperty(uint32_t property);  // one that refuses, where there is none

// The datum is of the property's type.
MgErr AppGetAttribute(ThisApp& app, const Property<ThisApp&>& property, void* data, const Caller& reader = kLocalCaller);
// The entry and the place for an answer that comes later may be null: some properties need them. kInProgressErr: it has been used.
MgErr AppSetAttribute(ThisApp& app, const Property<ThisApp&>& property, void* data, OrNull<JQObjParamRec*> entry, OrNull<PropAsyncRefBase**> async);
