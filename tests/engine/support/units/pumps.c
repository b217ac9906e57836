/*
 * Tries the runtime's functions for class values: separating from the default, comparing, copying,
 * resetting, use in arrays and behind a reference. Compute must come first, as
 * ComputeBehindReference copies the `pump` that it leaves.
 */
#include "ValueNode.h"
#include "pumps.h"

/* Returns the number behind the parent's data. */
static int* Speed(struct ClassValue* value)
{
    int place = 0;
    GetOfstOfOneLvlDataOfstForOMUDClass(&place);
    /* The class holds, at `place`, the offset of the parent's part within the value's data. */
    return (int*)(value->data + *(int*)(value->cls + place));
}

/* Functions that use this return the line of the first failed step, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__

static int Compute(void)
{
    CHECK(!UDClassInstSeparateFromDefaultDefault(&pump) && !UDClassInstSeparateFromDefaultDefault(&other));
    /* `pump` gains 1 in each run and keeps it, while `other` ends each run at 42. In the second
       run they are 43 and 42, so they differ from the start. */
    CHECK(pump != other && *Speed(pump) == 42 + copies);
    CHECK(UDClassInstNotEqualTest(&pump, &other) == (copies > 0));
    *Speed(pump) += 1;
    copies++;
    CHECK(UDClassInstNotEqualTest(&pump, &other) && UDClassInstCompare(&pump, &other) > 0);
    CHECK(!UDClassInstCopy(&pump, &other) && other != pump);
    CHECK(!UDClassInstNotEqualTest(&pump, &other) && *Speed(other) == 42 + copies);
    CHECK(!UDClassInstCompareDowncast(&pump, &other));
    CHECK(!UDClassInstResetForZeroIteration(&pump, &other) && *Speed(other) == 42);
    *Speed(other) = 7;
    /* The 7 makes sure that a 42 found now comes from this call. */
    CHECK(!UDClassInstDeflate(gDataSpace->typeMap, TypeOf_other, &other) && *Speed(other) == 42);
    CHECK(!InitArray(gDataSpace->typeMap, TypeOf_other, &other, &twins, 1, (int[]){2}));
    CHECK(!DataContainingUDClassInstSeparateFromDefaultDefault(gDataSpace->typeMap, TypeOf_twins, &twins));
    CHECK((*twins)->items[0] != (*twins)->items[1] && *Speed((*twins)->items[1]) == 42);
    return 0;
}

static int ComputeBehindReference(void)
{
    struct ValueNode node;
    CHECK(!UDClassInstCopy(&pump, &lent) && !NewDataValueReference(gDataSpace, &held, &lent, TypeOf_lent));
    PrepareValueNode(&node, held, TypeOf_lent, &own);
    CHECK(DataValueReferenceLock(&node, gElement, &node.failure, 0) && !node.failure);
    *Speed(*(struct ClassValue**)node.value) += 100;
    DataValueReferenceUnlock(&node, gElement);
    /* The 100 was added through the locked node, and must show in `lent` once the reference is
       deleted. */
    CHECK(!DeleteDataValueReference(gDataSpace, &held, &lent, TypeOf_lent) && *Speed(lent) == *Speed(pump) + 100);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    const int failed = Compute();
    Set_failed(failed ? failed : ComputeBehindReference());
    return RunIsDone();
}
