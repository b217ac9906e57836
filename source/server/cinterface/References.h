// Outside code opens applications and units, and reserves units to call them. Any thread; an application of 0 is this one.
//
// Errors come with a text for the buffer, which has 256 bytes or is null. kFailureErr: the engine isn't ready, or ends.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "server/cinterface/TypeForms.h"
#include "server/refs/KQRef.h"
#include "text/strings/LString.h"

// KQRefOptions up to kKQRefKeepDS; others don't count. Also 0x10000, by path: even while the main loop is in another one.
using OutsideKQRefOptions = KQRefOptions;

// What opening and reserving hand out: both or none. They stay until the reference is closed.
struct KQPanes {
    KQParam** params;  // one for each terminal
    union {
        TypeDesc* type;  // of the connector pane
        TDP* record;
    };
    bool isFlat;

    bool AreWanted() const { return params && type; }
};

extern "C" {

// On another machine; null: this one's, without an error.
MgErr OpenAppRef(OrNull<const char*> machineOrOwn, uint32_t port, int32_t timeoutMs, uint32_t* appRef, OrNull<ErrorTextBuffer> errorText);
MgErr CloseAppRef(uint32_t* appRefInOut);  // it is 0 then. kArgErr: it was

// The options are those of KQRefOptions that programs have. With both places the unit is reserved, too.
MgErr OpenKQRefByPath(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                      OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText);  // params and pane: both or none
MgErr OpenKQRefByName(uint32_t appRefOrOwn, const char* name, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                      OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText);  // params and pane: both or none
// By path, also while the main loop is in another one.
MgErr OpenKQRefTypeDesc(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                        OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText);  // params and pane: both or none
MgErr OpenKQRefTDP(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                   OrNull<KQParam**> params, OrNull<TDP*> pane, OrNull<ErrorTextBuffer> errorText);  // params and pane: both or none
MgErr CloseKQRef(uint32_t* kqRefInOut);

MgErr ReserveKQForCallTypeDesc(uint32_t kqRef, KQParam** params, TypeDesc* pane, OrNull<ErrorTextBuffer> errorText);
MgErr ReserveKQForCallTDP(uint32_t kqRef, KQParam** params, TDP* pane, OrNull<ErrorTextBuffer> errorText);
MgErr UnReserveKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText);

}
