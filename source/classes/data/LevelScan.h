// Compares the stored levels of a value with the present levels of its class.
#pragma once
#include "classes/data/FlatClassData.h"

struct LevelScan {
    // Reads the versions of levelCount levels, starting with that of `cls`. Errors are already reported.
    [[nodiscard]] MgErr Read(OMUDClass* cls, UDClassReader* reader, uint32_t levelCount, bool loadedClassesOnly);

    bool isDefaultValue = false;  // no data follow
    uint32_t versionsLeft = 0;    // not read yet because of an error
    uint32_t matched = 0;         // levels stored in their present form, counted from the class upwards
    ReadPlan plan;                // how to read the other levels

private:
    class Step;
};
