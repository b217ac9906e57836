#include "Checks.h"
#include "sessions.h"

enum { kBadArgument = 1, kAsTheClassSays = 0, kNever = -1 };

static unsigned SessionOf(unsigned refnum)
{
    unsigned session = 7;
    int hasId = 7;
    CHECK(!GMCookieToSesn((void*)refnum, &session, &hasId) && hasId == (session != 0));
    return session;
}

ResumePoint Main(struct QElement* element)
{
    int hasId = 7;
    struct { const char* className; unsigned index, lastIndex; unsigned char isProxied; } about = {0, 7, 7, 7};
    tag = twin = 0;
    SetText(&word, "pump");
    CHECK(!GMRegisterSesn(&word, 177, &tag, &tag, MAP, TypeOf_tag, kNever) && tag && SessionOf(tag) == 177);
    CHECK(!GMRegisterSesn(&word, 178, &twin, &twin, MAP, TypeOf_tag, kNever) && twin == tag && SessionOf(tag) == 178);
    CHECK(!GMCookieAndClassToSesnExt((void*)tag, 0, &opening, &about, &hasId) && opening == 178 && !about.index && !about.lastIndex && !about.isProxied);
    CHECK(GMCookieAndClassToSesnExt((void*)tag, 0, &opening, 0, &hasId) == kBadArgument && GMCookieToSesn((void*)tag, 0, 0) == kBadArgument);

    CHECK(!InitArray(MAP, TypeOf_tag, &tag, &tags, 1, (int[]){2}));
    CHECK(CpyCvtUDRefnumArrayToSessionArrayDSTM(MAP, TypeOf_tags, &tags, &opened) == kBadArgument);  /* these are converted to names only */
    CHECK(!NewUniquifiedRefObj(&twin) && twin != tag && !SessionOf(twin));
    CHECK(!GMRegisterSesn(0, 179, &twin, &twin, MAP, TypeOf_tag, kNever) && SessionOf(twin) == 179 && SessionOf(tag) == 178);

    CHECK(!GMDisposeSesnPrivate(&tag) && !SessionOf(tag) && !GMDisposeSesnInternal(&twin) && !SessionOf(twin));
    FreeValue(TypeOf_tags, &tags, sizeof tags);
    return ChecksAreDone();
}
