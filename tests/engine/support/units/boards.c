#include "boards.h"
#include "Instruments.h"

typedef unsigned short Word;
struct Status { int error; unsigned own4, count, own12[5], longCount, own36[2]; Word status; };

void RT_ROUTINE(6, 0)(String, unsigned* board, Word* address, unsigned* error);
void RT_ROUTINE(6, 1)(String, unsigned* board, unsigned* command, Word* address, unsigned* value, const char** data, unsigned* length, unsigned* error);
int RT_ROUTINE(6, 2)(int board, struct QElement*, int fn);
int RT_ROUTINE(6, 3)(int, int address, int, int, int, void* bits, struct Status*);
int RT_ROUTINE(6, 4)(int, int address, void* text, int, int, int, void* bits, struct Status*);
int RT_ROUTINE(6, 5)(int, int address, void* bits, struct Status*);
int RT_ROUTINE(6, 6)(int, int address, void* bits, struct Status*);
int RT_ROUTINE(6, 7)(int, int address, Word* reached, int, int, void* bits, struct Status*);
int RT_ROUTINE(6, 8)(int, void* bits, struct Status*);
int RT_ROUTINE(6, 9)(int, int address, Word* answer, void* bits, struct Status*);
int RT_ROUTINE(6, 10)(int, int, int address, int, void* text, void* bits, struct Status*);
int RT_ROUTINE(6, 11)(int, int, int, struct Status*);
int RT_ROUTINE(6, 12)(int, void* bits, int, struct Status*);
int RT_ROUTINE(6, 13)(int, void* bits, struct Status*);
int RT_ROUTINE(6, 14)(unsigned primary, unsigned secondary, Word* address);
unsigned RT_ROUTINE(6, 15)(unsigned milliseconds);
int RT_ROUTINE(1, 19)(unsigned cookie, const char* binding, unsigned attribute, unsigned* value);
int RT_ROUTINE(1, 20)(unsigned cookie, const char* binding, unsigned attribute, unsigned* value);

#define CHECK(condition) if (!(condition)) return __LINE__
/* Each call fills the record anew. */
#define CHECK_FAILS(call) record.error = 0; CHECK(!(call) && record.error == 11 && record.status == 0x8000)

static int Texts(void)
{
    unsigned board = 0, command = 0, value = 0, length = 1, error = 1;
    Word address = 0;
    const char* data = 0;
    RT_ROUTINE(6, 0)(Get_address(), &board, &address, &error);
    CHECK(!error && board == 3 && address == 0x6705);
    RT_ROUTINE(6, 1)(Get_order(), &board, &command, &address, &value, &data, &length, &error);
    CHECK(!error && board == 3 && command == 9 && address == 0x6705 && value == 'A' && !length);
    CHECK(!RT_ROUTINE(6, 14)(5, 7, &address) && address == 0x6705);
    CHECK(RT_ROUTINE(6, 15)(~0u) == 10000);
    return 0;
}

static int Calls(void)
{
    struct Status record;
    Word word = 0;
    CHECK(RT_ROUTINE(6, 2)(3, gElement, kAcquire) == kGranted);
    CHECK_FAILS(RT_ROUTINE(6, 3)(0, 5, 0, 0, 0, &allBits, &record));
    CHECK((*allBits)->size[0] == 16 && (*allBits)->items[15]);
    CHECK_FAILS(RT_ROUTINE(6, 4)(0, 5, &readText, 0, 0, 0, &allBits, &record));
    CHECK_FAILS(RT_ROUTINE(6, 5)(0, 5, &allBits, &record));
    CHECK_FAILS(RT_ROUTINE(6, 6)(0, 5, &allBits, &record));
    CHECK_FAILS(RT_ROUTINE(6, 7)(0, 5, &word, 0, 0, &allBits, &record));
    CHECK_FAILS(RT_ROUTINE(6, 8)(0, &allBits, &record));
    CHECK_FAILS(RT_ROUTINE(6, 9)(0, 5, &word, &allBits, &record));
    CHECK_FAILS(RT_ROUTINE(6, 10)(0, 0, 5, 0, &readText, &allBits, &record));
    CHECK_FAILS(RT_ROUTINE(6, 11)(0, 0, 0, &record));
    CHECK_FAILS(RT_ROUTINE(6, 12)(0, &allBits, 0, &record));
    CHECK_FAILS(RT_ROUTINE(6, 13)(0, &allBits, &record));
    CHECK(RT_ROUTINE(6, 2)(3, gElement, kRelease) != -1);
    return 0;
}

static int Images(void)
{
    static const char binding[] = "images\0camera.out\0CameraGet\0CameraSet";
    unsigned value = 30;
    CHECK(!RT_ROUTINE(1, 20)(Get_camera(), binding, 2, &value));
    CHECK(!RT_ROUTINE(1, 19)(Get_camera(), binding, 2, &value) && value == 37);
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    int line = Texts();
    if (!line)
        line = Calls();
    Set_failed(line ? line : Images());
    return RunIsDone();
}
