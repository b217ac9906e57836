// The feature packs by their names. The start makes them, the engine's end drops them.
#pragma once
#include "variables/packs/FeaturePack.h"

namespace fq::variable {

class VariableManager {
public:
    static const VariableManager& instance();  // exception::InitializationFailure: not started

    // In any case. Null: there is none. Packs for a kind of variable come first, and only they count if asked so.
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
void DestroyVariableManager();  // fine without one
void AddFeaturePack(const SmartPtr<IFeaturePack>& pack);  // before the others, and before anybody asks

}  // namespace fq::variable
