/*
 * Checks that values stay right when they are given to outputs, global values, queues and other
 * units, up to twenty times over. Begin makes a new set of values from turns, and the chain then
 * sends a text, a number and a record, takes them out again, moves a record with an array in it,
 * and calls PluckFew and Pluck. Plucked compares the results and goes back to Begin. Values depend
 * on turns so that something left from an earlier turn shows up as wrong.
 */
#include "Checks.h"
#include "unitfile/Queues.h"
#include "bestows.h"

enum { kTurns = 20, kLines = 40 };

/* An output gets a record in a record, one that is made in place, and a changed copy. */
static void GiveParts(void)
{
    SetText(&group.first.name, "first");
    Set_told(group.first);
    SetText(&word, "a word");
    Set_told((struct Reading){turns, word});
    /* The text went to the output with the record above, so word needs a new one. The pair below
       holds this one text twice. */
    SetText(&word, "a word");
    Set_both((struct Pair){word, word});
    SetText(&last.name, "last");
    /* The copy shares its text with last, and giving away the copy must leave last without a name
       too. */
    struct Reading changed = last;
    changed.level = turns;
    Set_told(changed);
    CHECK(!group.first.name && !word && !last.name);
}

/* An array of a fixed size always has its elements, so outputs, queues and other values get copies. */
static void GiveArraysOfFixedSize(void)
{
    (*ring)->items[3] = (*axis_now.places)->items[2] = (*grades)->items[1] = turns;
    Set_trace(ring);
    /* Giving ring to the output must leave its four elements in place, here 0, 0, 0 and turns, and
       the copy must have the same. */
    CHECK(!CopyValue(former, ring) && HAS_REALS(ring, (4), 0, 0, 0, turns) && HAS_REALS(former, (4), 0, 0, 0, turns));
    SetText(&axis_now.name, "axis");
    Set_axis(axis_now);
    CHECK(!axis_now.name && HAS_REALS(axis_now.places, (3), 0, 0, turns));
    /* Going down to no elements first makes the one element below a new one, whose array must
       already have three zeros. */
    ResizeArray(&axes, 0);
    ResizeArray(&axes, 1);
    CHECK(HAS_REALS((*axes)->items[0].places, (3), 0, 0, 0));
    CHECK(!Write_Limits_grades(&grades) && !Read_Limits_grades(&few) && HAS(few, 3, 0, turns, 0) && HAS(grades, 3, 0, turns, 0));
    /* The output took the name, so it is set again. It must outlast the writing below, as
       MoveHeard expects it in the moved record. */
    SetText(&axis_now.name, "axis");
    CHECK(!Write_Limits_code(&axis_now.name) && !Read_Limits_code(&word) && IsText(word, "axis"));
}

/* Every tenth line is empty; the others consist of "x". */
static void DropEmptyLines(void)
{
    int left = 0, wrong = 0;
    ResizeArray(&lines, kLines);
    for (int i = 0; i < kLines; i++) {
        SetText(&(*lines)->items[i], "");
        for (int j = 0; i % 10 && j < i; j++)
            AddText(&(*lines)->items[i], "x");
    }
    /* Moves the lines with text to the front. The place written is at most the place read, so no
       line is overwritten before it has been looked at. */
    for (int i = 0; i < kLines; i++)
        if (TextLength((*lines)->items[i]))
            SetText(&(*lines)->items[left++], (*lines)->items[i]);
    /* A text shared by two lines by mistake would show up here as a wrong character. */
    for (int i = 0; i < left; i++)
        for (int j = 0; j < TextLength((*lines)->items[i]); j++)
            wrong += (*(*lines)->items[i])->str[j] != 'x';
    CHECK(left == kLines - kLines / 10 && !wrong);
    SetText(&(*lines)->items[0], 0);
    CHECK(!TextLength((*lines)->items[0]));
}

