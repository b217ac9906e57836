#include "external/DeviceManager.h"
#include "config/Settings.h"
#include "core/memory/AutoDeletor.h"
#include "core/JQExcept.h"
#include "core/signals/Occurrence.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "external/DeviceCalls.h"
#include "external/DeviceDriver.h"
#include "external/OutsideCode.h"
#include "platform/Semaphores.h"
#include "platform/Tasks.h"
#include "text/strings/PString.h"
#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>
#include <vector>

enum class DeviceStage : uint8_t { kOpening, kOpen, kClosing };  // only an open device has callers

struct DevRef_t {
    uint8_t name[256];
    int16_t unit;
    DeviceStage stage;
    int32_t callers;         // number of threads inside calls to this device
    EXT_CODE_HEADER* driver; // null while it is being loaded
    DriverFunctions functions;
    DevParamBlock* pending;  // requests that the driver hasn't finished
    ThEvent left;            // signalled when a caller leaves
    // Held while a thread waits for a request, since the driver may support only one at a time. The thread
    // may take it again from inside the driver.
    SEM_ID turn;
    ThMutex mutex;           // held while a function of the driver runs, except for opening and closing
    std::atomic<int32_t> aborts;  // number of threads that want to abort requests between two prods
};

// Guards the list of devices, and each device's stage, driver, pending requests and callers. It is created
// once and never destroyed, because a thread may be waiting for it when the service ends.
static ThMutex gOpenDriversMutex;
static std::vector<DevRef> gOpenDrivers;
static bool gIsRunning;
static int32_t gUseAsyncDeviceCalls;

static constinit std::atomic<const DevicePrograms*> gPrograms = nullptr;
void SetDevicePrograms(OrNull<const DevicePrograms*> programsToKeep) { gPrograms = programsToKeep; }
static bool IsCallerStopped()
{
    const DevicePrograms* const programs = gPrograms;
    return programs && programs->isStopped();
}

// -- Callers of devices

static bool IsOpen(DevRef device)
{
    return std::ranges::count(gOpenDrivers, device) && (*device)->stage == DeviceStage::kOpen;
}

// Keeps the device open during a call. It is false if the device isn't open.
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
    const DeviceCall m_call;
    DevRef_t* m_device = nullptr;
};

// -- Requests

// Removes the first pending request that fits. Returns false if none does. The caller of that request may
// then return at once and free its block.
template <class Fits> static bool TakePending(DevRef_t& device, uint32_t* completion, Fits fits)
{
    DevParamBlock* block = nullptr;
    {
        ThMutexHolder lock(gOpenDriversMutex);
        DevParamBlock** link = &device.pending;
        while (*link && !fits(*link))
            link = &(*link)->next;
        block = *link;
        if (block) {
            *link = std::exchange(block->next, nullptr);
            *completion = block->completion;
        }
    }
    if (const DevicePrograms* const programs = gPrograms; programs && block && gUseAsyncDeviceCalls)
        programs->ends(block);
    return block != nullptr;
}

static void CompleteFinished(DevRef_t& device)
{
    auto isFinished = [](const DevParamBlock* block) { return block->result != kDevBusy; };
    uint32_t completion = 0;
    while (TakePending(device, &completion, isFinished))
        if (completion)
            Occur(completion);
}

// Lets the driver work on its requests. Returns false if the driver threw an exception.
static bool Prod(DevRef_t& device)
{
    ThMutexHolder lock(device.mutex);
    int32_t hasFinished = 0;
    const bool isSound = !CallOutside([&] { return hasFinished = CallLoaded(device.functions.prod, device.unit), kNoErr; });
    if (hasFinished || !isSound)
        CompleteFinished(device);
    return isSound;
}

static void Abort(DevRef_t& device, OrNull<const DevParamBlock*> block);
static void AbortAll(DevRef_t& device);

