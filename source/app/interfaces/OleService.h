// The service for automation objects, which this target doesn't have. It keeps an empty jar for their
// refnums, so that any refnum that a program holds is recognised as invalid.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/lists/CookieJar.h"

extern CookieJar<void*> gAutoRefnumJar;
IServiceObject* GetOleService();  // starting it never fails; if there is no memory for the jar, the next start tries again
