/*
 * Registers a class named Variable with the runtime, opens a session of it on a tag reference and
 * checks what is then accepted or refused. Main has to register before Open, and Open has to run
 * before the array is built, because it fills last. last and tag outlive the call of Open.
 */
#include "Checks.h"
#include "enrols.h"
#include "Classes.h"

enum { kBadArgument = 1, kNoClass = 1113, kOpened = 77, kLongWord = 3 };

static const char kKind[] = "Variable";

static void Describe(struct Class* cls)
{
    static const char kMarks[2], kLibrary[] = "sessions.out", kOpen[] = "SesnOpen", kClose[] = "SesnClose", kNone[] = "";
    /* Zeroed first, so that fields nobody sets stay zero. */
    memset(cls, 0, sizeof *cls);
    DescribeClass(cls, kMarks, kKind, kKind, kLibrary, kNone, kClose, kNone);
    cls->open = FROM(cls, kOpen);
}

static void Open(void)
{
    unsigned refnum = 0, session = 0, same = 0, pair[2] = {7, 7};
    int hasId = 0;
    SetText(&word, "tank");
    CHECK(!FindRefObj(*word, &refnum, MAP, TypeOf_tag) && refnum);
    CHECK(!GMOpenSesn(kKind, kKind, kClassKind, &refnum, MAP, TypeOf_tag, 1) && !GMCookieToSesn((void*)refnum, &session, &hasId));
    CHECK(hasId && session > last);  /* the session of the run before was closed */
    /* Opening the same refnum again must find the session that is already open, so the number read
       back equals session. pair starts at 7 to show that the call clears it. */
    CHECK(!GMOpenSesn(kKind, kKind, kClassKind, &refnum, MAP, TypeOf_tag, 1));
    CHECK(!GMCookieAndClassToSesnExt2((void*)refnum, 0, &same, 0, pair, &hasId) && same == session && !pair[0] && !pair[1]);
    CHECK(!GMRegisterCleanupForCleanOnIdleWithKQ((void*)refnum));
    /* Kept for the next run, whose session number must be higher. */
    last = session;
    tag = refnum;
}

ResumePoint Main(struct QElement* element)
{
    struct { unsigned type, isByPointer; const char* name; } param = {kLongWord, 0, "level"};
    struct Class cls;
    void* object = 0;
    Describe(&cls);
    CHECK(!GMRegisterRCGenSessionInfoViaClassDef(&cls));
    Open();
    CHECK(!GMAddRCGenEventInfo(kClassKind, kKind, kKind, 1, &param, 0, kOpened));
    /* No class None was registered, hence kNoClass, although the same call succeeds for Variable. */
    CHECK(GMAddRCGenEventInfo(kClassKind, kKind, "None", 1, &param, 0, kOpened) == kNoClass);
    CHECK(GetVariableObjRef(&object, MAP, TypeOf_tag) == kBadArgument && !object);
    CHECK(!InitArray(MAP, TypeOf_last, &last, &opened, 1, (int[]){2}));
    CHECK(CpyCvtSessionArrayToUDRefnumArrayDSTM(MAP, TypeOf_tags, &opened, &tags) == kBadArgument);  /* these are converted to names only */
    return ChecksAreDone();
}