// Starts a request and returns its result, which is kDevBusy while the driver works on it.
static int16_t Begin(DevRef_t& device, DevParamBlock* block, DevRequest request, uint32_t completion)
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
    const int16_t result = block->result;
    if (result == kDevBusy) {
        ThMutexHolder listLock(gOpenDriversMutex);
        block->next = std::exchange(device.pending, block);
    }
    return result;
}

static bool IsBusy(const DevParamBlock* block) { return __atomic_load_n(&block->result, __ATOMIC_RELAXED) == kDevBusy; }

static bool IsClosing(const DevRef_t& device)
{
    ThMutexHolder lock(gOpenDriversMutex);
    return device.stage == DeviceStage::kClosing;
}

// Prods the driver until the request is done. The device is released between two prods, so that other threads
// can abort the request.
static void WorkOn(DevRef_t& device, DevParamBlock* block)
{
    for (; IsBusy(block); ThSleep(device.aborts ? 1 : 0)) {
        if (IsCallerStopped())
            Abort(device, block);
        else if (!Prod(device) && IsBusy(block)) {
            AbortAll(device);
            block->result = kExternalExceptionErr;
        }
    }
}

// Calls the driver to abort a request. This may take long too, but not if a program that has to end waits for
// it.
static int16_t CallToAbort(DevRef_t& device, DevParamBlock* block)
{
    constexpr uint32_t kPatience = 1000;
    const uint32_t begin = MilliSecs();
    const auto hasToEnd = [&] { return MilliSecs() - begin > kPatience && (IsCallerStopped() || IsClosing(device)); };
    Begin(device, block, kDevAbort, 0);
    for (; IsBusy(block); ThSleep(0))
        if ((!Prod(device) && IsBusy(block)) || hasToEnd())
            block->result = kExternalExceptionErr;
    CompleteFinished(device);
    return block->result;
}

// Waits for the device's turn. After kNoErr the caller must release it.
static MgErr AwaitTurn(DevRef_t& device)
{
    constexpr int32_t kLookAgainMs = 10;
    while (semTake(device.turn, TicksForMillisecs(kLookAgainMs))) {
        if (IsClosing(device))
            return kDeviceNotOpenErr;
        if (IsCallerStopped())
            return kStoppedErr;
    }
    return kNoErr;
}

static int16_t CallAndWait(DevRef_t& device, DevParamBlock* block, DevRequest request, uint32_t completion)
{
    if (const int16_t result = Begin(device, block, request, completion); result != kDevBusy)
        return result;
    WorkOn(device, block);
    return block->result;
}

static int16_t CallForLater(DevRef_t& device, DevParamBlock* block, DevRequest request, uint32_t completion)
{
    const DevicePrograms* const programs = gPrograms;
    if (programs)
        programs->begins(block);
    const int16_t result = Begin(device, block, request, completion);
    if (programs && result != kDevBusy)
        programs->ends(block);
    return result;
}

static int16_t Call(DevRef_t& device, DevParamBlock* block, DevRequest request, bool async, uint32_t completion)
{
    CallThWaitHook();
    if (const MgErr err = AwaitTurn(device))
        return block->result = int16_t(err);
    const int16_t result = (async && gUseAsyncDeviceCalls ? CallForLater : CallAndWait)(device, block, request, completion);
    semGive(device.turn);
    CompleteFinished(device);
    return result;
}

static int32_t CallFor(DevRef device, DevParamBlock* block, DevRequest request, bool async, uint32_t completion)
{
    if (!block)
        return kNoRequestBlockErr;
    DeviceCaller caller(device);
    return caller ? Call(*caller, block, request, async != 0, completion) : block->result = kDeviceNotOpenErr;
}

int32_t DevWrtRd(DevRef device, DevParamBlock* blockToKeep, Bool32 write, Bool32 async, uint32_t occurrenceOrNone)
{
    return CallFor(device, blockToKeep, write ? kDevWrite : kDevRead, async, occurrenceOrNone);
}

