#include "panelled.h"
#include "Panelled.h"
