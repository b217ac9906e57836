#include "context/JQContextBinding.h"

TargetCfgAccess::TargetCfgAccess(OrNull<ConfigManager*> config) : m_config(config)
{
    if (m_config)
        m_config->AddRef();
}

TargetCfgAccess::~TargetCfgAccess()
{
    if (m_config)
        m_config->RemoveRef();
}

JQContextBinding::JQContextBinding(OrNull<ConfigManager*> config, bool onLine) : m_config(config), m_onLine(onLine)
{
    if (m_config)
        m_config->AddRef();
}

JQContextBinding::~JQContextBinding()
{
    if (m_config)
        m_config->RemoveRef();
}

TargetCfgAccess* TargetBinding::GetTargetAppCfgAccess()
{
    if (!m_targetAppConfig)
        m_targetAppConfig = std::make_unique<TargetCfgAccess>(GetCfgAccess());
    return m_targetAppConfig.get();
}
