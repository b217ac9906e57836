#include "app/start/Instruments.h"
#include "exec/calls/ResetList.h"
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
    SetLongResetHook(VisaEndCallsForResets);
    Component<ITagResources>::Provide(GetVisaTagResources());
    return kNoErr;
}

void EndInstrumentWaits() { VisaMgrEndWaits(); }

void StopInstruments()
{
    Component<ITagResources>::Provide(nullptr);
    SetLongResetHook(nullptr);
    OculRegistryUninit();
    GPIBUninit();
    VisaMgrUninit();
}
