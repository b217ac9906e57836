/* A start-up library for an engine in a process of its own. It makes the engine use the test's service locator, at the port LOCATOR_PORT. */
#include <stdlib.h>

extern unsigned short gServiceLocatorPort;

static __attribute__((constructor)) void Begin(void) { gServiceLocatorPort = (unsigned short)atoi(getenv("LOCATOR_PORT")); }
