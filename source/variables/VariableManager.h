// The feature packs by name. They are made when the engine starts, and released when it ends.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class VariableManager {
public:
    static const VariableManager& instance();  // throws exception::InitializationFailure before the start

    // Finds a pack; the case of the name doesn't matter. Returns null if there is none. Packs for a
    // kind of variable are searched first, and only those if variableTypeOnly is set.
    SmartPtr<IFeaturePack> findFeaturePack(const hyx::String& name, bool variableTypeOnly) const;

private:
    friend void CreateVariableManager();
    friend void AddFeaturePack(const SmartPtr<IFeaturePack>& pack);
    friend void DestroyVariableManager();
    std::vector<SmartPtr<IFeaturePack>>& PacksLike(const IFeaturePack& pack);
    void addFeaturePack(const SmartPtr<IFeaturePack>& pack);

    std::vector<SmartPtr<IFeaturePack>> m_varTypePacks, m_attributePacks;
    static std::unique_ptr<VariableManager> manager_;
};

void CreateVariableManager();
void DestroyVariableManager();  // does nothing if there is none
void AddFeaturePack(const SmartPtr<IFeaturePack>& pack);  // call before the other packs are added, and before any thread searches

}  // namespace fq::variable
