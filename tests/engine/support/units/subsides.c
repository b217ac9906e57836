/*
 * Asks a device for its level again and again, and after a stop switches off first this device and
 * then a second one. Each step starts one network operation and names the step that follows it.
 * device holds one connection at a time, so the first is closed before the second is opened.
 */
#include "unitfile/Network.h"
#include "subsides.h"

enum { kLimit = 10000 };
static ResumePoint Ask(struct QElement* element);
static ResumePoint Tell(const char* what, ResumePoint (*next)(struct QElement*))
{
    SetText(&order, what);
    return WriteTo(device, kLimit, order, next);
}
static ResumePoint End(struct QElement* element) { return RunIsDone(); }
/* The answers to both off orders are awaited without a limit, whereas an answer to level? has
   kLimit. */
static ResumePoint ToldSecond(struct QElement* element) { return ReadLineFrom(device, kForEver, &answer, End); }
static ResumePoint HasSecond(struct QElement* element) { return NetworkError() ? RunIsDone() : Tell("second off\n", ToldSecond); }
static ResumePoint IsOff(struct QElement* element)
{
    if (NetworkError())
        return RunIsDone();
    Disconnect(&device);
    return ConnectTo("localhost", Get_second(), kForEver, &device, HasSecond);
}
static ResumePoint ToldOff(struct QElement* element) { return ReadLineFrom(device, kForEver, &answer, IsOff); }
static ResumePoint Answered(struct QElement* element)
{
    if (NetworkError())
        return RunIsDone();
    /* The stop is looked for only when an answer is complete, so that the order to switch off
       never comes between a question and its answer. */
    return IsStopped() ? Tell("off\n", ToldOff) : Ask(element);
}
static ResumePoint Asked(struct QElement* element) { return ReadLineFrom(device, kLimit, &answer, Answered); }
static ResumePoint Ask(struct QElement* element) { return Tell("level?\n", Asked); }

ResumePoint Main(struct QElement* element) { return ConnectTo("127.0.0.1", Get_port(), kLimit, &device, Ask); }
