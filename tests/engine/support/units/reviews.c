#include "reviews.h"
#include "Records.h"

enum { kOpenExisting = 4, kAllGroups = -1 };

#define READ(data, its, offset)                                                                                                 \
    VNTFileRead(refnum, &data, MAP, TypeOf_##data, &group, SetText(&channel, its) ? &channel : 0, 0, TypeOf_channel, 0, offset, 0, &isEnd)

static int Review(void)
{
    unsigned char isEnd = 0;
    const unsigned long long one = 1;
    SetText(&group, "Engine");
    CHECK(!READ(speeds, "speed", 0) && isEnd);
    CHECK((*speeds)->size[0] == 3 && (*speeds)->items[2] == 3.25);
    CHECK(!READ(rounded, "speed", &one) && (*rounded)->size[0] == 2 && (*rounded)->items[1] == 3);
    CHECK(!READ(words, "word", 0) && (*words)->size[0] == 1 && (*(*words)->items[0])->str[3] == 't');
    CHECK(!READ(times, "time", 0) && (*times)->size[0] == 1 && (*times)->items[0].seconds == 3000000000);
    CHECK(!READ(wave, "wave", &one) && (*wave.y)->size[0] == 1 && (*wave.y)->items[0] == -1);
    CHECK(wave.dt == 0.5 && wave.t0.seconds == 3000000000 && wave.t0.fraction >> 63);
    CHECK(!JqVariantGetAttribute(&wave.attributes, SetText(&channel, "gain"), &factor, MAP, TypeOf_factor, 0) && factor == 1.25);
    CHECK(!VNTFileGetProperties(refnum, &group, &channel, &isEnd, &factor, SetText(&channel, "wave"), MAP, TypeOf_factor) && isEnd && factor == 7);
    SetText(&group, "Valves");
    CHECK(!VNTFileRead(refnum, &lines, MAP, TypeOf_lines, &group, 0, 0, TypeOf_channel, 0, 0, 0, 0));
    CHECK((*lines.data)->size[0] == 2 && (*lines.data)->size[1] == 3 && (*lines.data)->items[1] == 1 && (*lines.data)->items[5] == 1);
    return 0;
}

static int Work(void)
{
    CHECK(!FStringToPath(Get_place(), &file) && !VNTFileDefragment(file));
    CHECK(!VNTFileOpen(file, &refnum, kOpenExisting, 0, 0, 1));
    CHECK(!VNTFileListContents(refnum, (struct LStr**)kAllGroups, &names, 0) && names);
    Set_groups((*names)->size[0]);
    const int line = Review();
    CHECK(!VNTFileClose(refnum));
    return line;
}

ResumePoint Main(struct QElement* element)
{
    Set_failed(Work());
    return RunIsDone();
}
