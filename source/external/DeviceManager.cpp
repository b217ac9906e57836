#include "external/DeviceManager.h"
#include "config/ConfigManager.h"
#include "core/memory/AutoDeletor.h"
#include "core/JQExcept.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "external/DeviceDriver.h"
#include "external/OutsideCode.h"
#include "text/strings/PString.h"
#include <algorithm>
#include <utility>
#include <vector>

struct DevRef_t {
    uint8_t name[256];
    int16_t unit;
    bool isClosing;          // nobody may come in any more
    int32_t callers;         // that are inside
    EXT_CODE_HEADER* driver;
    DriverFunctions functions;
    DevParamBlock* pending;  // requests that the driver has not finished
    ThEvent left;            // a caller has left
    ThMutex mutex;           // held while a request runs in the driver
};

// Guards the list, and of each device the pending requests and the callers. It is made once, and never destroyed:
// somebody may be waiting for it when the service ends.
static ThMutex gOpenDriversMutex;
static std::vector<DevRef> gOpenDrivers;
static bool gIsRunning;
static int32_t gUseAsyncDeviceCalls;

// -- Who is inside

static bool IsOpen(DevRef device)
{
    return std::ranges::count(gOpenDrivers, device) && !(*device)->isClosing;
}

// Keeps the device for the time of a call. False: it is not open.
class DeviceCaller {
public:
    explicit DeviceCaller(DevRef device)
    {
        ThMutexHolder lock(gOpenDriversMutex);
        if (IsOpen(device)) {
            m_device = *device;
            m_device->callers++;
        }
    }
    ~DeviceCaller()
    {
        if (!m_device)
            return;
        ThMutexHolder lock(gOpenDriversMutex);
        m_device->callers--;
        ThEventSignal(m_device->left);
    }
    DeviceCaller(const DeviceCaller&) = delete;
    explicit operator bool() const { return m_device; }
    DevRef_t& operator*() const { return *m_device; }

private:
    DevRef_t* m_device = nullptr;
};

// -- Requests

// Takes the first request out that fits. Null: none does.
template <class Fits> static DevParamBlock* TakePending(DevRef_t& device, Fits fits)
{
    ThMutexHolder lock(gOpenDriversMutex);
    DevParamBlock** link = &device.pending;
    while (*link && !fits(*link))
        link = &(*link)->next;
    DevParamBlock* block = *link;
    if (block)
        *link = std::exchange(block->next, nullptr);
    return block;
}

static void CompleteFinished(DevRef_t& device)
{
    auto isFinished = [](const DevParamBlock* block) { return block->result != kDevBusy; };
    while (DevParamBlock* block = TakePending(device, isFinished))
        if (block->completion)
            Occur(block->completion);
}

// False: the driver threw.
static bool Prod(DevRef_t& device)
{
    ThMutexHolder lock(device.mutex);
    int32_t hasFinished = 0;
    const bool isSound = !CallOutside([&] { return hasFinished = CallLoaded(device.functions.prod, device.unit), kNoErr; });
    if (hasFinished || !isSound)
        CompleteFinished(device);
    return isSound;
}

static void AbortAll(DevRef_t& device);

static int16_t Call(DevRef_t& device, DevParamBlock* block, DevRequest request, bool async = false, uint32_t completion = 0)
{
    ThMutexHolder lock(device.mutex);
    block->reserved = 0;
    block->unit = device.unit;
    block->next = nullptr;
    block->completion = completion;
    block->request = request;
    block->result = 0;
    if (CallOutside([&] { return CallLoaded(device.functions.prime, block), kNoErr; }))
        block->result = kExternalExceptionErr;
    int16_t result = block->result;
    if (result == kDevBusy) {
        ThMutexHolder listLock(gOpenDriversMutex);
        block->next = std::exchange(device.pending, block);
    }
    if (!async || !gUseAsyncDeviceCalls)
        for (; (result = block->result) == kDevBusy; ThSleep(0))
            if (!Prod(device) && block->result == kDevBusy) {
                if (request != kDevAbort)
                    AbortAll(device);
                block->result = kExternalExceptionErr;
            }
    CompleteFinished(device);
    return result;
}

