#include <cstdlib>
#include <initializer_list>

// Each test starts what it needs: see StartedEngine.h. Tests and modules pass each other values in environment variables, while other
// threads read these. A new variable could move the whole table away from under those threads, so all exist from the beginning, empty.
void StartTestServices()
{
    for (const char* const name : {"FQ_LANGUAGE", "LOCATOR_PORT", "LOCPATH", "SITE_CLEANED", "WEB_SERVER_CALLS", "WEB_SERVER_CONFIG", "WEB_SERVER_GATE",
                                   "WEB_SERVER_PORT"})
        setenv(name, "", 0);
}
