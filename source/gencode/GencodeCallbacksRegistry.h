// Routines of the engine that compiled program code calls. Such code contains no addresses of the engine. It
// refers to a routine by a 32-bit index, with the category in the high half and the number in the low half.
// The index is replaced by the address when the code is patched. Modules are registered on the start-up
// thread before any code is loaded; afterwards any thread may read the registry.
#pragma once
#include "core/MgErr.h"
#include "platform/OutsideApi.h"

using RTIdx = int32_t;  // from MakeRTIdx, or read from compiled code
constexpr RTIdx kInvalidRTIdx = 0;  // there is no category 0

// A routine without its real signature, which only compiled code and the routine itself know.
using RTRoutine = int (*)();
template <class F> RTRoutine AsRTRoutine(F* function) { return reinterpret_cast<RTRoutine>(reinterpret_cast<void*>(function)); }

constexpr RTIdx MakeRTIdx(int16_t category, int16_t index) { return RTIdx(uint32_t(uint16_t(category)) << 16 | uint16_t(index)); }

// The numbered routines of one category. Compiled programs contain these numbers, so a number must never
// change.
class ICallbackModule {
public:
    virtual short CategoryID() const = 0;
    virtual short NumCallbacks() const = 0;
    virtual const char* CategoryName() const = 0;
    virtual int32_t GetCallbackInfoLevel() const = 0;
    virtual RTRoutine GetCallback(short index) const = 0;       // returns null if there is no such number
    virtual const char* GetCallbackName(short index) const = 0;  // returns null if the name isn't recorded
    virtual int32_t GetCallbackArgCount(short index) const = 0;  // returns -1 if the count isn't recorded
    virtual short FindCallback(RTRoutine routine) const = 0;    // each Find function returns -1 if there is no match
    virtual short FindCallbackByName(const char* name) const = 0;
    virtual short FindCallbackByNameWithinRange(const char* name, short first, short last) const = 0;
    virtual ~ICallbackModule() = default;
};

int32_t RegisterCallbackModule(ICallbackModule* moduleToKeep);  // replaces an earlier module of the same category
int32_t RegisterAllGencodeCallbacks();                    // registers all modules that the engine was built with

// Returns 0, or kArgErr if the index names no routine. *routine is then NonExistantRoutine.
[[nodiscard]] int32_t ResolveRTIndex(const RTIdx* index, void** routine);
CPP_API RTIdx FindRTIndexOfRoutine(RTRoutine routine);            // returns kInvalidRTIdx if no table has the routine

// Fills empty slots. Calling it ends the engine with a fatal error.
extern "C" int NonExistantRoutine();

// The modules in the order of registration. Most refer to routines of higher folders, so start-up sets these
// pointers before it calls RegisterAllGencodeCallbacks. Null pointers are skipped.
namespace gencode {
#define GENCODE_MODULES(X) \
    X(legacy) X(PatchJQRTRef) X(activex) X(bluetooth) X(gpib) X(math) X(path) X(visa) X(fileio) X(cpuinfo) X(help) \
    X(irda) X(ivi) X(memmgr) X(occurrence) X(string) X(qn) X(menu) X(sharedvariable) X(tcpudp) X(vnt) X(llvm)
#define GENCODE_DECLARE(name) namespace name { extern ICallbackModule* gCallbacks; }
GENCODE_MODULES(GENCODE_DECLARE)
#undef GENCODE_DECLARE
}  // namespace gencode
