/*
 * SERVER must be `own` before Scripts.h, which follows it, is read.
 */
#include "recites.h"
#define SERVER own
#include "Scripts.h"
