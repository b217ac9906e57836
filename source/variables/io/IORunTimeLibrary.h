// The module that serves the channels of the I/O scan. Any thread may call it, also for several
// channels at once. It returns codes, 0 for success. Addresses are those of the network transport.
#pragma once
#include "external/ModuleEntries.h"
#include "hyx/StringBase.h"
#include "hyx/Vector.h"
#include "variables/JQStatus.h"

class ATime128;

namespace fq::variable {

struct IORunTimeEntries {
    int32_t (*getVariableReference)(const char* address, uint32_t isArray, uint16_t typeCode, uint32_t* reference);
    int32_t (*getFxpVariableReference)(const char* address, uint32_t isArray, uint32_t isSigned, uint16_t wordLength, int32_t integerWordLength,
                                       uint32_t* reference);
    int32_t (*closeVariableReference)(uint32_t reference);
    int32_t (*getSessionSizeInElements)(uint32_t reference, uint32_t* readSize, uint32_t* writeSize);
    // *isError becomes 1 after an error; otherwise the code is a warning.
    int32_t (*readVariable)(uint32_t reference, void* data, ATime128* time, uint8_t mode, uint8_t* isError);
    int32_t (*writeVariable)(uint32_t reference, const void* data, uint8_t mode, uint8_t* isError);
    // Reads as many elements as getSessionSizeInElements says.
    int32_t (*readContainer)(uint32_t reference, void* elements, uint8_t mode, uint8_t* isError);
    int32_t (*writeContainer)(uint32_t reference, const void* elements, uint8_t mode, uint8_t* isError);
    int32_t (*checkReadWriteAccess)(const hyx::WString* address, uint8_t* readable, uint8_t* writable);
    int32_t (*getChildren)(const hyx::WString* address, hyx::Vector<hyx::WString>* addresses, hyx::Vector<hyx::WString>* classNames);
    void (*getDescendants)();  // never called
    int32_t (*resolveURLAndGetLeafClassName)(const hyx::WString* address, const hyx::WString* className, hyx::WString* resolved,
                                             hyx::WString* leafClassName);
    int32_t (*getVarDatatype)(const hyx::WString* address, uint16_t* typeCode, uint8_t* isSigned, uint16_t* wordLength, int16_t* integerWordLength);
};

// Loads it on the first call. Returns null if it is missing or lacks an entry. A missing one is reported if the program can't do without it.
const IORunTimeEntries* GetIORunTimeLibrary(bool isNeeded = true);
void UnloadIORunTimeLibrary();  // call only when no thread uses it

// Calls useEntries(entries) for this module or one of those in ScanEngineLibraries.h. Returns
// kNoIOLibraryErr if entries is null.
template <class Entries, class Call> int32_t CallIOModule(OrNull<const Entries*> entries, Call useEntries)
{
    return entries ? CallModule([&] { return useEntries(*entries); }, int32_t(kFailureErr)) : kNoIOLibraryErr;
}

}  // namespace fq::variable
