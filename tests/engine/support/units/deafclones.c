#include "deafclones.h"
#include "Deafness.h"
