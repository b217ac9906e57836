#include "broods.h"
#include "Brooding.h"
