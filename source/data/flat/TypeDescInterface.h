#pragma once
#include "data/flat/ITypeDesc.h"

// The one there is; it lasts until the process ends.
ITypeDesc* GetTypeDescInterface();
