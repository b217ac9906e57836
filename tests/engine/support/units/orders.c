#include "orders.h"
#include "Instruments.h"

#define TYPE gDataSpace->typeMap, TypeOf_device
#define CHECK(condition) if (!(condition)) return __LINE__

static int Order(void)
{
    unsigned refnum = 0, count = 0, word = 0, opened = 0;
    unsigned short byte = 9;
    int number = 0;
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    CHECK(!VisaCallNeedsUnitAccess(0, &refnum, Get_resource(), &number, TYPE));
    Set_board(number);
    device = refnum;
    CHECK(!VisaFindRsrc(Get_resource(), &allNames, &count, 3) && count == 1 && (*allNames)->size[0] == 1);
    CHECK(!VisaOpen((void*)device, 4, 700, TYPE, &opened, 0) && opened == device);
    CHECK(!VisaWrite((void*)device, Get_message(), &count, &state, TYPE) && !state.status && count == 5);
    CHECK(!VisaRead((void*)device, &answer, 100, &count, &state, TYPE) && !state.status && count == 6);
    CHECK(!VisaAssertTrigger((void*)device, 7, TYPE));
    CHECK(!VisaReadSTB((void*)device, &byte, TYPE) && !byte);
    CHECK(!VisaClear((void*)device, TYPE));
    CHECK(!VisaSetBuf((void*)device, 16, 500, TYPE));
    CHECK(!VisaFlush((void*)device, 64, TYPE));
    CHECK(!VisaGPIBREN((void*)device, 2, TYPE));
    CHECK(!VisaCommandQuery((void*)device, 3, 8, &word, TYPE) && word == 9);
    CHECK(!VisaAssertIntSig((void*)device, -1, 9, TYPE));
    CHECK(!VisaAssertUtilSig((void*)device, 4, TYPE));
    CHECK(!VisaMapTrigger((void*)device, -2, 3, 5, TYPE));
    CHECK(!VisaUnMapTrigger((void*)device, -2, 3, TYPE));
    CHECK(!FStringToPath(Get_place(), &diskFile));
    CHECK(!VisaWrite((void*)device, Get_message(), &count, &state, TYPE) && !state.status);
    CHECK(!VisaReadToFile((void*)device, diskFile, 100, &count, TYPE) && count == 6);
    CHECK(!VisaWriteFromFile((void*)device, diskFile, 3, &count, TYPE) && count == 3);
    CHECK(!VisaGpibCommand((void*)device, Get_message(), &count, TYPE) && count == 5);
    CHECK(!VisaGpibControlAtn((void*)device, 6, TYPE));
    CHECK(!VisaGpibPassControl((void*)device, 1, 2, TYPE));
    CHECK(!VisaGpibSIC((void*)device, TYPE));
    CHECK(!VisaClose((void*)device));
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    Set_failed(Order());
    return RunIsDone();
}
