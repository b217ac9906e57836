/*
 * Connects to itself over the loopback address, and lets two clumps write long lines of one letter
 * each to that connection. A third clump reads them at the other end, and counts those that arrive
 * unmixed. Main, Accept and Begin follow one another before the writers start.
 */
#include "unitfile/Network.h"
#include "chants.h"

enum { kOthersWrite = 57, kLength = 1 << 16 };

/* The last one to send hangs up, which ends the third clump. */
static ResumePoint End(void)
{
    /* Both writers come here, so the count is atomic; hanging up after the first would cut off the
       other's lines. */
    if (!__atomic_sub_fetch(&sending, 1, __ATOMIC_SEQ_CST))
        Disconnect(&server);
    return ClumpIsDone(&running);
}

static ResumePoint LowSent(struct QElement* element);
static ResumePoint SendLow(struct QElement* element) { return WriteTo(server, kForEver, low, LowSent); }
static ResumePoint LowSent(struct QElement* element)
{
    /* Another write is under way: the same line is tried again after a pause, without being
       counted. */
    if (NetworkError() == kOthersWrite)
        return WaitFor(0, 1, SendLow);
    return !NetworkError() && ++lows < Get_rounds() ? SendLow : End();
}
ResumePoint Low(struct QElement* element) { return SendLow(element); }

static ResumePoint HighSent(struct QElement* element);
static ResumePoint SendHigh(struct QElement* element) { return WriteTo(server, kForEver, high, HighSent); }
static ResumePoint HighSent(struct QElement* element)
{
    if (NetworkError() == kOthersWrite)
        return WaitFor(0, 1, SendHigh);
    return !NetworkError() && ++highs < Get_rounds() ? SendHigh : End();
}
ResumePoint High(struct QElement* element) { return SendHigh(element); }

static int IsWhole(void)
{
    int same = 0;
    /* A line into which the other writer's letter has slipped ends this loop early, and so is not
       whole. */
    while (same < TextLength(heard) && (*heard)->str[same] == (*heard)->str[0])
        same++;
    return same == kLength && same == TextLength(heard);
}
static ResumePoint Hear(struct QElement* element)
{
    if (NetworkError())
        return ClumpIsDone(&running);
    /* Output after each line, as the reader only learns of the end by an error. */
    Set_whole(count += IsWhole());
    return ReadLineFrom(caller, kForEver, &heard, Hear);
}

static void SetLine(struct LStr*** line, const char* letter)
{
    SetText(line, letter);
    /* The text doubles each time, so one letter becomes exactly 65536 after 16 turns. */
    while (TextLength(*line) < kLength)
        AddText(line, *line);
    AddText(line, "\n");
}
static ResumePoint Begin(struct QElement* element)
{
    SetLine(&low, "o");
    SetLine(&high, "i");
    lows = highs = count = 0;
    /* Two clumps write, but three have to end, as the reader counts too. */
    sending = 2;
    running = 3;
    Start_Low();
    Start_High();
    return ReadLineFrom(caller, kForEver, &heard, Hear);
}
static ResumePoint Accept(struct QElement* element) { return AcceptFrom(door, kForEver, &caller, Begin); }
ResumePoint Main(struct QElement* element)
{
    ListenAt(0, &door);
    return ConnectTo("127.0.0.1", PortOf(door), kForEver, &server, Accept);
}
