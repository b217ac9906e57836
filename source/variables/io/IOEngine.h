// The engine that scans the I/O channels of one machine: its period and mode, forcing and faults.
// It is also the container of all channels of that machine. Most calls use a module that can reach
// any machine. Calls for the faults and scans of this machine use another module, in which the
// engine has a reservation as long as it exists.
#pragma once
#include "variables/io/IOObjects.h"

namespace fq::variable::dynamic {

class IOVariableEngine final : public IOVariableContainer, public IIOVariableEngine {
public:
    ~IOVariableEngine() override;
    bool init(OrNull<const URL*> url, const char* className, JQStatus& status) override;

    void addRef() override { IOVariableContainer::addRef(); }
    void release() override { IOVariableContainer::release(); }
    const URL* url(JQStatus& status) const override { return IOVariableContainer::url(status); }
    void close(JQStatus& status) override { IOVariableContainer::close(status); }
    const std::string& omEngineClassName(JQStatus& status) const override { return omClassName(status); }
    fq::variable::dynamic::IObject::GenericType omEngineGenericType(JQStatus& status) const override { return kVariableType; }
    // Appends nothing, because it knows no other engines.
    void remoteEngines(std::vector<SmartPtr<IEngine>>* engines, JQStatus& status) const override {}
    IIOVariableEngine* asIOVariableEngine() override { return this; }

    uint32_t GetScanPeriod(JQStatus& status) override;
    void SetScanPeriod(uint32_t period, JQStatus& status) override;
    int32_t GetEngineMode(JQStatus& status) override;  // may take 5 s if it has to ask another machine
    void SetEngineMode(int32_t mode, JQStatus& status) override;  // mode: 1 or 2, otherwise kEngineModeErr
    bool GetForcingEnabled(JQStatus& status) override;  // may take 5 s
    void SetForcingEnabled(bool enabled, JQStatus& status) override;
    void GetFaultList(bool resize, uint8_t*** list, OrNull<uint32_t*> count, JQStatus& status) override;
    void GetFaultConfig(uint8_t*** list, JQStatus& status) override;
    void RefreshAutoPublished(JQStatus& status) override;
    void ClearForcing(JQStatus& status) override;
    void SetFault(int32_t code, uint8_t flag, JQStatus& status) override;  // flag: 0 or 1; only passed on to the module
    void ClearFault(int32_t code, JQStatus& status) override;
    void ClearAllFaults(JQStatus& status) override;
    void AddFaultConfig(void* config, JQStatus& status) override;
    void ClearFaultConfig(int32_t code, JQStatus& status) override;
    void SyncToIOScan(uint64_t* value, JQStatus& status) override;

    static const TDR& GetFaultListTD();
    static const TDR& GetConfiguredFaultListTD();

private:
    template <class Call> void Configure(JQStatus& status, Call useModule);  // uses the module for any machine
    template <class Call> void Control(JQStatus& status, Call useModule);  // uses the module for this machine
    void ReadControllerStatus(const char* name, const TDR& type, OrNull<void*> value, JQStatus& status);

    uint32_t m_reservation = 0;  // the module's number; 0 if there is no reservation
};

}  // namespace fq::variable::dynamic
