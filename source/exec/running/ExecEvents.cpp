#include "exec/running/ExecEvents.h"
#include "exec/notices/KQNotifications.h"
#include "exec/running/KQDoneProc.h"
#include "exec/running/KQNormalCRoutine.h"

template <class T> static T* Object(uint32_t word) { return reinterpret_cast<T*>(uintptr_t(word)); }

void HandleExecEvent(int32_t code, const uint32_t args[8])
{
    switch (code) {
    case kKQDoneEvent: return KQDoneProc(Object<DataSpace>(args[0]));
    case kPanelWaitEvent: return KQPanelWaitEventProc(Object<DSHeader>(args[0]));
    case kErrorStopEvent:
        return KQErrorStopEventProc({Object<DataSpace>(args[0]), Object<Gexon>(args[1]), int32_t(args[2]), MgErr(args[3]), args[4],
                                     Object<IKQErrorNotifyModifyString>(args[5])});
    case kRunStateEvent: return Notify_KQExecDSRunStateChanged(Object<Gexon>(args[0]), 0);
    }
}
