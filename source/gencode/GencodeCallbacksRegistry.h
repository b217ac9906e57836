// Compiled program code never holds an address of the engine. It names a routine by a 32-bit index,
// category in the high half and number in the low half, which is resolved while the code is patched.
// Modules are registered on the start-up thread before any code is loaded; afterwards every thread may read.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"

using RTIdx = int32_t;  // from MakeRTIdx, or as compiled code has it
constexpr RTIdx kInvalidRTIdx = 0;  // there is no category 0

// The real signature is what compiled code and the routine agree on.
using RTRoutine = int (*)();
template <class F> RTRoutine AsRTRoutine(F* function) { return reinterpret_cast<RTRoutine>(reinterpret_cast<void*>(function)); }

constexpr RTIdx MakeRTIdx(int16_t category, int16_t index) { return RTIdx(uint32_t(uint16_t(category)) << 16 | uint16_t(index)); }

// The numbered routines of one category. Compiled programs hold the numbers, so a number never changes.
class ICallbackModule {
public:
    virtual short CategoryID() const = 0;
    virtual short NumCallbacks() const = 0;
    virtual const char* CategoryName() const = 0;
    virtual int32_t GetCallbackInfoLevel() const = 0;
    virtual RTRoutine GetCallback(short index) const = 0;       // null: no such number
    virtual const char* GetCallbackName(short index) const = 0;  // null: no name recorded
    virtual int32_t GetCallbackArgCount(short index) const = 0;  // -1: not recorded
    virtual short FindCallback(RTRoutine routine) const = 0;    // -1: not found, as below
    virtual short FindCallbackByName(const char* name) const = 0;
    virtual short FindCallbackByNameWithinRange(const char* name, short first, short last) const = 0;
    virtual ~ICallbackModule() = default;
};

int32_t RegisterCallbackModule(ICallbackModule* moduleToKeep);  // replaces an older module of its category
int32_t RegisterAllGencodeCallbacks();                    // every module that the engine was built with

// 0, or kArgErr for an index that names nothing. *routine can be called either way.
[[nodiscard]] int32_t ResolveRTIndex(const RTIdx* index, void** routine);
OUTSIDE_API RTIdx FindRTIndexOfRoutine(RTRoutine routine);            // kInvalidRTIdx: in no table

// Stands in empty slots; calling it is fatal.
extern "C" int NonExistantRoutine();

// The modules in the order of their registration. Most serve routines of higher folders, so the start-up
// hands them over here before RegisterAllGencodeCallbacks; null is skipped.
namespace gencode {
#define GENCODE_MODULES(X) \
    X(legacy) X(PatchJQRTRef) X(activex) X(bluetooth) X(gpib) X(math) X(path) X(visa) X(fileio) X(cpuinfo) X(help) \
    X(irda) X(ivi) X(memmgr) X(occurrence) X(string) X(qn) X(menu) X(sharedvariable) X(tcpudp) X(vnt) X(llvm)
#define GENCODE_DECLARE(name) namespace name { extern ICallbackModule* gCallbacks; }
GENCODE_MODULES(GENCODE_DECLARE)
#undef GENCODE_DECLARE
}  // namespace gencode
