#include "panels/updates/MirrorNotices.h"
#include "core/JQExcept.h"
#include "core/signals/Notifier.h"
#include "exec/notices/KQNotifications.h"
#include "headless/interfaces/IRTProtocol.h"
#include "headless/interfaces/IRemotePanel.h"
#include "units/Gexon.h"

using namespace fq::jq::remoteobject;

// The value is fetched when the method is sent: who is slow misses some.
static void TellMirrors(KQExecutionInterface* unit, const DCOExecValueChanged& change)
{
    constexpr uint32_t kForMirrors = 2;  // as a flag of the method: hosts expect it
    if (unit->HasMirrors() && unit->ServerRef())
        unit->Commit(RemoteKQMethod(kUpdateDCOFromExecData, {int32_t(change.element), 0, 0, change.flag}, kForMirrors), 0);
}

static void Tell(const DCOExecValueChanged& change)
{
    Gexon* const unit = change.unit;
    if (RemoteKQObjReady(unit))
        return TellMirrors(&unit->m_execution, change);
    Component<IRemotePanel>::Get().FPPUpdateFPDCO(unit->m_execution.dataBlock, int32_t(change.element));
    Component<IRTProtocol>::Get().RJQUpdateFPDCO(unit->m_execution.dataBlock, int32_t(change.element));
}

static struct : fq::jq::services::INotificationEventHandler {
    int32_t AddRef() override { return 1; }
    int32_t Release() override { return 1; }
    void Process(const fq::jq::services::INotificationEvent** events, unsigned int count) override
    {
        for (unsigned int i = 0; i < count; i++)
            Tell(*static_cast<const DCOExecValueChanged*>(events[i]));
    }
} gHandler;

static uint32_t gNotifier;

MgErr StartMirrorNotices()
{
    constexpr uint32_t kExecValueChanged = 25;
    return CodeOf([&] {
        OrThrow(InitNotifireModule());
        const std::vector<uint32_t> subscriptions = {kExecValueChanged};
        gNotifier = CreateNotifier(&gHandler, &subscriptions);
    });
}

void StopMirrorNotices()
{
    if (gNotifier)
        (void)DestroyNotifier(std::exchange(gNotifier, 0));
}
