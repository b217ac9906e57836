/*
 * Leaves instruments, a driver, a device or a feed in use while the program ends or is stopped.
 * Main reads a file, and its first letter chooses the way; with an unknown letter the run just
 * ends. The ways o, a, b and q go on in steps that return until they have seen a stop. All
 * functions share text and device, so text holds the command before each write and the answer
 * after a read.
 */
#include "unitfile/Files.h"
#include "strands.h"
#include "Feeds.h"
#include "Instruments.h"

#define TYPE gDataSpace->typeMap, TypeOf_device

static void KeepFile(void)
{
    unsigned refnum = 0;
    SetPath(&file, "/c/measured.txt");
    SetText(&text, "7 bar");
    FPWriteText((unsigned)file, 1, &text, gDataSpace->typeMap, TypeOf_text, &refnum, 0);
}

/* Writes the text to the instrument, and opens the instrument if it isn't open. */
static void WriteToInstrument(void)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned count;
    VisaWrite((void*)device, text, &count, &state, TYPE);
}
static void OpenInstrument(const char* command)
{
    unsigned refnum = 0;
    SetText(&text, "ASRL1::INSTR");
    /* The name has to be looked up before the command takes its place in text. The first write
       then opens the instrument. */
    FindRefObj(*text, &refnum, TYPE);
    device = refnum;
    SetText(&text, command);
    WriteToInstrument();
}
static void OpenSilentInstrument(void)
{
    OpenInstrument("TIME -1");
    SetText(&text, "STILL");
    WriteToInstrument();
}
static void ReadInstrument(void)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned count;
    VisaRead((void*)device, &text, 100, &count, &state, TYPE);
}

/* Switches the instrument off when the program is stopped. It answers the first question, but not the second. */
static ResumePoint KeepItOn(struct QElement* element)
{
    /* Until the stop nothing goes to the instrument, and the program only looks again every 10 ms. */
    if (!IsStopped())
        return WaitFor(0, 10, KeepItOn);
    SetText(&text, "KEEP off");
    WriteToInstrument();
    SetText(&text, "KEEP?");
    WriteToInstrument();
    ReadInstrument();
    Print("The instrument is %H", text);
    /* No question was sent since the answer above, so this read finds none, and the last line is
       printed only once the read gives up. */
    ReadInstrument();
    Print("The program has done all");
    return RunIsDone();
}

/* Takes longer than the engine waits for a silent instrument. */
static ResumePoint Brake(struct QElement* element)
{
    /* The speed falls by 1 in each pass after the stop, and not before. From 8 it takes eight
       passes with seven waits of 700 ms between them, 4.9 seconds in all. */
    speed -= IsStopped();
    if (speed)
        return WaitFor(0, 700, Brake);
    Print("The axis stands");
    return RunIsDone();
}

/* Brakes by questions, each of which the instrument answers after a while. */
static ResumePoint BrakeByAnswers(struct QElement* element)
{
    /* Asked once, before the question: a stop that comes during the read counts from the next pass
       on, both for the speed and for a lost answer. */
    const int isStopped = IsStopped();
    speed -= isStopped;
    SetText(&text, "LATE 100");
    WriteToInstrument();
    SetText(&text, "KEEP?");
    WriteToInstrument();
    ReadInstrument();
    if (isStopped && !TextLength(text))
        Print("An answer is lost");
    /* From a speed of 25 the axis needs 25 answers after the stop before it stands. */
    if (speed)
        return WaitFor(0, 2, BrakeByAnswers);
    Print("The axis stands");
    return RunIsDone();
}

/* Makes the next opening of the instrument take a while. */
static void LeaveSlowInstrument(const char* command)
{
    OpenInstrument(command);
    /* device keeps its number, so the next WriteToInstrument opens the instrument again, and that
       is the slow opening. */
    VisaClose((void*)device);
}

static void AskDriver(void)
{
    enum { kGet = 0, kWaits = 9, kI32 = 3 };
    unsigned refnum = 0;
    int value = 0;
    SetText(&text, "scope");
    /* 5 is the length of the name "scope". */
    VNewSesn(text, 5, &refnum, gDataSpace->typeMap, TypeOf_scope);
    scope = refnum;
    IVIAttributeDSTM(kGet, (void*)scope, 0, "sim\0sim.*", kWaits, &value, kI32, &fault, 0, gDataSpace, 0, gDataSpace->typeMap, TypeOf_scope, 0);
}

static void AskDevice(void)
{
    struct Block { int reserved; short unit; struct Block* next; unsigned completion; int request; short result; } block;
    int error;
    /* The 4 before the name is its length. */
    DevWrtRd(DevOpen("\4Mute", 1, &error), &block, 0, 0, 0);
}

static void ForgetDevices(void)
{
    int unit, error;
    /* Opens the units 0 to 11 and keeps none of the numbers, so nothing here can close them. */
    for (unit = 0; unit < 12; unit++)
        DevOpen("\4Mute", unit, &error);
}

static ResumePoint End(struct QElement* element) { return RunIsDone(); }
static ResumePoint OpenFeed(void)
{
    struct FeedBlock* const block = (struct FeedBlock*)&feed;
    SetText(&text, "far:level");
    return Wait(RTFeedlinkRefOpen(&block->refnum, text, kURL, kReadAndWrite, -1, Prepare(block, End)), End);
}

ResumePoint Other(struct QElement* element)
{
    Print("waits, too");
    WriteToInstrument();
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    KeepFile();
    SetPath(&file, "/c/way.txt");
    (void)ReadText(file, way);
    Print("goes by %H", way);
    switch ((*way)->str[0]) {
    case 'r': OpenSilentInstrument(), ReadInstrument(); break;
    case 'i': AskDriver(); break;
    case 'd': AskDevice(); break;
    /* Ends right behind the two commands, without a read and without closing the instrument. */
    case 'l': OpenSilentInstrument(); break;
    case 'o':
        OpenInstrument("TIME -1");
        Print("The instrument is on");
        return KeepItOn(element);
    case 'a':
        LeaveSlowInstrument("OPEN 1200");
        Print("The instrument is on");
        return KeepItOn(element);
    /* Here both Other and this write need the instrument, so both meet its slow opening. */
    case 's': LeaveSlowInstrument("OPEN 600000"), Start_Other(), WriteToInstrument(); break;
    /* Here only Other meets the slow opening, while Brake goes on with its own steps beside it. */
    case 'b': LeaveSlowInstrument("OPEN 600000"), Start_Other(), speed = 8; return Brake(element);
    case 'q':
        OpenInstrument("KEEP fast");
        speed = 25;
        Print("The axis turns");
        return BrakeByAnswers(element);
    case 'f': ForgetDevices(); break;
    case 'c': return OpenFeed();
    }
    return RunIsDone();
}
