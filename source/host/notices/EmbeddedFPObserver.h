// The development host as the one who watches a unit's panel here. He hears when he gets control, or loses it.
#pragma once
#include "panels/asking/ObjectCalls.h"
#include "panels/viewers/FPObserver.h"

class RJQEmbeddedFPObserver final : public LocalFPObserver, private ObjectCalls {
public:
    explicit RJQEmbeddedFPObserver(Gexon* unit) : m_unit(unit) {}

    bool IsPublishingDataToRemoteObserver() const override;
    void SetFPObserverStatus(FPObserver::Status status) override;
    IPanelObserver* AsksForObjects() override;
    bool TakesMethod(uint32_t method) const override { return IsPublishingDataToRemoteObserver(); }

private:
    Connection* Peer() const override;
    uint32_t RefAtPeer() const override { return 0; }
    uint32_t NumberAtPeer(const Gexon* unit) const override;
    bool Answers() const override { return HasControl(); }

    Gexon* const m_unit;
};

// The host has attached to the unit: he takes the place of who watched it here before.
void ObservePanelForHost(Gexon* unit);
