// The properties of applications: what they are, the settings, and the servers that show them to the network.
#pragma once
#include "server/ServerCalls.h"

class PropAsyncRefBase;
class ThisApp;

// The datum is of the property's type. 1028: there is no such property; 1043: not here; 1029: it can't be written.
MgErr AppGetAttribute(ThisApp& app, uint32_t property, void* data);
// The entry and the place for an answer that comes later may be null: some properties need them.
MgErr AppSetAttribute(ThisApp& app, uint32_t property, void* data, JQObjParamRec* entry, PropAsyncRefBase** async);
