/* A start-up library that leads an engine in a process of its own to the test's service locator: LOCATOR_PORT names it. */
#include <stdlib.h>

extern unsigned short gServiceLocatorPort;

static __attribute__((constructor)) void Begin(void) { gServiceLocatorPort = (unsigned short)atoi(getenv("LOCATOR_PORT")); }
