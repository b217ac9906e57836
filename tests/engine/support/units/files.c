#include "files.h"

enum { kOpen = 0, kCreate = 2, kReplaceOrCreate = 4, kEndOfFile = 4, kNoFile = 7, kNoRefnum = 1 };

int RT_ROUTINE(13, 7)(struct LStr** text, struct PathRef** path);
int RT_ROUTINE(12, 2)(struct PathRef* base, struct LStr** name, DSTM*, int type, struct PathRef* result);
int RT_ROUTINE(12, 3)(unsigned number);
int RT_ROUTINE(12, 5)(unsigned number, DSTM*, int type, int mode, int set, int* size, long long*);
int RT_ROUTINE(12, 10)(struct PathRef*, int operation, int access, int deny, DSTM*, int type, unsigned* opened, int convert, struct DSHeader*);
int RT_ROUTINE(12, 14)(unsigned number, DSTM*, int type, int mode, const long long* offset, long long* position, int report);
int RT_ROUTINE(12, 19)(struct PathRef*, int operation, int access, unsigned* opened, int unbuffered);
int RT_ROUTINE(12, 21)(unsigned number, int* count, void* data, DSTM*, int type, int countType, int refnumType, int flags, struct DSHeader*);
int RT_ROUTINE(12, 25)(struct PathRef*);
int RT_ROUTINE(12, 29)(unsigned target, int isPath, const int* count, int byLines, int convert, void* data, DSTM*, int type, int countType,
                       unsigned* opened, struct DSHeader*);
int RT_ROUTINE(12, 31)(unsigned number, DSTM*, int refnumType, int type, const void* data);
int RT_ROUTINE(12, 32)(unsigned target, int isPath, const void* data, DSTM*, int type, unsigned* opened, int flags);
int RT_ROUTINE(24, 1)(struct LStr** a, struct LStr** b);

/* The line of the first step that went wrong, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__
#define MAP gDataSpace->typeMap

static int UseText(void)
{
    struct LStr** given = Get_text();
    const int all = -1;
    CHECK(RT_ROUTINE(12, 19)(file, kOpen, 0, &refnum, 0) == kNoFile && !refnum);
    CHECK(!RT_ROUTINE(12, 32)((unsigned)file, 1, &given, MAP, TypeOf_back, &refnum, 0));
    long long position = 0;
    CHECK(!RT_ROUTINE(12, 14)(refnum, MAP, TypeOf_refnum, 0, 0, &position, 1) && position == 3);
    static const struct { int mode, offset, error, place; } moves[] = {
        {0, 0, 0, 0}, {0, 3, 0, 3}, {0, 4, kEndOfFile, 3}, {1, -1, 0, 2}, {1, -9, kEndOfFile, 0}, {2, 1, 0, 1}, {0, 0, 0, 0}};
    for (unsigned i = 0; i < sizeof moves / sizeof moves[0]; i++) {
        const long long offset = moves[i].offset;
        CHECK(RT_ROUTINE(12, 14)(refnum, MAP, TypeOf_refnum, moves[i].mode, &offset, 0, 0) == moves[i].error);
        CHECK(!RT_ROUTINE(12, 14)(refnum, MAP, TypeOf_refnum, 0, 0, &position, 1) && position == moves[i].place);
    }
    CHECK(!RT_ROUTINE(12, 29)(refnum, 0, &all, 0, 0, &back, MAP, TypeOf_back, TypeOf_refnum, 0, gDataSpace));
    CHECK(!RT_ROUTINE(24, 1)(back, given));
    CHECK(!RT_ROUTINE(12, 3)(refnum) && RT_ROUTINE(12, 3)(refnum) == kNoRefnum);
    CHECK(RT_ROUTINE(12, 32)(refnum, 0, &given, MAP, TypeOf_back, 0, 0) == kNoRefnum);
    return 0;
}

static int UseDatalog(void)
{
    struct LStr** given = Get_text();
    int count = -1;
    CHECK(!RT_ROUTINE(12, 10)(file, kReplaceOrCreate, 0, 0, MAP, TypeOf_back, &log, 0, gDataSpace));
    for (int i = 0; i < 200; i++)
        CHECK(!RT_ROUTINE(12, 31)(log, MAP, TypeOf_log, TypeOf_back, &given));
    CHECK(!RT_ROUTINE(12, 5)(log, MAP, TypeOf_log, 0, 0, &count, 0) && count == 200);
    const long long last = 199, tooFar = 201;
    CHECK(RT_ROUTINE(12, 14)(log, MAP, TypeOf_log, 0, &tooFar, 0, 0) == kEndOfFile);
    CHECK(!RT_ROUTINE(12, 14)(log, MAP, TypeOf_log, 0, &last, 0, 0));
    CHECK(!RT_ROUTINE(12, 21)(log, 0, &back, MAP, TypeOf_back, TypeOf_refnum, TypeOf_log, 0, gDataSpace));
    CHECK(!RT_ROUTINE(24, 1)(back, given));
    CHECK(RT_ROUTINE(12, 21)(log, 0, &back, MAP, TypeOf_back, TypeOf_refnum, TypeOf_log, 0, gDataSpace) == kEndOfFile);
    const long long start = 0;
    count = -1;
    CHECK(!RT_ROUTINE(12, 14)(log, MAP, TypeOf_log, 0, &start, 0, 0));
    CHECK(!RT_ROUTINE(12, 21)(log, &count, &lines, MAP, TypeOf_lines, TypeOf_refnum, TypeOf_log, 0, gDataSpace) && count == 200);
    return 0;  /* the end of the run closes it */
}

static int Work(void)
{
    CHECK(!RT_ROUTINE(13, 7)(Get_place(), &folder));
    CHECK(!RT_ROUTINE(12, 25)(folder) && RT_ROUTINE(12, 25)(folder) == 10);
    CHECK(!RT_ROUTINE(12, 2)(folder, Get_name(), MAP, TypeOf_back, file));
    const int line = UseText();
    return line ? line : UseDatalog();
}

ResumePoint Main(struct QElement* element)
{
    Set_failed(Work());
    Set_left(log);
    return RunIsDone();
}
