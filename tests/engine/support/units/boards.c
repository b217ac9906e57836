/*
 * Checks the routines for instruments on a GPIB bus and for camera attributes. Texts, Calls and
 * Images each return 0 or the line of the first check that failed, and Main gives that line out as
 * failed. Calls needs board 3, which Main acquires before it, and Images runs only if all went
 * well until then.
 */
#include "boards.h"
#include "Instruments.h"

typedef unsigned short Word;
struct Status { int error; unsigned own4, count, own12[5], longCount, own36[2]; Word status; };

#define CHECK(condition) if (!(condition)) return __LINE__
/* Each call fills the record anew. */
#define CHECK_FAILS(call) record.error = 0; CHECK(!(call) && record.error == 11 && record.status == 0x8000)

static int Texts(void)
{
    unsigned board = 0, command = 0, value = 0, length = 1, error = 1;
    Word address = 0;
    const char* data = 0;
    ParseAddressString(Get_address(), &board, &address, &error);
    /* The low byte is the first address, 5, and the high byte is 0x60 + 7 for the second;
       MakeAddress below builds the same from 5 and 7. */
    CHECK(!error && board == 3 && address == 0x6705);
    ParseMiscString(Get_order(), &board, &command, &address, &value, &data, &length, &error);
    CHECK(!error && board == 3 && command == 9 && address == 0x6705 && value == 'A' && !length);
    CHECK(!MakeAddress(5, 7, &address) && address == 0x6705);
    CHECK(SetGPIBTimeout(~0u) == 10000);
    return 0;
}

static int Calls(void)
{
    struct Status record;
    Word word = 0;
    CHECK_FAILS(TradGPIBWrite(0, 5, 0, 0, 0, &allBits, &record));
    /* 0x8000 has only bit 15 set, which is the last of the sixteen elements. */
    CHECK((*allBits)->size[0] == 16 && (*allBits)->items[15]);
    CHECK_FAILS(TradGPIBRead(0, 5, &readText, 0, 0, 0, &allBits, &record));
    CHECK_FAILS(TradGPIBClr(0, 5, &allBits, &record));
    CHECK_FAILS(TradGPIBTrg(0, 5, &allBits, &record));
    CHECK_FAILS(TradGPIBWait(0, 5, &word, 0, 0, &allBits, &record));
    CHECK_FAILS(TradGPIBStatus(0, &allBits, &record));
    CHECK_FAILS(TradGPIBSPoll(0, 5, &word, &allBits, &record));
    CHECK_FAILS(TradGPIBMisc(0, 0, 5, 0, &readText, &allBits, &record));
    CHECK_FAILS(TradGPIBInit(0, 0, 0, &record));
    CHECK_FAILS(GPIB4882(0, &allBits, 0, &record));
    CHECK_FAILS(GPIB4882WaitSRQ(0, &allBits, &record));
    /* Gives back the board that Main acquired. */
    CHECK(GPIBUnitAccess(3, gElement, kRelease) != -1);
    return 0;
}

static int Images(void)
{
    static const char binding[] = "images\0camera.out\0CameraGet\0CameraSet";
    unsigned value = 30;
    CHECK(!OculSetAttribute(Get_camera(), binding, 2, &value));
    /* value held 30, so 37 must have come from the camera's routine. */
    CHECK(!OculGetAttribute(Get_camera(), binding, 2, &value) && value == 37);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    int line = Texts();
    if (!line) {
        gElement->resumePoint = Main;  /* another unit may have the board: then this one asks again */
        /* When queued, the unit leaves with 0 and later begins again at the top of Main, so Texts
           runs once more; the resume point must be set before asking. */
        if (GPIBUnitAccess(3, gElement, kAcquire) == kQueued)
            return 0;
        line = Calls();
    }
    Set_failed(line ? line : Images());
    return RunIsDone();
}