static int32_t CallFor(DevRef device, DevParamBlock* block, DevRequest request, int32_t async, uint32_t completion)
{
    if (!block)
        return kNoRequestBlockErr;
    DeviceCaller caller(device);
    return caller ? Call(*caller, block, request, async != 0, completion) : block->result = kDeviceNotOpenErr;
}

int32_t DevWrtRd(DevRef device, DevParamBlock* block, int32_t write, int32_t async, uint32_t completion)
{
    return CallFor(device, block, write ? kDevWrite : kDevRead, async, completion);
}

int32_t DevCtrlStat(DevRef device, DevParamBlock* block, int32_t control, int32_t async, uint32_t completion)
{
    return CallFor(device, block, control ? kDevControl : kDevStatus, async, completion);
}

static void FailPending(DevRef_t& device)
{
    {
        ThMutexHolder lock(gOpenDriversMutex);
        for (DevParamBlock* block = device.pending; block; block = block->next)
            if (block->result == kDevBusy)
                block->result = kExternalExceptionErr;
    }
    CompleteFinished(device);
}

// It is told that the device is closed, and isn't called for it any more.
static void GiveUpDriver(DevRef_t& device)
{
    static constexpr DriverFunctions kNoDriver = {.open = nullptr,
                                                  .prime = [](DevParamBlock* block) { block->result = kDriverErr; },
                                                  .prod = [](int32_t) -> int32_t { return 0; },
                                                  .close = [](int32_t) -> int16_t { return 1; }};
    ThMutexHolder lock(device.mutex);
    const DriverFunctions functions = std::exchange(device.functions, kNoDriver);
    (void)CallOutside([&] { return CallLoaded(functions.close, device.unit), kNoErr; });
    FailPending(device);
}

// Afterwards the driver has no block any more that its caller may need for something else.
static void Abort(DevRef_t& device, const DevParamBlock* block)
{
    DevParamBlock request{};
    if (Call(device, &request, kDevAbort) == kExternalExceptionErr)
        GiveUpDriver(device);
    TakePending(device, [block](const DevParamBlock* pending) { return pending == block; });
}

// When the driver has thrown, nobody else would end what it has begun.
static void AbortAll(DevRef_t& device)
{
    Abort(device, nullptr);
    FailPending(device);
}

MgErr DevAbort(DevRef device, DevParamBlock* block, int32_t)
{
    if (!block)
        return kNoRequestBlockErr;
    DeviceCaller caller(device);
    if (!caller)
        return kDeviceNotOpenErr;
    Abort(*caller, block);
    return kNoErr;
}

void ProdDriver(DevRef device)
{
    if (DeviceCaller caller(device); caller && !Prod(*caller))
        AbortAll(*caller);
}

MgErr SetSignalHandler(...) { return kNotSupportedErr; }

// -- Opening

static DevRef FindDevice(ConstPStr name, const int16_t* unit)  // null: any unit
{
    auto device = std::ranges::find_if(gOpenDrivers, [=](DevRef open) {
        return PStrCaseEqual((*open)->name, name) && (!unit || (*open)->unit == *unit);
    });
    return device == gOpenDrivers.end() ? nullptr : *device;
}

// Also for a device that was never completed.
static void DisposeDevice(DevRef device)
{
    EXT_CODE_HEADER* driver = (*device)->driver;
    if (driver && !driver->driver.openDevices)
        ReleaseExternalCode(driver);
    ThEventDestroy((*device)->left);
    ThMutexDestroy((*device)->mutex);
    DSDisposeHandle(device);
}
struct DeviceDeletor {
    void operator()(DevRef device) const { DisposeDevice(device); }
};

