#include "app/start/Instruments.h"
#include "exec/calls/ResetList.h"
#include "exec/systems/EContext.h"
#include "external/DeviceManager.h"
#include "instruments/ImageSessions.h"
#include "instruments/gpib/GPIBBoards.h"
#include "instruments/visa/VisaOpening.h"
#include "instruments/visa/VisaSearch.h"

MgErr StartInstruments()
{
    MgErr err = VisaMgrInit();
    if (!err)
        err = GPIBInit();
    if (!err)
        err = OculRegistryInit();
    if (err)
        return err;
    SetDeviceStopCheck(IsCurrentClumpStopped);
    SetLongResetHook(VisaEndCallsForResets);
    Component<ITagResources>::Provide(GetVisaTagResources());
    return kNoErr;
}

void EndInstrumentWaits() { VisaMgrEndWaits(); }

void StopInstruments()
{
    Component<ITagResources>::Provide(nullptr);
    SetLongResetHook(nullptr);
    SetDeviceStopCheck(nullptr);
    OculRegistryUninit();
    GPIBUninit();
    VisaMgrUninit();
}
