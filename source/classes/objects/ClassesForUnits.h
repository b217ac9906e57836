// Answers of the classes for units, their reservation and the linker. Main thread.
#pragma once
#include "components/IUDClass.h"

IUDClass* GetClassesForUnits();
