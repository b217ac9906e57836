#include "services/queues/QueuesAndNotifiersService.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "objects/IsARefnum.h"
#include "services/queues/Notifiers.h"
#include "services/queues/Queues.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <utility>

QueueMechFactory* g_QMF;
NotifierMechFactory* g_NMF;
uint32_t* g_NotifierSequenceCounter;

static uint32_t RefnumOf(void* argument) { return uint32_t(reinterpret_cast<uintptr_t>(argument)); }

// Called when the program that obtained the refnum has ended.
static void QueueRelease2(void* refnum) { (void)QueueRelease1(nullptr, RefnumOf(refnum), false, nullptr, nullptr, -1, nullptr, nullptr); }
static void NotifierRelease2(void* refnum) { (void)NotifierRelease1(nullptr, RefnumOf(refnum), false, nullptr, nullptr, -1, nullptr, nullptr); }

static void DeleteAll()
{
    delete std::exchange(g_QMF, nullptr);
    delete std::exchange(g_NMF, nullptr);
    delete std::exchange(g_NotifierSequenceCounter, nullptr);
}

namespace {

class QueuesAndNotifiersService final : public BasicService {
public:
    QueuesAndNotifiersService() : BasicService("QueuesAndNotifiers", {}) {}

    MgErr Init() override
    {
        if (g_NotifierSequenceCounter || g_NMF || g_QMF) {
            DBG_REPORT(kDWarn, "initializing twice???");
            return kNoErr;
        }
        const MgErr err = CodeOf([] {
            g_NotifierSequenceCounter = new uint32_t(1);
            g_NMF = new NotifierMechFactory(NotifierRelease2, g_NotifierSequenceCounter);
            g_QMF = new QueueMechFactory(QueueRelease2);
            OrThrow(RegisterIsARefnumFunction(kRefQueue, IsQueueRefNum));
            OrThrow(RegisterIsARefnumFunction(kRefNotifier, IsNotifierRefNum));
        });
        if (err)
            DeleteAll();
        return err;
    }
    MgErr Uninit() override
    {
        DBG_REPORT(kDPrintf, "Queue And Notifier Uninit");
        DeleteAll();
        return kNoErr;
    }
};

}  // namespace

IServiceObject* GetQueuesAndNotifiersService()
{
    static QueuesAndNotifiersService service;
    return &service;
}
