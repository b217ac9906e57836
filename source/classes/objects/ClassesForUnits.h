// Answers of the classes for units, their reservation and the linker. Main thread.
#pragma once
#include "headless/interfaces/IUDClass.h"

IUDClass* GetClassesForUnits();
