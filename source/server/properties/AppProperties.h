// The properties of applications: information, settings, and the servers through which other
// machines reach the application.
#pragma once
#include "server/members/Member.h"
#include "server/ServerCalls.h"

class ThisApp;

Property<ThisApp&> FindAppProperty(uint32_t property);  // if there is none, returns a property that refuses access

// data has the property's type.
MgErr AppGetAttribute(ThisApp& app, const Property<ThisApp&>& property, void* data, const Caller& reader = kLocalCaller);
// `entry` and `async` may be null, but some properties need them. Returns kInProgressErr if the answer
// will come through *async.
MgErr AppSetAttribute(ThisApp& app, const Property<ThisApp&>& property, void* data, OrNull<JQObjParamRec*> entry, OrNull<PropAsyncRefBase**> async);
