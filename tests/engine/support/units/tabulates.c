/*
 * Checks queues of clusters, and the reading and writing of values in texts. Main makes the
 * queues; Send, Sent and Heard go round until five clusters have passed, and NothingIsLeft waits
 * at the empty queue. End then runs the checks of texts one after another, before NothingCame and
 * NothingWent use queues that don't exist. The parts share line, word, level, place and file, so
 * their order matters: ReadBehindAByteOrderMark writes to the path that UseStrings has set.
 */
#include "Checks.h"
#include "unitfile/Queues.h"
#include "tabulates.h"

/* The record is kept as a plain number in the unit's data, and this turns it back into a pointer. */
static struct QueueWait* Sender(void) { return (struct QueueWait*)sender; }

static void TakeColumns(void)
{
    SetText(&line, "20.5;;19.0;");
    CHECK(TakeValue(&line, "%f;", level) && level == 20.5);
    /* An empty column gives no value, but its separator is taken. Otherwise the next call would
       stand at the same place again. */
    CHECK(!TakeValue(&line, "%f;", level));
    CHECK(TakeValue(&line, "%f;", level) && level == 19);
    /* At the end of the text nothing is taken, and level keeps its former value. */
    CHECK(!TakeValue(&line, "%f;", level) && !TextLength(line) && level == 19);
    SetText(&line, "1.5 mm, 2.5 mm, 3.5 mm ");
    CHECK(TakeValue(&line, "%f mm,", level) && TakeValue(&line, "%f mm,", level) && level == 2.5);
    CHECK(TakeValue(&line, "%f mm,", level) && level == 3.5 && !TextLength(line));
    SetText(&line, "7,,8,x");
    place = 0;
    CHECK(TakeValueAt(line, &place, "%d,", sent) && sent == 7);
    /* "7," ends at 2, and the empty column takes its comma, up to 3. Then "8," ends at 5, where
       the x stays, because it is neither a number nor an empty column. */
    CHECK(!TakeValueAt(line, &place, "%d,", sent) && place == 3);
    CHECK(TakeValueAt(line, &place, "%d,", sent) && sent == 8);
    CHECK(!TakeValueAt(line, &place, "%d,", sent) && place == 5);
    SetText(&line, "7; \r");  /* a loop over the columns has to end */
    place = 0;
    /* Behind "7;" only a blank and a line end are left. They give no value, but place still goes
       on to the end, at 4. */
    CHECK(TakeValueAt(line, &place, "%[^;];", word) && !TakeValueAt(line, &place, "%[^;];", word) && place == TextLength(line));
    SetText(&line, "21,5;-0,25");
    /* %,; makes the comma the decimal sign, so "21,5" is 21.5. */
    CHECK(TakeValue(&line, "%,;%f;", level) && level == 21.5 && TakeValue(&line, "%,;%f;", level) && level == -0.25);
}

/* A separator may be missing behind the last column, but nothing that gives the number another meaning. */
static void TakeTheLastColumn(void)
{
    /* A single ";", "|", tab or comma may be missing at the end. A unit may not: 0.5 without its %
       could just as well mean 50 %. ":" and ";;" have to be there, too. */
    const struct { const char *text, *format; int fits; } cases[] = {
        {"50%", "%f%%", 1}, {"0.5", "%f%%", 0}, {"50 % ", "%f %%;", 1}, {"0.5", "%f %%;", 0}, {"3.5mm", "%f mm,", 1}, {"3.5", "%f mm,", 0}, {"3.5 m", "%f mm,", 0},
        {"4.5 cm", "%f mm", 0}, {"5", "%f ; ", 1}, {"5", "%f|", 1}, {"5", "%f\t", 1}, {"5", "%f,\n", 1}, {"5", "%f;;", 0}, {"5", "%f:", 0}, {"5 6", "%f;", 0},
        {"50 %", "%f%%", 1}, {"5", "%lld", 1}, {"5", "%lf;", 1}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        level = -1;
        /* -1 shows whether a failed call has written to level. The text has to stay as it was in
           this case, while a fit takes all of it. */
        if (!CHECK(TakeValue(&line, cases[i].format, level) == cases[i].fits && (cases[i].fits ? level > 0 && !TextLength(line) : level == -1 && IsText(line, cases[i].text))))
            AddText(&found, cases[i].text);
    }
}

