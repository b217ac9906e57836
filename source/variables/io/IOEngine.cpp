/*
 * Operates the scan engine of a host through two outside modules. Configure calls the
 * configuration module, which gets the host's name; Control calls the control engine, which gets
 * the reservation that init has made. Without a local run-time, the engine's mode is read from
 * variables that the controller publishes, as the forcing state is in either case. A JQStatus
 * passes through each request and collects its error.
 */
#include "variables/io/IOEngine.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "core/times/Clock.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/catalogue/Recipe.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "variables/io/ScanEngineLibraries.h"
#include "variables/network/Connection.h"

namespace fq::variable::dynamic {

// The modules write into arrays of these types directly, so the order and types of the elements
// must match what the modules use.
CATALOGUE_TD(IOVariableEngine::GetFaultListTD,
             Array("Scan Engine fault list", Cluster("Scan Engine fault", I32("code"), U32("level"), Timestamp("first reported time"), U32("number reported"))))
CATALOGUE_TD(IOVariableEngine::GetConfiguredFaultListTD,
             Array("Scan Engine fault configurations list",
                   Cluster("Scan Engine fault configuration", I32("code"), I32("level or level before threshold"), U32("occurence threshold"),
                           U32("time window in seconds"), I32("level after threshold"))))

// -- The modules

template <class Call> void IOVariableEngine::Configure(JQStatus& status, Call useModule)
{
    // After an earlier error the module isn't called, so a caller can make several requests in a
    // row and check the status once.
    if (!status.failed())
        status.merge(CallIOModule(GetScanEngineConfig(), useModule), true);
}

// Like Configure, but also requires isServedHere. The test for an earlier error comes first, so
// isServedHere isn't asked after one.
template <class Call> void IOVariableEngine::Control(JQStatus& status, Call useModule)
{
    if (!status.failed() && isServedHere(status))
        status.merge(CallIOModule(GetControlEngine(), useModule), true);
}

bool IOVariableEngine::init(OrNull<const URL*> url, const char* className, JQStatus& status)
{
    if (!IOVariableContainer::init(url, className, status))
        return false;
    // This error also keeps the Control call below from making a reservation, since Control does
    // nothing once the status has failed.
    if (!GetScanEngineConfig())
        status.raise(kNoIOLibraryErr);
    if (hasLocalRunTime())
        Control(status, [&](const ControlEngineEntries& module) { return module.reserve(&m_reservation); });
    return !status.failed();
}

// Also runs after a failed init, so it tests whether there is a reservation. It calls the module
// directly because there is no status to report to.
IOVariableEngine::~IOVariableEngine()
{
    if (m_reservation)
        (void)CallIOModule(GetControlEngine(), [&](const ControlEngineEntries& module) { return module.unreserve(&m_reservation); });
}

// -- The scan

uint32_t IOVariableEngine::GetScanPeriod(JQStatus& status)
{
    // The module returns four properties in one call and needs a place for each. The period stays
    // 0 if the call is skipped.
    uint32_t period = 0, unused[3] = {};
    Configure(status, [&](const ScanEngineConfigEntries& module) {
        return module.getIOScanProperties(nullptr, host().c_str(), &period, &unused[0], &unused[1], &unused[2]);
    });
    return period;
}

void IOVariableEngine::SetScanPeriod(uint32_t period, JQStatus& status)
{
    Configure(status, [&](const ScanEngineConfigEntries& module) { return module.setIOScanPeriod(nullptr, host().c_str(), period); });
}

int32_t IOVariableEngine::GetEngineMode(JQStatus& status)
{
    int32_t state = 0;
    // The published state is a single byte, unlike the local one, so it needs a variable of the
    // size that GetuB() describes.
    uint8_t published = 0;
    if (hasLocalRunTime())
        Control(status, [&](const ControlEngineEntries& module) { return module.getControllerState(&m_reservation, &state); });
    else
        ReadControllerStatus("EngineState", GetuB(), &published, status);
    return hasLocalRunTime() ? state : status.failed() ? 0 : published;
}

void IOVariableEngine::SetEngineMode(int32_t mode, JQStatus& status)
{
    // Only these two modes can be set: 1 passes true to the module and 2 passes false. Others,
    // such as 0 or 3, raise kEngineModeErr before the module is called.
    constexpr int32_t kActive = 1, kConfigures = 2;
    if (mode != kActive && mode != kConfigures)
        return status.raise(kEngineModeErr);
    Configure(status, [&](const ScanEngineConfigEntries& module) { return module.setIOScanMode(host().c_str(), mode == kActive); });
}

void IOVariableEngine::SyncToIOScan(uint64_t* value, JQStatus& status)
{
    Control(status, [&](const ControlEngineEntries& module) { return module.waitOnIOScanComplete(&m_reservation, value); });
}

void IOVariableEngine::RefreshAutoPublished(JQStatus& status)
{
    Configure(status, [&](const ScanEngineConfigEntries& module) { return module.updateAutoPublishedVariables(host().c_str()); });
}

// Reads one value of the controller's status. The controller publishes them as variables of its own.
void IOVariableEngine::ReadControllerStatus(const char* name, const TDR& type, OrNull<void*> value, JQStatus& status)
{
    constexpr uint32_t kPatience = 5000, kPause = 10;
    if (status.failed())
        return;
    // Each read opens a connection of its own and closes it afterwards. A value may therefore not
    // have arrived at the first attempt, which is why the loop below repeats the read.
    NetworkPublishedRuntimeImplementation connection(0, false);
    (void)connection.connectForNode("\\\\" + std::string(hyx::String(host()).view()) + "\\FQ_SystemState\\ControllerStatus\\" + name, 0, 0, -1, 1);
    const uint32_t start = MilliSecs();
    int32_t code, isError = 0;
    // Starts as 1, so a read that doesn't set it counts as one without a value.
    uint8_t isMissing = 1;
    // Reads at least once, and again after each pause of 10 ms while the value is missing without
    // an error. The caller can thus be blocked for about 5 seconds; don't call this where that
    // matters.
    while (code = connection.read(type, value, nullptr, &isError, &isMissing), isMissing && !isError && MilliSecs() - start < kPatience)
        ThSleep(kPause);
    (void)connection.close();
    // An error of the connection takes precedence. kNotOpenErr means that the time ran out without
    // a value.
    if (isError)
        status.merge(code, true);
    else if (isMissing)
        status.raise(kNotOpenErr);
}

// -- Forcing

bool IOVariableEngine::GetForcingEnabled(JQStatus& status)
{
    uint8_t enabled = 0;
    ReadControllerStatus("ForcingEnabled", GetBoolTD(), &enabled, status);
    // False can also mean that the read failed; only the status tells the difference.
    return !status.failed() && enabled;
}

void IOVariableEngine::SetForcingEnabled(bool enabled, JQStatus& status)
{
    Configure(status, [&](const ScanEngineConfigEntries& module) { return module.enableForcing(nullptr, host().c_str(), enabled); });
}

void IOVariableEngine::ClearForcing(JQStatus& status)
{
    Configure(status, [&](const ScanEngineConfigEntries& module) { return module.clearAllForces(host().c_str()); });
}

// -- Faults

static MgErr SetFaultCount(uint8_t*** list, uint32_t count) { return DataPtr(list, IOVariableEngine::GetFaultListTD()).SetNumElts(int32_t(count)); }

// With resize, the array is fitted to the number of faults; otherwise the caller's array keeps its
// length, and count tells how many faults were found. If the status has already failed, neither
// the list nor count is touched.
void IOVariableEngine::GetFaultList(bool resize, uint8_t*** list, OrNull<uint32_t*> count, JQStatus& status)
{
    Control(status, [&](const ControlEngineEntries& module) -> int32_t {
        uint32_t room = 0, found = 0;
        int32_t code = resize ? module.getFaultCount(&m_reservation, &room) : int32_t(kNoErr);
        if (!code && resize)
            code = SetFaultCount(list, room);
        // The module gets the size of the array in bytes, because the number of faults may have
        // grown since getFaultCount. A null list has size 0.
        if (!code)
            code = module.getFaults(&m_reservation, *list, *list ? DSGetHandleSize(*list) : 0, &found);
        // For example, getFaultCount gives 5 and the array gets 5 elements. If one fault is
        // cleared before getFaults, found is 4, and the array is cut to 4 so that no unused
        // element remains at its end.
        if (resize && !code && found < room)  // some faults have been cleared meanwhile
            code = SetFaultCount(list, found);
        if (count)
            *count = found;
        return code;
    });
}

void IOVariableEngine::GetFaultConfig(uint8_t*** list, JQStatus& status)
{
    // getAllConfiguredFaults gets no size, so the array must have its full length before that
    // call.
    Configure(status, [&](const ScanEngineConfigEntries& module) -> int32_t {
        uint32_t count = 0;
        int32_t code = module.getConfiguredFaultCount(nullptr, host().c_str(), &count);
        if (!code)
            code = DataPtr(list, GetConfiguredFaultListTD()).SetNumElts(int32_t(count));
        return code ? code : module.getAllConfiguredFaults(nullptr, host().c_str(), *list);
    });
}

void IOVariableEngine::SetFault(int32_t code, uint8_t flag, JQStatus& status)
{
    // The module takes a bool: any flag other than 0 counts as true.
    Control(status, [&](const ControlEngineEntries& module) { return module.addFault(&m_reservation, code, flag != 0); });
}

// Unlike SetFault, this also has a way without a local run-time: the configuration module finds
// the controller by its host name. ClearAllFaults chooses in the same way.
void IOVariableEngine::ClearFault(int32_t code, JQStatus& status)
{
    if (hasLocalRunTime())
        Control(status, [&](const ControlEngineEntries& module) { return module.clearFault(&m_reservation, code); });
    else
        Configure(status, [&](const ScanEngineConfigEntries& module) { return module.clearFault(host().c_str(), code); });
}

void IOVariableEngine::ClearAllFaults(JQStatus& status)
{
    if (hasLocalRunTime())
        Control(status, [&](const ControlEngineEntries& module) { return module.clearAllFaults(&m_reservation); });
    else
        Configure(status, [&](const ScanEngineConfigEntries& module) { return module.clearAllFaults(host().c_str()); });
}

void IOVariableEngine::AddFaultConfig(void* config, JQStatus& status)
{
    // The configuration is passed on as it is, so it must have the layout that the module expects.
    Configure(status, [&](const ScanEngineConfigEntries& module) { return module.addOneConfigurableFault(nullptr, host().c_str(), config); });
}

void IOVariableEngine::ClearFaultConfig(int32_t code, JQStatus& status)
{
    // Fault configurations go by host name even if there is a local run-time, whereas ClearFault
    // would use the reservation then.
    Configure(status, [&](const ScanEngineConfigEntries& module) { return module.clearOneConfigurableFault(nullptr, host().c_str(), code); });
}

}  // namespace fq::variable::dynamic
