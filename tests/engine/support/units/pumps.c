#include "pumps.h"

int RT_ROUTINE(1, 216)(struct ClassValue** from, struct ClassValue** to);
int RT_ROUTINE(1, 217)(struct ClassValue**);
int RT_ROUTINE(1, 219)(struct ClassValue** value, struct ClassValue** target);
int RT_ROUTINE(1, 221)(struct ClassValue** pattern, struct ClassValue**);
int RT_ROUTINE(1, 222)(struct ClassValue**, struct ClassValue**);
int RT_ROUTINE(1, 223)(struct ClassValue**, struct ClassValue**);
void RT_ROUTINE(1, 226)(int* place);

/* The number behind the parent's data. */
static int* Speed(struct ClassValue* value)
{
    int place = 0;
    RT_ROUTINE(1, 226)(&place);
    return (int*)(value->data + *(int*)(value->cls + place));
}

/* The line of the first step that went wrong, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__

static int Compute(void)
{
    CHECK(!RT_ROUTINE(1, 217)(&pump) && !RT_ROUTINE(1, 217)(&other));
    CHECK(pump != other && *Speed(pump) == 42 + copies);
    CHECK(RT_ROUTINE(1, 222)(&pump, &other) == (copies > 0));
    *Speed(pump) += 1;
    CHECK(RT_ROUTINE(1, 222)(&pump, &other) && RT_ROUTINE(1, 223)(&pump, &other) > 0);
    CHECK(!RT_ROUTINE(1, 216)(&pump, &other) && other != pump);
    CHECK(!RT_ROUTINE(1, 222)(&pump, &other) && *Speed(other) == 43 + copies);
    CHECK(!RT_ROUTINE(1, 219)(&pump, &other));
    CHECK(!RT_ROUTINE(1, 221)(&pump, &other) && *Speed(other) == 42);
    copies++;
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    Set_failed(Compute());
    return RunIsDone();
}