/* In tables that people have typed, blanks stand before names and separators. The next row begins behind a line end. */
static void TakeTypedColumns(void)
{
    /* A failure can still take something: " ;6" is an empty column, which goes with its separator
       and leaves "6". In "5\n;6" the line ends before the separator, so the 5 isn't followed by
       what the format wants, and all stays. */
    const struct { const char *text, *format; int fits; const char* rest; } cases[] = {
        {"5 ; 6", "%f;", 1, " 6"}, {" ;6", "%f;", 0, "6"}, {"5\t,6", "%f,", 1, "6"}, {"5 \n6", "%f\n", 1, "6"}, {" \nx", "%f\n", 0, "x"}, {"5 %;6", "%f%%;", 1, "6"},
        {"5 mm ;6", "%f mm;", 1, "6"}, {" T=5 x", "T=%f", 1, " x"}, {"  ", "T=%f", 0, ""}, {"C:\\5", "C:\\%f", 1, ""}, {"\"\" ;6", "\"%f\";", 0, "6"},
        {"5\n;6", "%f;", 0, "5\n;6"}, {"\n;6", "%f;", 0, "\n;6"}, {"\n\nT=5", "T=%f", 1, ""}, {" ;5", "T=%f;", 0, " ;5"}, {"5 6;7", "%f;", 0, "5 6;7"}, {"5 ;6", "%f;%f", 0, "5 ;6"},
        {"5\r\n6", "%f\n", 1, "6"}, {"\n7;8", "%f\n", 0, "7;8"}, {"5 ; ", "%f;", 1, " "}, {" ; ", "%f;", 0, " "}, {"5\n;", "%f;", 0, "5\n;"}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        level = -1;
        /* The number is 5 in each case that fits, so one comparison does for all. */
        if (!CHECK(TakeValue(&line, cases[i].format, level) == cases[i].fits && level == (cases[i].fits ? 5 : -1) && IsText(line, cases[i].rest)))
            AddText(&found, cases[i].text);
    }
    SetText(&line, "North ; 2 ; Very fast ;rate = 2.5");
    /* Blanks around a word don't belong to it, but the one within "Very fast" is part of the name
       of the mode. */
    CHECK(TakeValue(&line, "%s;", word) && IsText(word, "North") && TakeValue(&line, "%d;", sent) && sent == 2 && TakeValue(&line, "%s;", mode) && mode == Mode_Very_fast);
    CHECK(TakeValue(&line, "%s=", word) && IsText(word, "rate") && TakeValue(&line, "%f", level) && level == 2.5);
    SetText(&line, "; ;12:30 ;5");
    /* The first two columns are empty, the second with a blank in it. Each call takes one
       separator, so the third finds the time. */
    CHECK(!TakeValue(&line, "%<%H:%M>T;", moment) && !TakeValue(&line, "%<%H:%M>T;", moment) && TakeValue(&line, "%<%H:%M>T;", moment) && IsText(line, "5"));
}

/* Reads only the beginning of the text each time: the test would last for minutes if it looked at all 16 MB. */
static void MissValuesInALongText(void)
{
    SetText(&line, "OVLD;\n");
    /* The text doubles each time. From 6 bytes, 22 rounds make 25165824, the first size that isn't
       below 16000000. */
    while (TextLength(line) < 16000000)
        AddText(&line, line);
    int taken = 0;
    /* i and place both start at 0. "OVLD" is neither a number nor an empty column, so place has to
       stay at 0, and each of the 20000 calls meets the whole text again. */
    for (int i = place = 0; i < 20000; i++)
        taken += TakeValueAt(line, &place, "%f;", level);
    CHECK(!taken && !place);
}

