/*
 * Smooths the numbers of one file and appends each with its level to another. Smooth reads all
 * lines at once; Next then handles one per call and returns itself until the lines end, the
 * program is stopped or a write fails.
 */
#include "unitfile/Files.h"

#include "smooth.h"

/* A line at a time: others run in between, and somebody may stop the unit. */
static ResumePoint Next(struct QElement* element)
{
    if (IsStopped() || number == (*lines)->size[0])
        return RunIsDone();
    CopyValue(line, (*lines)->items[number]);  /* as TakeValue removes what it takes */
    if (!TakeValue(&line, "%f;", reading)) {
        /* Counts on here too, or the same line would come again forever. */
        Print("Line %d has no number", ++number);
        return Next;
    }
    level = number++ ? level + (reading - level) / 4 : reading;
    SetText(&line, "");
    AddValue(&line, "%8.2f", reading);
    AddValue(&line, "%8.2f", level);
    Print("%H", line);
    AddText(&line, "\n");
    const int error = AppendText(results, line);
    if (error) {
        Print("Nothing can be written to /c/smooth/results.txt: error %d", error);
        return RunIsDone();
    }
    return Next;
}

ResumePoint Smooth(struct QElement* element)
{
    SetPath(&readings, "/c/smooth/readings.txt");
    SetPath(&results, "/c/smooth/results.txt");
    const int error = ReadLines(readings, lines);
    if (error)
        Print("/c/smooth/readings.txt can't be read: error %d", error);
    number = 0;
    return Next(element);
}
