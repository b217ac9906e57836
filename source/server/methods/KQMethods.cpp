#include "server/methods/KQMethods.h"
MgErr KQDoMethod(KQRef*, int32_t, int32_t, JQObjParamRec*, PStr, MethAsyncRef**) { return 1036; }
