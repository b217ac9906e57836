#include "Checks.h"
#include "unwinds.h"

enum { kPause = 100, kLongest = 10000 };

static ResumePoint End(int isHasty)
{
    hasty += isHasty;
    left--;
    return 0;
}

/* Never asks, but sees what another clump has set. */
static ResumePoint Followed(struct QElement* element) { return End(MilliSecs() - heard < kPause); }
ResumePoint Follow(struct QElement* element)
{
    heard = MilliSecs();
    return isOff ? WaitFor(0, kPause, Followed) : WaitFor(0, 5, Follow);
}

/* Is started by a clump that knows, for longer than one may pause that has only heard of the stop. */
static ResumePoint Helped(struct QElement* element) { return End(MilliSecs() - begun < 12 * kPause); }
ResumePoint Help(struct QElement* element)
{
    begun = MilliSecs();
    return WaitFor(0, 12 * kPause, Helped);
}

/* Takes longer than 10 s after Main has called RunIsDone. */
static ResumePoint Stands(struct QElement* element)
{
    Set_step(MilliSecs() - braked < 2 * kLongest ? 0 : 3);
    return 0;
}
static ResumePoint Slower(struct QElement* element)
{
    Set_step(2);
    return WaitFor(0, kLongest, Stands);
}
ResumePoint Brake(struct QElement* element)
{
    if (!IsStopped() || left)
        return WaitFor(0, 5, Brake);
    braked = MilliSecs();
    Set_step(1);
    return WaitFor(0, kForEver, Slower);
}

ResumePoint Blink(struct QElement* element) { return WaitFor(0, 5, Blink); }

static ResumePoint Paused(struct QElement* element)
{
    CHECK(MilliSecs() - since >= kPause);
    if (left)
        return WaitFor(0, 5, Paused);
    CHECK(!hasty);
    return ChecksAreDone();
}
static ResumePoint Stopped(struct QElement* element)
{
    CHECK(IsStopped());
    since = MilliSecs();
    isOff = 1;
    Start_Help();
    return WaitFor(0, kPause, Paused);
}
ResumePoint Main(struct QElement* element)
{
    isOff = hasty = 0;
    left = 2;
    Set_step(0);
    Start_Follow();
    Start_Brake();
    Start_Blink();
    Set_ready(1);
    return WaitFor(0, kForEver, Stopped);
}
