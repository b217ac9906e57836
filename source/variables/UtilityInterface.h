// What tools for development and deployment ask of shared variables, by the places of this table. On this target nothing is
// developed: the first seven answer the same to everybody.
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

    // The module that takes variables from other machines. The name is that of a file beside the application, or null. 1: it runs.
    // 2: it did already. 0: it can't. One thread at a time starts and stops it.
    virtual int32_t Start_fqdp_target_end(OrNull<const char*> configFileName);
    virtual void Stop_fqdp_target_end();
    virtual bool fqdp_target_end_started();

protected:
    ~UtilityInterface() = default;
};

class VariableUtilities final : public UtilityInterface {};
extern VariableUtilities gVariableUtilities;

}  // namespace fq::variable
