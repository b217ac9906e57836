#include "variables/io/ScanEngineLibraries.h"

namespace fq::variable {

static constexpr ModuleEntry kControlEntries[] = {
    {offsetof(ControlEngineEntries, reserve), "fqJQCtrlEngineReserveProc"},
    {offsetof(ControlEngineEntries, unreserve), "fqJQCtrlEngineUnreserveProc"},
    {offsetof(ControlEngineEntries, getControllerState), "fqJQCtrlGetControllerState"},
    {offsetof(ControlEngineEntries, getFaultCount), "fqJQCtrlGetFaultCount"},
    {offsetof(ControlEngineEntries, getFaults), "fqJQCtrlGetFaults"},
    {offsetof(ControlEngineEntries, clearFault), "fqJQCtrlClearFault"},
    {offsetof(ControlEngineEntries, clearAllFaults), "fqJQCtrlClearAllFaults"},
    {offsetof(ControlEngineEntries, addFault), "fqJQCtrlAddFault"},
    {offsetof(ControlEngineEntries, waitOnIOScanComplete), "fqJQCtrlWaitOnIOScanComplete2"},
};
static constexpr ModuleEntry kConfigEntries[] = {
    {offsetof(ScanEngineConfigEntries, getIOScanProperties), "_GetIOScanPropertiesW"},
    {offsetof(ScanEngineConfigEntries, setIOScanMode), "_SetIOScanModeW"},
    {offsetof(ScanEngineConfigEntries, setIOScanPeriod), "_SetIOScanPeriodW"},
    {offsetof(ScanEngineConfigEntries, getConfiguredFaultCount), "_GetConfiguredFaultCountW"},
    {offsetof(ScanEngineConfigEntries, getAllConfiguredFaults), "_GetAllConfiguredFaultsW"},
    {offsetof(ScanEngineConfigEntries, addOneConfigurableFault), "_AddOneConfigurableFaultW"},
    {offsetof(ScanEngineConfigEntries, clearOneConfigurableFault), "_ClearOneConfigurableFaultW"},
    {offsetof(ScanEngineConfigEntries, updateAutoPublishedVariables), "_UpdateAutoPublishedVariablesW"},
    {offsetof(ScanEngineConfigEntries, forceVariable), "_ForceVariableW"},
    {offsetof(ScanEngineConfigEntries, enableForcing), "_EnableForcingW"},
    {offsetof(ScanEngineConfigEntries, clearAllForces), "_ClearAllForcesW"},
    {offsetof(ScanEngineConfigEntries, clearFault), "_ClearFaultW"},
    {offsetof(ScanEngineConfigEntries, clearAllFaults), "_ClearAllFaultsW"},
};
static constinit ModuleEntries<ControlEngineEntries> gControlEngine("fqjqce", kControlEntries);
static constinit ModuleEntries<ScanEngineConfigEntries> gScanEngineConfig("fqScanEngineConfigIntf", kConfigEntries);

const ControlEngineEntries* GetControlEngine() { return gControlEngine.Get(); }
const ScanEngineConfigEntries* GetScanEngineConfig() { return gScanEngineConfig.Get(); }

void UnloadScanEngineLibraries()
{
    gControlEngine.Unload();
    gScanEngineConfig.Unload();
}

}  // namespace fq::variable
