// The interface through which units, their reservation and the linker use classes. Main thread.
#pragma once
#include "components/IUDClass.h"

IUDClass* GetClassesForUnits();
