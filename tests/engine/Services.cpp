#include <cstdlib>
#include <initializer_list>

// Each test starts what it needs: see StartedEngine.h. Tests pass values to modules in environment variables, while other threads read
// these. A new variable could move the whole table away from under those threads, so all exist from the beginning, empty.
void StartTestServices()
{
    for (const char* const name : {"FQ_LANGUAGE", "LOCATOR_PORT", "LOCPATH", "WEB_SERVER_GATE"})
        setenv(name, "", 0);
}
