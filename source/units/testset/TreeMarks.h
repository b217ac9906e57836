// Marks a unit and everything it refers to, for clients that need to know what to show or to send. Main thread.
#pragma once
#include <cstdint>

class Gexon;
class LinkObj;

// Sets the bits on the unit and on all that it refers to, directly or through others. Clones and units that are stored
// in another unit's file aren't marked, but their references are followed. Returns how many objects were marked.
struct TreeMarking {
    uint64_t bits = 0;  // LinkObjFlags
    bool sameContextOnly = false;
    bool passesPolymorphicUnits = true;
    bool (*filter)(LinkObj*) = nullptr;  // null: all
};
int32_t MarkTreeMembers(Gexon* unit, const TreeMarking& marking);

// Marks the units that a person can see, in all contexts: units without callers, and the units that these call, except
// those that a packed library hides.
void UpdateVisibleKQFlag();
