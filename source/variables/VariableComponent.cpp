#include "variables/VariableComponent.h"
#include "core/JQExcept.h"
#include "variables/UtilityInterface.h"
#include "variables/VariableManager.h"
#include "variables/io/IONodes.h"
#include "variables/io/IORunTimeLibrary.h"
#include "variables/io/ScanEngineLibraries.h"
#include "variables/network/Connection.h"
#include "variables/network/PubSubLibrary.h"
#include "variables/network/SharedRunTime.h"
#include "variables/nodes/DeterministicRunTime.h"
#include "variables/nodes/GlobalRunTime.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/objects/ObjectBase.h"
#include "variables/objects/OpenRefnums.h"
#include "variables/pubsub/KavloBrowser.h"
#include "variables/realtime/RTGlobal.h"
#include "variables/realtime/RTShared.h"
#include "variables/streams/P2PStream.h"
#include "variables/streams/StreamLibrary.h"

using namespace fq::variable;

template <class Interface> static std::unique_ptr<IVariableRunTimeBase> Make() { return std::make_unique<Interface>(); }

// All ways to serve variables.
static constexpr std::unique_ptr<IVariableRunTimeBase> (*kRunTimes[])() = {
    Make<SharedRunTimeInterface>,
    Make<GlobalRunTimeInterface>,
    Make<Global8ByteFlatRunTimeInterface>,
    Make<DeterministicRunTimeInterface>,
    Make<RTSharedRunTimeInterface>,
    Make<RTGlobalBufferedRunTimeInterface>,
    Make<RTGlobalNonBufferedRunTimeInterface>,
    Make<IndustrialRunTimeInterface>,
};

MgErr VariableComponentInit()
{
    return CodeOf([] {
        (void)NetworkPublishedRuntimeImplementation::createVariantGuard();  // reports a failure itself; values aren't guarded then
        const MgErr err = dynamic::ObjectBase::createOpenMutex();
        CreateVariableManager();
        for (const auto make : kRunTimes)
            VariableRunTimeInterfaceRegistry::registerInterface(make());
        VariableRunTimeInterfaceRegistry::initAll();
        return err;
    });
}

void VariableComponentUninit()
{
    gVariableUtilities.Stop_fqdp_target_end();
    dynamic::gRefnumMap.CloseAll();  // closes what programs left open, while modules and occurrences still exist
    dynamic::gEngineRefnumMap.CloseAll();
    VariableRunTimeInterfaceRegistry::removeAll();
    NetworkPublishedRuntimeImplementation::destroyVariantGuard();
    UnloadPubSubLibrary();
    UnloadBrowserLibrary();
    RT::UnloadSinglePointLibrary();
    UnloadStreamLibrary();
    P2PForgetEndPoints();
    UnloadIORunTimeLibrary();
    UnloadScanEngineLibraries();
    DestroyVariableManager();
    dynamic::ObjectBase::destroyOpenMutex();
}
