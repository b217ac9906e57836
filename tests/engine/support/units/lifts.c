/*
 * Sets COUNTS_FROM to 2000 for Gates.h, included after it.
 */
#include "lifts.h"
#define COUNTS_FROM 2000
#include "Gates.h"
