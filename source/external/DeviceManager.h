// Devices that compiled code talks to through drivers. A driver is a code resource in a file of the device's name, in
// "/c/fq-rt/system" or in the folder that the setting "QUORMEXRTDir" names; its devices, told apart by their unit
// numbers, share it. Any thread may call; the calls of one device run one after the other, and an abort gets in between.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <vector>

struct DevRef_t;
using DevRef = DevRef_t**;

enum DevRequest : int32_t { kDevAbort = 0, kDevRead = 2, kDevWrite = 3, kDevControl = 4, kDevStatus = 5 };
constexpr int16_t kDevBusy = 1;  // the result of a request that the driver has not finished

// The caller's, who keeps it until the request is finished. Drivers add fields of their own behind these.
struct DevParamBlock {
    int32_t reserved;
    int16_t unit;
    DevParamBlock* next;
    uint32_t completion;  // an occurrence, set when the request finishes later; 0: none
    DevRequest request;
    int16_t result;
};

struct DriverFunctions {
    MgErr (*open)(DevRef device, int32_t unit);
    void (*prime)(DevParamBlock* block);  // starts the request and sets its result
    int32_t (*prod)(int32_t unit);        // works on; other than 0 when it finished some request
    int16_t (*close)(int32_t unit);       // other than 0: it failed
};

extern "C" {  // compiled code calls these by name

// Everybody who opens the same name, in either case of letters, and unit gets the same device, and one DevClose closes
// it for all. Null with kMemErr, or kDriverErr when the driver is missing or refuses; err may be null.
// deviceUnit: which of the driver's devices, as the driver counts them, in 16 bits.
DevRef DevOpen(ConstPStr name, int32_t deviceUnit, OrNull<MgErr*> err);
// Aborts what is pending and waits until nobody is inside. kDeviceNotOpenErr. kDriverErr: the driver's close failed; the
// device is closed all the same.
MgErr DevClose(DevRef device);

// The request's own result. kStoppedErr: it was aborted, and the driver has given it none. kExternalExceptionErr: the driver threw. If it
// did so later than at the start of the request, it has been asked to abort all that it had; one that throws then, too, or takes over a
// second for a program that is being stopped, does nothing more until the device is closed and opened again (kDriverErr).
// kNoRequestBlockErr: no block. kDeviceNotOpenErr. With async, and the setting "useAsyncDeviceCalls" on, it may be kDevBusy: the completion
// occurrence is set when the request has finished.
int32_t DevWrtRd(DevRef device, DevParamBlock* blockToKeep, Bool32 write, Bool32 async, uint32_t occurrenceOrNone);
int32_t DevCtrlStat(DevRef device, DevParamBlock* blockToKeep, Bool32 control, Bool32 async, uint32_t occurrenceOrNone);
MgErr DevAbort(DevRef device, DevParamBlock* block, int32_t unused);  // kDeviceNotOpenErr, kNoRequestBlockErr

// For drivers, which get their device when it is opened: some request may be finished, so work on.
OUTSIDE_API void ProdDriver(DevRef device);

OUTSIDE_API MgErr SetSignalHandler(...);  // kNotSupportedErr

}  // extern "C"

// What the manager has to know of the programs that call. Null: there are none.
struct DevicePrograms {
    bool (*isStopped)();                    // the calling one is: its request is aborted then
    void (*begins)(DevParamBlock* block);   // it goes on while its request is pending: when it is stopped, that has to be aborted
    void (*ends)(DevParamBlock* block);     // the request has finished. On any thread
};
void SetDevicePrograms(OrNull<const DevicePrograms*> programsToKeep);
void DevAbortOfStopped(DevParamBlock* block);  // which may have gone, unless it is still pending

std::vector<DevRef> GetOpenDevices();

IServiceObject* DeviceManagerService();
