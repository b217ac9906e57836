#include "measures.h"
#include "Records.h"

int RT_ROUTINE(1, 109)(struct JqVariant** variant, struct LStr** name, const void* datum, DSTM*, int type, unsigned char* replaced);

int RT_ROUTINE(46, 4)(unsigned number, struct LStr** itsGroup, struct LStr** itsChannel, struct LStr*** groupOut, struct LStr*** channelOut,
                      const void* properties, const void* values, DSTM*, int valuesType, int propertiesType);
int RT_ROUTINE(46, 11)(struct PathRef*, unsigned* opened, int operation, unsigned* zero);
int RT_ROUTINE(46, 12)(unsigned number, struct LStr** itsGroup, const void* channels, int channelsType, DSTM*, int type, unsigned count, int layout);
int RT_ROUTINE(46, 13)(unsigned number, unsigned long long count, int flag, DSTM*, int type);
int RT_ROUTINE(46, 16)(unsigned number, const void* data, DSTM*, int type);
int RT_ROUTINE(46, 22)(unsigned number, const double* seconds, int flag);

#define WRITE(data, its) RT_ROUTINE(46, 0)(refnum, &data, MAP, TypeOf_##data, SetText(&channel, its) ? &channel : 0, 0, TypeOf_channel, &group, 0)

static int Measure(void)
{
    speeds = (struct DBLArray**)RT_ROUTINE(17, 2)(8 + 3 * 8);
    times = (struct TimeStampArray**)RT_ROUTINE(17, 2)(8 + 16);
    words = (struct StringArray**)RT_ROUTINE(17, 2)(4 + 4);
    CHECK(speeds && times && words);
    (*speeds)->size[0] = 3, (*times)->size[0] = (*words)->size[0] = 1;
    for (int i = 0; i < 3; i++)
        (*speeds)->items[i] = i + 1.25;
    (*times)->items[0].seconds = 3000000000;
    CHECK(SetText(&(*words)->items[0], "fast"));

    wave.t0.seconds = 3000000000, wave.dt = 0.5;
    wave.y = (struct DBLArray**)RT_ROUTINE(17, 2)(8 + 2 * 8);
    CHECK(wave.y);
    (*wave.y)->size[0] = 2, (*wave.y)->items[1] = -1;
    CHECK(!RT_ROUTINE(1, 109)(&wave.attributes, SetText(&channel, "gain"), &(*speeds)->items[0], MAP, TypeOf_factor, 0));

    factor = 7;
    lines.data = (struct U8Array2**)RT_ROUTINE(17, 2)(8 + 2 * 3);
    CHECK(lines.data);
    (*lines.data)->size[0] = 2, (*lines.data)->size[1] = 3;
    (*lines.data)->items[1] = (*lines.data)->items[5] = 1;
    return 0;
}

/* Another file, which the program lays out itself. */
static int WriteRaw(void)
{
    CHECK(!RT_ROUTINE(13, 7)(Get_raw(), &file));
    CHECK(!RT_ROUTINE(46, 11)(file, &refnum, 0, 0));
    CHECK(!RT_ROUTINE(46, 12)(refnum, group, SetText(&channel, "raw") ? &channel : 0, TypeOf_channel, MAP, TypeOf_factor, 3, 0));
    CHECK(!RT_ROUTINE(46, 13)(refnum, (*speeds)->size[0], 1, MAP, TypeOf_factor));
    CHECK(!RT_ROUTINE(46, 16)(refnum, &speeds, MAP, TypeOf_speeds));
    return RT_ROUTINE(46, 22)(refnum, 0, 0);
}

static int Work(void)
{
    int line = Measure();
    line = line ? line : WriteRaw();
    CHECK(!line);
    CHECK(!RT_ROUTINE(13, 7)(Get_place(), &file));
    CHECK(!RT_ROUTINE(46, 2)(file, &refnum, 0, 0, 0, 1));
    SetText(&group, "Engine");
    CHECK(!WRITE(speeds, "speed"));
    CHECK(!WRITE(words, "word"));
    CHECK(!WRITE(times, "time"));
    CHECK(!WRITE(wave, "wave"));
    CHECK(!RT_ROUTINE(46, 4)(refnum, group, channel, 0, 0, &channel, &factor, MAP, TypeOf_factor, TypeOf_channel));
    SetText(&group, "Valves");
    CHECK(!RT_ROUTINE(46, 0)(refnum, &lines, MAP, TypeOf_lines, 0, 0, TypeOf_channel, &group, 0));
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    Set_failed(Work());
    return RunIsDone();
}
