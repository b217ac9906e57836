#include "panelledsub.h"
#include "Panelled.h"
