#include "gauges.h"
#include "Instruments.h"

enum { kU8 = 5, kU16 = 6, kU32 = 7, kI32 = 3, kString = 0x30 };  /* type codes */
enum { kTimeout = 0x3FFF001A, kMapped = 1, kUSBInterrupt = 0x3FFF2037 };
typedef unsigned short Word;
typedef unsigned long long Offset;

int RT_ROUTINE(7, 0)(void* name, unsigned session, unsigned* refnum, const DSTM*, int type);
int RT_ROUTINE(7, 1)(unsigned refnum);
int RT_ROUTINE(7, 2)(unsigned refnum, unsigned* session);
int RT_ROUTINE(7, 3)(unsigned session, const DSTM*, int type, unsigned* refnum);
int RT_ROUTINE(7, 6)(unsigned refnum, unsigned attribute, unsigned value, const DSTM*, int type);
int RT_ROUTINE(7, 7)(unsigned refnum, unsigned attribute, void* value, int typeCode, const DSTM*, int type);
int RT_ROUTINE(7, 8)(unsigned refnum, struct Error*, void* text, const DSTM*, int type);
int RT_ROUTINE(7, 10)(unsigned refnum, unsigned event, Word mechanism, const DSTM*, int type);
int RT_ROUTINE(7, 11)(unsigned refnum, unsigned event, Word mechanism, const DSTM*, int type);
int RT_ROUTINE(7, 18)(unsigned refnum, Word space, unsigned offset, void* value, const DSTM*, int type, int width);
int RT_ROUTINE(7, 19)(unsigned refnum, Word space, const Offset* offset, void* value, const DSTM*, int type, int width);
int RT_ROUTINE(7, 20)(unsigned refnum, Word space, unsigned offset, const void* value, const DSTM*, int type, int width);
int RT_ROUTINE(7, 21)(unsigned refnum, Word space, const Offset* offset, const void* value, const DSTM*, int type, int width);
int RT_ROUTINE(7, 22)(unsigned refnum, Word space, unsigned offset, unsigned size, int access, unsigned suggested, const DSTM*, int type);
int RT_ROUTINE(7, 23)(unsigned refnum, Word space, const Offset* offset, unsigned size, int access, unsigned suggested, const DSTM*, int type);
int RT_ROUTINE(7, 24)(unsigned refnum);
int RT_ROUTINE(7, 25)(unsigned refnum, unsigned offset, void* value, int width);
int RT_ROUTINE(7, 26)(unsigned refnum, unsigned offset, const void* value, int width);
int RT_ROUTINE(7, 28)(unsigned refnum, Word space, unsigned offset, unsigned length, void* values, int width, const DSTM*, int type);
int RT_ROUTINE(7, 29)(unsigned refnum, Word space, const Offset* offset, unsigned length, void* values, int width, const DSTM*, int type);
int RT_ROUTINE(7, 30)(unsigned refnum, Word space, unsigned offset, void* values, int width, const DSTM*, int type);
int RT_ROUTINE(7, 31)(unsigned refnum, Word space, const Offset* offset, void* values, int width, const DSTM*, int type);
int RT_ROUTINE(7, 32)(unsigned refnum, unsigned timeout, unsigned lockType, void* requestedKey, void* accessKey, const DSTM*, int type);
int RT_ROUTINE(7, 33)(unsigned refnum, const DSTM*, int type);
int RT_ROUTINE(7, 34)(unsigned refnum, unsigned size, unsigned* offset, const DSTM*, int type);
int RT_ROUTINE(7, 35)(unsigned refnum, unsigned size, Offset* offset, const DSTM*, int type);
int RT_ROUTINE(7, 36)(unsigned refnum, unsigned offset, const DSTM*, int type);
int RT_ROUTINE(7, 37)(unsigned refnum, const Offset* offset, const DSTM*, int type);
int RT_ROUTINE(7, 40)(unsigned refnum, Word fromSpace, unsigned from, Word fromWidth, Word toSpace, unsigned to, Word toWidth, unsigned length,
                      const DSTM*, int type);
int RT_ROUTINE(7, 41)(unsigned refnum, Word fromSpace, const Offset* from, Word fromWidth, Word toSpace, const Offset* to, Word toWidth,
                      unsigned length, const DSTM*, int type);
int RT_ROUTINE(7, 56)(unsigned refnum, Word value, Word index, Word requestType, Word request, Word length, void* data, const DSTM*, int type);
int RT_ROUTINE(7, 57)(unsigned refnum, Word value, Word index, Word requestType, Word request, void* data, const DSTM*, int type);
int RT_ROUTINE(8, 0)(int operation, unsigned refnum, void* channel, const char* names, unsigned attribute, void* value, int typeCode, struct Error*,
                     int argument, struct DSHeader*, int quiet, const DSTM*, int type, int extra);
int RT_ROUTINE(8, 1)(unsigned refnum, const DSTM*, int target, int source);
int RT_ROUTINE(8, 2)(unsigned refnum, unsigned* session, const DSTM*, int type);

#define TYPE gDataSpace->typeMap, TypeOf_device
#define CHECK(condition) if (!(condition)) return __LINE__

