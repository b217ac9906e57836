// The development host as the one who watches a unit's panel here. He hears when he gets control, or loses it.
#pragma once
#include "panels/viewers/FPObserver.h"

class RJQEmbeddedFPObserver final : public LocalFPObserver {
public:
    explicit RJQEmbeddedFPObserver(Gexon* unit) : m_unit(unit) {}

    bool IsPublishingDataToRemoteObserver() const override;
    void SetFPObserverStatus(int32_t status) override;

private:
    Gexon* const m_unit;
};

// The host has attached to the unit: he takes the place of who watched it here before.
void ObservePanelForHost(Gexon* unit);
