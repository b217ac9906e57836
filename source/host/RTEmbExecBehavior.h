// How the units of this engine's contexts run: on this target, where a development host can connect to watch them.
#pragma once
#include "exec/running/DefaultExecBehavior.h"
#include "host/connection/RTProtocol.h"
#include <memory>

class RTExecBehavior : public DefaultExecBehavior {
public:
    MgErr Initialize(JQContext* context, int32_t unused, int32_t unused2) override;
    MgErr Uninitialize() override;
    void* RTProtoServer() override { return m_protocol && m_protocol->RTProtoServer() ? m_protocol.get() : nullptr; }
    RTProtocol* GetRTProtocol() override { return m_protocol.get(); }
    FPObserver* GenerateLocalFPObserver(Gexon* unit) override = 0;

    JQContext* Context() const { return m_context; }

protected:
    explicit RTExecBehavior(std::unique_ptr<RTProtocol> protocol) : m_protocol(std::move(protocol)) {}
    ~RTExecBehavior() override = default;

private:
    std::unique_ptr<RTProtocol> m_protocol;
};

class RTEmbProtocol final : public RTProtocol {
public:
    ~RTEmbProtocol() override = default;
    // Returns kNoProtocolContextErr without a context, and kForbiddenErr if the target doesn't support it.
    MgErr Init(RTExecBehavior* behavior, int32_t unused) override;
    MgErr unInit() override;
    MgErr GetJQRTHostIP(uint32_t* ip) const override;  // kNotConnectedErr (64): no host
    MgErr SetJQRTHostIP(uint32_t ip) override { return m_hostIP = ip, kNoErr; }

private:
    std::atomic<uint32_t> m_hostIP = 0;
};

class RTEmbExecBehavior final : public RTExecBehavior {
public:
    RTEmbExecBehavior() : RTExecBehavior(std::make_unique<RTEmbProtocol>()) {}
    FPObserver* GenerateLocalFPObserver(Gexon* unit) override;
};
