#include "panels/updates/MirrorNotices.h"
#include "core/JQExcept.h"
#include "core/signals/Notifier.h"
#include "exec/notices/KQNotifications.h"
#include "headless/interfaces/IRTProtocol.h"
#include "headless/interfaces/IRemotePanel.h"
#include "units/Gexon.h"

using namespace fq::jq::remoteobject;

// The value is fetched when the method is sent: who is slow misses some.
static void TellMirrors(KQExecutionInterface* unit, const RemoteKQMethod& change)
{
    if (unit->HasMirrors() && unit->ServerRef())
        unit->Commit(change, 0);
}
constexpr uint32_t kForMirrors = 2;  // as a flag of the method: hosts expect it

static void Tell(const DCOExecValueChanged& change)
{
    Gexon* const unit = change.unit;
    if (RemoteKQObjReady(unit))
        return TellMirrors(&unit->m_execution, RemoteKQMethod(kUpdateDCOFromExecData, {int32_t(change.element), 0, 0, change.flag}, kForMirrors));
    Component<IRemotePanel>::Get().FPPUpdateFPDCO(unit->m_execution.dataBlock, int32_t(change.element));
    Component<IRTProtocol>::Get().RJQUpdateFPDCO(unit->m_execution.dataBlock, int32_t(change.element));
}

// A program or a client has set it. Other clients know that already.
static void Tell(const DCOOperateValueChanged& change)
{
    Gexon* const unit = change.unit;
    if (!RemoteKQObjReady(unit))
        return Component<IRTProtocol>::Get().RJQUpdateFPDCO(unit->m_execution.dataBlock, int32_t(change.element));
    TellMirrors(&unit->m_execution, RemoteKQMethod(kUpdateDCOFromOpData, {int32_t(change.element)}, kForMirrors));
}

constexpr uint32_t kExecValueChanged = 25, kOperateValueChanged = 26;

static struct : fq::jq::services::INotificationEventHandler {
    int32_t AddRef() override { return 1; }
    int32_t Release() override { return 1; }
    void Process(const fq::jq::services::INotificationEvent** events, unsigned int count) override
    {
        for (unsigned int i = 0; i < count; i++)
            if (events[i]->ID() == kExecValueChanged)
                Tell(*static_cast<const DCOExecValueChanged*>(events[i]));
            else
                Tell(*static_cast<const DCOOperateValueChanged*>(events[i]));
    }
} gHandler;

static uint32_t gNotifier;

MgErr StartMirrorNotices()
{
    return CodeOf([&] {
        OrThrow(InitNotifireModule());
        const std::vector<uint32_t> subscriptions = {kExecValueChanged, kOperateValueChanged};
        gNotifier = CreateNotifier(&gHandler, &subscriptions);
    });
}

void StopMirrorNotices()
{
    if (gNotifier)
        (void)DestroyNotifier(std::exchange(gNotifier, 0));
}
