#include "context/JQContext.h"

MgErr ContextInterface::ProcessCtxtUninitQueue() { return kNoErr; }
