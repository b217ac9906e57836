#include "returnspool.h"
#include "Returns.h"