static MgErr NewDevice(ConstPStr name, int16_t unit, DevRef* opened)
{
    gOpenDrivers.reserve(gOpenDrivers.size() + 1);
    AutoDeletor<DevRef, DeviceDeletor> device(NewHandleOf<DevRef_t>());
    if (!device)
        return kMemErr;
    DevRef_t& record = **device.Get();
    if (ThEventCreate(&record.left, 0, 0) || ThMutexCreate(&record.mutex, "device"))
        return kMemErr;
    PStrCpy(record.name, name);
    record.unit = unit;
    DevRef other = FindDevice(name, nullptr);
    record.driver = other ? (*other)->driver : LoadDRVR(name);
    if (!record.driver)
        return kDriverErr;
    record.functions = *record.driver->driver.functions;
    if (CallOutside([&] { return CallLoaded(record.functions.open, device, unit); }))
        return kDriverErr;
    record.driver->driver.openDevices++;
    gOpenDrivers.push_back(device);
    *opened = device.Detach();
    return kNoErr;
}

static MgErr Open(ConstPStr name, int16_t unit, DevRef* opened)
{
    ThMutexHolder lock(gOpenDriversMutex);
    if (!gIsRunning)
        return kMemErr;
    DevRef device = FindDevice(name, &unit);
    if (!device)
        return NewDevice(name, unit, opened);
    if ((*device)->isClosing)
        return kDriverErr;
    *opened = device;
    return kNoErr;
}

DevRef DevOpen(ConstPStr name, int32_t unit, MgErr* err)
{
    DevRef device = nullptr;
    MgErr result = name ? CodeOf([&] { return Open(name, int16_t(unit), &device); }) : kDriverErr;
    if (err)
        *err = result;
    return device;
}

// -- Closing

static DevParamBlock* FirstPending(const DevRef_t& device)
{
    ThMutexHolder lock(gOpenDriversMutex);
    return device.pending;
}

static bool IsDeserted(const DevRef_t& device)
{
    ThMutexHolder lock(gOpenDriversMutex);
    return !device.callers && !device.pending;
}

static void SendCallersAway(DevRef_t& device)
{
    for (;;) {
        while (DevParamBlock* block = FirstPending(device))
            Abort(device, block);
        if (IsDeserted(device))
            return;
        ThEventWait(device.left);
    }
}

static bool BeginClosing(DevRef device)
{
    ThMutexHolder lock(gOpenDriversMutex);
    return IsOpen(device) && ((*device)->isClosing = true);
}

MgErr DevClose(DevRef device)
{
    if (!BeginClosing(device))
        return kDeviceNotOpenErr;
    SendCallersAway(**device);
    MgErr err = CallOutside([&] { return CallLoaded((*device)->functions.close, (*device)->unit); }) ? kDriverErr : kNoErr;
    ThMutexHolder lock(gOpenDriversMutex);
    std::erase(gOpenDrivers, device);
    (*device)->driver->driver.openDevices--;
    DisposeDevice(device);
    return err;
}

// -- The service

namespace {

class DeviceManager_Service : public BasicService {
public:
    DeviceManager_Service() : BasicService("DeviceManager", {}) {}

    MgErr Init() override
    {
        if (!gOpenDriversMutex)
            if (MgErr err = ThMutexCreate(&gOpenDriversMutex, "OpenDrivers"))
                return err;
        (void)CfgGetDefault(kCfgBool, "useAsyncDeviceCalls", &gUseAsyncDeviceCalls);
        gIsRunning = true;
        return kNoErr;
    }
    MgErr Uninit() override
    {
        while (DevRef device = FirstDevice())
            if (DevClose(device) == kDeviceNotOpenErr)
                ThSleep(1);  // somebody else is closing it
        return kNoErr;
    }

private:
    static DevRef FirstDevice()
    {
        ThMutexHolder lock(gOpenDriversMutex);
        gIsRunning = false;
        return gOpenDrivers.empty() ? nullptr : gOpenDrivers.front();
    }
};

}  // namespace

IServiceObject* DeviceManagerService()
{
    static DeviceManager_Service service;
    return &service;
}
