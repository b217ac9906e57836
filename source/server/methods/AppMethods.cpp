#include "server/ThisApp.h"
MgErr ThisApp::AppDoMethodImplementation(int32_t, int32_t, JQObjParamRec*, const PropMethOptions&, PStr, MethAsyncRef**, const ConnInfo*) { return 1036; }