int32_t DevCtrlStat(DevRef device, DevParamBlock* blockToKeep, Bool32 control, Bool32 async, uint32_t occurrenceOrNone)
{
    return CallFor(device, blockToKeep, control ? kDevControl : kDevStatus, async, occurrenceOrNone);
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

// Tells the driver that the device is closed, and never calls it for this device again.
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

// Aborts the request. The driver no longer uses its block afterwards, so the caller can reuse it. The thread
// that waits for the request is woken.
static void Abort(DevRef_t& device, OrNull<const DevParamBlock*> block)
{
    device.aborts++;
    DevParamBlock request{};
    if (CallToAbort(device, &request) == kExternalExceptionErr)
        GiveUpDriver(device);
    device.aborts--;
    uint32_t completion = 0;
    (void)TakePending(device, &completion, [block](DevParamBlock* pending) {
        if (pending == block && pending->result == kDevBusy)
            pending->result = kStoppedErr;
        return pending == block;
    });
}

// Aborts all requests after the driver threw an exception, since nothing else would end them.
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

static DevRef FindPending(const DevParamBlock* block)
{
    ThMutexHolder lock(gOpenDriversMutex);
    for (DevRef device : gOpenDrivers)
        for (const DevParamBlock* pending = (*device)->pending; pending; pending = pending->next)
            if (pending == block)
                return device;
    return nullptr;
}

void DevAbortOfStopped(DevParamBlock* block)
{
    if (const DevRef device = FindPending(block))
        (void)DevAbort(device, block, 0);
}

void ProdDriver(DevRef device)
{
    if (DeviceCaller caller(device); caller && !Prod(*caller))
        AbortAll(*caller);
}

MgErr SetSignalHandler(...) { return kNotSupportedErr; }

// -- Opening

static DevRef FindDevice(ConstPStr name, OrNull<const int16_t*> unit)  // null `unit` fits any unit
{
    auto device = std::ranges::find_if(gOpenDrivers, [=](DevRef open) {
        return PStrCaseEqual((*open)->name, name) && (!unit || (*open)->unit == *unit);
    });
    return device == gOpenDrivers.end() ? nullptr : *device;
}

// Frees a device that isn't in the list, and unloads the driver with its last device. Call with
// gOpenDriversMutex held.
static void DisposeDevice(DevRef device)
{
    EXT_CODE_HEADER* const driver = (*device)->driver;
    if (driver && std::ranges::none_of(gOpenDrivers, [=](DevRef other) { return (*other)->driver == driver; }))
        ReleaseExternalCode(driver);
    ThEventDestroy((*device)->left);
    ThMutexDestroy((*device)->mutex);
    if ((*device)->turn)
        semDelete((*device)->turn);
    DSDisposeHandle(device);
}
struct DeviceDeletor {
    void operator()(DevRef device) const { DisposeDevice(device); }
};

static DevRef AddDevice(ConstPStr name, int16_t unit, EXT_CODE_HEADER* driver)
{
    gOpenDrivers.reserve(gOpenDrivers.size() + 1);
    AutoDeletor<DevRef, DeviceDeletor> device(NewHandleOf<DevRef_t>());
    if (!device)
        return nullptr;
    DevRef_t& record = **device.Get();
    record.turn = semMCreate(kSemQueuePriority | kSemInversionSafe);
    if (!record.turn || ThEventCreate(&record.left, 0, 0) || ThMutexCreate(&record.mutex, "device"))
        return nullptr;
    PStrCpy(record.name, name);
    record.unit = unit;
    record.driver = driver;
    gOpenDrivers.push_back(device);
    return device.Detach();
}

// Opens the device without holding the lock: drivers may be slow, and other devices are used meanwhile.
static MgErr OpenInDriver(DevRef device)
{
    CallThWaitHook();
    DevRef_t& record = **device;
    EXT_CODE_HEADER* const driver = record.driver ? record.driver : LoadDRVR(record.name);
    if (!driver)
        return kDriverErr;
    record.functions = *driver->driver.functions;
    {
        ThMutexHolder lock(gOpenDriversMutex);
        record.driver = driver;
    }
    return CallOutside([&] { return CallLoaded(record.functions.open, device, record.unit); }) ? kDriverErr : kNoErr;
}

static MgErr FinishOpening(DevRef device, MgErr err)
{
    ThMutexHolder lock(gOpenDriversMutex);
    if (err) {
        std::erase(gOpenDrivers, device);
        DisposeDevice(device);
        return err;
    }
    (*device)->driver->driver.openDevices++;
    (*device)->stage = DeviceStage::kOpen;
    return kNoErr;
}

// Finds the device or adds it. If *opened is new, the caller has to open it. Returns kDevicePending while
// another thread opens the device or loads its driver.
constexpr MgErr kDevicePending = -1;
static MgErr FindOrAdd(ConstPStr name, int16_t unit, DevRef* opened, bool* isNew)
{
    ThMutexHolder lock(gOpenDriversMutex);
    if (!gIsRunning)
        return kMemErr;
    const DevRef device = FindDevice(name, &unit), other = FindDevice(name, nullptr);
    if (device ? (*device)->stage == DeviceStage::kOpening : other && !(*other)->driver)
        return kDevicePending;
    if (device && (*device)->stage == DeviceStage::kClosing)
        return kDriverErr;
    *isNew = !device;
    *opened = device ? device : AddDevice(name, unit, other ? (*other)->driver : nullptr);
    return *opened ? kNoErr : kMemErr;
}

static MgErr Open(ConstPStr name, int16_t unit, DevRef* opened)
{
    DevRef device = nullptr;
    bool isNew = false;
    MgErr err;
    while ((err = FindOrAdd(name, unit, &device, &isNew)) == kDevicePending && !IsCallerStopped())
        ThSleep(1);
    if (!err && isNew)
        err = FinishOpening(device, CodeOf([=] { return OpenInDriver(device); }));
    if (!err)
        *opened = device;
    return err == kDevicePending ? int32_t(kDriverErr) : err;
}

DevRef DevOpen(ConstPStr name, int32_t deviceUnit, OrNull<MgErr*> err)
{
    const DeviceCall call;
    DevRef device = nullptr;
    MgErr result = name ? CodeOf([&] { return Open(name, int16_t(deviceUnit), &device); }) : kDriverErr;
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
        ThEventWaitWithTimeout(device.left, 10);  // a caller that is inside the driver now may leave a request behind
    }
}

