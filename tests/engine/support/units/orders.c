#include "orders.h"
#include "Instruments.h"

int RT_ROUTINE(13, 7)(void* text, void** path);
int RT_ROUTINE(7, 4)(void* expression, void* names, unsigned* count, unsigned mode);
int RT_ROUTINE(7, 15)(unsigned refnum, unsigned short protocol, const DSTM*, int type);
int RT_ROUTINE(7, 17)(unsigned refnum, const DSTM*, int type);
int RT_ROUTINE(7, 38)(unsigned refnum, unsigned short mask, unsigned size, const DSTM*, int type);
int RT_ROUTINE(7, 39)(unsigned refnum, unsigned short mask, const DSTM*, int type);
int RT_ROUTINE(7, 42)(unsigned refnum, unsigned short mode, const DSTM*, int type);
int RT_ROUTINE(7, 43)(unsigned refnum, unsigned short mode, unsigned command, unsigned* response, const DSTM*, int type);
int RT_ROUTINE(7, 45)(unsigned refnum, short mode, unsigned statusId, const DSTM*, int type);
int RT_ROUTINE(7, 46)(unsigned refnum, unsigned short line, const DSTM*, int type);
int RT_ROUTINE(7, 47)(unsigned refnum, short source, short target, unsigned short mode, const DSTM*, int type);
int RT_ROUTINE(7, 48)(unsigned refnum, short source, short target, const DSTM*, int type);
int RT_ROUTINE(7, 49)(unsigned refnum, void* file, unsigned limit, unsigned* count, const DSTM*, int type);
int RT_ROUTINE(7, 50)(unsigned refnum, void* file, unsigned limit, unsigned* count, const DSTM*, int type);
int RT_ROUTINE(7, 51)(unsigned refnum, void* commands, unsigned* count, const DSTM*, int type);
int RT_ROUTINE(7, 52)(unsigned refnum, unsigned short mode, const DSTM*, int type);
int RT_ROUTINE(7, 53)(unsigned refnum, unsigned short primary, unsigned short secondary, const DSTM*, int type);
int RT_ROUTINE(7, 54)(unsigned refnum, const DSTM*, int type);
int RT_ROUTINE(7, 55)(unsigned refnum, unsigned* found, void* name, int* board, const DSTM*, int type);

#define TYPE gDataSpace->typeMap, TypeOf_device
#define CHECK(condition) if (!(condition)) return __LINE__

static int Order(void)
{
    unsigned refnum = 0, count = 0, word = 0, opened = 0;
    unsigned short byte = 9;
    int number = 0;
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    CHECK(!RT_ROUTINE(7, 55)(0, &refnum, Get_resource(), &number, TYPE));
    Set_board(number);
    device = refnum;
    CHECK(!RT_ROUTINE(7, 4)(Get_resource(), &allNames, &count, 3) && count == 1 && (*allNames)->size[0] == 1);
    CHECK(!RT_ROUTINE(7, 44)(device, 4, 700, TYPE, &opened, 0) && opened == device);
    CHECK(!RT_ROUTINE(7, 14)(device, Get_message(), &count, &state, TYPE) && !state.status && count == 5);
    CHECK(!RT_ROUTINE(7, 13)(device, &answer, 100, &count, &state, TYPE) && !state.status && count == 6);
    CHECK(!RT_ROUTINE(7, 15)(device, 7, TYPE));
    CHECK(!RT_ROUTINE(7, 16)(device, &byte, TYPE) && !byte);
    CHECK(!RT_ROUTINE(7, 17)(device, TYPE));
    CHECK(!RT_ROUTINE(7, 38)(device, 16, 500, TYPE));
    CHECK(!RT_ROUTINE(7, 39)(device, 64, TYPE));
    CHECK(!RT_ROUTINE(7, 42)(device, 2, TYPE));
    CHECK(!RT_ROUTINE(7, 43)(device, 3, 8, &word, TYPE) && word == 9);
    CHECK(!RT_ROUTINE(7, 45)(device, -1, 9, TYPE));
    CHECK(!RT_ROUTINE(7, 46)(device, 4, TYPE));
    CHECK(!RT_ROUTINE(7, 47)(device, -2, 3, 5, TYPE));
    CHECK(!RT_ROUTINE(7, 48)(device, -2, 3, TYPE));
    CHECK(!RT_ROUTINE(13, 7)(Get_place(), (void**)&diskFile));
    CHECK(!RT_ROUTINE(7, 14)(device, Get_message(), &count, &state, TYPE) && !state.status);
    CHECK(!RT_ROUTINE(7, 49)(device, diskFile, 100, &count, TYPE) && count == 6);
    CHECK(!RT_ROUTINE(7, 50)(device, diskFile, 3, &count, TYPE) && count == 3);
    CHECK(!RT_ROUTINE(7, 51)(device, Get_message(), &count, TYPE) && count == 5);
    CHECK(!RT_ROUTINE(7, 52)(device, 6, TYPE));
    CHECK(!RT_ROUTINE(7, 53)(device, 1, 2, TYPE));
    CHECK(!RT_ROUTINE(7, 54)(device, TYPE));
    CHECK(!RT_ROUTINE(7, 5)(device));
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    Set_failed(Order());
    return RunIsDone();
}
