#include "returns.h"
#include "Returns.h"
