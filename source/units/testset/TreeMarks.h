// Marks on whole trees of units, for clients that want to know what to show or to send. Main thread.
#pragma once
#include <cstdint>

class Gexon;
class LinkObj;

// Sets the bits on whatever the unit refers to, directly or not, and on itself; units inside others' files and clones are
// walked through, but get none. Gives the number of those marked.
struct TreeMarking {
    uint64_t bits = 0;  // LinkObjFlags
    bool sameContextOnly = false;
    bool passesPolymorphicUnits = true;
    bool (*filter)(LinkObj*) = nullptr;  // null: all
};
int32_t MarkTreeMembers(Gexon* unit, const TreeMarking& marking);

// Marks the units of all contexts that a person can see anew: those that nobody calls, and what these call, but nothing
// that a packed library hides.
void UpdateVisibleKQFlag();
