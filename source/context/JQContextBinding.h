// Connects a context with the target on which it runs: its settings, and whether it is online. A context opened
// under another context gets a clone of that context's binding.
#pragma once
#include "components/Forward.h"
#include "config/ConfigManager.h"
#include "core/memory/Counted.h"

// Settings of a target's application. In this engine they are the same as those in the file, so there is nothing
// to apply or compare.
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
    // state: 1 means online, any other value offline.
    int32_t SetJQContextOnLineState(int32_t state) { return m_onLine.exchange(state); }  // returns the previous state
    int32_t GetRTServerPort() const { return -1; }  // there is no port of its own
    ConfigManager* GetCfgAccess() const { return m_config; }
    virtual TargetCfgAccess* GetTargetAppCfgAccess() = 0;  // the binding owns the result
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

class LocalHostBinding : public TargetBinding {  // online at first
public:
    explicit LocalHostBinding(OrNull<ConfigManager*> config) : TargetBinding(config, 1) {}
    std::unique_ptr<JQContextBinding> Clone() const override { return std::make_unique<LocalHostBinding>(GetCfgAccess()); }
};
