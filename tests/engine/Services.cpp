#include <cstdlib>
#include <initializer_list>

// Each test starts what it needs: see StartedEngine.h. Tests and modules tell each other things in the environment, while other
// threads read it. A new name would move the whole table away from under those: these are there from the beginning, and empty.
void StartTestServices()
{
    for (const char* const name : {"FQ_LANGUAGE", "LOCATOR_PORT", "LOCPATH", "SITE_CLEANED", "WEB_SERVER_CALLS", "WEB_SERVER_CONFIG", "WEB_SERVER_GATE",
                                   "WEB_SERVER_PORT"})
        setenv(name, "", 0);
}
