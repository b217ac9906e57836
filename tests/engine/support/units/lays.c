/*
 * Writes a small file of measured values and reads it back, checking the results and some expected
 * errors on the way. Write has to come first: Read needs its file and the group name it leaves
 * behind.
 */
#include "Checks.h"
#include "lays.h"

enum { kOpenToRead = 4, kReplace = 0, kFromStart = 0, kGone = -2501, kNotAsync = -2545, kNoSuchChannel = -2532 };

static void Write(void)
{
    CHECK(!VNTAdvFileOpen(file, &refnum, kReplace, 0) && refnum);
    SetText(&group, "Pumps");
    SetText(&channel, "speed");
    CHECK(!InitArray(MAP, TypeOf_channel, &channel, &channels, 1, (int[]){1}));
    CHECK(!VNTSetChannelInfo(refnum, group, &channels, TypeOf_channels, MAP, TypeOf_real, 3, 0));
    CHECK(!VNTReserveFileSpace(refnum, 3, 1, MAP, TypeOf_real));
    real = 1.5;
    /* Makes three values of 1.5, of which the last becomes -2. */
    CHECK(!InitArray(MAP, TypeOf_real, &real, &sent, 1, (int[]){3}));
    (*sent)->items[2] = -2;
    CHECK(!VNTAdvFileSyncWrite(refnum, &sent, MAP, TypeOf_sent));
    const unsigned long long one = 1;
    /* Moves back to position 1, so the single 4 written next replaces the second value: the file
       then holds 1.5, 4 and -2. */
    CHECK(!VNTSetNextWritePos(refnum, &one, kFromStart, channel, group));
    (*sent)->size[0] = 1;
    (*sent)->items[0] = 4;
    CHECK(!VNTAdvFileSyncWrite(refnum, &sent, MAP, TypeOf_sent));
    CHECK(VNTAdvFileAsyncWrite(refnum) == kNotAsync && !VNTConfigAsyncWriteOperations() && !VNTGetAsynchronousWriteStatus());
    const double seconds = 2.5;
    /* Closing the same refnum again must fail. */
    CHECK(!VNTAdvFileClose(refnum, &seconds, 0) && VNTAdvFileClose(refnum, 0, 0) == kGone);
}

static void Read(void)
{
    const unsigned long long first = 0, two = 2;
    /* Neither answer expected below, so a read that doesn't set it is noticed. */
    unsigned char isEnd = 7;
    CHECK(!VNTAdvFileOpen(file, &refnum, kOpenToRead, 0) && !VNTRefNumToPath(refnum, &result) && !FPathCmpLexical(result, file));
    SetText(&channel, "none");
    CHECK(VNTSetNextReadPos(refnum, &first, kFromStart, channel, group) == kNoSuchChannel);
    SetText(&channel, "speed");
    CHECK(!VNTSetNextReadPos(refnum, &first, kFromStart, channel, group));
    /* Two of the three values are read, so the end isn't reached yet. The next read has no count
       and takes the one left. */
    CHECK(!VNTAdvFileSyncRead(refnum, &got, MAP, TypeOf_got, &isEnd, &two) && !isEnd && HAS_REALS(got, (2), 1.5, 4));
    CHECK(!VNTAdvFileSyncRead(refnum, &got, MAP, TypeOf_got, &isEnd, 0) && isEnd == 1 && HAS_REALS(got, (1), -2));
    CHECK(!VNTConfigAsyncReadOperations() && !VNTStartAsyncRead() && !VNTStopAsyncRead() && !VNTGetAsynchronousReadStatus() && !VNTAdvFileAsyncRead());
    /* the end of the run closes it */
}

ResumePoint Main(struct QElement* element)
{
    SetPath(&file, "/c/lays.vnt");
    Write();
    Read();
    return ChecksAreDone();
}
