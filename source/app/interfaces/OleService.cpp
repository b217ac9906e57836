/*
 * Provides a single static service object, whose start creates the global refnum jar.
 */
#include "app/interfaces/OleService.h"

constinit CookieJar<void*> gAutoRefnumJar;

namespace {
struct OleService final : BasicService {
    OleService() : BasicService("Ole", {}) {}
    MgErr Init() override
    {
        // A valid jar is kept, so a repeated start doesn't replace it.
        if (!gAutoRefnumJar.IsValid())
            (void)gAutoRefnumJar.Create();
        return kNoErr;
    }
};
}

IServiceObject* GetOleService()
{
    static OleService service;
    return &service;
}
