#include "unitfile/Files.h"
#include "unitfile/Queues.h"

#include "journal.h"

static ResumePoint Sent(struct QElement* element);

/* Also runs when the program has just been stopped, and sends the same level again: the other clump still makes room. */
static ResumePoint Send(struct QElement* element) { return Enqueue(rows, &level, kForEver, 0, Send, Sent); }

static ResumePoint MeasureNext(struct QElement* element)
{
    if (IsStopped())
        return ClumpIsDone(&running);
    level = 20 + Random();
    return Send(element);
}
static ResumePoint Sent(struct QElement* element) { return WaitFor(0, 200, MeasureNext); }

ResumePoint Measure(struct QElement* element)
{
    SetPath(&journal, "/c/journal/journal.txt");
    SetPath(&state, "/c/journal/state.txt");
    number = 0;
    if (!ReadText(state, row))
        TakeValue(&row, "%d", number);
    rows = NewQueue(TypeOf_level, 10);
    running = 2;
    Start_Write();
    return MeasureNext(element);
}

static void WriteRow(void)
{
    number++;
    SetText(&row, "");
    AddValue(&row, "%d ", number);
    AddValue(&row, "%.2f\n", heard);
    const int error = AppendText(journal, row);
    if (error)
        Print("Row %d can't be written: error %d", number, error);
}

static ResumePoint End(void)
{
    SetText(&row, "");
    AddValue(&row, "%d", number);
    Print("The journal has %d rows. Error %d", number, WriteText(state, row));
    return ClumpIsDone(&running);
}

static ResumePoint Written(struct QElement* element)
{
    if (!QueueTimeIsUp(0))
        WriteRow();
    else if (isLast)
        return End();
    return Write(element);
}

/* Ends last. No level can come any more if the other clump had ended before the queue was found empty. */
ResumePoint Write(struct QElement* element)
{
    isLast = running == 1;
    return Dequeue(rows, &heard, isLast ? 0 : kForEver, 0, Written);
}