/* This is the way of docs/units.md, for columns between ";" or tabs. */
static int HasLevel(char separator)
{
    /* Finds the end of the column that begins at place, cuts the column out into word and reads
       the number there. */
    int end = place, isQuoted = 0;
    /* Quotes count only in a column that begins with one, so 5" pipe is a plain column. Each quote
       turns isQuoted over, and a doubled one turns it twice, so the ";" in "say ""x;""" doesn't
       end the column. */
    while (end < TextLength(line) && ((*line)->str[end] != separator || isQuoted))
        isQuoted ^= (*line)->str[end++] == '"' && (*line)->str[place] == '"';
    TakeBytesAt(line, &place, end - place, &word);
    /* Steps over the separator. Behind the last column place lies past the end, so the loop above
       doesn't run and any further column is empty. */
    place++;
    /* The separator isn't in word, which the format allows for a last column. */
    return TakeValue(&word, "%f;", level);
}
/* This is the way of docs/units.md, too. */
static void RemoveQuotes(void)
{
    const struct { const char *cell, *text; } cases[] = {{"\"Miller; John\"", "Miller; John"}, {"plain", "plain"}, {"\"\"", ""}, {"\"", "\""}, {"", ""}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&word, cases[i].cell);
        int first = 1;
        /* Takes all but the first and the last letter: of the 14 in "Miller; John" with its
           quotes, the 12 from 1 on. A quote that stands alone has the length 1 and stays. */
        if (TextLength(word) > 1 && (*word)->str[0] == '"')
            TakeBytesAt(word, &first, TextLength(word) - 2, &word);
        CHECK(IsText(word, cases[i].text));
    }
}
static void TakeColumnsThatMayBeEmpty(void)
{
    const struct { const char *text, *expected; } cases[] = {
        {"1.5;7;9", "1.5 7 9 "}, {";7;9", "- 7 9 "}, {"n/a;7;9", "- 7 9 "}, {"1.5;;9", "1.5 - 9 "}, {"1.5; ;9 ", "1.5 - 9 "}, {"1.5;;", "1.5 - - "}, {"1.5;7;", "1.5 7 - "},
        {"1.5;7", "1.5 7 - "}, {";;9", "- - 9 "}, {"", "- - - "}, {"1.5;7;9\r", "1.5 7 9 "}, {"1.5;7;\r", "1.5 7 - "}, {"1.5;7\r", "1.5 7 - "}, {"1.5;x y;9;4", "1.5 - 9 "}, {"21,5;7;1.234,5", "- 7 - "},
        {"\"Miller; John\";5;7", "- 5 7 "}, {"\"say \"\"x;\"\"\";5;7", "- 5 7 "}, {"5\" pipe;6;7\"", "- 6 - "}};
    /* Each case runs twice, with ";" in the even passes and with tabs in the odd ones. Pass 5 is
       case 2 with tabs. */
    for (int i = 0; i < 2 * COUNT_OF(cases); i++) {
        SetText(&line, cases[i / 2].text);
        for (int at = 0; i % 2 && at < TextLength(line); at++)
            if ((*line)->str[at] == ';')
                (*line)->str[at] = '\t';
        SetText(&columns, "");
        place = 0;
        /* Always looks at three columns. A row with two, such as "1.5;7", gives a "-" for the
           third, and a fourth column isn't read. */
        for (int column = 0; column < 3; column++)
            if (HasLevel(i % 2 ? '\t' : ';'))
                AddValue(&columns, "%g ", level);
            else
                AddText(&columns, "- ");
        if (!CHECK(IsText(columns, cases[i / 2].expected)))
            AddText(&found, line);
    }
}

/* Each part of a format has one meaning, whatever stands beside it. */
static void TakeByEachPart(void)
{
    /* A width cuts a number if nothing follows it in the format: %5.2f takes the five characters
       "1234." and leaves "567". Before a separator it doesn't: %8.2f and a tab take all ten
       characters of 1234567.89. Behind "3" the format "%f," accepts a "]" in place of its comma,
       but leaves it in the text. */
    const struct { const char *text, *format, *rest; double value; } cases[] = {  /* the value is 0 if there is none */
        {"1234567.89\t12", "%8.2f\t", "12", 1234567.89}, {"1234.567", "%5.2f", "567", 1234}, {"3000000000;", "%d;", "", 3e9}, {"5000000000", "%lld", "", 5e9},
        {"0x1F;", "%x;", "", 31}, {"0x1F", "0x%x", "", 31}, {"101", "%b", "", 5}, {"12.75", "%i.", "75", 12}, {"+   12.5 kg", "%f kg", "", 12.5}, {"1e400", "%f", "1e400", 0},
        {"info", "%f", "info", 0}, {"1.234,5", "%,;%f", "1.234,5", 0}, {"T=21,5;", "%,;T=%f;", "", 21.5}, {"T=;5", "%,;T=%f;", "5", 0}, {"T=21,5", "T=%,;%f;", "", 21.5},
        {"T=n/a;5", "T=%f;", "T=n/a;5", 0}, {"T=\n5", "T=%f", "\n5", 0}, {"3]", "%f,", "]", 3}, {"3\n ]}", "%f,", "]}", 3}, {"3]", "%f;", "3]", 0}, {"5\n6", "%f;\n", "6", 5},
        {"\n\n5", "\n%f", "", 5}, {"5%", "%f%", "", 5}, {"5;6", "%f;%d", "5;6", 0}, {"\r\n5\r\n6", "%f\r\n", "6", 5},
        {"5,5.", "%,;%f", ".", 5.5}, {"5\t\t6", "%f\t", "\t6", 5}, {"\t5", " %f \t", "5", 0}, {"-\t5", "%f\t", "-\t5", 0}, {"T=\t5 \t 6", "T=%f\t", "6", 5},
        {"[\n5\n]", "[%f]", "", 5}, {"{\n \"t\": 5\n},", "{\"t\": %f},", "", 5}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        level = 0;
        /* No case has 0 as its number, so 0 can mean that nothing is taken and that level stays 0. */
        if (!CHECK(TakeValue(&line, cases[i].format, level) == (cases[i].value != 0) && level == cases[i].value && IsText(line, cases[i].rest)))
            AddText(&found, cases[i].text);
    }
    SetText(&line, "inf;-Infinity;-nan;");
    /* Only a value that isn't a number differs from itself. */
    CHECK(TakeValue(&line, "%f;", level) && level > 1e308 && TakeValue(&line, "%f;", single) && single < -1e38f && TakeValue(&line, "%f;", level) && level != level);
}

