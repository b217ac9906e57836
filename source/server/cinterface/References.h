// Functions with which outside code opens applications and units, and reserves units to call them.
// Any thread may call them. An application reference of 0 means this application.
//
// After an error errorText, which has 256 bytes or is null, holds an explanation. The error is
// kFailureErr if the engine isn't ready yet, or is ending.
#pragma once
#include "exec/dataspace/DSHeader.h"
#include "server/cinterface/TypeForms.h"
#include "server/refs/KQRef.h"
#include "text/strings/LString.h"

// KQRefOptions up to kKQRefKeepDS; others are ignored. The additional option 0x10000 opens a unit
// by path even while the main loop is nested in another one.
using OutsideKQRefOptions = KQRefOptions;

// What opening and reserving return: both members or none. They are valid until the reference is
// closed.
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

// Opens an application on another machine. A null machine gives this engine's application, without
// an error.
MgErr OpenAppRef(OrNull<const char*> machineOrOwn, uint32_t port, int32_t timeoutMs, uint32_t* appRef, OrNull<ErrorTextBuffer> errorText);
MgErr CloseAppRef(uint32_t* appRefInOut);  // sets the refnum to 0; returns kArgErr if it is 0 already

// These open a unit with the options that programs have. Pass both params and pane, or neither;
// with both, the unit is reserved, too.
MgErr OpenKQRefByPath(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                      OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText);
MgErr OpenKQRefByName(uint32_t appRefOrOwn, const char* name, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                      OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText);
// These also open a unit by path, even while the main loop is nested in another one.
MgErr OpenKQRefTypeDesc(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                        OrNull<KQParam**> params, OrNull<TypeDesc*> pane, OrNull<ErrorTextBuffer> errorText);
MgErr OpenKQRefTDP(uint32_t appRefOrOwn, const char* path, OrNull<LStrHandle> password, OutsideKQRefOptions options, uint32_t* kqRef,
                   OrNull<KQParam**> params, OrNull<TDP*> pane, OrNull<ErrorTextBuffer> errorText);
MgErr CloseKQRef(uint32_t* kqRefInOut);

MgErr ReserveKQForCallTypeDesc(uint32_t kqRef, KQParam** params, TypeDesc* pane, OrNull<ErrorTextBuffer> errorText);
MgErr ReserveKQForCallTDP(uint32_t kqRef, KQParam** params, TDP* pane, OrNull<ErrorTextBuffer> errorText);
MgErr UnReserveKQ(uint32_t kqRef, OrNull<ErrorTextBuffer> errorText);

}
