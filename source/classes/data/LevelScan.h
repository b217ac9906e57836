// Finds out how the stored levels of a value fit its class as it is now.
#pragma once
#include "classes/data/FlatClassData.h"

struct LevelScan {
    // Reads the versions of so many levels, the first of them the class's own. An error was reported.
    [[nodiscard]] MgErr Read(OMUDClass* cls, UDClassReader* reader, uint32_t levelCount, bool loadedClassesOnly);

    bool isDefaultValue = false;  // no data follow
    uint32_t versionsLeft = 0;    // to be read, after an error
    uint32_t matched = 0;         // levels from the class up that are stored as they are now
    ReadPlan plan;                // for the others

private:
    class Step;
};