/* Reads whole files by the same formats in turn. */
static void TakeWholeTexts(void)
{
    const struct { const char *text, *first, *second; } cases[] = {
        {"T=1;H=2\nT=3;H=4\n", "T=%f;", "H=%f"}, {"T=1, H=2\r\n\r\nT=3, H=4", "T=%f,", "H=%f\n"}, {"1,2,3,4]", "%f,", "%f,"}, {"1\t2\n3\t4", "%f\t", "%f\n"},
        {"1;2;\n3;4;\n", "%f;", "%f;"}, {"1;2\n3;4", "%f;", "%f;\n"}, {"{\"t\": 1, \"h\": 2},\n{\"t\": 3, \"h\": 4}\n", "{\"t\": %f,", "\"h\": %f},"}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        place = 0;
        /* Odd values go by the first format and even ones by the second, and each has to equal its
           own count. place isn't set back: where "H=%f" leaves a line end behind, the next "T=%f;"
           has to get over it. */
        for (int value = 1; value <= 4; value++)
            if (!CHECK(TakeValueAt(line, &place, value % 2 ? cases[i].first : cases[i].second, level) && level == value))
                AddText(&found, cases[i].text);
    }
}

static void TakeByNames(void)
{
    const struct { const char *text, *format; int value; } cases[] = {  /* -1 if there is none */
        {"TRUE;5", "%s;", 1}, {"off ;5", "%s;", 0}, {"1", "%s", 1}, {"0", "%s", 0}, {"x;5", "%s;", -1}, {"n/a", "%s", -1}, {"true]", "%s,", 1}, {"No;", "%[A-Za-z];", 0}, {"7", "%d", 1}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        /* isOn starts as the opposite of what the text says: 0 before "TRUE" and 1 before "off".
           For -1 it starts at 1 and has to stay so. */
        isOn = cases[i].value != 1;
        if (!CHECK(TakeValue(&line, cases[i].format, isOn) == (cases[i].value >= 0) && isOn == (cases[i].value != 0)))
            AddText(&found, cases[i].text);
    }
    mode = Mode_Very_fast;
    SetText(&line, "Offside;Off}");
    /* "Offside" begins like the mode Off, but a name has to match as a whole word, so mode and
       text stay. Behind it "Off}" fits, because the format ends with a comma and may meet a
       bracket instead. */
    CHECK(!TakeValue(&line, "%s", mode) && !TakeValue(&line, "%s;", mode) && mode == Mode_Very_fast && TakeValue(&line, "%[^;];", word) && TakeValue(&line, "%s,", mode) && mode == Mode_Off);
    SetText(&line, "Very fast;5");
    CHECK(TakeValue(&line, "%s", mode) && mode == Mode_Very_fast && IsText(line, ";5"));
    SetText(&line, "1;2;-1");
    /* A mode can also be given by its number. 1 is one, but 2 is none and stays in the text. */
    CHECK(TakeValue(&line, "%d;", mode) && mode == Mode_Very_fast && !TakeValue(&line, "%d;", mode) && IsText(line, "2;-1"));
    SetText(&line, "/c/a;/c/b c;");
    /* The second path has a blank in it, so it is read up to the separator. */
    CHECK(TakeValue(&line, "%s;", file) && TakeValue(&line, "%[^;];", file));
    SetText(&line, "");
    CHECK(!AddValue(&line, "%s", file) && IsText(line, "/c/b c"));
}

