/*
 * Tries the file primitives on a text file and then on a datalog, and reports the line of the
 * first failed step, or 0. Work builds the path in file, which UseText and UseDatalog both use;
 * the datalog replaces the text file and is opened only if the text part passed. The folder must
 * not exist beforehand, since its creation has to succeed.
 */
#include "files.h"

enum { kOpen = 0, kCreate = 2, kReplaceOrCreate = 4, kEndOfFile = 4, kNoFile = 7, kNoRefnum = 1 };

/* Functions that use this return the line of the first failed step, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__
#define MAP gDataSpace->typeMap

static int UseText(void)
{
    struct LStr** given = Get_text();
    const int all = -1;
    /* The folder is new, so there is no file to open, and refnum has to be cleared. */
    CHECK(FPOpenFilePrim(file, kOpen, 0, &refnum, 0) == kNoFile && !refnum);
    CHECK(!FPWriteText((unsigned)file, 1, &given, MAP, TypeOf_back, &refnum, 0));
    long long position = 0;
    CHECK(!FPSeek(refnum, MAP, TypeOf_refnum, 0, 0, &position, 1) && position == 3);
    /* Mode 0 counts from the start, 1 from the end and 2 from the current place. With the three
       bytes written above, -1 from the end gives 2, 4 from the start stops at 3 and -9 from the
       end stops at 0, the last two with an error. The final row rewinds for the read below. */
    static const struct { int mode, offset, error, place; } moves[] = {
        {0, 0, 0, 0}, {0, 3, 0, 3}, {0, 4, kEndOfFile, 3}, {1, -1, 0, 2}, {1, -9, kEndOfFile, 0}, {2, 1, 0, 1}, {0, 0, 0, 0}};
    for (unsigned i = 0; i < sizeof moves / sizeof moves[0]; i++) {
        const long long offset = moves[i].offset;
        CHECK(FPSeek(refnum, MAP, TypeOf_refnum, moves[i].mode, &offset, 0, 0) == moves[i].error);
        /* Without an offset the call moves nothing and just tells the place. */
        CHECK(!FPSeek(refnum, MAP, TypeOf_refnum, 0, 0, &position, 1) && position == moves[i].place);
    }
    CHECK(!FPReadText(refnum, 0, &all, 0, 0, &back, MAP, TypeOf_back, TypeOf_refnum, 0, gDataSpace));
    CHECK(!LHStrCmp(back, given));
    CHECK(!RTFPClose(refnum) && RTFPClose(refnum) == kNoRefnum);
    /* refnum is closed by now, so it is refused here as in the second close. */
    CHECK(FPWriteText(refnum, 0, &given, MAP, TypeOf_back, 0, 0) == kNoRefnum);
    return 0;
}

static int UseDatalog(void)
{
    struct LStr** given = Get_text();
    int count = -1;
    CHECK(!RTFPOpen(file, kReplaceOrCreate, 0, 0, MAP, TypeOf_back, &log, 0, gDataSpace));
    for (int i = 0; i < 200; i++)
        CHECK(!FPWriteDatalog(log, MAP, TypeOf_log, TypeOf_back, &given));
    CHECK(!FPEOF(log, MAP, TypeOf_log, 0, 0, &count, 0) && count == 200);
    /* Records count from 0: 199 is the last of 200, and 201 lies past the end. */
    const long long last = 199, tooFar = 201;
    CHECK(FPSeek(log, MAP, TypeOf_log, 0, &tooFar, 0, 0) == kEndOfFile);
    CHECK(!FPSeek(log, MAP, TypeOf_log, 0, &last, 0, 0));
    CHECK(!FPReadDatalog(log, 0, &back, MAP, TypeOf_back, TypeOf_refnum, TypeOf_log, 0, gDataSpace));
    CHECK(!LHStrCmp(back, given));
    /* The read before took the last record. */
    CHECK(FPReadDatalog(log, 0, &back, MAP, TypeOf_back, TypeOf_refnum, TypeOf_log, 0, gDataSpace) == kEndOfFile);
    const long long start = 0;
    /* -1 asks for the records up to the end; the call puts the number read in its place. */
    count = -1;
    CHECK(!FPSeek(log, MAP, TypeOf_log, 0, &start, 0, 0));
    CHECK(!FPReadDatalog(log, &count, &lines, MAP, TypeOf_lines, TypeOf_refnum, TypeOf_log, 0, gDataSpace) && count == 200);
    return 0;  /* the end of the run closes it */
}

static int Work(void)
{
    CHECK(!FStringToPath(Get_place(), &folder));
    /* The second creation finds the folder there and has to answer 10. */
    CHECK(!FPCreateFolder(folder) && FPCreateFolder(folder) == 10);
    CHECK(!FPBuildPath(folder, Get_name(), MAP, TypeOf_back, file));
    const int line = UseText();
    return line ? line : UseDatalog();
}

ResumePoint Main(struct QElement* element)
{
    Set_failed(Work());
    Set_left(log);
    return RunIsDone();
}
