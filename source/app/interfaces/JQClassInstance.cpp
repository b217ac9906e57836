#include "app/interfaces/JQClassInstance.h"
#include "data/waveforms/WaveObjects.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "variables/feeds/AsyncSocket.h"
#include "variables/feeds/SocketThreads.h"
#include "variables/feeds/UserSessions.h"

static IUnknown* NewWaves(bool isArray)
{
    IUnknown* object = nullptr;
    (void)NewWaveObject(&object, kFloat64Waveform, isArray);  // the object is null after a failure
    return object;
}

IUnknown* CreateJQClassInstance(JQClassKind kind)
{
    switch (kind) {
    case kAsyncSocketInstance: return CFqJqAsyncSocketImp::New();
    case kUserSessionsInstance: return GetUserSessionManager();
    case kWaveformInstance: return NewWaves(false);
    case kWavesInstance: return NewWaves(true);
    case kSocketThreadsInstance: return new (std::nothrow) CFQAsyncSocketThreadProviderImp;
    }
    return nullptr;
}