static void TakeWords(void)
{
    /* A width works as it does for numbers: %3s takes "abc" of "abcdef", but %3s; takes the whole
       word up to its separator. */
    const struct { const char *text, *format, *expected, *rest; } cases[] = {  /* "former" if the word stays */
        {"[E] pump", "[%s]", "E", " pump"}, {"[7]", "[%[^]]]", "7", ""}, {"rate=2", "%s =", "rate", "2"}, {"2026-03-14 - on", "%s -", "2026-03-14", " on"}, {"abcdef", "%3s", "abc", "def"},
        {"abcdef;", "%3s;", "abcdef", ""}, {"a b;c", "%[^;];", "a b", "c"},
        {"5;", "%[a-z];", "former", "5;"}, {"", "T=%s", "former", ""}, {"100%;", "%s%%;", "100", ""}, {"a\tb", "%s\t", "a", "b"}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        SetText(&word, "former");
        const int isThere = TakeValue(&line, cases[i].format, word);
        /* The call has to return 1 just when word has got a new text that isn't empty. */
        if (!CHECK(IsText(word, cases[i].expected) && IsText(line, cases[i].rest) && isThere == (TextLength(word) && !IsText(word, "former"))))
            AddText(&found, cases[i].text);
    }
    SetText(&line, "one two");
    /* Source and target are the same text here. The word wins, and the rest " two" is gone. */
    CHECK(TakeValue(&line, "%s", line) && IsText(line, "one"));
    SetText(&line, " heat  40;big room;12");
    CHECK(TakeValue(&line, "%s", word) && IsText(word, "heat") && IsText(line, "  40;big room;12"));
    CHECK(TakeValue(&line, "%s;", word) && IsText(word, "40"));
    /* "big room" has a blank before its separator, so %s; doesn't fit and word keeps "40". The set
       %[^;] in the next call takes blanks, too. */
    CHECK(!TakeValue(&line, "%s;", word) && IsText(word, "40") && IsText(line, "big room;12"));
    CHECK(TakeValue(&line, "%[^;];", word) && IsText(word, "big room"));
    CHECK(TakeValue(&line, "%[^;];", word) && IsText(word, "12") && !TextLength(line));
    /* The text is used up, so the call fails and word is emptied. */
    CHECK(!TakeValue(&line, "%s", word) && !TextLength(word));
    SetText(&line, "mode: Very fast; Off; Slow");
    CHECK(TakeValue(&line, "mode:%s;", mode) && mode == Mode_Very_fast && TakeValue(&line, "%s;", mode) && mode == Mode_Off && !TakeValue(&line, "%s", mode));
}

/* The word never keeps the text of the row before, and loops over columns only end behind the last one. */
static void TakeEmptyWords(void)
{
    /* An empty column with a separator behind it counts as taken: ";c" returns 1 and leaves "c".
       An empty text returns 0, which is what ends a loop. */
    const struct { const char *text, *format; int isThere; const char* rest; } cases[] = {
        {";c", "%[^;];", 1, "c"}, {" ;c", "%[^;];", 1, "c"}, {"\nc", "%[^\n]\n", 1, "c"}, {"\t\tc", " %[^\t]\t", 1, "\tc"}, {"", "%[^;];", 0, ""}, {" \n", "%s", 0, ""},
        {"n= \nc", "n=%s", 0, "\nc"}, {"\"\",5", "\"%[^\"]\",", 0, "5"}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        SetText(&word, "former");
        if (!CHECK(TakeValue(&line, cases[i].format, word) == cases[i].isThere && !TextLength(word) && IsText(line, cases[i].rest)))
            AddText(&found, cases[i].text);
    }
}

