#include "deaf.h"
#include "Deafness.h"
