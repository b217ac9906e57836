/*
 * Makes sample measurements of several types and writes them to two files. Measure builds the
 * data, WriteRaw stores the speeds in the first file, and Work then writes all of it to the second
 * in two groups. These steps share refnum, file, group and channel, so their order matters.
 */
#include "measures.h"
#include "Records.h"

/* Sets channel to the name as a side effect, which later calls rely on, and writes into the
   current group. */
#define WRITE(data, its) VNTFileWrite(refnum, &data, MAP, TypeOf_##data, SetText(&channel, its) ? &channel : 0, 0, TypeOf_channel, &group, 0)

/* Frees the data that the last run has measured. */
#define FORGET(data) (FreeValue(TypeOf_##data, &data, sizeof data), memset(&data, 0, sizeof data))

static int Measure(void)
{
    /* Has to come before the new handles are made, which would otherwise take the place of the old
       ones and leave them allocated. */
    FORGET(speeds), FORGET(times), FORGET(words), FORGET(wave), FORGET(lines);
    /* The count takes 8 bytes here, so that the doubles behind it are aligned: 8 + 3 * 8 = 32. */
    speeds = (struct DBLArray**)DSNewHClr(8 + 3 * 8);
    times = (struct TimeStampArray**)DSNewHClr(8 + 16);
    words = (struct StringArray**)DSNewHClr(4 + 4);
    CHECK(speeds && times && words);
    (*speeds)->size[0] = 3, (*times)->size[0] = (*words)->size[0] = 1;
    for (int i = 0; i < 3; i++)
        (*speeds)->items[i] = i + 1.25;
    (*times)->items[0].seconds = 3000000000;
    CHECK(SetText(&(*words)->items[0], "fast"));

    wave.t0.seconds = 3000000000, wave.dt = 0.5;
    wave.y = (struct DBLArray**)DSNewHClr(8 + 2 * 8);
    CHECK(wave.y);
    (*wave.y)->size[0] = 2, (*wave.y)->items[1] = -1;
    /* The attribute is the first speed, 1.25. */
    CHECK(!JqVariantSetAttribute(&wave.attributes, SetText(&channel, "gain"), &(*speeds)->items[0], MAP, TypeOf_factor, 0));

    factor = 7;
    /* Two sizes of 4 bytes, then 2 rows of 3 bytes. Items 1 and 5 are row 0, column 1 and row 1,
       column 2. */
    lines.data = (struct U8Array2**)DSNewHClr(8 + 2 * 3);
    CHECK(lines.data);
    (*lines.data)->size[0] = 2, (*lines.data)->size[1] = 3;
    (*lines.data)->items[1] = (*lines.data)->items[5] = 1;
    return 0;
}

/* Writes another file, which the program lays out itself. */
static int WriteRaw(void)
{
    CHECK(!FStringToPath(Get_raw(), &file));
    CHECK(!VNTAdvFileOpen(file, &refnum, 0, 0));
    CHECK(!VNTSetChannelInfo(refnum, group, SetText(&channel, "raw") ? &channel : 0, TypeOf_channel, MAP, TypeOf_factor, 3, 0));
    CHECK(!VNTReserveFileSpace(refnum, (*speeds)->size[0], 1, MAP, TypeOf_factor));
    CHECK(!VNTAdvFileSyncWrite(refnum, &speeds, MAP, TypeOf_speeds));
    return VNTAdvFileClose(refnum, 0, 0);
}

static int Work(void)
{
    int line = Measure();
    /* Skips the raw file if measuring has failed, and keeps that result. */
    line = line ? line : WriteRaw();
    CHECK(!line);
    CHECK(!FStringToPath(Get_place(), &file));
    CHECK(!VNTFileOpen(file, &refnum, 0, 0, 0, 1));
    SetText(&group, "Engine");
    CHECK(!WRITE(speeds, "speed"));
    CHECK(!WRITE(words, "word"));
    CHECK(!WRITE(times, "time"));
    CHECK(!WRITE(wave, "wave"));
    /* Here channel still holds "wave" from the write above, and serves both as the channel and as
       the name of the property, whose value is 7. */
    CHECK(!VNTFileSetProperties(refnum, group, channel, 0, 0, &channel, &factor, MAP, TypeOf_factor, TypeOf_channel));
    SetText(&group, "Valves");
    /* No channel name is given for the lines, just the group. */
    CHECK(!VNTFileWrite(refnum, &lines, MAP, TypeOf_lines, 0, 0, TypeOf_channel, &group, 0));
    unsigned long long itsFile = 0, itsGroup = 0;
    CHECK(!VNTFileFlush(refnum) && !VNTFileRefnumToFileID(refnum, group, 0, &itsFile, &itsGroup) && itsGroup != 0xFFFFFFFF);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    /* This is 0 if Work got to its end. */
    Set_failed(Work());
    return RunIsDone();
}
