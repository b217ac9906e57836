#include "server/properties/KQProperties.h"
MgErr KQGetAttribute(KQRef*, uint32_t, void*, PStr) { return 1028; }
MgErr KQSetAttribute(KQRef*, uint32_t, void*, PStr, DSHeader*) { return 1028; }
