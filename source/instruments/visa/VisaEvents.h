// Events of instruments. Programs have them queued, wait for them, and get each as a refnum of its own, which they close.
//
// The ends of transfers are the engine's: kVisaInvalidEvent. kVisaAllEnabledEvents are those that programs have enabled here.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "instruments/visa/VisaTransfers.h"

extern "C" {

// kMemErr also: the session has kMaxVisaEvents. A warning of the library: it was enabled before.
// mechanism: kVisaQueue. To disable or discard events: also kVisaAllMechanisms.
// eventType: an event of the VISA standard, but not kVisaIOCompletion. To disable, discard or wait for them: also kVisaAllEnabledEvents.
int32_t VisaEnableEvent(RefObject* refnum, uint32_t eventType, uint16_t mechanism, uint32_t unused, OrNull<const DSTM*> map,
                        int32_t typeIndex);
int32_t VisaDisableEvent(RefObject* refnum, uint32_t eventType, uint16_t mechanism, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaDiscardEvents(RefObject* refnum, uint32_t eventType, uint16_t mechanism, OrNull<const DSTM*> map, int32_t typeIndex);

// In the modes of transfers; one that doesn't wait is called again as long as it is pending. cameType and event may be null:
// the library then keeps what it knows of the event. kVisaTimeout; kVisaNotEnabled: there are none to wait for.
int32_t VisaWaitOnEvent(RefObject* refnum, uint32_t eventType, uint32_t timeoutMs, OrNull<const DSTM*> map, int32_t typeIndex,
                        OrNull<uint32_t*> cameType, OrNull<RefObject**> event, OrNull<VisaIOState*> state);

}
