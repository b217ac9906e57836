// Events of instruments. Programs have events queued, wait for them, and get each event as a refnum of its own, which they have to
// close.
//
// The engine itself uses the events for ends of transfers, so these functions return kVisaInvalidEvent for them. kVisaAllEnabledEvents
// stands for all events that programs have enabled with VisaEnableEvent.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "instruments/visa/VisaTransfers.h"

extern "C" {

// eventType is an event of the VISA standard; to disable or discard events it may also be kVisaAllEnabledEvents. mechanism is
// kVisaQueue, or, to disable or discard events, also kVisaAllMechanisms.
// VisaEnableEvent returns kMemErr also if the session has kMaxVisaEvents already, and a warning of the library if the event was enabled
// before.
int32_t VisaEnableEvent(RefObject* refnum, uint32_t eventType, uint16_t mechanism, uint32_t unused, OrNull<const DSTM*> map,
                        int32_t typeIndex);
int32_t VisaDisableEvent(RefObject* refnum, uint32_t eventType, uint16_t mechanism, OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaDiscardEvents(RefObject* refnum, uint32_t eventType, uint16_t mechanism, OrNull<const DSTM*> map, int32_t typeIndex);

// Waits in one of the modes of VisaIOMode; if it doesn't wait, call it again while state->pending is set. eventType may be
// kVisaAllEnabledEvents. If cameType and event are null, the library keeps the event's data. Returns kVisaTimeout, or kVisaNotEnabled
// if no events are enabled.
int32_t VisaWaitOnEvent(RefObject* refnum, uint32_t eventType, uint32_t timeoutMs, OrNull<const DSTM*> map, int32_t typeIndex,
                        OrNull<uint32_t*> cameType, OrNull<RefObject**> event, OrNull<VisaIOState*> state);

}
