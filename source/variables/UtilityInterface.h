// Functions for development and deployment tools, which call them by their positions in this table.
// Programs can't be developed on this target, so the first seven functions return fixed results.
#pragma once
#include "hyx/Guid.h"
#include "hyx/StringBase.h"

class IjqProjectItem;

namespace fq::variable {

class UtilityInterface {
public:
    virtual int32_t RecreateVariableFromAssemblyResource(unsigned long unused, void* data, uint32_t size, hyx::Guid& typeGuid, hyx::WString& name);
    virtual bool IsDynamicVariableAPIEnabled() { return false; }
    virtual int32_t DiffAgainstAssemblyResource(unsigned long unused, hyx::WString& name, IjqProjectItem* item, void* data, uint32_t size,
                                                hyx::WString* result);
    virtual bool VarsAreSameDatatype(unsigned long unused, unsigned long unused2) { return false; }
    virtual void ShowVariableCallers(IjqProjectItem* item) {}
    virtual bool IsVariableTypeFixedPoint(IjqProjectItem* item) { return false; }
    virtual int32_t GetVariableFixedPointSignature(IjqProjectItem* item, hyx::WString* result);

    // Starts the module that receives variables from other machines. configFileName is a file in
    // the application's folder, or null. Returns 1 if the module was started, 2 if it ran already,
    // and 0 if it failed. Only one thread at a time may start and stop it.
    virtual int32_t Start_fqdp_target_end(OrNull<const char*> configFileName);
    virtual void Stop_fqdp_target_end();
    virtual bool fqdp_target_end_started();

protected:
    ~UtilityInterface() = default;
};

class VariableUtilities final : public UtilityInterface {};
extern VariableUtilities gVariableUtilities;

}  // namespace fq::variable
