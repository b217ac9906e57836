#include "adjustheld.h"
#include "Adjust.h"