static void TakeOnlyWhatFits(void)
{
    /* 6442450943 is 17FFFFFFF in hex. Its lower 32 bits alone would be the largest int, so a
       number that is merely cut would look right. FFFFFFFF fits with %x, which fills the 32 bits.
       Fractions are rounded first: 2147483647.4 fits, but 2147483647.6 becomes 2147483648. */
    const struct { const char *text, *format; int fits; } cases[] = {
        {"2147483647", "%d", 1}, {"-2147483648", "%d", 1}, {"2147483648", "%d", 0}, {"3000000000;", "T1=%d;", 0}, {"T1=+3000000000;", "T1=%d;", 0},
        {"-3000000000", "%d", 0}, {"6442450943", "%d", 0}, {"3000000000", "%g", 0}, {"T1= -12;", "T1=%d;", 1}, {"FFFFFFFF", "%x", 1}, {"1FFFFFFFF", "%x", 0}, {"7.4", "%f", 1},
        {"3e9", "%f", 0}, {"2e9", "%f", 1}, {"T1=-2.5e9;", "T1=%f;", 0}, {"2147483647.4", "%f", 1}, {"2147483647.6", "%f", 0}, {"1e99", "%g", 0},
        {"12@", "%d@", 1}, {"12`", "%d`", 1}, {"FF@", "%x@", 1}, {"12e3", "%de3", 1}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        sent = 5;
        /* A number that doesn't fit leaves both the 5 in sent and the whole text. */
        if (!CHECK(TakeValue(&line, cases[i].format, sent) == cases[i].fits && (cases[i].fits ? !TextLength(line) : sent == 5 && IsText(line, cases[i].text))))
            AddText(&found, cases[i].text);
    }
    SetText(&line, "255 256 -1");
    CHECK(TakeValue(&line, "%d", small) && small == 255);
    /* 256 needs a ninth bit, so it stays in the text with the blank before it. */
    CHECK(!TakeValue(&line, "%d", small) && small == 255 && IsText(line, " 256 -1"));
    SetText(&line, "18446744073709551615 9 5");
    /* The first number is the largest of 64 bits. For isOn any number other than 0 counts as true,
       and 5 is kept as 1. */
    CHECK(TakeValue(&line, "%u", large) && large == -1ull && TakeValue(&line, "%d", large) && large == 9 && TakeValue(&line, "%d", isOn) && isOn == 1);
    SetText(&line, "1FFFFFFFFFFFFFFFF");  /* its last 64 bits are all 1 */
    CHECK(!TakeValue(&line, "%x", large) && large == 9);
    /* This is 2 to the power of 65, less 1: its lower 64 bits are all 1, as in the hex number
       above. */
    SetText(&line, "36893488147419103231");
    CHECK(!TakeValue(&line, "%u", large) && large == 9);
    SetText(&line, "1e19 1e20");
    /* 1e19 lies beyond the signed numbers of 64 bits, but within the unsigned ones, which end at
       about 1.8e19. */
    CHECK(TakeValue(&line, "%f", large) && large == 10000000000000000000ull && !TakeValue(&line, "%f", large));
    SetText(&line, "-1.5 255.4 1e300 1e400");
    /* -1.5 doesn't fit into small and stays, so level has to take it out of the way. 255.4 is
       rounded to 255 and fits. */
    CHECK(!TakeValue(&line, "%f", small) && TakeValue(&line, "%f", level) && TakeValue(&line, "%f", small) && small == 255);
    /* 1e300 is too large for single, but not for level. 1e400 is too large for both. */
    CHECK(!TakeValue(&line, "%f", single) && TakeValue(&line, "%f", level) && level == 1e300 && !TakeValue(&line, "%f", level));
    SetText(&line, "-5 -0 FFFFFFFB");
    /* Each of the four calls meets the same -5, which no unsigned number can hold. */
    CHECK(!TakeValue(&line, "%d", small) && !TakeValue(&line, "%d", whole) && !TakeValue(&line, "%d", large) && !TakeValue(&line, "%f", large));
    /* -0 is 0 and fits an unsigned number. FFFFFFFB has the 32 bits of -5. */
    CHECK(TakeValue(&line, "%d", sent) && sent == -5 && TakeValue(&line, "%d", whole) && whole == 0 && TakeValue(&line, "%x", sent) && sent == -5);
    /* This is 2 to the power of 53, plus 1, which a double can't hold. The point behind it belongs
       to the format and must not lead to a reading as a fraction. */
    SetText(&line, "9007199254740993.");
    CHECK(TakeValue(&line, "%d.", large) && large == 9007199254740993ull);
    SetText(&line, "-inf");
    CHECK(TakeValue(&line, "%f", single) && single < -1e38f);
}

/* Devices send the largest number of 64 bits for "no value". The last one here ends with the bits of the largest I8. */
static void TakeNoLargeNumbers(void)
{
    /* The last number is 2 to the power of 64, less 129, so its lowest byte is 127. */
    const struct { const char *text, *format; } cases[] = {
        {"18446744073709551615", "%d"}, {"18446744073709551615", "%u"}, {"FFFFFFFFFFFFFFFF", "%x"}, {"18446744073709551615", "%f"}, {"18446744073709551487", "%d"}};
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, cases[i].text);
        /* A failed call leaves the text, so all five variables try the same number. */
        if (!CHECK(!TakeValue(&line, cases[i].format, small) && !TakeValue(&line, cases[i].format, tiny) && !TakeValue(&line, cases[i].format, port) &&
                   !TakeValue(&line, cases[i].format, whole) && !TakeValue(&line, cases[i].format, sent)))
            AddText(&found, cases[i].text);
    }
}

static void AddBackslashes(void)
{
    place = 5;
    SetText(&line, "");
    /* The format keeps its backslashes: \d and \41 come out as they stand, and only %d is
       replaced. */
    CHECK(!AddValue(&line, "C:\\data\\%d.txt\\41\\", place) && IsText(line, "C:\\data\\5.txt\\41\\"));
    SetText(&line, "");
    CHECK(!AddValue(&line, "\\%<\\>T", moment) && IsText(line, "\\\\"));
}

/* A text may be shorter than its buffer: the rest doesn't belong to it. */
static void UseStrings(void)
{
    SetText(&word, "/c/tabulates-and-more.txt");
    SetText(&word, "/c/tabulates.txt");
    SetPath(&file, word);
    SetText(&line, word);
    AddText(&line, line);
    /* The text is added to itself, so its source may move or grow while it is copied. It has to be
       there exactly twice. */
    CHECK(IsText(line, "/c/tabulates.txt/c/tabulates.txt"));
    CHECK(!WriteText(file, word) && !ReadText(file, line) && IsText(line, "/c/tabulates.txt"));
}

