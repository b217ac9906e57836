/*
 * Checks when a type that nobody uses leaves the dictionary after a unit is disposed of: at once,
 * at the end of a deferral, or not at all while collecting is switched off.
 */
#include "types/core/UnusedTypes.h"
#include "types/core/StartedTypes.h"
#include "types/core/descriptors/Dictionary.h"
#include "types/kinds/numbers/TDBasicNumeric.h"

// Looks up an equal type that isn't checked in, so asking doesn't put it into the dictionary.
static bool IsKept() { return GTDDictionary().Find(*TDWInt32("unused").GetTDImpPtr()).IsValid(); }
// The temporary goes at the end of the statement, which leaves the type to the dictionary alone.
static void LeaveOneUnused() { TDRInt32("unused"); }

TEST(UnusedTypes, GoWithTheirUnits)
{
    const StartedTypes types;
    LeaveOneUnused();
    EXPECT_TRUE(IsKept());
    GarbageCollectDictionariesOnKQDispose();
    EXPECT_FALSE(IsKept());

    LeaveOneUnused();
    DeferGarbageCollectDictionariesOnKQDispose(true);
    GarbageCollectDictionariesOnKQDispose();
    // Deferring again keeps the pending request, and a single false ends both deferrals.
    DeferGarbageCollectDictionariesOnKQDispose(true);
    EXPECT_TRUE(IsKept());
    DeferGarbageCollectDictionariesOnKQDispose(false);
    EXPECT_FALSE(IsKept());

    LeaveOneUnused();
    DeferGarbageCollectDictionariesOnKQDispose(true);
    DeferGarbageCollectDictionariesOnKQDispose(false);
    EXPECT_TRUE(IsKept()) << "a type was removed although no unit was disposed of";
    gGarbageCollectOnKQDispose = false;
    GarbageCollectDictionariesOnKQDispose();
    EXPECT_TRUE(IsKept());
    gGarbageCollectOnKQDispose = true;
}
