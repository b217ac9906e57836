#include "returnssub.h"
#include "Returns.h"