static int UseRegisters(void)
{
    Word word = 0x1234, read = 0;
    unsigned place = 0;
    const Offset at8 = 8, at12 = 12;
    Offset far = 0;
    CHECK(!RT_ROUTINE(7, 20)(device, 1, 4, &word, TYPE, kU16));
    CHECK(!RT_ROUTINE(7, 18)(device, 1, 4, &read, TYPE, kU16) && read == word);
    CHECK(!RT_ROUTINE(7, 21)(device, 1, &at8, &word, TYPE, kU16));
    CHECK(!RT_ROUTINE(7, 19)(device, 1, &at8, &read, TYPE, kU16) && read == word);
    CHECK(!RT_ROUTINE(7, 28)(device, 1, 8, 2, &numbers, kU16, TYPE) && (*numbers)->size[0] == 2 && (*numbers)->items[0] == word);
    CHECK(!RT_ROUTINE(7, 30)(device, 1, 16, &numbers, kU16, TYPE));
    CHECK(!RT_ROUTINE(7, 31)(device, 1, &at12, numbers, kU16, TYPE));
    CHECK(!RT_ROUTINE(7, 29)(device, 1, &at12, 1, &numbers, kU16, TYPE) && (*numbers)->size[0] == 1 && (*numbers)->items[0] == word);
    CHECK(!RT_ROUTINE(7, 40)(device, 1, 8, 2, 2, 20, 2, 3, TYPE));
    CHECK(!RT_ROUTINE(7, 41)(device, 1, &at8, 2, 2, &at12, 2, 1, TYPE));
    CHECK(!RT_ROUTINE(7, 22)(device, 1, 8, 16, 0, 9, TYPE));
    CHECK(!RT_ROUTINE(7, 25)(device, 0, &read, kU16) && read == word);
    CHECK(!RT_ROUTINE(7, 26)(device, 2, &word, kU16));
    CHECK(!RT_ROUTINE(7, 24)(device));
    CHECK(!RT_ROUTINE(7, 23)(device, 1, &at8, 16, 1, 9, TYPE));
    CHECK(!RT_ROUTINE(7, 34)(device, 10, &place, TYPE));
    CHECK(!RT_ROUTINE(7, 36)(device, place, TYPE));
    CHECK(!RT_ROUTINE(7, 35)(device, 11, &far, TYPE));
    CHECK(!RT_ROUTINE(7, 37)(device, &far, TYPE));
    return 0;
}

static int UseSession(void)
{
    unsigned session = 0, refnum = 0, timeout = 0;
    CHECK(!RT_ROUTINE(7, 6)(device, kTimeout, 600, TYPE));
    CHECK(!RT_ROUTINE(7, 7)(device, kTimeout, &timeout, kU32, TYPE) && timeout == 600);
    CHECK(!RT_ROUTINE(7, 8)(device, &fault, &answer, TYPE) && (*answer)->cnt == 8);
    CHECK(!RT_ROUTINE(7, 32)(device, 5, 2, Get_logical(), &answer, TYPE) && (*answer)->cnt == 5);
    CHECK(!RT_ROUTINE(7, 33)(device, TYPE));
    CHECK(!RT_ROUTINE(7, 2)(device, &session) && session);
    CHECK(!RT_ROUTINE(7, 3)(session, TYPE, &refnum) && refnum == device);
    CHECK(!RT_ROUTINE(7, 1)(device));
    CHECK(!RT_ROUTINE(7, 0)(Get_resource(), session, &refnum, TYPE) && refnum == device);
    CHECK(!RT_ROUTINE(7, 5)(device));
    return 0;
}

static int UseStick(void)
{
    CHECK(!RT_ROUTINE(7, 9)(stick, kUSBInterrupt, kQueuesEvents, 7, TYPE));
    CHECK(!RT_ROUTINE(7, 57)(stick, 1, 2, 3, 4, Get_logical(), TYPE));
    CHECK(!RT_ROUTINE(7, 56)(stick, 1, 2, 3, 4, 9, &bytes, TYPE) && (*bytes)->size[0] == 5 && (*bytes)->items[0] == 's');
    CHECK(!RT_ROUTINE(7, 11)(stick, kUSBInterrupt, kQueuesEvents, TYPE));
    CHECK(!RT_ROUTINE(7, 10)(stick, kUSBInterrupt, kQueuesEvents, TYPE));
    CHECK(!RT_ROUTINE(7, 5)(stick));
    return 0;
}

static int UseDriver(void)
{
    static const char kNames[] = "sim\0sim.*";
    unsigned session = 0, refnum = 0;
    int value = 12, read = 0;
    CHECK(!RT_ROUTINE(7, 0)(Get_logical(), 5, &refnum, gDataSpace->typeMap, TypeOf_scope));
    scope = refnum;
    CHECK(!RT_ROUTINE(8, 2)(scope, &session, gDataSpace->typeMap, TypeOf_scope) && session == 5);
    CHECK(!RT_ROUTINE(8, 0)(1, scope, 0, kNames, 1, &value, kI32, &fault, 0, gDataSpace, 0, gDataSpace->typeMap, TypeOf_scope, 0));
    CHECK(!RT_ROUTINE(8, 0)(0, scope, 0, kNames, 1, &read, kI32, &fault, 0, gDataSpace, 0, gDataSpace->typeMap, TypeOf_scope, 0) && read == value);
    CHECK(RT_ROUTINE(8, 0)(0, scope, 0, kNames, 7, &read, kI32, &fault, 0, gDataSpace, 0, gDataSpace->typeMap, TypeOf_scope, 0) == -7);
    CHECK(fault.status && fault.code == -7);
    CHECK(RT_ROUTINE(8, 1)(scope, gDataSpace->typeMap, TypeOf_scope, TypeOf_scope) == 103);
    CHECK(!RT_ROUTINE(7, 1)(scope));
    return 0;
}

ResumePoint Main(struct QElement* element)
{
    unsigned refnum = 0;
    int line;
    RT_ROUTINE(1, 11)(*Get_resource(), &refnum, TYPE);
    device = refnum;
    RT_ROUTINE(1, 11)(*Get_plug(), &refnum, TYPE);
    stick = refnum;
    line = UseRegisters();
    line = line ? line : UseSession();
    line = line ? line : UseStick();
    Set_failed(line ? line : UseDriver());
    return RunIsDone();
}