static bool BeginClosing(DevRef device)
{
    ThMutexHolder lock(gOpenDriversMutex);
    if (!IsOpen(device))
        return false;
    (*device)->stage = DeviceStage::kClosing;
    return true;
}

MgErr DevClose(DevRef device)
{
    const DeviceCall call;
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

std::vector<DevRef> GetOpenDevices()
{
    ThMutexHolder lock(gOpenDriversMutex);
    std::vector<DevRef> devices;
    std::ranges::copy_if(gOpenDrivers, std::back_inserter(devices), IsOpen);
    return devices;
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
        gUseAsyncDeviceCalls = ReadSetting("useAsyncDeviceCalls");
        gIsRunning = true;
        return kNoErr;
    }
    MgErr Uninit() override
    {
        while (DevRef device = FirstDevice())
            if (DevClose(device) == kDeviceNotOpenErr) {  // another thread is closing it
                if (!DeviceWaitLeft())
                    break;
                ThSleep(1);
            }
        KeepOutWhoIsLate();
        return kNoErr;
    }

private:
    // Stops callers of slow devices from returning into the engine, whose parts are being destroyed from now
    // on.
    static void KeepOutWhoIsLate()
    {
        constexpr uint32_t kForWhoJustCameBack = 10;
        if (!GetProcessEnd() || !AnyDeviceCalls())
            return;
        LeaveOutsideCalls();
        ThSleep(kForWhoJustCameBack);
    }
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
