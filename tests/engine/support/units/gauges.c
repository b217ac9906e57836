#include "gauges.h"
#include "Instruments.h"

enum { kU8 = 5, kU16 = 6, kU32 = 7, kI32 = 3, kString = 0x30 };  /* type codes */
enum { kTimeout = 0x3FFF001A, kMapped = 1, kUSBInterrupt = 0x3FFF2037 };
typedef unsigned short Word;
typedef unsigned long long Offset;

#define TYPE gDataSpace->typeMap, TypeOf_device
#define CHECK(condition) if (!(condition)) return __LINE__

static int UseRegisters(void)
{
    Word word = 0x1234, read = 0;
    unsigned place = 0;
    const Offset at8 = 8, at12 = 12;
    Offset far = 0;
    CHECK(!VisaOutXX((void*)device, 1, 4, &word, TYPE, kU16));
    CHECK(!VisaInXX((void*)device, 1, 4, &read, TYPE, kU16) && read == word);
    CHECK(!VisaOutXXEx((void*)device, 1, &at8, &word, TYPE, kU16));
    CHECK(!VisaInXXEx((void*)device, 1, &at8, &read, TYPE, kU16) && read == word);
    CHECK(!VisaMInXX((void*)device, 1, 8, 2, &numbers, kU16, TYPE) && (*numbers)->size[0] == 2 && (*numbers)->items[0] == word);
    CHECK(!VisaMOutXX((void*)device, 1, 16, &numbers, kU16, TYPE));
    CHECK(!VisaMOutXXEx((void*)device, 1, &at12, numbers, kU16, TYPE));
    CHECK(!VisaMInXXEx((void*)device, 1, &at12, 1, &numbers, kU16, TYPE) && (*numbers)->size[0] == 1 && (*numbers)->items[0] == word);
    CHECK(!VisaMove((void*)device, 1, 8, 2, 2, 20, 2, 3, TYPE));
    CHECK(!VisaMoveEx((void*)device, 1, &at8, 2, 2, &at12, 2, 1, TYPE));
    CHECK(!VisaMapAddress((void*)device, 1, 8, 16, 0, 9, TYPE));
    CHECK(!VisaPeekXX((void*)device, 0, &read, kU16) && read == word);
    CHECK(!VisaPokeXX((void*)device, 2, &word, kU16));
    CHECK(!VisaUnmapAddress((void*)device));
    CHECK(!VisaMapAddressEx((void*)device, 1, &at8, 16, 1, 9, TYPE));
    CHECK(!VisaMemAlloc((void*)device, 10, &place, TYPE));
    CHECK(!VisaMemFree((void*)device, place, TYPE));
    CHECK(!VisaMemAllocEx((void*)device, 11, &far, TYPE));
    CHECK(!VisaMemFreeEx((void*)device, &far, TYPE));
    return 0;
}

static int UseSession(void)
{
    unsigned session = 0, refnum = 0, timeout = 0;
    CHECK(!VisaSetAttribute((void*)device, kTimeout, 600, TYPE));
    CHECK(!VisaGetAttribute((void*)device, kTimeout, &timeout, kU32, TYPE) && timeout == 600);
    CHECK(!VisaStatusDesc((void*)device, &fault, &answer, TYPE) && (*answer)->cnt == 8);
    CHECK(!VisaLock((void*)device, 5, 2, Get_logical(), &answer, TYPE) && (*answer)->cnt == 5);
    CHECK(!VisaUnlock((void*)device, TYPE));
    CHECK(!VCookieToSesn((void*)device, &session) && session);
    CHECK(!SesnToCookieDSTM(session, TYPE, &refnum) && refnum == device);
    CHECK(!VDisposeSesn((void*)device));
    CHECK(!VNewSesn(Get_resource(), session, &refnum, TYPE) && refnum == device);
    CHECK(!VisaClose((void*)device));
    return 0;
}

static int UseStick(void)
{
    CHECK(!VisaEnableEvent((void*)stick, kUSBInterrupt, kQueuesEvents, 7, TYPE));
    CHECK(!VisaUSBCtrlOut((void*)stick, 1, 2, 3, 4, Get_logical(), TYPE));
    CHECK(!VisaUSBCtrlIn((void*)stick, 1, 2, 3, 4, 9, &bytes, TYPE) && (*bytes)->size[0] == 5 && (*bytes)->items[0] == 's');
    CHECK(!VisaDiscardEvents((void*)stick, kUSBInterrupt, kQueuesEvents, TYPE));
    CHECK(!VisaDisableEvent((void*)stick, kUSBInterrupt, kQueuesEvents, TYPE));
    CHECK(!VisaClose((void*)stick));
    return 0;
}

static int UseDriver(void)
{
    static const char kNames[] = "sim\0sim.*";
    unsigned session = 0, refnum = 0;
    int value = 12, read = 0;
    CHECK(!VNewSesn(Get_logical(), 5, &refnum, gDataSpace->typeMap, TypeOf_scope));
    scope = refnum;
    CHECK(!IVICookieToSesnDSTM((void*)scope, &session, gDataSpace->typeMap, TypeOf_scope) && session == 5);
    CHECK(!IVIAttributeDSTM(1, (void*)scope, 0, kNames, 1, &value, kI32, &fault, 0, gDataSpace, 0, gDataSpace->typeMap, TypeOf_scope, 0));
    CHECK(!IVIAttributeDSTM(0, (void*)scope, 0, kNames, 1, &read, kI32, &fault, 0, gDataSpace, 0, gDataSpace->typeMap, TypeOf_scope, 0) && read == value);
    CHECK(IVIAttributeDSTM(0, (void*)scope, 0, kNames, 7, &read, kI32, &fault, 0, gDataSpace, 0, gDataSpace->typeMap, TypeOf_scope, 0) == -7);
    CHECK(fault.status && fault.code == -7);
    CHECK(IVIPrepareDowncastSesn((void*)scope, gDataSpace->typeMap, TypeOf_scope, TypeOf_scope) == 103);
    CHECK(!VDisposeSesn((void*)scope));
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    unsigned refnum = 0;
    int line;
    FindRefObj(NameIn(Get_resource()), &refnum, TYPE);
    device = refnum;
    FindRefObj(NameIn(Get_plug()), &refnum, TYPE);
    stick = refnum;
    line = UseRegisters();
    line = line ? line : UseSession();
    line = line ? line : UseStick();
    Set_failed(line ? line : UseDriver());
    return RunIsDone();
}