/* Functions of C find the end of a text by the 0 behind it. A text that was shortened stands before the rest of the former one. */
static int Length(const char* text)
{
    int length = 0;
    while (text[length])
        length++;
    return length;
}
static void ReadByFunctionsOfC(void)
{
    SetText(&line, "level;2500;8500");
    place = 6;
    /* Place 6 lies behind "level;", so word gets "2500". It ends there for C as well, although
       more was in the text. */
    CHECK(TakeValueAt(line, &place, "%[^;];", word) && Length(CText(word)) == 4);
    CHECK(TakeValue(&line, "%s;", word) && TakeValue(&line, "%d;", sent));
    const char* const letters = (*line)->str;
    /* Two columns were taken from the front, and "8500" is left. The letters now end behind these
       four, not where the former 15 did. */
    CHECK(Length(letters) == 4);
    place = 1;
    /* Takes "50" out of "8500" into the same text. letters was fetched before, so the shorter text
       has to stand at the same address. */
    CHECK(!TakeBytesAt(line, &place, 2, &line) && Length(letters) == 2);
    (*line)->cnt = 1;  /* as a library may do */
    /* The count was changed directly, so CText itself has to put the 0 behind the first letter.
       For a null text it gives an empty one. */
    CHECK(Length(CText(line)) == 1 && !Length(CText(0)));
    /* The length is chosen so that the 0 needs memory beyond the letters. */
    SetText(&line, "It fills its memory: 32 letters.");
    CHECK(Length(CText(line)) == TextLength(line));
}

static void SetPartsOfTheSameText(void)
{
    SetText(&line, "  1500");
    /* The source lies within the target, two letters behind its start, so the text must not be
       overwritten before it is read. */
    CHECK(IsText(SetText(&line, CText(line) + 2), "1500") && IsText(SetText(&line, line), "1500"));
    ((char*)CText(line))[2] = 0;
    /* The 0 written at 2 ends "1500" behind "15" for C, whatever the count says. Behind it nothing
       is left, so the last text is empty. */
    CHECK(IsText(SetText(&line, CText(line)), "15") && IsText(SetText(&line, CText(line) + 2), ""));
}

/* Spreadsheets save it, and it isn't part of the first value. */
static void ReadBehindAByteOrderMark(void)
{
    /* The literal is split because the digits of 21.5 would otherwise be read as part of the hex
       number \xBF. */
    SetText(&word, "\xEF\xBB\xBF" "21.5;3\r\n\xEF\xBB\xBF");
    /* Only a mark at the very beginning is dropped. The one in the second line stays, and \r\n
       becomes \n. */
    CHECK(!WriteText(file, word) && !ReadText(file, line) && IsText(line, "21.5;3\n\xEF\xBB\xBF"));
    CHECK(!ReadLines(file, lines) && (*lines)->size[0] == 2 && IsText((*lines)->items[0], "21.5;3"));
    /* Six letters, one line end and the three bytes of the second mark make 10. */
    CHECK(!ReadText(file, bytes) && (*bytes)->size[0] == 10 && (*bytes)->items[0] == '2');
    /* ReadBytes changes nothing: the mark and the \r are still there. */
    CHECK(!ReadBytes(file, line) && !LHStrCmp(line, word));
    SetText(&word, "");
    CHECK(!WriteText(file, word) && !ReadText(file, line) && !TextLength(line));
    /* The former array had two lines. An empty file has to leave neither its size nor its first
       line. */
    CHECK(!ReadLines(file, lines) && !(*lines)->size[0] && !(*lines)->items[0]);
    SetPath(&file, "/c/none.txt");
    /* A missing file is an error, but lines is an empty array all the same. */
    CHECK(ReadLines(file, lines) && !(*lines)->size[0]);
}

/* Uses the formats that Print has, and flags of the engine's. */
static void WriteNumbers(void)
{
    /* The flags work together with a width: %-6g fills "1.5" up to six characters before the x.
       %^.1e writes the exponent without a leading zero. */
    const struct { const char *format, *text; } cases[] = {{"%f", "1.500000"}, {"%g", "1.5"}, {"%8.2f;", "    1.50;"}, {"%-6gx%%", "1.5   x%"}, {"%,;%.2f", "1,50"}, {"%G", "1.5"}, {"%^.1e", "1.5E+0"}, {"%_2g", "1.5"}};
    level = 1.5;
    for (int i = 0; i < COUNT_OF(cases); i++) {
        SetText(&line, "");
        CHECK(!AddValue(&line, cases[i].format, level) && IsText(line, cases[i].text));
    }
    sent = 42;
    SetText(&line, "");
    AddValue(&line, "%lld", sent);
    AddValue(&line, " %i", sent);
    AddValue(&line, " %hhu", sent);
    /* A time of 0 is the first day of 1904. */
    moment = (struct TimeStamp){0};
    AddValue(&line, " %^<%Y-%j>T", moment);
    CHECK(IsText(line, "42 42 42 1904-001"));
}

