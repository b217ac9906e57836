// Devices that compiled code uses through drivers. A driver is a code resource in a file with the device's
// name. The file is in "/c/fq-rt/system" or in the folder named by the setting "QUORMEXRTDir". Devices with
// the same name share the driver and differ in their unit numbers. Any thread may call. Calls for one device
// run one after the other, but an abort can interrupt them.
#pragma once
#include "core/ServiceRegistry.h"
#include "core/Types.h"
#include "platform/OutsideApi.h"
#include <vector>

struct DevRef_t;
using DevRef = DevRef_t**;

enum DevRequest : int32_t { kDevAbort = 0, kDevRead = 2, kDevWrite = 3, kDevControl = 4, kDevStatus = 5 };
constexpr int16_t kDevBusy = 1;  // result of a request that the driver hasn't finished yet

// A request. The caller owns it and must keep it until the request has finished. Drivers add their own fields
// after these.
struct DevParamBlock {
    int32_t reserved;
    int16_t unit;
    DevParamBlock* next;
    uint32_t completion;  // an occurrence, set if the request finishes after the call has returned; 0 for none
    DevRequest request;
    int16_t result;
};

struct DriverFunctions {
    MgErr (*open)(DevRef device, int32_t unit);
    void (*prime)(DevParamBlock* block);  // starts the request and sets its result
    int32_t (*prod)(int32_t unit);        // continues pending requests; returns non-zero if one has finished
    int16_t (*close)(int32_t unit);       // returns non-zero on failure
};

extern "C" {  // compiled code calls these by name

// Opens a device. deviceUnit selects one of the driver's devices, by the driver's own 16-bit numbers. Every
// call with the same unit and name, ignoring case, gives the same device, and a single DevClose closes it for
// all callers. Returns null on failure and sets *err, which may be null: kMemErr, or kDriverErr if the driver
// is missing or refuses.
DevRef DevOpen(ConstPStr name, int32_t deviceUnit, OrNull<MgErr*> err);
// Aborts pending requests, waits until no thread is inside the driver, and closes the device. Returns
// kDeviceNotOpenErr if it isn't open. Returns kDriverErr if the driver's close function failed; the device is
// closed even then.
MgErr DevClose(DevRef device);

// DevWrtRd and DevCtrlStat return the driver's result for the request, or one of these:
// kDevBusy, only with `async` and the setting "useAsyncDeviceCalls": the completion occurrence is set when the
// request has finished.
// kStoppedErr: the request was aborted before the driver gave a result.
// kExternalExceptionErr: the driver threw an exception. If it did so after the start of the request, it has
// also been told to abort all its requests.
// kDriverErr: the driver threw during such an abort too, or took over a second to abort for a program that is
// being stopped. It isn't called again until the device has been closed and reopened.
// kNoRequestBlockErr: the block is null. kDeviceNotOpenErr: the device isn't open.
int32_t DevWrtRd(DevRef device, DevParamBlock* blockToKeep, Bool32 write, Bool32 async, uint32_t occurrenceOrNone);
int32_t DevCtrlStat(DevRef device, DevParamBlock* blockToKeep, Bool32 control, Bool32 async, uint32_t occurrenceOrNone);
MgErr DevAbort(DevRef device, DevParamBlock* block, int32_t unused);  // returns kDeviceNotOpenErr or kNoRequestBlockErr

// Called by drivers, which receive their device when it is opened. It tells the manager that a request may
// have finished.
OUTSIDE_API void ProdDriver(DevRef device);

OUTSIDE_API MgErr SetSignalHandler(...);  // returns kNotSupportedErr

}  // extern "C"

// Functions by which the manager learns about the calling programs.
struct DevicePrograms {
    bool (*isStopped)();                    // true if the calling program is being stopped; its request is then aborted
    // Called when a program makes a request. The program may continue before the request has finished; if it
    // is stopped then, call DevAbortOfStopped.
    void (*begins)(DevParamBlock* block);
    void (*ends)(DevParamBlock* block);     // called when the request has finished, on any thread
};
void SetDevicePrograms(OrNull<const DevicePrograms*> programsToKeep);  // null: no programs make requests
void DevAbortOfStopped(DevParamBlock* block);  // aborts the request if it is still pending; otherwise block may already be freed

std::vector<DevRef> GetOpenDevices();

IServiceObject* DeviceManagerService();
