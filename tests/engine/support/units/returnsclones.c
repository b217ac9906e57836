#include "returnsclones.h"
#include "Returns.h"
