#include "Checks.h"
#include "unitfile/Queues.h"
#include "tabulates.h"

static struct QueueWait* Sender(void) { return (struct QueueWait*)sender; }

static void TakeColumns(void)
{
    SetText(&line, "20.5;;19.0;");
    CHECK(TakeValue(&line, "%f;", level) && level == 20.5);
    CHECK(!TakeValue(&line, "%f;", level));
    CHECK(TakeValue(&line, "%f;", level) && level == 19);
    CHECK(!TakeValue(&line, "%f;", level) && !TextLength(line));
    SetText(&line, "7,,8,x");
    place = 0;
    CHECK(TakeValueAt(line, &place, "%d,", sent) && sent == 7);
    CHECK(!TakeValueAt(line, &place, "%d,", sent) && place == 3);
    CHECK(TakeValueAt(line, &place, "%d,", sent) && sent == 8);
    CHECK(!TakeValueAt(line, &place, "%d,", sent) && place == 5);
}

/* A text may be shorter than its buffer: the rest doesn't belong to it. */
static void UseStrings(void)
{
    SetText(&word, "/c/tabulates-and-more.txt");
    SetText(&word, "/c/tabulates.txt");
    SetPath(&file, word);
    SetText(&line, word);
    AddText(&line, line);
    CHECK(IsText(line, "/c/tabulates.txt/c/tabulates.txt"));
    CHECK(!WriteText(file, word) && !ReadText(file, line) && IsText(line, "/c/tabulates.txt"));
}

/* Uses the formats that Print has. */
static void WriteNumbers(void)
{
    const struct { const char *format, *text; } cases[] = {{"%f", "1.500000"}, {"%g", "1.5"}, {"%8.2f;", "    1.50;"}, {"%-6gx%%", "1.5   x%"}};
    level = 1.5;
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, "");
        CHECK(!AddValue(&line, cases[i].format, level) && IsText(line, cases[i].text));
    }
    sent = 42;
    SetText(&line, "");
    AddValue(&line, "%lld", sent);
    AddValue(&line, " %i", sent);
    CHECK(IsText(line, "42 42"));
}

static void KeepTheBest(void)
{
    now.height = 9;
    SetText(&now.name, "Monday");
    CopyValue(heard, now);
    now.height = 3;
    SetText(&now.name, "Friday");
    CHECK(heard.height == 9 && IsText(heard.name, "Monday"));
}

static ResumePoint End(struct QElement* element)
{
    CHECK(level == 21.5);
    KeepTheBest();
    WriteNumbers();
    TakeColumns();
    UseStrings();
    DisposeQueueWait(Sender());
    return ChecksAreDone();
}
static ResumePoint SendLevel(struct QElement* element)
{
    level = 21.5;
    return Enqueue(levels, &level, kForEver, Sender(), End, End);
}

/* The queue returns older records for use. */
static ResumePoint Send(struct QElement* element);
static ResumePoint Heard(struct QElement* element)
{
    CHECK(heard.height == sent && heard.number == -sent && IsText(heard.name, "a name"));
    return sent < 5 && !IsStopped() ? Send : SendLevel;
}
static ResumePoint Sent(struct QElement* element)
{
    CHECK(now.height == sent && now.number == -sent && !now.name);
    return Dequeue(queue, &heard, kForEver, Sender(), Heard);
}
static ResumePoint Send(struct QElement* element)
{
    sent++;
    now.height = sent;
    now.number = -sent;
    SetText(&now.name, "a name");
    return Enqueue(queue, &now, kForEver, Sender(), Sent, Sent);
}

ResumePoint Main(struct QElement* element)
{
    sent = 0;
    queue = NewQueue(TypeOf_now, 2);
    levels = NewQueue(TypeOf_level, 2);
    sender = (unsigned)NewQueueWait(QueueWasFull);
    return Send(element);
}
