// The service of automation objects. There are none here: it keeps the jar in which their refnums would be, so that any
// number that a program has for one is known to be stale.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/lists/CookieJar.h"

extern CookieJar<void*> gAutoRefnumJar;
IServiceObject* GetOleService();  // never fails: without memory for the jar, the next start tries again
