/* The driver that leaves its work to the test. */
#include "../../../external/objects/driver.c"
