#pragma once
#include "types/flat/ITypeDesc.h"

// The one there is; it lasts until the process ends.
ITypeDesc* GetTypeDescInterface();