static ResumePoint Begin(struct QElement* element);
static ResumePoint Plucked(struct QElement* element)
{
    CHECK(IsText(Pluck_name, "first") && Pluck_changed.level == 2 * turns && IsText(Pluck_changed.name, "first"));
    CHECK(group.first.level == turns && IsText(group.first.name, "first"));
    /* Odd turns use mine and even ones theirs, so the other array must still hold the turn before:
       in turn 5, mine has 5 and theirs has 4. In turn 1 there is none before. */
    CHECK(HAS(turns % 2 ? mine : theirs, 1, turns) && (turns == 1 || HAS(turns % 2 ? theirs : mine, 1, turns - 1)));
    CHECK(HAS(PluckFew_renewed, 1, -turns) && span.high == turns);
    Set_numbers(PluckFew_renewed);
    CHECK(!PluckFew_renewed);
    return turns < kTurns && !IsStopped() ? Begin : ChecksAreDone();
}
static ResumePoint Pluck(struct QElement* element) { return Call_Pluck(&group.first, turns, turns % 2 ? &mine : &theirs, &span, Plucked); }
static ResumePoint PluckFew(void)
{
    /* The queue took the name "sent", so the record gets a new one for both calls. */
    SetText(&group.first.name, "first");
    return Call_PluckFew(&group.first, -turns, Pluck);
}

/* Queues give back the memory of older values. Behind Enqueue, texts must be null all the same, and numbers unchanged. */
static ResumePoint ReadingHeard(struct QElement* element)
{
    CHECK(IsText(heard, "text") && tally == turns && reading.level == turns && IsText(reading.name, "sent"));
    return PluckFew();
}
static ResumePoint MoveHeard(struct QElement* element)
{
    CHECK(!axis_now.name && IsText(moved.name, "axis") && HAS_REALS(axis_now.places, (3), 0, 0, turns) && HAS_REALS(moved.places, (3), 0, 0, turns));
    return Dequeue(readings, &reading, kForEver, 0, ReadingHeard);
}
static ResumePoint MoveSent(struct QElement* element) { return Dequeue(moves, &moved, kForEver, 0, MoveHeard); }
static ResumePoint TallyHeard(struct QElement* element) { return Enqueue(moves, &axis_now, kForEver, 0, TallyHeard, MoveSent); }
static ResumePoint TextHeard(struct QElement* element) { return Dequeue(tallies, &tally, kForEver, 0, TallyHeard); }
static ResumePoint ReadingSent(struct QElement* element)
{
    /* The text and the name have gone into the queues, while the plain numbers are still here. */
    CHECK(!(*lines)->items[1] && (*counts)->items[1] == turns && group.first.level == turns && !group.first.name);
    return Dequeue(texts, &heard, kForEver, 0, TextHeard);
}
/* Each queue has room for two and gets one value a turn, so the way back to the same step, for a
   queue without room, is not needed in a normal turn. */
static ResumePoint SendReading(struct QElement* element) { return Enqueue(readings, &group.first, kForEver, 0, SendReading, ReadingSent); }
static ResumePoint SendTally(struct QElement* element) { return Enqueue(tallies, &(*counts)->items[1], kForEver, 0, SendTally, SendReading); }
static ResumePoint SendText(struct QElement* element) { return Enqueue(texts, &(*lines)->items[1], kForEver, 0, SendText, SendTally); }

static ResumePoint Begin(struct QElement* element)
{
    turns++;
    GiveParts();
    GiveArraysOfFixedSize();
    DropEmptyLines();
    SetText(&(*lines)->items[1], "text");
    (*counts)->items[1]++;
    group.first.level = turns;
    SetText(&group.first.name, "sent");
    return SendText(element);
}

ResumePoint Main(struct QElement* element)
{
    turns = 0;
    /* Going through size 0 drops what an earlier run left; the counts must begin at 0 to keep step
       with turns. */
    ResizeArray(&counts, 0);
    ResizeArray(&counts, 2);
    ResizeArray(&mine, 0);
    ResizeArray(&theirs, 0);
    texts = NewQueue(TypeOf_heard, 2);
    tallies = NewQueue(TypeOf_tally, 2);
    readings = NewQueue(TypeOf_reading, 2);
    moves = NewQueue(TypeOf_moved, 2);
    span.high = 0;
    return Begin(element);
}
