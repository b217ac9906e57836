#include "hoists.h"
#define COUNTS_FROM 3000
#include "Gates.h"
