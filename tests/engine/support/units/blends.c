/*
 * Takes its code from Gates.h, with COUNTS_FROM set to 1000 ahead of it.
 */
#include "blends.h"
#define COUNTS_FROM 1000
#include "Gates.h"
