#include "variables/io/ScanEngineLibraries.h"

namespace fq::variable {

static constexpr ModuleEntryName kControlNames[] = {  // ORDER ControlEngineEntries
    {"fqJQCtrlEngineReserveProc"},
    {"fqJQCtrlEngineUnreserveProc"},
    {"fqJQCtrlGetControllerState"},
    {"fqJQCtrlGetFaultCount"},
    {"fqJQCtrlGetFaults"},
    {"fqJQCtrlClearFault"},
    {"fqJQCtrlClearAllFaults"},
    {"fqJQCtrlAddFault"},
    {"fqJQCtrlWaitOnIOScanComplete2"},
};
static constexpr ModuleEntryName kConfigNames[] = {  // ORDER ScanEngineConfigEntries
    {"_GetIOScanPropertiesW"},
    {"_SetIOScanModeW"},
    {"_SetIOScanPeriodW"},
    {"_GetConfiguredFaultCountW"},
    {"_GetAllConfiguredFaultsW"},
    {"_AddOneConfigurableFaultW"},
    {"_ClearOneConfigurableFaultW"},
    {"_UpdateAutoPublishedVariablesW"},
    {"_ForceVariableW"},
    {"_EnableForcingW"},
    {"_ClearAllForcesW"},
    {"_ClearFaultW"},
    {"_ClearAllFaultsW"},
};
static constinit ModuleEntries<ControlEngineEntries> gControlEngine("fqjqce", kControlNames);
static constinit ModuleEntries<ScanEngineConfigEntries> gScanEngineConfig("fqScanEngineConfigIntf", kConfigNames);

const ControlEngineEntries* GetControlEngine() { return gControlEngine.Get(); }
const ScanEngineConfigEntries* GetScanEngineConfig() { return gScanEngineConfig.Get(); }

void UnloadScanEngineLibraries()
{
    gControlEngine.Unload();
    gScanEngineConfig.Unload();
}

}  // namespace fq::variable
