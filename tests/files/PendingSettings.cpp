// Stands in for the settings until their folder is complete.
#include "config/ConfigManager.h"
MgErr CfgGetDefault(QuadChar, const char*, void*) { return kConfigNotSetErr; }
