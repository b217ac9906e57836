#include "broodclones.h"
#include "Brooding.h"
