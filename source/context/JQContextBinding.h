// Ties a context to the target that it runs on: the settings that it reads, and whether it is on line. Contexts
// opened under another one get a clone of its binding.
#pragma once
#include "components/Forward.h"
#include "config/ConfigManager.h"
#include "core/memory/Counted.h"

// The settings of a target's application. This engine's are those of the file: nothing to apply or to compare.
class TargetCfgAccess {
public:
    explicit TargetCfgAccess(OrNull<ConfigManager*> config);
    ~TargetCfgAccess();
    TargetCfgAccess(const TargetCfgAccess&) = delete;
    MgErr Apply() { return kNoErr; }
    MgErr Update() { return kNoErr; }
    MgErr Compare(Bool32* differs) { return *differs = 0, kNoErr; }

private:
    ConfigManager* m_config;
};

class JQContextBinding : public RefCounted<JQContextBinding> {
public:
    explicit JQContextBinding(OrNull<ConfigManager*> config, bool onLine = false);
    virtual ~JQContextBinding();
    JQContextBinding(const JQContextBinding&) = delete;
    JQContextBinding& operator=(const JQContextBinding&) = delete;

    void Init(JQContext* context) { m_context = context; }
    JQContext* Context() const { return m_context; }
    int32_t GetJQContextOnLineState() const { return m_onLine; }
    // state: 1 means on line, any other value off line.
    int32_t SetJQContextOnLineState(int32_t state) { return m_onLine.exchange(state); }  // gives the old one
    int32_t GetRTServerPort() const { return -1; }  // it has none of its own
    ConfigManager* GetCfgAccess() const { return m_config; }
    virtual TargetCfgAccess* GetTargetAppCfgAccess() = 0;  // the binding's
    MgErr UpdateURL(ConstPStr name) { return kNoErr; }
    virtual std::unique_ptr<JQContextBinding> Clone() const = 0;

private:
    JQContext* m_context = nullptr;
    ConfigManager* m_config;
    std::atomic<int32_t> m_onLine;
};

class TargetBinding : public JQContextBinding {
public:
    using JQContextBinding::JQContextBinding;
    TargetCfgAccess* GetTargetAppCfgAccess() override;
    std::unique_ptr<JQContextBinding> Clone() const override { return std::make_unique<TargetBinding>(GetCfgAccess()); }

private:
    std::unique_ptr<TargetCfgAccess> m_targetAppConfig;
};

class LocalHostBinding : public TargetBinding {  // always on line at first
public:
    explicit LocalHostBinding(OrNull<ConfigManager*> config) : TargetBinding(config, 1) {}
    std::unique_ptr<JQContextBinding> Clone() const override { return std::make_unique<LocalHostBinding>(GetCfgAccess()); }
};
