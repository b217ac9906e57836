// Two modules that control how I/O channels are scanned. Any thread may call them. They return
// codes, 0 for success. Hosts and addresses are UTF-16.
#pragma once
#include "variables/io/IORunTimeLibrary.h"

class JqVariant;

namespace fq::variable {

// Controls the scan of this machine. reserve fills the word *reservation; all other functions get
// the address of that word.
struct ControlEngineEntries {
    int32_t (*reserve)(uint32_t* reservation);
    int32_t (*unreserve)(uint32_t* reservation);
    int32_t (*getControllerState)(uint32_t* reservation, int32_t* state);
    int32_t (*getFaultCount)(uint32_t* reservation, uint32_t* count);
    int32_t (*getFaults)(uint32_t* reservation, uint8_t** list, uint32_t bytes, uint32_t* count);  // bytes: size of the whole list
    int32_t (*clearFault)(uint32_t* reservation, int32_t code);
    int32_t (*clearAllFaults)(uint32_t* reservation);
    int32_t (*addFault)(uint32_t* reservation, int32_t code, uint32_t value);
    int32_t (*waitOnIOScanComplete)(uint32_t* reservation, uint64_t* value);
};

// Controls the scan of any machine. The unnamed first argument is always null.
struct ScanEngineConfigEntries {
    int32_t (*getIOScanProperties)(void*, const char16_t* host, uint32_t* period, uint32_t*, uint32_t*, uint32_t*);
    int32_t (*setIOScanMode)(const char16_t* host, uint32_t isActive);
    int32_t (*setIOScanPeriod)(void*, const char16_t* host, uint32_t period);
    int32_t (*getConfiguredFaultCount)(void*, const char16_t* host, uint32_t* count);
    int32_t (*getAllConfiguredFaults)(void*, const char16_t* host, uint8_t** list);  // fills the elements that the array has room for
    int32_t (*addOneConfigurableFault)(void*, const char16_t* host, const void* fault);
    int32_t (*clearOneConfigurableFault)(void*, const char16_t* host, int32_t code);
    int32_t (*updateAutoPublishedVariables)(const char16_t* host);
    int32_t (*forceVariable)(void*, const char16_t* address, uint32_t forces, JqVariant** value);
    int32_t (*enableForcing)(void*, const char16_t* host, uint32_t enabled);
    int32_t (*clearAllForces)(const char16_t* host);
    int32_t (*clearFault)(const char16_t* host, int32_t code);
    int32_t (*clearAllFaults)(const char16_t* host);
};

// These load their module on the first call. They return null if it is missing or lacks an entry.
const ControlEngineEntries* GetControlEngine();
const ScanEngineConfigEntries* GetScanEngineConfig();
void UnloadScanEngineLibraries();  // call only when no thread uses the modules

}  // namespace fq::variable
