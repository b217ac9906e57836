// An outside library such as users write for their own site. Programs call its functions, each of which takes a number and returns one.
#include "app/clients/FunctionTables.h"
#include "app/clients/SessionCookies.h"
#include "exec/cleanup/CleanupTable.h"
#include "platform/FileSystem.h"
#include <cfenv>
#include <clocale>
#include <fstream>
#include <stdexcept>
#include <string>

extern "C" int Throw(int number)
{
    const std::string text(size_t(100 + number), 'x');  // has to be freed when the exception leaves the function
    if (number % 2)
        throw std::runtime_error(text);
    return int(text.size());
}

// The library is a code-interface node as well. Programs call the second routine of its table.
static int Work(int number, int, int, int, int, int, int, int, int ninth, int tenth)
{
    fesetround(FE_UPWARD);
    feenableexcept(FE_DIVBYZERO);
    return ninth == 9 * number && tenth == 10 * number ? Throw(number) : 1097;
}
static int ComeOrGo(int) { throw std::runtime_error("not now"); }
static int Tell(int, int* value) { return *value = 0; }
extern "C" {
int JQSBHead[14] = {0, 0, 0x43494E20, 4};  // "CIN "
const void* gJQExtCodeDispatchTable[] = {nullptr, reinterpret_cast<void*>(Work), nullptr, nullptr, reinterpret_cast<void*>(ComeOrGo),
                                         nullptr, reinterpret_cast<void*>(ComeOrGo), reinterpret_cast<void*>(Tell)};
}

extern "C" int RoundUp(int) { return fesetround(FE_UPWARD); }
extern "C" int TrapDivisions(int) { return feenableexcept(FE_DIVBYZERO) == -1; }

// Changes the whole process. The test has installed the locale.
extern "C" int WriteCommas(int) { return !setlocale(LC_NUMERIC, "comma"); }
extern "C" int WritePoints(int) { return !setlocale(LC_NUMERIC, "C"); }

// Adds the first byte of the text to each of the numbers.
extern "C" int Raise(const unsigned char* text, int* numbers, int count)
{
    for (int i = 0; i < count; i++)
        numbers[i] += text[0];
    return text[4];
}
// Makes the text longer by a letter, for which there is no room.
extern "C" int Lengthen(unsigned char* text, int*, int) { return text[5] = 's'; }

// Gives the program a refnum for a session of the library's own.
extern "C" int ShowSession(int session)
{
    static constexpr int16_t kInstrument[] = {12, 0x70, 14, 0x0549, 0x6E73, 0x7472};
    constexpr int32_t kSesnToCookie = 56;
    RefObject* refnum = nullptr;
    const auto show = reinterpret_cast<decltype(&TSSesnToCookie)>(GetCIntKQServerFuncs()->functions[kSesnToCookie]);
    return show(uint32_t(session), kInstrument, &refnum) ? 0 : int(uintptr_t(refnum));
}

// Called when the program has ended.
static void CleanUp(void*) { std::ofstream(target::hostPath("/c/cleaned")) << "yes"; }
extern "C" int RegisterCleanup(int mode) { return RTSetCleanupProc(CleanUp, nullptr, CleanupMode(mode)); }