static void KeepTheBest(void)
{
    now.height = 9;
    SetText(&now.name, "Monday");
    /* The name has to be copied with the cluster. If heard only took its handle, the next SetText
       on now.name would change both. */
    CopyValue(heard, now);
    now.height = 3;
    SetText(&now.name, "Friday");
    CHECK(heard.height == 9 && IsText(heard.name, "Monday"));
}

/* An array without elements also has its sizes. */
static void EmptyArrays(void)
{
    /* Goes to size 0 once from 0 and once from 2, so arrays that never had an element are covered
       as well as those that lose theirs. */
    for (int before = 0; before < 3; before += 2) {
        CHECK(!ResizeArray(&table, before, before) && !ResizeArray(&table, 0, 0) && table && !(*table)->size[0] && !(*table)->size[1]);
        CHECK(!ResizeArray(&readings, before) && !ResizeArray(&readings, 0) && readings && !(*readings)->size[0]);
    }
    /* The array had two elements before. The one that comes back has to be empty, without a name
       from earlier. */
    CHECK(!ResizeArray(&readings, 1) && (*readings)->size[0] == 1 && !(*readings)->items[0].name);
}

/* From a queue that is gone, and into one that was never made. */
static ResumePoint NothingWent(struct QElement* element)
{
    CHECK(QueueTimeIsUp(0) && !HadNoMemory(0) && level == 21.5);
    /* The last calls with this record are done, since those on the missing queues pass 0 instead. */
    DisposeQueueWait(Sender());
    return ChecksAreDone();
}
static ResumePoint NothingCame(struct QElement* element)
{
    CHECK(QueueTimeIsUp(0) && !HadNoMemory(0) && sent == 42);
    /* place counts down from 3, so with the call in End there are three attempts to take from the
       queue that is gone. None of them may wait, although they allow it for ever. The last step
       then tries to send. */
    return --place ? Dequeue(levels, &level, kForEver, 0, NothingCame) : Enqueue(never, &level, kForEver, 0, NothingWent, NothingWent);
}

static ResumePoint End(struct QElement* element)
{
    CHECK(level == 21.5);
    KeepTheBest();
    EmptyArrays();
    WriteNumbers();
    TakeColumns();
    TakeTheLastColumn();
    TakeTypedColumns();
    MissValuesInALongText();
    TakeColumnsThatMayBeEmpty();
    RemoveQuotes();
    TakeWords();
    TakeEmptyWords();
    TakeByEachPart();
    TakeWholeTexts();
    TakeByNames();
    TakeOnlyWhatFits();
    TakeNoLargeNumbers();
    AddBackslashes();
    UseStrings();
    ReadByFunctionsOfC();
    SetPartsOfTheSameText();
    ReadBehindAByteOrderMark();
    /* The checks above have changed these values. They are set again so that NothingCame and
       NothingWent can see that no queue writes to them. */
    sent = 42;
    level = 21.5;
    place = 3;
    /* Nobody has taken the level of SendLevel, so the queue goes with an element in it. */
    DisposeQueue(levels);
    return Dequeue(levels, &level, kForEver, 0, NothingCame);
}
static ResumePoint SendLevel(struct QElement* element)
{
    level = 21.5;
    return Enqueue(levels, &level, kForEver, Sender(), End, End);
}
/* The record of the wait was made for senders. */
static ResumePoint NothingIsLeft(struct QElement* element)
{
    /* The time ran out, so heard still has to hold the fifth cluster, with the number -5. */
    CHECK(QueueTimeIsUp(Sender()) && heard.number == -5);
    return SendLevel;
}

/* The queue returns older records for use. */
static ResumePoint Send(struct QElement* element);
static ResumePoint Heard(struct QElement* element)
{
    CHECK(heard.height == sent && heard.number == -sent && IsText(heard.name, "a name"));
    /* After five rounds the queue is empty. Here the wait has a limit, as nobody would ever send
       again. */
    return sent < 5 && !IsStopped() ? Send : Dequeue(queue, &heard, 1, Sender(), NothingIsLeft);
}
static ResumePoint Sent(struct QElement* element)
{
    /* The queue takes over the name, so now has none afterwards, while its plain numbers stay.
       Send therefore has to set a new name in each round. */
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
    /* There is room for two clusters, fewer than the five that are sent, so the queue has to use
       its places again. */
    queue = NewQueue(TypeOf_now, 2);
    levels = NewQueue(TypeOf_level, 2);
    /* The same record serves all waits on both queues, for sending as well as for receiving, one
       at a time. */
    sender = (unsigned)NewQueueWait(QueueWasFull);
    return Send(element);
}
