#include "variables/VariableManager.h"
#include "hyx/Exception.h"
#include "variables/io/IOPack.h"
#include "variables/network/NetworkPack.h"
#include "variables/packs/AttributePacks.h"
#include "variables/packs/GlobalPack.h"
#include "variables/pubsub/WSQPack.h"
#include "variables/realtime/RTPack.h"

namespace fq::variable {

std::unique_ptr<VariableManager> VariableManager::manager_;

template <class Pack> static SmartPtr<IFeaturePack> MakePack() { return new Pack; }

// The packs in the order in which they are asked for a name.
static constexpr SmartPtr<IFeaturePack> (*kPacks[])() = {
    MakePack<NetworkFeaturePack>,
    MakePack<WSQFeaturePack>,
    MakePack<GlobalFeaturePack>,
    MakePack<RTFeaturePack>,
    MakePack<LoggingFeaturePack>,
    MakePack<UpdateDeadbandFeaturePack>,
    MakePack<AlarmingFeaturePack>,
    MakePack<ScalingFeaturePack>,
    MakePack<InitialValueFeaturePack>,
    MakePack<DescriptionFeaturePack>,
    MakePack<SecurityFeaturePack>,
    MakePack<IndustrialFeaturePack>,
};

void CreateVariableManager()
{
    auto manager = std::make_unique<VariableManager>();
    for (const auto make : kPacks)
        manager->addFeaturePack(make());
    VariableManager::manager_ = std::move(manager);
}

void AddFeaturePack(const SmartPtr<IFeaturePack>& pack)
{
    auto& packs = VariableManager::manager_->PacksLike(*pack);
    packs.insert(packs.begin(), pack);
}

void DestroyVariableManager() { VariableManager::manager_.reset(); }

const VariableManager& VariableManager::instance()
{
    if (!manager_)
        throw hyx::exception::InitializationFailure("variables/VariableManager", __LINE__);
    return *manager_;
}

std::vector<SmartPtr<IFeaturePack>>& VariableManager::PacksLike(const IFeaturePack& pack) { return pack.iVarTypeFP() ? m_varTypePacks : m_attributePacks; }
void VariableManager::addFeaturePack(const SmartPtr<IFeaturePack>& pack) { PacksLike(*pack).push_back(pack); }

SmartPtr<IFeaturePack> VariableManager::findFeaturePack(const hyx::String& name, bool variableTypeOnly) const
{
    for (const auto* const packs : {&m_varTypePacks, &m_attributePacks})
        for (const SmartPtr<IFeaturePack>& pack : *packs)
            if (pack->name() == name && (packs == &m_varTypePacks || !variableTypeOnly))
                return pack;
    return nullptr;
}

}  // namespace fq::variable
